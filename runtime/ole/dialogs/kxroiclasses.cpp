#include "ole/dialogs/kxroiclasses.h"

#include "com/classes/com_built_in.h"
#include "com/com_embedding.h"
#include "host/resources/stock/fnsketch.h"
#include "host/resources/stock/fnstock.h"
#include "host/run/kxproduct.h"
#include "numbers/texts.h"
#include "os/os_module.h"
#include "os/os_path.h"
#include "shr/files/shr_resource.h"
#include "shr/files/shr_settings.h"
#include "shr/text/shr_format.h"
#include "shr/text/shr_text.h"
#include "ws/draw/ws_bitmap_file.h"
#include "ws/draw/ws_picture.h"
#include "ws/draw/ws_stock_images.h"
#include "ws/ws_byte_reader.h"

#include <filesystem>

namespace {

// --- The walks ---------------------------------------------------------------------------------------------

bool has_key(const std::u16string& parent, std::u16string_view name) {
    return std::ranges::any_of(com_registry_keys(parent),
                               [&](const auto& key) { return shr_names_equal(key, name); });
}

// A module that is named without a folder lies beside the engine.
bool is_there(const std::u16string& server) {
    const std::filesystem::path path = os_native_path(shr_to_utf8(server));
    std::error_code ignored;
    return server.find_first_of(u"\\/") == server.npos ? os_module_is_beside_engine(server.c_str())
                                                       : std::filesystem::is_regular_file(path, ignored);
}

// Words are cut off the command's end until a file is left.
std::optional<std::u16string> server_of(const std::u16string& key) {
    std::optional<std::u16string> command = com_registry_text(key + u"\\LocalServer32");
    if (!command)
        command = com_registry_text(key + u"\\InProcServer32");
    while (command && !is_there(*command)) {
        const size_t gap = command->find_last_of(u" \t\n");
        if (gap == command->npos)
            return std::nullopt;
        command->resize(gap);
    }
    return command;
}

bool is_of_kind(const std::u16string& key, const std::u16string& name, KXROI_CLASSKIND kind) {
    if (kind != KXROI_CLASSKIND::Programmable)
        return has_key(key, kind == KXROI_CLASSKIND::Control ? u"Control" : u"Insertable");
    const std::u16string command = com_registry_text(key + u"\\LocalServer32").value_or(u"");
    return has_key(key, u"Programmable") || has_key(key, u"Insertable") ||
           (name.size() >= 2 &&
            (command.find(u"/automation") != command.npos || command.find(u"/Automation") != command.npos));
}

KXROI_CLASSES KXROI_EnumStdFileEditingServers() {
    KXROI_CLASSES found;
    for (const std::u16string& prog_id : com_registry_keys(u"")) {
        const auto server = com_registry_text(prog_id + u"\\protocol\\StdFileEditing\\server");
        const auto id =
            server && !has_key(prog_id, u"NotInsertable") ? com_class_of_prog_id(prog_id) : std::nullopt;
        if (id && *id != IID_NULL)
            found.push_back({*id, com_registry_text(prog_id).value_or(prog_id), *server});
    }
    return found;
}

void sort_by_name(KXROI_CLASSES* classes) {
    std::ranges::stable_sort(*classes, [](const KXROI_CLASS& first, const KXROI_CLASS& second) {
        return shr_compare_lowered(first.name.c_str(), second.name.c_str()) < 0;
    });
}

// --- Pictures ----------------------------------------------------------------------------------------------

WsSurface picture_in(const std::optional<std::string>& file) {
    const auto picture = file ? WsPicture::from_bytes(ws_bytes_of(*file)) : std::nullopt;
    return picture ? picture->image() : WsSurface();
}

// "file,number"
std::pair<std::u16string, uint32_t> split_place(const std::u16string& place) {
    const size_t comma = place.rfind(u',');
    if (comma == place.npos)
        return {place, 0};
    return {place.substr(0, comma), std::strtoul(shr_to_utf8(place.substr(comma + 1)).c_str(), nullptr, 10)};
}

// The cache has a size and a packed bitmap. With the head of a file before it, that goes to the checked
// reader.
WsSurface unpack_bitmap(std::string_view cached) {
    constexpr uint32_t BEFORE_DEPTH = 10, BEFORE_COLORS = 16, MOST_PALETTE_BITS = 8, COLOR_BYTES = 4;
    WsByteReader in(cached);
    const std::string_view packed = in.take_bytes(in.u32());
    WsByteReader header(packed);
    const uint32_t header_size = header.u32();
    header.take(BEFORE_DEPTH);
    const uint32_t depth = header.u16();
    header.take(BEFORE_COLORS);
    const uint32_t used = header.u32();
    const uint32_t colors = used ? used : depth <= MOST_PALETTE_BITS ? 1u << depth : 0;
    return picture_in("BM" + ws_little_endian(WS_BMP_FILE_HEAD + packed.size(), 4) + ws_little_endian(0, 4) +
                      ws_little_endian(WS_BMP_FILE_HEAD + header_size + colors * COLOR_BYTES, 4) +
                      std::string(packed));
}

} // namespace

