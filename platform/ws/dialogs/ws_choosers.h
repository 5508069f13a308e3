// The dialogs in which the user chooses files, a folder or a colour. They fail when no user is present. Paths
// that go in may be any that os_path.h knows; those that come out are full and the system's own.
#pragma once

#include "ws/draw/ws_theme.h"
#include "ws/ws_message.h"

#include <array>
#include <string>
#include <vector>

enum class WsChoice { Chosen, Cancelled, Failed };

// Other bits of the options have no effect.
constexpr uint32_t OFN_OVERWRITEPROMPT = 0x0002;
constexpr uint32_t OFN_NOCHANGEDIR = 0x0008; // Without it, the folder of the choice becomes the working one.
constexpr uint32_t OFN_NOVALIDATE = 0x0100;
constexpr uint32_t OFN_ALLOWMULTISELECT = 0x0200;
constexpr uint32_t OFN_PATHMUSTEXIST = 0x0800;
constexpr uint32_t OFN_FILEMUSTEXIST = 0x1000; // This and the next are for opening.
constexpr uint32_t OFN_CREATEPROMPT = 0x2000;
constexpr uint32_t OFN_NOREADONLYRETURN = 0x8000;

struct WsFileFilter {
    std::u16string description;
    std::u16string patterns; // such as "*.txt;*.log"
};

struct WsFileRequest {
    WsWindow owner = 0;
    std::u16string title = {};
    std::u16string path = {};      // that is offered first
    std::u16string folder = {};    // It counts when the path names none; the working folder comes last.
    std::u16string extension = {}; // It is added to a name that has none, until another filter is chosen.
    std::vector<WsFileFilter> filters = {};
    uint32_t options = 0;
};

struct WsChosenPaths {
    WsChoice choice = WsChoice::Failed;
    std::vector<std::u16string> paths = {}; // Several lie in one folder.
    size_t filter = 0;                      // the one that was chosen with them
};

WsChosenPaths ws_choose_files_to_open(const WsFileRequest& request);
WsChosenPaths ws_choose_file_to_save(const WsFileRequest& request);
WsChosenPaths ws_choose_folder(WsWindow owner, std::u16string_view title, std::u16string_view first_folder);

using WsCustomColors = std::array<WsColor, 16>;

// The colours change only when the user has chosen.
WsChoice ws_choose_color(WsWindow owner, WsColor& color, WsCustomColors& custom);
