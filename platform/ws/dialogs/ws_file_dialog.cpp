// The one dialog that chooses files to open, a file to save, or a folder.
#include "os/os_application.h"
#include "os/os_path.h"
#include "shr/text/shr_text.h"
#include "shr/text/shr_texts.h"
#include "ws/controls/buttons/ws_button.h"
#include "ws/controls/buttons/ws_static.h"
#include "ws/controls/lists/ws_combo_box.h"
#include "ws/controls/text/ws_edit.h"
#include "ws/controls/views/ws_list_view.h"
#include "ws/dialogs/ws_choosers.h"
#include "ws/dialogs/ws_dialog.h"
#include "ws/dialogs/ws_dialog_door.h"
#include "ws/dialogs/ws_folder_view.h"
#include "ws/ws_screen.h"

#include <unistd.h>

namespace fs = std::filesystem;

namespace {

enum FileId : uint16_t { FILE_LABEL = 100, PLACE, UP, LIST, NAME, FILTER };

constexpr WsSize FILE_DIALOG_SIZE = {600, 420};
constexpr int32_t LABEL_WIDTH = 96;
constexpr int32_t FIELD_HEIGHT = 24;
constexpr int32_t DROPPED_HEIGHT = 200;

std::u16string wide(const fs::path& path) {
    return shr_from_utf8(path.native());
}

bool is_folder(const fs::path& path) {
    std::error_code error;
    return fs::is_directory(path, error);
}

bool is_there(const fs::path& path) {
    std::error_code error;
    return fs::exists(path, error);
}

bool has_wildcard(std::u16string_view name) {
    return name.find_first_of(u"*?") != name.npos;
}

// The full path of a name that was given in that folder, without a slash at its end; an empty one when it
// names nothing.
fs::path resolve(const fs::path& folder, std::u16string_view name) {
    const bool rooted =
        name.starts_with(u'/') || name.starts_with(u'\\') || (name.size() > 1 && name[1] == u':');
    const fs::path path =
        fs::path(os_full_path((rooted ? "" : folder.native() + "/") + shr_to_utf8(name))).lexically_normal();
    if (!path.has_relative_path())
        return path.root_path(); // `path` can have several slashes then, which the C++ library keeps.
    return path.has_filename() ? path : path.parent_path();
}

// Several names stand in quotes; a text without any is one name.
std::vector<std::u16string> names_in(std::u16string_view text) {
    if (text.find(u'"') == text.npos) {
        text = text.substr(0, text.find_last_not_of(u' ') + 1);
        text.remove_prefix(std::min(text.find_first_not_of(u' '), text.size()));
        return text.empty() ? std::vector<std::u16string>() : std::vector{std::u16string(text)};
    }
    std::vector<std::u16string> names;
    bool quoted = false;
    for (const char16_t unit : text) {
        quoted ^= unit == u'"';
        if (quoted && unit == u'"')
            names.emplace_back();
        else if (quoted)
            names.back() += unit;
    }
    std::erase(names, u"");
    return names;
}

class FileDialog : WsDialog {
public:
    FileDialog(WsDialogKind kind, const WsFileRequest& request) : kind_(kind), request_(request) {
        using enum ShrText;
        const ShrText usual = chooses_folder() ? SelectFolder : saves() ? SaveAs : OpenFile;
        caption_ = request.title.empty() ? shr_text(usual) : request.title;
    }

    WsChosenPaths ask() {
        if (const auto answer =
                WsDialogDoor::ask({kind_, caption_, request_.path.empty() ? request_.folder : request_.path,
                                   request_.options})) {
            if (answer->button != IDOK)
                return {WsChoice::Cancelled};
            for (const std::u16string& path : answer->paths)
                chosen_.emplace_back(shr_to_utf8(path));
            return conclude();
        }
        if (!ws_user_is_present() || !create(request_.owner, caption_, FILE_DIALOG_SIZE))
            return {};
        add_controls();
        begin();
        const std::optional<uint16_t> button = run(chooses_folder() ? LIST : NAME);
        return button == IDOK ? conclude() : WsChosenPaths{button ? WsChoice::Cancelled : WsChoice::Failed};
    }

private:
    WsChosenPaths conclude() const {
        if (!has(OFN_NOCHANGEDIR) && !chosen_.empty())
            os_change_working_folder(chosen_.front().parent_path());
        WsChosenPaths result = {.choice = WsChoice::Chosen, .filter = filter_};
        for (const fs::path& path : chosen_) {
            result.paths.push_back(wide(path));
            os_forget_application_file(path.filename()); // Its name alone means this file now.
        }
        return result;
    }