KXROI_CLASSES KXROI_EnumRegisteredClasses(KXROI_CLASSKIND kind, std::span<const KX_GUID> excluded) {
    const KXROI_WAITCURSOR waiting;
    KXROI_CLASSES found;
    const auto add = [&](KXROI_CLASS one) {
        const auto is_same = [&](const KXROI_CLASS& other) {
            return kind == KXROI_CLASSKIND::Insertable &&
                   (other.id == one.id || shr_names_equal(other.name, one.name));
        };
        if (!std::ranges::count(excluded, one.id) && std::ranges::none_of(found, is_same))
            found.push_back(std::move(one));
    };
    for (const std::u16string& text : com_registry_keys(u"CLSID")) {
        const std::u16string key = u"CLSID\\" + text, name = com_registry_text(key).value_or(u"");
        const std::optional<KX_GUID> id = com_guid_from_text(text);
        if (const auto server = id && is_of_kind(key, name, kind) ? server_of(key) : std::nullopt)
            add({*id, name, *server});
    }
    if (kind == KXROI_CLASSKIND::Insertable)
        std::ranges::for_each(KXROI_EnumStdFileEditingServers(), add);
    sort_by_name(&found);
    return found;
}

KXROI_CLASSES KXROI_EnumOfferedClasses(KXROI_CLASSKIND kind, std::span<const KX_GUID> excluded) {
    KXROI_CLASSES found = KXROI_EnumRegisteredClasses(kind, excluded);
    for (const ComBuiltInClass& each : COM_BUILT_IN_CLASSES) {
        if (each.name && !std::ranges::count(excluded, each.id) &&
            !std::ranges::count(found, each.id, &KXROI_CLASS::id))
            found.push_back({each.id, each.name});
    }
    sort_by_name(&found);
    return found;
}

std::u16string KXROI_UserTypeOfClass(const KX_GUID& class_id) {
    if (const auto name = com_registry_text(com_class_key(class_id)))
        return *name;
    for (const ComBuiltInClass& each : COM_BUILT_IN_CLASSES) {
        if (each.id == class_id && each.name)
            return each.name;
    }
    const auto prog_id = com_is_ole1_class(class_id) ? com_prog_id_of_class(class_id) : std::nullopt;
    return prog_id ? com_registry_text(*prog_id).value_or(u"") : u"";
}

WsSurface KXROI_StockImage(std::u16string_view name, WsSize size) {
    return FN_DrawSketch(FN_FindStock(FN_ResGetBitmapTable(), name)->sketch, size);
}

