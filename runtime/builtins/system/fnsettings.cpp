// What applications remember: in initialization files, and in the registry.
#include "core/arrays/obarray.h"
#include "core/arrays/otarray.h"
#include "core/context/obmemory.h"
#include "engine/calls/fncall.h"
#include "shr/files/shr_file.h"
#include "shr/files/shr_profile.h"
#include "shr/files/shr_settings.h"
#include "shr/text/shr_text.h"

#include <cstring>
#include <tuple>

static int16_t result_if(bool done) {
    return done ? 1 : -1;
}

// --- Initialization files ----------------------------------------------------------------------------------

static std::string find_profile(FnText name) {
    const ShrOpened found = shr_open_file(name, SHR_OPEN_EXISTS);
    return found ? found.path : "";
}

uint32_t fnProfileInt(COB_THIS* ctx, uint32_t) {
    return fn_call_outside(
        ctx, u"ProfileInt", [](FnText file, FnText section, FnText key, int16_t otherwise) {
            return static_cast<int16_t>(shr_profile_read_int(find_profile(file), {section, key}, otherwise));
        });
}

uint32_t fnProfileString(COB_THIS* ctx, uint32_t) {
    return fn_call_outside(ctx, u"ProfileString",
                           [](FnText file, FnText section, FnText key, FnText otherwise) {
                               constexpr size_t LONGEST = 4095;
                               const auto value = shr_profile_read(find_profile(file), {section, key});
                               return value ? value->substr(0, LONGEST) : std::u16string(otherwise);
                           });
}

uint32_t fnSetProfileString(COB_THIS* ctx, uint32_t) {
    return fn_call_outside(ctx, u"SetProfileString",
                           [](FnText file, FnText section, FnText key, FnText value) {
                               return result_if(shr_profile_write(find_profile(file), {section, key}, value));
                           });
}

// --- The registry ------------------------------------------------------------------------------------------

