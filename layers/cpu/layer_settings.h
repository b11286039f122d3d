#pragma once

#include <json/value.h>

#include "net/param_reader.h"
#include "zem/layers/cpu/effect_settings.h"

namespace zem {

// The members of a text that a host gave to Config: those before the damage if it is damaged, none
// if it is no JSON object.
Json::Value ReadSettings(const char* text);

// NaN for anything but a number, so that every check of a range refuses it.
double NumberOf(const Json::Value& value);

// Descriptions give them as parts of 255.
ZEMErrorCode_ ReadBounds(ParamReader& reader, MatteBounds& bounds);

}  // namespace zem