WsSurface KXROI_ToolboxBitmap(const KX_GUID& class_id) {
    constexpr char16_t VALUE[] = u"Bitmap";
    const std::u16string cache = u"HKEY_CURRENT_USER\\" +
                                 std::u16string(kx_message(texts::ole_settings_key)) +
                                 shr_format(u"%i.%i", KX_MAJOR_VERSION, KX_MINOR_VERSION) +
                                 kx_message(texts::ole_bitmaps_key) + com_guid_text(class_id);
    const std::optional<ShrSetting> cached = shr_settings_get(cache, VALUE);
    if (WsSurface image = cached ? unpack_bitmap(cached->bytes) : WsSurface(); !image.empty())
        return image;

    const auto place = com_registry_text(com_class_key(class_id) + u"\\ToolboxBitmap32");
    if (!place)
        return {};
    const auto [module, number] = split_place(*place);
    const WsSurface own = picture_in(shr_resource_read(module.c_str(), ShrResourceKind::Bitmap, number));
    WsSurface image(WS_SMALL_ICON_SIZE, ws_pixel(ws_color(COLOR_WINDOW)));
    image.blend({}, own.empty() ? KXROI_StockImage(u"Ole!", image.size()) : own.scaled(image.size()),
                image.bounds());
    const std::string packed = ws_encode_bmp(image).substr(WS_BMP_FILE_HEAD);
    std::ignore =
        shr_settings_set(cache, VALUE, {ShrSettingType::Binary, ws_little_endian(packed.size(), 4) + packed});
    return image;
}

std::vector<WsSurface> KXROI_IconsOfFile(const std::u16string& file) {
    std::vector<WsSurface> icons;
    const auto add = [&](const std::optional<std::string>& bytes) {
        const WsOwned icon(bytes ? ws_load_icon(ws_bytes_of(*bytes)) : 0);
        if (icon)
            icons.push_back(ws_icon_image(icon, WS_ICON_SIZE));
        return icon != 0;
    };
    if (!file.empty() && !add(shr_picture_bytes(file, {}))) {
        for (uint32_t number = 1; add(shr_resource_read(file.c_str(), ShrResourceKind::Icon, number));)
            ++number;
    }
    return icons;
}

KXROI_ICON KXROI_IconOfClass(const KX_GUID& class_id) {
    const auto [file, index] =
        split_place(com_registry_text(com_class_key(class_id) + u"\\DefaultIcon").value_or(u""));
    const std::vector<WsSurface> icons = KXROI_IconsOfFile(file);
    if (index < icons.size())
        return {icons[index], KXROI_UserTypeOfClass(class_id), file, index};
    return {ws_stock_icon_image(IDI_APPLICATION, WS_ICON_SIZE), KXROI_UserTypeOfClass(class_id)};
}

bool KXROI_TakeFirstIcon(const std::u16string& file, KXROI_ICON* icon) {
    const std::vector<WsSurface> icons = KXROI_IconsOfFile(file);
    if (!icons.empty())
        *icon = {icons.front(), icon->label, file};
    return !icons.empty();
}

KXROI_ICON KXROI_IconOfFile(const std::u16string& file) {
    KX_GUID class_id = {};
    const bool has_class = com_class_of_file(file, &class_id) >= 0;
    KXROI_ICON icon = KXROI_IconOfClass(class_id);
    icon.label = file.substr(file.find_last_of(u"\\/") + 1);
    if (!has_class && !KXROI_TakeFirstIcon(file, &icon))
        KXROI_TakeFirstIcon(KXROI_ProgramOfFile(file), &icon);
    return icon;
}

std::u16string KXROI_ProgramOfFile(const std::u16string& file) {
    const size_t dot = file.rfind(u'.');
    const auto prog_id = dot == file.npos ? std::nullopt : com_registry_text(file.substr(dot));
    const std::u16string command =
        prog_id ? com_registry_text(*prog_id + u"\\Shell\\Open\\Command").value_or(u"") : u"";
    return command.substr(0, command.find(u' '));
}