    bool saves() const { return kind_ == WsDialogKind::SaveFile; }
    bool chooses_folder() const { return kind_ == WsDialogKind::Folder; }
    bool has(uint32_t option) const { return request_.options & option; }
    bool takes_several() const { return has(OFN_ALLOWMULTISELECT) && !saves(); }

    void add_controls() {
        const WsRect inside = WsRect::of(FILE_DIALOG_SIZE).inset(WS_DIALOG_MARGIN);
        const int32_t pitch = WS_DIALOG_BUTTON.height + WS_DIALOG_GAP;
        const int32_t buttons = inside.right - WS_DIALOG_BUTTON.width;
        const int32_t foot = inside.bottom - pitch - WS_DIALOG_BUTTON.height;
        // It adds a label, and gives the place of the field behind it.
        const auto labelled = [&](std::u16string_view label, int32_t top) {
            const WsRect row = {inside.left, top, buttons - WS_DIALOG_GAP, top + WS_DIALOG_BUTTON.height};
            add(WS_STATIC_CLASS, FILE_LABEL, WsRect::at(row.origin(), {LABEL_WIDTH, row.height()}),
                SS_CENTERIMAGE, label);
            return WsRect::at({row.left + LABEL_WIDTH, row.center().y - FIELD_HEIGHT / 2},
                              {row.width() - LABEL_WIDTH, FIELD_HEIGHT});
        };
        const auto add_button = [&](uint16_t id, int32_t top, std::u16string_view label) {
            add(WS_BUTTON_CLASS, id, WsRect::at({buttons, top}, WS_DIALOG_BUTTON),
                WS_TABSTOP | (id == IDOK ? BS_DEFPUSHBUTTON : 0), label);
        };

        add(WS_EDIT_CLASS, PLACE, labelled(shr_text(saves() ? ShrText::SaveIn : ShrText::LookIn), inside.top),
            WS_TABSTOP | ES_AUTOHSCROLL, {}, WS_EX_CLIENTEDGE);
        add_button(UP, inside.top, shr_text(ShrText::UpFolder));
        view_.attach(add(WS_LIST_VIEW_CLASS, LIST,
                         {inside.left, inside.top + pitch, inside.right, foot - WS_DIALOG_GAP},
                         WS_TABSTOP | LVS_REPORT | LVS_SHOWSELALWAYS | LVS_NOSORTHEADER |
                             (takes_several() ? 0 : LVS_SINGLESEL),
                         {}, WS_EX_CLIENTEDGE));
        add(WS_EDIT_CLASS, NAME,
            labelled(shr_text(chooses_folder() ? ShrText::FolderName : ShrText::FileName), foot),
            WS_TABSTOP | ES_AUTOHSCROLL, {}, WS_EX_CLIENTEDGE);
        if (!request_.filters.empty()) {
            const WsRect field = labelled(shr_text(ShrText::FileType), foot + pitch);
            const WsWindow combo =
                add(WS_COMBO_BOX_CLASS, FILTER, WsRect::at(field.origin(), {field.width(), DROPPED_HEIGHT}),
                    WS_TABSTOP | WS_VSCROLL | CBS_DROPDOWNLIST);
            for (const WsFileFilter& filter : request_.filters)
                ws_send(combo, CB_ADDSTRING, 0, ws_address(filter.description.c_str()));
            ws_send(combo, CB_SETCURSEL, 0);
        }
        const ShrText choose = chooses_folder() ? ShrText::SelectButton
                               : saves()        ? ShrText::SaveButton
                                                : ShrText::OpenButton;
        add_button(IDOK, foot, shr_text(choose));
        add_button(IDCANCEL, foot + pitch, ws_answer_name(IDCANCEL));
    }