namespace {

using Type = ShrSettingType;
using Texts = std::vector<std::u16string>;

// With the whole name of its root, of which any beginning will do. Those of the engine's own services must be
// spelled out.
std::optional<std::u16string> full_key(FnText key) {
    constexpr FnText ROOTS[] = {u"HKEY_CLASSES_ROOT", u"HKEY_LOCAL_MACHINE",    u"HKEY_USERS",
                                u"HKEY_CURRENT_USER", u"HKEY_PERFORMANCE_DATA", u"HKEY_CURRENT_CONFIG",
                                u"HKEY_DYN_DATA"};
    constexpr FnText SERVICES[] = {u"Mail", u"Printing", u"Synchronisation"};
    const FnText given = key.substr(0, key.find(u'\\'));
    if (std::ranges::any_of(SERVICES, [&](FnText root) { return shr_names_equal(given, root); }))
        return std::u16string(key);
    for (const FnText root : ROOTS) {
        if (shr_names_equal(given, root.substr(0, given.size())))
            return std::u16string(root).append(key.substr(given.size()));
    }
    return std::nullopt;
}

// Whether scripts keep settings of that type in such a value.
bool fits(Type type, FnValue value) {
    switch (type) {
    case Type::Text:
    case Type::ExpandableText:
    case Type::Link: return value.type() == OB_STRING;
    case Type::Binary: return value.type() == OB_BINARY;
    case Type::Number:
    case Type::BigEndianNumber: return value.is_number();
    case Type::TextList: return value.cell().is_array() && value.cell().type == OB_STRING;
    default: return false;
    }
}

// An empty text ends the list.
Texts split_list(const std::string& bytes) {
    Texts texts;
    for (size_t at = 0; at < bytes.size() && bytes[at]; at += std::strlen(&bytes[at]) + 1)
        texts.push_back(shr_from_utf8(&bytes[at]));
    return texts;
}

bool assign(COB_THIS* ctx, const FnRef& variable, const ShrSetting& setting) {
    const FnValue value = variable.value();
    if (!fits(setting.type, value))
        return false;
    if (setting.type == Type::TextList)
        return variable.set(fn_new_texts(ctx, split_list(setting.bytes)));
    if (setting.type == Type::Binary)
        return variable.set(FnBytes(setting.bytes));
    if (!value.is_number())
        return variable.set(FnText(shr_from_utf8(setting.bytes)));
    uint32_t number = 0;
    setting.bytes.copy(reinterpret_cast<char*>(&number), sizeof number);
    return variable.set(number);
}

std::string bytes_of(COB_THIS* ctx, FnValue value) {
    if (value.is_number()) {
        const auto number = value.as<uint32_t>();
        return {reinterpret_cast<const char*>(&number), sizeof number};
    }
    if (!value.cell().is_array())
        return value.type() == OB_BINARY ? std::string(value.as<FnBytes>()) : shr_to_utf8(value.as<FnText>());
    std::string list;
    OB_NARRAY* array = value.as<OB_NARRAY*>();
    for (uint32_t i = 0; array && i < array->used(); ++i)
        list += shr_to_utf8(FnValue(ctx, ob_narray_cell(array, i)).as<FnText>()) + '\0';
    return list;
}

std::optional<ShrSetting> find_setting(FnText key, FnText name) {
    const auto path = full_key(key);
    return path ? shr_settings_get(*path, name) : std::nullopt;
}

int16_t get_text(COB_THIS* ctx, FnText key, FnText name, FnRef variable) {
    const auto setting = find_setting(key, name);
    return result_if(setting && setting->type != Type::Link && assign(ctx, variable, *setting));
}

int16_t get_typed(COB_THIS* ctx, FnText key, FnText name, Type type, FnRef variable) {
    const auto setting = find_setting(key, name);
    return result_if(setting && setting->type == type && assign(ctx, variable, *setting));
}

std::optional<int16_t> set_typed(COB_THIS* ctx, FnText key, FnText name, Type type, FnValue value) {
    const auto path = full_key(key);
    if (const OB_NARRAY* array = value.as<OB_NARRAY*>(); array && ot_array_num_dimensions(ctx, array) > 1)
        return std::nullopt;
    if (!path)
        return -1;
    if (fits(type, value) && (type != Type::Binary || !value.as<FnBytes>().empty()))
        return result_if(shr_settings_set(*path, name, {type, bytes_of(ctx, value)}));
    // The key is made whatever becomes of the value.
    std::ignore = shr_settings_create_key(*path);
    return -1;
}

uint32_t list(COB_THIS* ctx, const char16_t* display_name, ShrSettingNames (*names_in)(ShrSettingsKey)) {
    return fn_call_outside(ctx, display_name, [&](FnText key, FnRef variable) {
        const auto path = full_key(key);
        const ShrSettingNames names = path ? names_in(*path) : std::nullopt;
        return result_if(names && variable.set(fn_new_texts(ctx, *names)));
    });
}

} // namespace

uint32_t fnRegistryGet(COB_THIS* ctx, uint32_t) {
    return fn_call_outside(ctx, u"RegistryGet", get_text);
}

uint32_t fnRegistryGet2(COB_THIS* ctx, uint32_t) {
    return fn_call_outside(ctx, u"RegistryGet", get_typed);
}

uint32_t fnRegistrySet(COB_THIS* ctx, uint32_t) {
    return fn_call_outside(ctx, u"RegistrySet", [&](FnText key, FnText name, FnValue text) {
        return set_typed(ctx, key, name, Type::Text, text);
    });
}

uint32_t fnRegistrySet2(COB_THIS* ctx, uint32_t) {
    return fn_call_outside(ctx, u"RegistrySet", set_typed);
}

uint32_t fnRegistryDelete(COB_THIS* ctx, uint32_t) {
    return fn_call_outside(ctx, u"RegistryDelete", [](FnText key, FnText name) {
        const auto path = full_key(key);
        return result_if(
            path && (name.empty() ? shr_settings_delete_key(*path) : shr_settings_delete_value(*path, name)));
    });
}

uint32_t fnRegistryKeys(COB_THIS* ctx, uint32_t) {
    return list(ctx, u"RegistryKeys", shr_settings_keys);
}

uint32_t fnRegistryValues(COB_THIS* ctx, uint32_t) {
    return list(ctx, u"RegistryValues", shr_settings_values);
}
