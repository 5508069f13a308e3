// What the dialogs Insert Object, Change Icon and the class browser share.
#pragma once

#include "ws/dialogs/ws_dialog.h"

class KXROI_DIALOG : protected WsDialog {
protected:
    using WsDialog::add;
    WsWindow add_button(uint16_t id, const WsRect& rect, uint32_t text, uint32_t style = 0);
    WsWindow add_field(std::u16string_view class_name, uint16_t id, const WsRect& rect, uint32_t style);
    void add_answers(WsSize client); // OK and Cancel, in the lower right corner

    intptr_t send(uint16_t id, uint32_t number, uintptr_t wparam = 0, intptr_t lparam = 0) const {
        return ws_send(item(id), number, wparam, lparam);
    }
    std::u16string text_of(uint16_t id) const { return ws_window_text(item(id)); }
    bool is_checked(uint16_t id) const;

    // The filter is a text of descriptions and patterns, and ends in the character that parts them.
    std::optional<std::u16string> ask_for_file(uint32_t filter) const;

    // The text that tells why a file can't be read, if it can't.
    static std::optional<uint32_t> objection_to(const std::u16string& file);
    // It tells of that, with the file's name, and leads the user back to the field.
    void refuse_file(uint32_t objection, uint16_t field) const;
};
