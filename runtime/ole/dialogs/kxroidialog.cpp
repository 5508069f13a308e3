#include "ole/dialogs/kxroidialog.h"

#include "kx_errors.h"
#include "numbers/texts.h"
#include "os/os_file.h"
#include "os/os_path.h"
#include "shr/text/shr_format.h"
#include "shr/text/shr_text.h"
#include "ws/controls/buttons/ws_button.h"
#include "ws/controls/text/ws_edit.h"
#include "ws/dialogs/ws_choosers.h"

WsWindow KXROI_DIALOG::add_button(uint16_t id, const WsRect& rect, uint32_t text, uint32_t style) {
    return add(WS_BUTTON_CLASS, id, rect, WS_TABSTOP | style, kx_message(text));
}

WsWindow KXROI_DIALOG::add_field(std::u16string_view class_name, uint16_t id, const WsRect& rect,
                                 uint32_t style) {
    return add(class_name, id, rect, WS_TABSTOP | style, {}, WS_EX_CLIENTEDGE);
}

void KXROI_DIALOG::add_answers(WsSize client) {
    const auto [width, height] = WS_DIALOG_BUTTON;
    const WsRect cancel =
        WsRect::at({client.width - WS_DIALOG_MARGIN - width, client.height - WS_DIALOG_MARGIN - height},
                   WS_DIALOG_BUTTON);
    add(WS_BUTTON_CLASS, IDOK, cancel.moved({-width - WS_DIALOG_GAP, 0}), WS_TABSTOP | BS_DEFPUSHBUTTON,
        ws_answer_name(IDOK));
    add(WS_BUTTON_CLASS, IDCANCEL, cancel, WS_TABSTOP, ws_answer_name(IDCANCEL));
}

bool KXROI_DIALOG::is_checked(uint16_t id) const {
    return send(id, BM_GETCHECK) == BST_CHECKED;
}

std::optional<std::u16string> KXROI_DIALOG::ask_for_file(uint32_t filter) const {
    WsFileRequest request = {
        .owner = window(), .title = kx_message(texts::ole_browse_title), .options = OFN_FILEMUSTEXIST};
    std::u16string_view rest = kx_message(filter);
    const auto next_part = [&rest, separator = rest.back()] {
        const std::u16string part(rest.substr(0, rest.find(separator)));
        rest.remove_prefix(std::min(part.size() + 1, rest.size()));
        return part;
    };
    while (!rest.empty())
        request.filters.push_back({next_part(), next_part()});
    const WsChosenPaths chosen = ws_choose_files_to_open(request);
    return chosen.choice == WsChoice::Chosen ? std::optional(chosen.paths.front()) : std::nullopt;
}

std::optional<uint32_t> KXROI_DIALOG::objection_to(const std::u16string& file) {
    OsFile opened;
    switch (opened.open(os_native_path(shr_to_utf8(file)), OS_READ)) {
    case OsError::None: return opened.is_stream() ? std::optional(texts::ole_file_not_opened) : std::nullopt;
    case OsError::NoFile:
    case OsError::NoPath: return texts::ole_file_not_found;
    case OsError::Denied: return texts::ole_file_denied;
    case OsError::Sharing: return texts::ole_file_in_use;
    default: return texts::ole_file_not_opened;
    }
}

void KXROI_DIALOG::refuse_file(uint32_t objection, uint16_t field) const {
    ws_message_box(window(), shr_format(kx_message(objection), text_of(field).c_str()),
                   ws_window_text(window()), MB_TASKMODAL | MB_ICONEXCLAMATION);
    ws_set_focus(item(field));
    send(field, EM_SETSEL, 0, -1);
}
