// For exported functions that take a template and whatever it says. Here the template must fit the arguments:
// they don't carry their types, as the values of shr_format.h do.
#pragma once

#include <cstdarg>
#include <string>

std::u16string shr_format_arguments(const char16_t* format, va_list arguments);
