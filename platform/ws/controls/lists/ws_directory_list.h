// Fills a list box or a combo box with the names in a folder, and reads a choice back. Files come first, then
// folders as "[name]", then drives as "[-c-]".
#pragma once

#include "ws/ws_window.h"

// What is listed besides plain files.
constexpr uint32_t DDL_READONLY = 0x0001; // Files that can't be written count as plain too.
constexpr uint32_t DDL_HIDDEN = 0x0002;   // names that begin with a dot
constexpr uint32_t DDL_DIRECTORY = 0x0010;
constexpr uint32_t DDL_ARCHIVE = 0x0020; // Every file counts as such.
constexpr uint32_t DDL_DRIVES = 0x4000;
constexpr uint32_t DDL_EXCLUSIVE = 0x8000; // Only what the other bits name is listed.

// `spec` is a folder, a pattern with * and ?, or both. The folder becomes the working folder, its path the
// text of the child `label_id` unless that is 0, and the pattern alone is left in `spec`. A failure changes
// nothing.
bool shr_dirlist_fill_list(WsWindow parent, std::u16string& spec, uint16_t list_id, uint16_t label_id,
                           uint32_t kinds);
bool shr_dirlist_fill_combo(WsWindow parent, std::u16string& spec, uint16_t list_id, uint16_t label_id,
                            uint32_t kinds);

struct WsDirectoryChoice {
    std::u16string name; // "c:", "folder\", or a file's name, which gets a dot if it has none
    bool is_folder = false;
};

// The selected item of either kind of control.
std::optional<WsDirectoryChoice> ws_directory_choice(WsWindow list);