    void begin() {
        extension_ = extension_for(0);
        patterns_ = chooses_folder()           ? u""
                    : request_.filters.empty() ? u"*"
                                               : request_.filters.front().patterns;
        const fs::path working = resolve(".", u".");
        fs::path folder = resolve(working, request_.folder);
        if (!is_folder(folder))
            folder = working;
        const fs::path offered = resolve(folder, request_.path);
        if (is_folder(offered)) {
            folder = offered;
        } else {
            ws_set_window_text(item(NAME), wide(offered.filename()));
            folder = is_folder(offered.parent_path()) ? offered.parent_path() : folder;
        }
        while (!show(folder) && folder != folder.parent_path())
            folder = folder.parent_path();
    }

    bool show(fs::path folder) {
        if (!view_.show(folder, patterns_))
            return false;
        ws_set_window_text(item(PLACE), wide(folder));
        if (chooses_folder())
            ws_set_window_text(item(NAME), {});
        return true;
    }

    void enter(const fs::path& folder) {
        if (!show(folder))
            refuse(folder, ShrText::FolderClosed);
    }

    // --- What the user does --------------------------------------------------------------------------------

    std::optional<intptr_t> on_message(const WsMessage& message) override {
        switch (ws_notice_code(message)) {
        case LVN_GETDISPINFO: view_.answer(message.lparam); break;
        case LVN_ITEMCHANGED: name_selection(); break;
        case LVN_ITEMACTIVATE: activate(); break;
        default: return std::nullopt;
        }
        return 0;
    }

    bool on_key(const WsMessage& message) override {
        if (message.number != WM_KEYDOWN)
            return false;
        if (message.wparam == VK_RETURN && ws_focus() == item(PLACE))
            enter(resolve(view_.folder(), ws_window_text(item(PLACE))));
        else if (message.wparam == VK_RETURN && ws_focus() == item(LIST))
            activate();
        else if (message.wparam == VK_BACK && ws_focus() == item(LIST))
            enter(view_.folder().parent_path());
        else
            return false;
        return true;
    }

    void on_command(uint16_t id, uint16_t code) override {
        if (id == IDOK) {
            accept();
        } else if (id == UP) {
            enter(view_.folder().parent_path());
        } else if (id == FILTER && code == CBN_SELCHANGE) {
            if (const size_t index = ws_send(item(FILTER), CB_GETCURSEL); index < request_.filters.size())
                choose_filter(index);
            enter(view_.folder());
        } else if (id == NAME && code == EN_SETFOCUS && !chooses_folder() && selected_folder()) {
            view_.clear_selection(); // From now on the name counts.
        } else {
            WsDialog::on_command(id, code);
        }
    }

    // A name that had the old type's extension gets that of the new one.
    void choose_filter(size_t index) {
        filter_ = index;
        patterns_ = request_.filters[index].patterns;
        const std::u16string before = u'.' + std::exchange(extension_, extension_for(index));
        const std::u16string name = ws_window_text(item(NAME));
        const size_t stem = name.size() - std::min(name.size(), before.size());
        if (saves() && before.size() > 1 && !extension_.empty() && stem > 0 &&
            shr_names_equal(std::u16string_view(name).substr(stem), before))
            ws_set_window_text(item(NAME), name.substr(0, stem) + u'.' + extension_);
    }

    // What a name without an extension gets: that of the filter's first pattern. The first filter has that of
    // the request, as has one for all files.
    std::u16string extension_for(size_t filter) const {
        const std::u16string asked = request_.extension.substr(request_.extension.starts_with(u'.'));
        if (filter == 0)
            return asked;
        const std::u16string& patterns = request_.filters[filter].patterns;
        const std::u16string first = patterns.substr(0, patterns.find(u';'));
        const size_t point = first.find(u'.');
        const std::u16string extension = point == first.npos ? u"" : first.substr(point + 1);
        return extension.empty() || has_wildcard(extension) ? asked : extension;
    }

    void name_selection() {
        std::vector<WsFolderEntry> selected = view_.selection();
        std::erase_if(selected,
                      [&](const WsFolderEntry& entry) { return entry.is_folder != chooses_folder(); });
        std::u16string text;
        for (const WsFolderEntry& entry : selected)
            text += selected.size() == 1 ? entry.name : u'"' + entry.name + u"\" ";
        if (!text.empty() || chooses_folder())
            ws_set_window_text(item(NAME), text);
    }

