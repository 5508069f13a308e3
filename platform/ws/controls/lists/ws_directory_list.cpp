/*
 * Fills a list box or combo box with the files, folders and drives that a path with a pattern
 * names, and turns the selected entry back into a path. Filling makes the folder the working
 * folder and cuts the caller's path down to the pattern, so a later call with that pattern goes on
 * from there. Folders and drives are marked by brackets in the entry's text, and reading a choice
 * relies on those marks alone. Both kinds of control share the code through a table of message
 * numbers.
 */
#include "ws/controls/lists/ws_directory_list.h"

#include "os/os_application.h"
#include "os/os_path.h"
#include "shr/text/shr_text.h"
#include "ws/controls/lists/ws_combo_box.h"
#include "ws/controls/lists/ws_list_box.h"

#include <filesystem>

namespace fs = std::filesystem;

namespace {

struct ListMessages {
    uint32_t reset, insert, selection, text_length, text;
};
constexpr ListMessages OF_LIST = {LB_RESETCONTENT, LB_INSERTSTRING, LB_GETCURSEL, LB_GETTEXTLEN, LB_GETTEXT};
constexpr ListMessages OF_COMBO = {CB_RESETCONTENT, CB_INSERTSTRING, CB_GETCURSEL, CB_GETLBTEXTLEN,
                                   CB_GETLBTEXT};

using Names = std::vector<std::u16string>;

// With an error code the library doesn't throw, and a path that can't be examined counts as no
// folder.
bool is_folder(const std::string& path) {
    std::error_code error;
    return fs::is_directory(path, error);
}

bool matches_whole(std::u16string_view pattern, std::u16string_view name) {
    // When a unit doesn't fit, the last star takes one more unit of the name and the comparison
    // resumes behind it. For "a*c" and "abcc" the star first takes nothing, then "b", and the
    // first "c" fits. As a "c" is left over, the star grows to "bc" and the last "c" completes the
    // match. Earlier stars needn't be tried again.
    size_t at = 0;
    std::optional<size_t> after_star;
    size_t star_reaches = 0;
    for (size_t unit = 0; unit < name.size();) {
        if (at < pattern.size() && pattern[at] == u'*') {
            after_star = ++at;
            star_reaches = unit;
        } else if (at < pattern.size() &&
                   (pattern[at] == u'?' || shr_lower_unit(pattern[at]) == shr_lower_unit(name[unit]))) {
            at++;
            unit++;
        } else if (after_star) {
            at = *after_star;
            unit = ++star_reaches;
        } else {
            return false;
        }
    }
    // The name is used up, so what is left of the pattern may only be stars.
    return pattern.find_first_not_of(u'*', at) == pattern.npos;
}

// A name without a dot has an empty extension, so "*.*" takes it too.
bool matches(std::u16string_view pattern, const std::u16string& name) {
    return matches_whole(pattern, name) ||
           (name.find(u'.') == name.npos && matches_whole(pattern, name + u'.'));
}

Names drives() {
    Names names;
    for (char letter = 'a'; letter <= 'z'; letter++) {
        // Drive c becomes "[-c-]", the form that ws_directory_choice() recognises.
        if (is_folder(os_native_path({letter, ':', '/'})))
            names.push_back({u'[', u'-', static_cast<char16_t>(letter), u'-', u']'});
    }
    return names;
}

// Folders are listed whatever the pattern, so that the user can find his way.
std::optional<Names> entries(const fs::path& folder, std::u16string_view pattern, uint32_t kinds) {
    Names files;
    Names folders;
    std::error_code error;
    for (fs::directory_iterator entry(folder, error); !error && entry != fs::directory_iterator();
         entry.increment(error)) {
        const std::u16string name = shr_from_utf8(entry->path().filename().native());
        const bool hidden = name.starts_with(u'.');
        // An entry whose status can't be read has unknown permissions, with all bits set. It is
        // then listed as a file that isn't read-only.
        std::error_code unknown;
        const fs::file_status status = entry->status(unknown);
        const bool read_only = (status.permissions() & fs::perms::owner_write) == fs::perms::none;
        // Each entry counts as DDL_ARCHIVE. With DDL_EXCLUSIVE a file needs one of the wanted
        // attributes, so adding DDL_READONLY alone lists just the read-only files.
        const uint32_t own = DDL_ARCHIVE | (hidden ? DDL_HIDDEN : 0) | (read_only ? DDL_READONLY : 0);
        if (hidden && !(kinds & DDL_HIDDEN))
            continue;
        if (fs::is_directory(status))
            folders.push_back(name);
        else if ((!(kinds & DDL_EXCLUSIVE) || kinds & own) && matches(pattern, name))
            files.push_back(name);
    }
    // A folder that can't be read to its end gives nothing at all, not a partial list.
    if (error)
        return std::nullopt;

    for (Names* names : {&files, &folders})
        std::ranges::sort(*names,
                          [](const auto& a, const auto& b) { return shr_collate(a.c_str(), b.c_str()) < 0; });
    // The root has no folder above it. The entry is inserted after sorting, so that it leads the
    // folders.
    if (folder.has_relative_path())
        folders.insert(folders.begin(), u"..");
    if (kinds & DDL_DIRECTORY)
        std::ranges::transform(folders, std::back_inserter(files),
                               [](const auto& name) { return u'[' + name + u']'; });
    if (kinds & DDL_DRIVES)
        std::ranges::copy(drives(), std::back_inserter(files));
    return files;
}

bool fill(const ListMessages& messages, WsWindow list, WsWindow label, std::u16string& spec, uint32_t kinds) {
    // "src\*.cpp" is split at 4 into the folder "src\" and the pattern "*.cpp". Without a
    // separator npos + 1 gives 0, and the folder is the current one. If the last part has no
    // wildcard, the whole path must be a folder, and its pattern is "*".
    size_t split = spec.find_last_of(u"\\/:") + 1;
    if (spec.find_first_of(u"*?", split) == spec.npos) {
        if (!spec.empty() && !is_folder(os_native_path(shr_to_utf8(spec))))
            return false;
        split = spec.size();
    }
    const std::u16string pattern = split < spec.size() ? spec.substr(split) : u"*";
    std::error_code error;
    const fs::path folder =
        fs::canonical(os_native_path(split > 0 ? shr_to_utf8(spec.substr(0, split)) : "."), error);
    const std::optional<Names> names = list && !error ? entries(folder, pattern, kinds) : std::nullopt;
    // The names are read and the working folder is changed before the list is touched, so a
    // failure leaves list, label and spec as they were.
    if (!names || !os_change_working_folder(folder))
        return false;

    ws_send(list, messages.reset);
    for (const std::u16string& name : *names)
        ws_send(list, messages.insert, -1, ws_address(name.c_str()));
    ws_set_window_text(label, shr_from_utf8(folder.native()));
    spec = pattern;
    return true;
}

// The identifier 0 stands for no label.
WsWindow label_of(WsWindow parent, uint16_t id) {
    return id ? ws_child_by_id(parent, id) : 0;
}

} // namespace

