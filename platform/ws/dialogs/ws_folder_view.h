// A list view that shows what a folder holds: folders first, then the files that match, each by name.
#pragma once

#include "ws/ws_window.h"

#include <filesystem>

struct WsFolderEntry {
    std::u16string name;
    bool is_folder = false;
};

class WsFolderView {
public:
    void attach(WsWindow list); // The list is an empty report, and ends before this does.

    // The patterns have * and ?, and stand between semicolons; without any, no file is shown. Names that
    // begin with a dot are left out. A folder that can't be read changes nothing.
    [[nodiscard]] bool show(const std::filesystem::path& folder, std::u16string_view patterns);

    const std::filesystem::path& folder() const { return folder_; }
    std::vector<WsFolderEntry> selection() const;
    void clear_selection() const;
    void answer(intptr_t display_request) const; // for LVN_GETDISPINFO

private:
    WsWindow list_ = 0;
    WsOwned images_;
    std::filesystem::path folder_;
    std::vector<WsFolderEntry> entries_;
};
