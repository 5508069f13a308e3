// The session's library list, which only a deployed application can change.
#include "core/context/obcontext.h"
#include "engine/calls/fncall.h"
#include "groups/loading/obliblist.h"
#include "host/descriptors/fntask.h"
#include "os/os_module.h"

namespace {

constexpr int16_t NOT_DEPLOYED = -1;
constexpr int16_t REFUSED = -2;

using Names = std::vector<std::u16string>;

// Blanks round a name don't count, and there is no name behind a last comma.
Names names_in(FnText text) {
    Names names;
    for (size_t start; (start = text.find_first_not_of(u' ')) != text.npos;) {
        const size_t end = std::min(text.find(u',', start), text.size());
        const FnText name = text.substr(start, end - start);
        names.emplace_back(name.substr(0, name.find_last_not_of(u" \t") + 1));
        text.remove_prefix(std::min(end + 1, text.size()));
    }
    return names;
}

std::vector<const char16_t*> pointers_to(const Names& names) {
    std::vector<const char16_t*> pointers;
    for (const std::u16string& name : names)
        pointers.push_back(name.c_str());
    return pointers;
}

// Pictures are looked for along a copy of the list.
int16_t changed(COB_THIS* ctx) {
    if (ctx->taskinfo)
        ctx->taskinfo->libraries = ob_library_names(ctx);
    return 1;
}

int16_t set_list(COB_THIS* ctx, FnText text) {
    if (ob_get_mode(ctx) != OB_MODE_DEPLOYED)
        return NOT_DEPLOYED;
    Names names = names_in(text);
    names.insert(names.begin(), os_module_path(ctx->taskinfo ? ctx->taskinfo->executable : nullptr));
    const std::vector<const char16_t*> list = pointers_to(names);
    if (const int32_t verdict = ob_validate_liblist(ctx, list.data(), list.size()); verdict <= 0)
        return verdict;
    return ob_set_liblist(ctx, list.data(), list.size(), false) ? changed(ctx) : REFUSED;
}

int16_t add_to_list(COB_THIS* ctx, FnText text) {
    if (ob_get_mode(ctx) != OB_MODE_DEPLOYED)
        return NOT_DEPLOYED;
    Names names = names_in(text);
    std::erase(names, u"");
    const std::vector<const char16_t*> list = pointers_to(names);
    const bool added = !list.empty() && ob_add_liblist(ctx, list.data(), list.size()) > 0;
    ob_liblist_clear_dirs(ctx);
    return added ? changed(ctx) : REFUSED;
}

} // namespace

uint32_t fnSetLibraryList(COB_THIS* ctx, uint32_t) {
    return fn_call_outside(ctx, u"SetLibraryList", set_list);
}

uint32_t fnAddToLibraryList(COB_THIS* ctx, uint32_t) {
    return fn_call_outside(ctx, u"AddToLibraryList ", add_to_list);
}

uint32_t fnGetLibraryList(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, [=] {
        const Names names = ob_library_names(ctx);
        std::u16string text;
        for (const std::u16string& name : names)
            text += (&name == names.data() ? u"" : u",") + name;
        return text;
    });
}
