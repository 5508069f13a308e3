#include "ws/dialogs/ws_form.h"

#include "ws/controls/buttons/ws_button.h"
#include "ws/controls/buttons/ws_static.h"
#include "ws/controls/lists/ws_combo_box.h"
#include "ws/controls/lists/ws_list_box.h"
#include "ws/controls/text/ws_edit.h"
#include "ws/dialogs/ws_dialog.h"
#include "ws/dialogs/ws_dialog_door.h"
#include "ws/ws_screen.h"

namespace {

enum FormId : uint16_t { FORM_LABEL = 100, FIRST_FIELD };

constexpr int32_t WIDTH = 440;
constexpr int32_t FORM_LABEL_WIDTH = 104;
constexpr int32_t LINE_HEIGHT = 24;
constexpr int32_t BOX_HEIGHT = 132;

int32_t height_of(const WsFormField& field) {
    return field.kind == WsFormField::Lines || field.kind == WsFormField::SomeOf ? BOX_HEIGHT : LINE_HEIGHT;
}

uint32_t edit_style(WsFormField::Kind kind) {
    switch (kind) {
    case WsFormField::Password: return ES_AUTOHSCROLL | ES_PASSWORD;
    case WsFormField::ReadOnly: return ES_AUTOHSCROLL | ES_READONLY;
    case WsFormField::Lines: return ES_MULTILINE | WS_VSCROLL;
    default: return ES_AUTOHSCROLL;
    }
}

class Form : WsDialog {
public:
    explicit Form(std::span<WsFormField> fields) : fields_(fields) {}

    WsChoice ask(WsWindow owner, std::u16string_view caption) {
        int32_t foot = WS_DIALOG_MARGIN + WS_DIALOG_GAP;
        for (const WsFormField& field : fields_)
            foot += height_of(field) + WS_DIALOG_GAP;
        if (!ws_user_is_present() ||
            !create(owner, caption, {WIDTH, foot + WS_DIALOG_BUTTON.height + WS_DIALOG_MARGIN}))
            return WsChoice::Failed;

        int32_t top = WS_DIALOG_MARGIN;
        for (uint16_t id = FIRST_FIELD; const WsFormField& field : fields_) {
            const WsRect label = WsRect::at({WS_DIALOG_MARGIN, top}, {FORM_LABEL_WIDTH, LINE_HEIGHT});
            add(WS_STATIC_CLASS, FORM_LABEL, label, SS_CENTERIMAGE, field.label);
            add_field(field, id++, {label.right, top, WIDTH - WS_DIALOG_MARGIN, top + height_of(field)});
            top += height_of(field) + WS_DIALOG_GAP;
        }
        const WsRect last =
            WsRect::at({WIDTH - WS_DIALOG_MARGIN - WS_DIALOG_BUTTON.width, foot}, WS_DIALOG_BUTTON);
        add(WS_BUTTON_CLASS, IDOK, last.moved({-last.width() - WS_DIALOG_GAP, 0}),
            WS_TABSTOP | BS_DEFPUSHBUTTON, ws_answer_name(IDOK));
        add(WS_BUTTON_CLASS, IDCANCEL, last, WS_TABSTOP, ws_answer_name(IDCANCEL));

        const std::optional<uint16_t> button = run(FIRST_FIELD);
        return button == IDOK ? WsChoice::Chosen : button ? WsChoice::Cancelled : WsChoice::Failed;
    }

private:
    void add_field(const WsFormField& field, uint16_t id, WsRect place) {
        if (field.kind == WsFormField::OneOf) {
            place.bottom += BOX_HEIGHT;
            const WsWindow combo =
                add(WS_COMBO_BOX_CLASS, id, place, WS_TABSTOP | WS_VSCROLL | CBS_DROPDOWNLIST);
            for (const std::u16string& choice : field.choices)
                ws_send(combo, CB_ADDSTRING, 0, ws_address(choice.c_str()));
            const auto current = std::ranges::find(field.choices, field.value);
            ws_send(combo, CB_SETCURSEL,
                    current == field.choices.end() ? 0 : current - field.choices.begin());
        } else if (field.kind == WsFormField::SomeOf) {
            const WsWindow list =
                add(WS_LIST_BOX_CLASS, id, place,
                    WS_TABSTOP | WS_VSCROLL | LBS_MULTIPLESEL | LBS_NOINTEGRALHEIGHT, {}, WS_EX_CLIENTEDGE);
            const std::u16string chosen = u'\n' + field.value + u'\n';
            for (const std::u16string& choice : field.choices) {
                const intptr_t index = ws_send(list, LB_ADDSTRING, 0, ws_address(choice.c_str()));
                ws_send(list, LB_SETSEL, chosen.find(u'\n' + choice + u'\n') != chosen.npos, index);
            }
            ws_send(list, LB_SETCARETINDEX, 0); // The list is seen from its beginning.
        } else {
            add(WS_EDIT_CLASS, id, place, WS_TABSTOP | edit_style(field.kind), field.value, WS_EX_CLIENTEDGE);
        }
    }

    static std::u16string value_of(const WsFormField& field, WsWindow control) {
        if (field.kind != WsFormField::SomeOf)
            return ws_window_text(control);
        std::u16string chosen;
        for (size_t index = 0; index < field.choices.size(); ++index) {
            if (ws_send(control, LB_GETSEL, index) > 0)
                chosen += (chosen.empty() ? u"" : u"\n") + field.choices[index];
        }
        return chosen;
    }

    void on_command(uint16_t id, uint16_t code) override {
        for (size_t index = 0; id == IDOK && index < fields_.size(); ++index)
            fields_[index].value = value_of(fields_[index], item(FIRST_FIELD + index));
        WsDialog::on_command(id, code);
    }

    std::span<WsFormField> fields_;
};

} // namespace

WsChoice ws_ask_form(WsWindow owner, std::u16string_view caption, std::span<WsFormField> fields) {
    WsDialogRequest request = {WsDialogKind::Form, std::u16string(caption)};
    for (const WsFormField& field : fields)
        request.text += (&field == fields.data() ? u"" : u"|") + field.value;
    const std::optional<WsDialogAnswer> answer = WsDialogDoor::ask(request);
    if (!answer)
        return Form(fields).ask(owner, caption);
    if (answer->button != IDOK)
        return WsChoice::Cancelled;
    for (size_t index = 0; index < std::min(fields.size(), answer->paths.size()); ++index)
        fields[index].value = answer->paths[index];
    return WsChoice::Chosen;
}
