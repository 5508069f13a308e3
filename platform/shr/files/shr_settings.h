// The settings store, which applications know as the registry: a tree of keys, each with named, typed values.
// Names are compared without case. Every call is one step for all threads and processes, and lasts.
//
// It is one text file that only its user can read: the one that KX_SETTINGS names, else kx/settings in
// XDG_CONFIG_HOME or ~/.config. A file that isn't understood makes all calls fail, and is left as it is.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

// The names from a root down, with backslashes between them. Roots have any name, and are always there.
using ShrSettingsKey = std::u16string_view;

enum class ShrSettingType : uint16_t {
    Text = 1,
    ExpandableText,
    Binary,
    Number,
    BigEndianNumber,
    Link,
    TextList,
};

struct ShrSetting {
    ShrSettingType type;
    std::string bytes; // texts in UTF-8, those of a list each with a zero behind it; numbers in four bytes
};

std::optional<ShrSetting> shr_settings_get(ShrSettingsKey key, std::u16string_view name);

std::optional<std::u16string> shr_settings_text(ShrSettingsKey key, std::u16string_view name); // if it is one

// Both make the key and those above it.
[[nodiscard]] bool shr_settings_create_key(ShrSettingsKey key);
[[nodiscard]] bool shr_settings_set(ShrSettingsKey key, std::u16string_view name, const ShrSetting& setting);

[[nodiscard]] bool shr_settings_delete_value(ShrSettingsKey key, std::u16string_view name);
[[nodiscard]] bool
shr_settings_delete_key(ShrSettingsKey key); // with its values; no root, and none that has keys

// Keys in the order of their names, values as they were made. Nothing when the key isn't there.
using ShrSettingNames = std::optional<std::vector<std::u16string>>;
ShrSettingNames shr_settings_keys(ShrSettingsKey key);
ShrSettingNames shr_settings_values(ShrSettingsKey key);
