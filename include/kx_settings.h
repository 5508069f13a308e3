// The names of all settings that the engine reads. kx_settings.inc tells what each does.
#pragma once

#include <string_view>

struct KxSettingName {
    std::u16string_view place; // a section or a key
    std::u16string_view name;
};

namespace settings {

#define KX_VARIABLE(CONSTANT, NAME, MEANING) inline constexpr char CONSTANT[] = NAME;
#define KX_SWITCH(CONSTANT, NAME, MEANING) inline constexpr std::u16string_view CONSTANT = u"" NAME;
#define KX_INI_KEY(CONSTANT, SECTION, KEY, MEANING)                                                          \
    inline constexpr KxSettingName CONSTANT = {u"" SECTION, u"" KEY};
#define KX_STORED(CONSTANT, KEY, VALUE, MEANING) KX_INI_KEY(CONSTANT, KEY, VALUE, MEANING)
#include "kx_settings.inc"
#undef KX_VARIABLE
#undef KX_SWITCH
#undef KX_INI_KEY
#undef KX_STORED

} // namespace settings