    std::optional<fs::path> selected_folder() const {
        const std::vector<WsFolderEntry> selected = view_.selection();
        return selected.size() == 1 && selected.front().is_folder
                   ? std::optional(view_.folder() / shr_to_utf8(selected.front().name))
                   : std::nullopt;
    }

    void activate() {
        if (const std::optional<fs::path> folder = selected_folder())
            enter(*folder);
        else
            accept();
    }

    void accept() {
        const std::vector<std::u16string> names = names_in(ws_window_text(item(NAME)));
        const fs::path first = names.empty() ? view_.folder() : resolve(view_.folder(), names.front());
        if (chooses_folder()) {
            chosen_ = {first};
            if (is_folder(first) || refuse(first, ShrText::NoFolder))
                end(IDOK);
        } else if (const std::optional<fs::path> folder = selected_folder()) {
            enter(*folder); // The user means it, whatever the name of a file says.
        } else if (is_folder(first)) {
            ws_set_window_text(item(NAME), {});
            enter(first);
        } else if (has_wildcard(names.front()) && !is_there(first)) {
            patterns_ = wide(first.filename());
            enter(first.parent_path());
        } else {
            chosen_.clear();
            for (size_t index = 0; index < (takes_several() ? names.size() : 1); ++index)
                chosen_.push_back(with_extension(resolve(view_.folder(), names[index])));
            if (std::ranges::all_of(chosen_, [this](const fs::path& path) { return approve(path); }))
                end(IDOK);
        }
    }

    // A name that is there as it stands is opened so.
    fs::path with_extension(const fs::path& path) const {
        if (path.empty() || path.has_extension() || extension_.empty() || (!saves() && is_there(path)))
            return path;
        return os_native_path(path.native() + "." + shr_to_utf8(extension_));
    }

    bool approve(const fs::path& path) {
        const bool there = is_there(path);
        if (path.empty() || (!has(OFN_NOVALIDATE) &&
                             path.filename().native().find_first_of("<>|\"") != std::string::npos && !there))
            return refuse(path, ShrText::BadFileName);
        if (path.parent_path() != chosen_.front().parent_path())
            return refuse(path, ShrText::SeveralFolders);
        if (has(OFN_PATHMUSTEXIST | OFN_FILEMUSTEXIST | OFN_CREATEPROMPT) && !is_folder(path.parent_path()))
            return refuse(path.parent_path(), ShrText::NoFolder);
        if (there && has(OFN_NOREADONLYRETURN) && access(path.c_str(), W_OK) != 0)
            return refuse(path, ShrText::FileReadOnly);
        if (saves())
            return !there || !has(OFN_OVERWRITEPROMPT) || confirm(path, ShrText::ReplaceFile);
        if (!there && has(OFN_CREATEPROMPT))
            return confirm(path, ShrText::CreateFile);
        return there || !has(OFN_FILEMUSTEXIST) || refuse(path, ShrText::NoFile);
    }

    bool refuse(const fs::path& path, ShrText why) const {
        ws_message_box(window(), wide(path) + u"\n" + shr_text(why), caption_, MB_ICONEXCLAMATION);
        return false;
    }

    bool confirm(const fs::path& path, ShrText question) const {
        return ws_message_box(window(), wide(path) + u"\n" + shr_text(question), caption_,
                              MB_YESNO | MB_ICONQUESTION | MB_DEFBUTTON2) == IDYES;
    }

    const WsDialogKind kind_;
    const WsFileRequest& request_;
    std::u16string caption_;
    size_t filter_ = 0;
    std::u16string patterns_, extension_;
    WsFolderView view_;
    std::vector<fs::path> chosen_;
};

} // namespace

WsChosenPaths ws_choose_files_to_open(const WsFileRequest& request) {
    return FileDialog(WsDialogKind::OpenFile, request).ask();
}

WsChosenPaths ws_choose_file_to_save(const WsFileRequest& request) {
    return FileDialog(WsDialogKind::SaveFile, request).ask();
}

WsChosenPaths ws_choose_folder(WsWindow owner, std::u16string_view title, std::u16string_view first_folder) {
    const WsFileRequest request = {.owner = owner,
                                   .title = std::u16string(title),
                                   .folder = std::u16string(first_folder),
                                   .options = OFN_NOCHANGEDIR};
    return FileDialog(WsDialogKind::Folder, request).ask();
}
