// Values as the tables write them.
#pragma once

#include "kx_context.h"

#include <string>

std::string show_value(COB_THIS* ctx, const OBDATA& value, uint16_t group); // in which its class is read
std::string show_type(COB_THIS* ctx, const OBDATA& value, uint16_t group);
std::string show_class(OB_OBJECT* instance);
