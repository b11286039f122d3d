#pragma once

#include <string>

#include "platform/compute_device.h"

// Graphics drivers that crash, hang or compute wrong numbers.
namespace zem {

std::string DriverVersionText(uint64_t version);
bool IsDriverTooOld(const platform::Adapter& adapter);
// Whether the driver can't be trusted with compute shaders on this version of the system.
bool IsDriverBlocked(const platform::Adapter& adapter, int system_major, int system_minor);
bool IsDecoderBlocked(const platform::Adapter& adapter);

}  // namespace zem
