// The dialogs in which the user chooses files, a folder or a colour. They answer 1 for a choice, 0 when the
// user has cancelled, and -1 when they couldn't be shown.
#include "core/arrays/otarray.h"
#include "core/context/obcontext.h"
#include "engine/calls/fncall.h"
#include "host/descriptors/fnactobj.h"
#include "ws/dialogs/ws_choosers.h"
#include "ws/ws_input.h"

#include <ranges>

namespace {

int16_t result_of(WsChoice choice) {
    return choice == WsChoice::Chosen ? 1 : choice == WsChoice::Cancelled ? 0 : -1;
}

// For a text that is empty or all blanks the search gives npos; limiting it to the size makes
// substr return an empty text instead of throwing.
FnText without_leading_blanks(FnText text) {
    return text.substr(std::min(text.find_first_not_of(u' '), text.size()));
}

// --- Files and folders -------------------------------------------------------------------------------------

// Descriptions and patterns take turns, with commas between them.
std::vector<WsFileFilter> filters_of(FnText text) {
    std::vector<std::u16string> parts;
    for (const auto part : std::views::split(text, u','))
        parts.emplace_back(without_leading_blanks({part.begin(), part.end()}));
    // The parts are taken in pairs, so a description left without a pattern is dropped:
    // "Text,*.txt,Other" gives the one filter Text with *.txt. An empty text gives no filter.
    std::vector<WsFileFilter> filters;
    for (size_t index = 0; index + 1 < parts.size(); index += 2)
        filters.push_back({parts[index], parts[index + 1]});
    return filters;
}

// The bits of a script that aren't listed choose among looks and manners that the dialogs don't have.
uint32_t options_of(uint32_t script_bits) {
    // Each pair holds the number of a bit, not a mask. The script value 0x2008 has bits 3 and 13
    // set and so gives OFN_FILEMUSTEXIST with OFN_OVERWRITEPROMPT.
    constexpr std::pair<uint32_t, uint32_t> BY_BIT[] = {
        {0, OFN_CREATEPROMPT}, {3, OFN_FILEMUSTEXIST},    {6, OFN_NOCHANGEDIR},   {10, OFN_NOREADONLYRETURN},
        {12, OFN_NOVALIDATE},  {13, OFN_OVERWRITEPROMPT}, {14, OFN_PATHMUSTEXIST}};
    uint32_t options = 0;
    for (const auto& [bit, option] : BY_BIT)
        options |= script_bits >> bit & 1 ? option : 0;
    return options;
}

// Of several files the path variable gets the folder.
void store_files(COB_THIS* ctx, const std::vector<std::u16string>& paths, const FnRef& path,
                 const FnRef& name, bool as_array) {
    // `paths` must not be empty, which choose_files checks before it calls.
    const size_t slash = paths.front().rfind(u'/');
    std::vector<std::u16string> names;
    for (const std::u16string& each : paths)
        names.push_back(each.substr(each.rfind(u'/') + 1));
    // A single file gives its whole path. /data/a.txt and /data/b.txt give /data, and files that
    // lie in the root give "/", because at least one character is kept.
    path.set(paths.size() == 1 ? paths.front() : paths.front().substr(0, std::max<size_t>(slash, 1)));
    if (as_array)
        name.set(fn_new_texts(ctx, names));
    else
        name.set(names.front());
}

enum class Purpose { Open, Save };

// Both script functions share this body. PURPOSE decides which dialog is shown, whether the text
// in the path variable is offered at the start, and whether a failure is told apart from a
// cancelled dialog.
template <Purpose PURPOSE>
int16_t choose_files(COB_THIS* ctx, FnText title, FnRef path, FnRef name, std::optional<FnText> extension,
                     std::optional<FnText> filter, std::optional<FnText> folder,
                     std::optional<uint32_t> options) {
    constexpr bool SAVES = PURPOSE == Purpose::Save;
    // Passing an array for the names is what asks for several files. The answer is kept from
    // before the dialog, so that store_files writes the form that was requested.
    const bool several = name.value().cell().is_array();
    // The request holds its own copies of the texts, as events can run while the dialog is open.
    // Without options the file must exist; once options are given, that holds only if their bit 3
    // is set.
    const WsFileRequest request = {.owner = ws_active_window(),
                                   .title = std::u16string(title),
                                   .path = std::u16string(SAVES ? path.value().as<FnText>() : u""),
                                   .folder = std::u16string(folder.value_or(u"")),
                                   .extension = std::u16string(extension.value_or(u"")),
                                   .filters = filters_of(filter.value_or(u"All Files (*.*),*.*")),
                                   .options = (options ? options_of(*options) : OFN_FILEMUSTEXIST) |
                                              (several ? OFN_ALLOWMULTISELECT : 0)};
    const WsChosenPaths chosen = ob_wait_in(
        ctx, [&] { return SAVES ? ws_choose_file_to_save(request) : ws_choose_files_to_open(request); });
    // A choice that comes without paths ends here too, as -1 for opening and 0 for saving, and
    // both variables keep their values.
    if (chosen.choice != WsChoice::Chosen || chosen.paths.empty())
        return SAVES || chosen.choice == WsChoice::Cancelled ? 0 : -1; // Saving tells of no failure.
    store_files(ctx, chosen.paths, path, name, several);
    return 1;
}

int16_t choose_folder(COB_THIS* ctx, FnText title, FnRef folder) {
    // The variable gives the folder to begin with and later receives the chosen one. Its text is
    // copied before the wait.
    const std::u16string first(without_leading_blanks(folder.value().as<FnText>()));
    const WsChosenPaths chosen =
        ob_wait_in(ctx, [&] { return ws_choose_folder(FN_RtActiveWnd(ctx), std::u16string(title), first); });
    if (chosen.choice != WsChoice::Chosen)
        return result_of(chosen.choice);
    // A choice without a path empties the variable and still answers -1.
    folder.set(chosen.paths.empty() ? u"" : chosen.paths.front());
    return chosen.paths.empty() ? -1 : 1;
}

// --- Colours -----------------------------------------------------------------------------------------------

WsCustomColors custom_colors_of(COB_THIS* ctx, OB_NARRAY* array) {
    constexpr WsColor WHITE = 0xFFFFFF;
    WsCustomColors colors;
    // Places that the script's array doesn't fill stay white: an array of 3 sets the first three,
    // and no array leaves them all white.
    colors.fill(WHITE);
    const uint32_t count = array ? std::min<uint32_t>(ot_array_num_items(ctx, array), colors.size()) : 0;
    for (uint32_t index = 0; index < count; ++index)
        colors[index] = FnValue(ctx, ot_array_index(ctx, array, index)).as<int32_t>();
    return colors;
}

// An unbounded array grows to take them all, and a bounded one gets those that fit.
void store_custom_colors(COB_THIS* ctx, const WsCustomColors& colors, OB_NARRAY* array) {
    const uint32_t room = ot_is_array_unbounded(ctx, array) ? colors.size() : ot_array_num_items(ctx, array);
    // The second condition stops at the end of the palette when a bounded array is longer than it.
    for (uint32_t index = 0; index < room && index < colors.size(); ++index) {
        if (OBDATA* cell = ot_array_index(ctx, array, index)) {
            cell->value = colors[index];
            // The value goes straight into the cell, so the null flag has to be cleared by hand,
            // or a cell that was null would still count as null.
            cell->flags &= ~OB_NULL;
        }
    }
}

int16_t choose_color(COB_THIS* ctx, FnRef variable, std::optional<FnRef> palette) {
    const auto array = [&] {
        return palette ? palette->value().as<OB_NARRAY*>() : nullptr;
    };
    // A palette that was left out is fine, but one that is null answers -1 before anything is
    // shown, as does an active window for which no object is found.
    if ((palette && palette->value().is_null()) || !FN_ActObjFindByHwnd(ctx, ws_active_window()))
        return -1;
    WsColor color = variable.value().as<int32_t>();
    WsCustomColors custom = custom_colors_of(ctx, array());
    const WsChoice choice =
        ob_wait_in(ctx, [&] { return ws_choose_color(ws_active_window(), color, custom); });
    // After a cancelled or failed dialog the script's colour and its palette keep what they had.
    if (choice == WsChoice::Chosen) {
        variable.set(static_cast<int32_t>(color));
        if (array()) // Events have run meanwhile, so it may be another one.
            store_custom_colors(ctx, custom, array());
    }
    return result_of(choice);
}

} // namespace

uint32_t fnGetFileOpenName(COB_THIS* ctx, uint32_t) {
    return fn_call_outside(ctx, u"GetFileOpenName", choose_files<Purpose::Open>);
}

uint32_t fnGetFileSaveName(COB_THIS* ctx, uint32_t) {
    return fn_call_outside(ctx, u"GetFileSaveName", choose_files<Purpose::Save>);
}

uint32_t fnGetFolder(COB_THIS* ctx, uint32_t) {
    return fn_call_outside(ctx, u"GetFolder", choose_folder);
}

uint32_t fnChooseColor(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, choose_color);
}
