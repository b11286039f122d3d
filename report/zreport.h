#pragma once

#include <cstdint>

#include "zem_core.h"

// Usage reports: each is opened, filled with keys and values, and sent once. A handle stands for
// the reports of one context. The functions answer 0, 1 for a null handle, or 2 for a report that
// isn't open.

// Without an address or a key, reports go only to a host's own sender.
int32_t ZReportInit(const char* url, const char* dc_table, const char* key, void** handle);
// Drops the reports that are still open. No other call may use the handle meanwhile or afterwards.
int32_t ZReportUninit(void* handle);

int32_t ZReportGenReportData(void* handle, int64_t* report);  // -1 on failure
int32_t ZReportAddKV(void* handle, int64_t report, const char* key, const char* value);
// Closes the report and sends it in the background; what becomes of it is only logged.
int32_t ZReportDoReport(void* handle, int64_t report);
// A sender of the host's takes over; null gives the work back. It is called on the thread that
// reports, and may use the handle, or end it.
int32_t ZReportSetCustomHttp(void* handle, ZEMCustomReportFunc function);

// Process-wide: gets the reporter's log lines, which otherwise go to standard output.
int32_t ZReportSetLogCallback(void (*function)(int level, const char* line));
