#include "groups/storage/obexeinfo.h"

#include "classes/types/obancest.h"
#include "classes/types/obtype.h"
#include "core/context/obentryname.h"
#include "core/context/obmemory.h"
#include "engine/errors/rterror.h"
#include "groups/loading/obgrptab.h"
#include "groups/loading/obliblist.h"
#include "groups/loading/obloader.h"
#include "groups/storage/obentry.h"
#include "groups/storage/obgroupops.h"
#include "numbers/classes.h"
#include "numbers/errors.h"
#include "shr/files/shr_library.h"

#include <algorithm>
#include <utility>

namespace {

// --- The stored form ---------------------------------------------------------------------------------------

void store_texts(std::u16string& stored, const std::vector<std::u16string>& texts) {
    stored += static_cast<char16_t>(texts.size());
    for (const std::u16string& text : texts)
        stored += text + u'\0';
}

// What lies beyond the end reads as empty, and is remembered.
class InfoReader {
public:
    explicit InfoReader(std::u16string_view stored) : rest_(stored) {}

    uint16_t number() {
        const std::u16string_view unit = take(1);
        return unit.empty() ? 0 : unit.front();
    }

    std::u16string text() {
        const std::u16string_view text = take(std::min(rest_.find(u'\0'), rest_.size()) + 1);
        return std::u16string(text.substr(0, text.size() - 1));
    }

    std::vector<std::u16string> texts() {
        std::vector<std::u16string> texts(number());
        std::ranges::generate(texts, [this] { return text(); });
        return texts;
    }

    bool is_cut_short() const { return cut_short_; }

private:
    std::u16string_view take(size_t count) {
        cut_short_ |= count > rest_.size();
        if (cut_short_)
            return {};
        return std::exchange(rest_, rest_.substr(count)).substr(0, count);
    }

    std::u16string_view rest_;
    bool cut_short_ = false;
};

// --- Starting ----------------------------------------------------------------------------------------------

std::optional<OB_EXE_INFO> read_info(COB_THIS* ctx, const char16_t* path) {
    const EntryReader reader(ctx, path, OB_EXE_INFO_ENTRY);
    if (reader.entry_error)
        return std::nullopt;
    std::u16string stored(ctx->io_size / sizeof(char16_t), u'\0');
    std::copy_n(ctx->io_buffer, stored.size() * sizeof(char16_t), reinterpret_cast<uint8_t*>(stored.data()));
    return ob_load_exe_info(stored);
}

std::vector<const char16_t*> pointers_to(const std::vector<std::u16string>& texts) {
    std::vector<const char16_t*> pointers;
    for (const std::u16string& text : texts)
        pointers.push_back(text.c_str());
    return pointers;
}

// Dynamic libraries beside the executable go before those of the working folder.
bool set_libraries(COB_THIS* ctx, const std::u16string& path, const OB_EXE_INFO& info) {
    std::vector<std::u16string> libraries = {path};
    for (const std::u16string& name : info.dynamic_libraries) {
        const std::u16string beside = std::u16string(shr_folder_of(path)) + name;
        libraries.push_back(shr_lib_exists(beside.c_str()) ? beside : name);
    }
    return ob_set_liblist(ctx, pointers_to(libraries).data(), static_cast<uint32_t>(libraries.size()), false);
}

bool open_system_types(COB_THIS* ctx, const OB_EXE_INFO& info) {
    const auto types = std::ranges::find_if(info.groups, [](auto& entry) { return entry.starts_with(u'_'); });
    if (types == info.groups.end())
        return false;
    OB_GROUP_SLOT* slot = ob_group_slot(ctx, static_cast<uint32_t>(types - info.groups.begin()));
    if (!slot || !ob_open_typedef_group(ctx, ob_engine_library(ctx), types->c_str(), 0))
        return false;
    slot->lock_state = OB_LOCK_SYSTEM;
    return true;
}

OB_CLASS_KEY refuse(COB_THIS* ctx, uint32_t error, const std::u16string& name = {}) {
    _rt_formatted_error(ctx, error, name.c_str());
    return OB_NO_APPLICATION;
}

OB_CLASS_KEY find_application(COB_THIS* ctx, const std::u16string& entry) {
    const std::u16string name(ob_object_name_of(entry));
    for (OB_LIBRARY* library : ob_libraries_of(ctx->lib_list)) {
        // Known before it is loaded: scripts can run while its global variables get their initial values.
        ob_set_default_appl(ctx, library->name, name.c_str());
        uint32_t failed;
        const OB_CLASS_KEY key =
            ob_global_srch_in_lib(ctx, library, name.c_str(), classes::application, &failed);
        if (failed)
            return refuse(
                ctx, ctx->last_error == OB_ERROR_VERSION ? errors::object_outdated : errors::no_application,
                name);
        if (ob_key_type(key) != OB_NO_CLASS)
            return key;
    }
    return refuse(ctx, errors::no_application);
}

} // namespace

std::u16string ob_store_exe_info(const OB_EXE_INFO& info) {
    std::u16string stored = static_cast<char16_t>(info.may_record) + info.application + u'\0';
    store_texts(stored, info.dynamic_libraries);
    store_texts(stored, info.groups);
    return stored;
}

std::optional<OB_EXE_INFO> ob_load_exe_info(std::u16string_view stored) {
    InfoReader reader(stored);
    const OB_EXE_INFO info = {reader.number() != 0, reader.text(), reader.texts(), reader.texts()};
    return reader.is_cut_short() ? std::nullopt : std::optional(info);
}

OB_CLASS_KEY ob_init_executable(COB_THIS* ctx, const char16_t* path) {
    ob_free_memory(ctx, std::exchange(ctx->module_path, ob_dup_string_in_subpool(ctx, path, SHR_BASE_POOL)));
    const std::optional<OB_EXE_INFO> info = read_info(ctx, path);
    if (!info || !set_libraries(ctx, path, *info))
        return refuse(ctx, errors::no_application);
    if (!info->may_record)
        ctx->flags |= OB_FLAG_NO_ACTIVITIES;
    ob_loader_init_session_table(ctx, pointers_to(info->groups).data(),
                                 static_cast<uint32_t>(info->groups.size()));
    if (!open_system_types(ctx, *info))
        return refuse(ctx, errors::library_not_loaded);
    return find_application(ctx, info->application);
}