bool shr_dirlist_fill_list(WsWindow parent, std::u16string& spec, uint16_t list_id, uint16_t label_id,
                           uint32_t kinds) {
    return fill(OF_LIST, ws_child_by_id(parent, list_id), label_of(parent, label_id), spec, kinds);
}

bool shr_dirlist_fill_combo(WsWindow parent, std::u16string& spec, uint16_t list_id, uint16_t label_id,
                            uint32_t kinds) {
    return fill(OF_COMBO, ws_child_by_id(parent, list_id), label_of(parent, label_id), spec, kinds);
}

std::optional<WsDirectoryChoice> ws_directory_choice(WsWindow list) {
    const ListMessages& messages = ws_is_of_class(list, WS_COMBO_BOX_CLASS) ? OF_COMBO : OF_LIST;
    const intptr_t item = ws_send(list, messages.selection);
    // Without a selection the item is -1, and the length is then an error below 0, which is caught
    // below.
    const intptr_t length = ws_send(list, messages.text_length, item);
    constexpr intptr_t LONGEST_ENTRY = 260;
    if (length <= 0 || length > LONGEST_ENTRY)
        return std::nullopt;
    // The message also writes a closing null, for which the string has a place behind its last
    // unit.
    std::u16string text(length, u'\0');
    ws_send(list, messages.text, item, ws_address(text));

    // Drives must be tested first, as "[-c-]" has the brackets of a folder too. It gives "c:",
    // while "[src]" gives "src\".
    if (text.size() > 4 && text.starts_with(u"[-") && text.ends_with(u"-]"))
        return WsDirectoryChoice{text.substr(2, text.size() - 4) + u':', true};
    if (text.size() > 2 && text.starts_with(u'[') && text.ends_with(u']'))
        return WsDirectoryChoice{text.substr(1, text.size() - 2) + u'\\', true};
    // The dot marks a name without an extension: "README" becomes "README.".
    if (text.find(u'.') == text.npos)
        text += u'.';
    os_forget_application_file(shr_to_utf8(text)); // It means this file now.
    return WsDirectoryChoice{text};
}
