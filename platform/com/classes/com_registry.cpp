#include "com/classes/com_built_in.h"
#include "shr/files/shr_settings.h"
#include "shr/text/shr_format.h"
#include "shr/text/shr_text.h"

#include <charconv>
#include <unistd.h>

std::optional<KX_GUID> com_guid_from_text(std::u16string_view text) {
    constexpr std::string_view SHAPE = "{xxxxxxxx-xxxx-xxxx-xxxx-xxxxxxxxxxxx}";
    if (text.size() != SHAPE.size())
        return std::nullopt;
    std::string digits;
    for (size_t at = 0; at < SHAPE.size(); ++at) {
        const bool is_digit = text[at] <= u'f' && std::isxdigit(text[at]);
        if (SHAPE[at] == 'x' ? !is_digit : text[at] != SHAPE[at])
            return std::nullopt;
        if (is_digit)
            digits += static_cast<char>(text[at]);
    }
    const char* next = digits.data();
    const auto read = [&next](auto& part) {
        next = std::from_chars(next, next + 2 * sizeof part, part, 16).ptr;
    };
    KX_GUID id = {};
    read(id.data1);
    read(id.data2);
    read(id.data3);
    for (uint8_t& byte : id.data4)
        read(byte);
    return id;
}

std::u16string com_guid_text(const KX_GUID& id) {
    const auto& [a, b, c, d, e, f, g, h] = id.data4;
    return shr_format(u"{%08X-%04X-%04X-%02X%02X-%02X%02X%02X%02X%02X%02X}", id.data1, id.data2, id.data3, a,
                      b, c, d, e, f, g, h);
}

std::optional<KX_GUID> com_new_guid() {
    KX_GUID id;
    if (getentropy(&id, sizeof id) != 0)
        return std::nullopt;
    // The marked bits say that the others are random.
    id.data3 = (id.data3 & 0x0FFF) | 0x4000;
    id.data4[0] = (id.data4[0] & 0x3F) | 0x80;
    return id;
}

static std::u16string from_root(std::u16string_view key) {
    return std::u16string(key.empty() ? u"HKEY_CLASSES_ROOT" : u"HKEY_CLASSES_ROOT\\").append(key);
}

std::optional<std::u16string> com_registry_text(std::u16string_view key, std::u16string_view name) {
    const std::optional<ShrSetting> setting = shr_settings_get(from_root(key), name);
    if (!setting ||
        (setting->type != ShrSettingType::Text && setting->type != ShrSettingType::ExpandableText))
        return std::nullopt;
    return shr_from_utf8(setting->bytes);
}

std::vector<std::u16string> com_registry_keys(std::u16string_view key) {
    return shr_settings_keys(from_root(key)).value_or(std::vector<std::u16string>());
}

bool com_registry_set(std::u16string_view key, std::u16string_view text) {
    return shr_settings_set(from_root(key), u"", {ShrSettingType::Text, shr_to_utf8(text)});
}

std::u16string com_class_key(const KX_GUID& class_id) {
    return u"CLSID\\" + com_guid_text(class_id);
}

std::optional<KX_GUID> com_class_of_prog_id(std::u16string_view prog_id) {
    if (prog_id.empty())
        return std::nullopt;
    const std::u16string key(prog_id);
    if (const auto text = com_registry_text(key + u"\\CLSID"))
        return com_guid_from_text(*text);
    if (const auto current = com_registry_text(key + u"\\CurVer"))
        return com_guid_from_text(com_registry_text(*current + u"\\CLSID").value_or(u""));
    for (const ComBuiltInClass& each : COM_BUILT_IN_CLASSES) {
        if (shr_names_equal(each.prog_id, prog_id))
            return each.id;
    }
    return std::nullopt;
}

std::optional<std::u16string> com_prog_id_of_class(const KX_GUID& class_id) {
    for (const ComBuiltInClass& each : COM_BUILT_IN_CLASSES) {
        if (each.id == class_id)
            return each.prog_id;
    }
    return com_registry_text(com_class_key(class_id) + u"\\ProgID");
}

bool com_register_server(const KX_GUID& class_id, std::u16string_view prog_id, std::u16string_view module) {
    const std::u16string key = com_class_key(class_id);
    return com_registry_set(key + u"\\InProcServer32", module) &&
           com_registry_set(key + u"\\ProgID", prog_id) &&
           com_registry_set(std::u16string(prog_id) + u"\\CLSID", com_guid_text(class_id));
}
