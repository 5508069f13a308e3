// The classes of the buttons: check boxes, radio buttons, group boxes, command buttons and picture buttons.
#include "controls/drawn/fnpainters.h"
#include "controls/drawn/fnpicture.h"
#include "host/creation/fncontrol.h"
#include "host/descriptors/fnclassdata.h"
#include "host/descriptors/fnctlclass.h"
#include "host/descriptors/fnfillers.h"
#include "host/events/fnnotify.h"
#include "host/events/fnstore.h"
#include "host/procedures/fnkeys.h"
#include "host/procedures/fnradio.h"
#include "host/procedures/fnroad.h"
#include "host/updates/fnupdaters.h"
#include "ws/controls/buttons/ws_button.h"
#include "ws/ws_paint.h"

namespace {

// These buttons know the two borders with depth, and paint them themselves.
enums::border deep_border(const FN_FIELDS& in, uint32_t field, enums::border otherwise) {
    // Only lowered and raised come through. Any other value gives the caller's fallback: no border
    // for check boxes and radio buttons, a box for group boxes.
    const auto kind = in.choice<enums::border>(field);
    return kind == enums::border::lowered || kind == enums::border::raised ? kind : otherwise;
}

// These buttons paint their own border, which runs round their text.
template <class Class>
void update_framed(FN_CTLDATA& ctl, uint32_t field, FN_UPDATE_ROWS own) {
    static constexpr FN_UPDATE_ROW ROWS[] = {
        {Class::text, {FN_FieldUpdateText, FN_Repaint}},
        {Class::borderstyle, {FN_Repaint}},
        {Class::righttoleft, {FN_CtlRecreateControl}},
    };
    // The rows of the calling class are tried first. FN_UpdateControl gets the shared rows only
    // when those don't hold the field.
    if (!FN_UpdateByRows(ctl, field, own))
        FN_UpdateControl<Class>(ctl, field, ROWS);
}

// --- Check boxes and radio buttons -------------------------------------------------------------------------

template <class Class>
FN_FILLER fill_checkable(FN_CTLDATA& ctl) {
    // The button's type is left open here. Each caller adds its own BS_ type to the style
    // afterwards.
    const FN_FILLER in(ctl, WS_BUTTON_CLASS, FN_CONTROL_STYLE);
    in.read_common<Class>();
    in.style_if(Class::lefttext, BS_LEFTTEXT);
    in.style_if(Class::righttoleft, BS_RIGHT);
    in.ex_style_if(Class::righttoleft, WS_EX_RTLREADING);
    ctl.borderKind = deep_border(in, Class::borderstyle, enums::border::noborder);
    FN_ClassData(ctl).get<FN_CHECK_DATA>().checked = in.flag(Class::checked);
    return in;
}

void FN_FieldGetCheckBox(FN_CTLDATA& ctl) {
    using Class = fields::checkbox;
    const FN_FILLER in = fill_checkable<Class>(ctl);
    // The types are numbers and not flags, so exactly one is added. With threestate and automatic
    // it is BS_AUTO3STATE, which steps through the three states by itself at each click; without
    // automatic it is BS_3STATE, which changes only when it is sent BM_SETCHECK.
    if (in.flag(Class::threestate))
        ctl.style |= in.flag(Class::automatic) ? BS_AUTO3STATE : BS_3STATE;
    else
        ctl.style |= in.flag(Class::automatic) ? BS_AUTOCHECKBOX : BS_CHECKBOX;
    FN_ClassData(ctl).get<FN_CHECK_DATA>().third_state = in.flag(Class::thirdstate);
}

void FN_FieldGetRadioButton(FN_CTLDATA& ctl) {
    fill_checkable<fields::radiobutton>(ctl);
    // It is BS_RADIOBUTTON even for an automatic button. The system then neither checks it nor
    // unchecks its neighbours, which is left to FN_RadioGroupCheck.
    ctl.style |= BS_RADIOBUTTON;
}

void FN_CheckBoxInit(FN_CTLDATA& ctl) {
    const auto& box = ctl.data<FN_CHECK_DATA>();
    // The third state wins when both are set. With neither, no message is needed, as a new button
    // starts unchecked.
    if (box.checked || box.third_state)
        ctl.send(BM_SETCHECK, box.third_state ? BST_INDETERMINATE : BST_CHECKED);
}

void FN_FieldUpdateChecked(FN_CTLDATA& ctl, uint32_t field) {
    // A radio button that is switched on goes to its group first, and a true answer ends the
    // matter. What remains is switching off, check boxes, and radio buttons that the group didn't
    // take.
    const bool on = ctl.fields().flag(field);
    if (on && ctl.is(classes::radiobutton) && FN_RadioGroupCheck(ctl))
        return;
    // The class is tested as well, because a field's number has its meaning only within its class.
    // Switching thirdstate on gives BST_INDETERMINATE, and switching either field off gives
    // BST_UNCHECKED.
    const bool third = ctl.is(classes::checkbox) && field == fields::checkbox::thirdstate;
    ctl.send(BM_SETCHECK, !on ? BST_UNCHECKED : third ? BST_INDETERMINATE : BST_CHECKED);
}

void FN_FieldUpdateCheckBox(FN_CTLDATA& ctl, uint32_t field) {
    using Class = fields::checkbox;
    // The first row's fields decide the window's style, so the control is made again. The state
    // can be sent to the living window.
    static constexpr FN_UPDATE_ROW ROWS[] = {
        {{Class::automatic, Class::lefttext, Class::threestate}, {FN_CtlRecreateControl}},
        {{Class::checked, Class::thirdstate}, {FN_FieldUpdateChecked}},
    };
    update_framed<Class>(ctl, field, ROWS);
}

void FN_FieldUpdateRadioButton(FN_CTLDATA& ctl, uint32_t field) {
    using Class = fields::radiobutton;
    static constexpr FN_UPDATE_ROW ROWS[] = {
        {{Class::automatic, Class::lefttext}, {FN_CtlRecreateControl}},
        {Class::checked, {FN_FieldUpdateChecked}},
    };
    update_framed<Class>(ctl, field, ROWS);
}

FN_ANSWER check_box(const FN_CTLMESSAGE& message) {
    // The state is stored as the message passes through. The empty answer then lets the button
    // handle the message as usual.
    if (message.number == BM_SETCHECK)
        FN_CtlStoreChecked(message.ctl, message.wparam);
    return std::nullopt;
}

// An unchecked button would take the focus for a click. One that isn't automatic seems checked meanwhile.
FN_ANSWER focus_radio_button(const FN_CTLMESSAGE& message) {
    FN_CTLDATA& ctl = message.ctl;
    if (ctl.fields().flag(fields::radiobutton::automatic))
        return std::nullopt;
    // The notification is sent by hand, since this function answers WM_SETFOCUS itself instead of
    // leaving it to the usual handling.
    FN_NotifyParent(ctl, FN_BN_SETFOCUS);
    // The checked field remembers the true state and is read back two lines below, so this passing
    // BST_CHECKED must not be stored in it. The message is passed on directly for that reason,
    // rather than sent to the control.
    message.as(BM_SETCHECK, BST_CHECKED).pass_on();
    const intptr_t answer = FN_CtlDefaultPath(message);
    message.as(BM_SETCHECK, ctl.fields().flag(fields::radiobutton::checked)).pass_on();
    return answer;
}

FN_ANSWER radio_button(const FN_CTLMESSAGE& message) {
    // Groups go by position, so a button that moves may change its group. All groups of the parent
    // are assigned anew, as they are when a group box moves or changes size.
    if (message.number == WM_MOVE)
        FN_AssignRadioGroups(ws_parent(message.window));
    return message.number == WM_SETFOCUS ? focus_radio_button(message) : check_box(message);
}

FN_CONTROL_PROCEDURE(FN_CheckBoxWnd, .own_way = check_box, .map = FN_MESSAGE_MAP::Button,
                     .focus_code = FN_BN_SETFOCUS, .fading = FN_FADING::Text,
                     .erasing = FN_ERASING::WithBackdrop)

FN_CONTROL_PROCEDURE(FN_RadioButtonWnd, .own_way = radio_button, .map = FN_MESSAGE_MAP::Button,
                     .focus_code = FN_BN_SETFOCUS, .fading = FN_FADING::Text,
                     .erasing = FN_ERASING::WithBackdrop)

void check_in_group(FN_CTLDATA& ctl, const WsMessage&, uint16_t code) {
    // A BS_RADIOBUTTON doesn't check itself at a click. It is done here, ahead of the command, so
    // that the group is already settled when the click is reported.
    if (code == BN_CLICKED)
        FN_RadioGroupCheck(ctl);
}

const FN_CONTROL_CLASS check_box_class({
    .ids = {classes::checkbox},
    .kind = FN_CTLKIND::Button,
    .fill = FN_FieldGetCheckBox,
    .set_up = FN_CheckBoxInit,
    .update = FN_FieldUpdateCheckBox,
    .procedure = FN_CheckBoxWnd,
    .commands = {FN_BUTTON_CODES},
    .coloring = FN_COLORING::Text,
});

const FN_CONTROL_CLASS radio_button_class({
    .ids = {classes::radiobutton},
    .kind = FN_CTLKIND::Button,
    .fill = FN_FieldGetRadioButton,
    .set_up = FN_CheckBoxInit,
    .update = FN_FieldUpdateRadioButton,
    .procedure = FN_RadioButtonWnd,
    .commands = {FN_BUTTON_CODES},
    .before_command = check_in_group,
    .coloring = FN_COLORING::Text,
});

// --- Group boxes -------------------------------------------------------------------------------------------

void FN_FieldGetGroupBox(FN_CTLDATA& ctl) {
    using Class = fields::groupbox;
    const FN_FILLER in(ctl, WS_BUTTON_CLASS, FN_CONTROL_STYLE | BS_GROUPBOX);
    in.read_common<Class>();
    in.style_if(Class::righttoleft, BS_RIGHT);
    in.ex_style_if(Class::righttoleft, FN_EX_READS_RIGHT);
    ctl.borderKind = deep_border(in, Class::borderstyle, enums::border::box);
}

void FN_FieldUpdateGroupBox(FN_CTLDATA& ctl, uint32_t field) {
    // It has no rows of its own, so each field goes to the shared rows or to FN_UpdateControl.
    update_framed<fields::groupbox>(ctl, field, {});
}

FN_ANSWER group_box(const FN_CTLMESSAGE& message) {
    switch (message.number) {
    case WM_MOVE:
    case WM_SIZE: FN_AssignRadioGroups(ws_parent(message.window)); break;
    case WM_SETFOCUS: FN_GroupBoxFocusRadio(message.ctl); break;
    // The repaint shows the enabled or disabled look. The 1 answers the message, so it doesn't go
    // on to the button's own handling.
    case WM_ENABLE: ws_invalidate(message.window); return 1;
    case WM_NCHITTEST: {
        const intptr_t hit = FN_CtlDefaultPath(message);
        // The system's group box calls itself transparent to the mouse, which sends clicks to the
        // window beneath. As HTCLIENT it receives them itself; other answers, such as those for
        // borders, stay as they are.
        return hit == HTTRANSPARENT ? intptr_t{HTCLIENT} : hit;
    }
    }
    return std::nullopt;
}

FN_CONTROL_PROCEDURE(FN_GroupBoxWnd, .own_way = group_box, .fading = FN_FADING::Text,
                     .erasing = FN_ERASING::ByEngine)

const FN_CONTROL_CLASS group_box_class({
    .ids = {classes::groupbox},
    .kind = FN_CTLKIND::None,
    .fill = FN_FieldGetGroupBox,
    .update = FN_FieldUpdateGroupBox,
    .procedure = FN_GroupBoxWnd,
    .coloring = FN_COLORING::Text,
});

// --- Command buttons and picture buttons -------------------------------------------------------------------

void FN_FieldGetCommandButton(FN_CTLDATA& ctl) {
    using Class = fields::commandbutton;
    const FN_FILLER in(ctl, WS_BUTTON_CLASS, FN_CONTROL_STYLE);
    in.read_common<Class>();
    auto& button = FN_ClassData(ctl).get<FN_BUTTON_DATA>();
    // The values go in by position, so their order must be that of the members of FN_BUTTON_DATA.
    button = {in.flag(Class::cancel), in.flag(Class::default_), in.flag(Class::flatstyle)};
    // A button has one type only, and flat wins. A flat default button therefore lacks
    // BS_DEFPUSHBUTTON, and is_default in the class data is what tells FN_DrawButton about it.
    ctl.style |= button.flat ? BS_OWNERDRAW : button.is_default ? BS_DEFPUSHBUTTON : BS_PUSHBUTTON;
}

void FN_FieldGetPictureButton(FN_CTLDATA& ctl) {
    using Class = fields::picturebutton;
    // This reads a picture button through the field numbers of a command button, so the fields
    // they share must have the same numbers in both classes. FN_FieldUpdatePictureButton relies on
    // that too.
    FN_FieldGetCommandButton(ctl);
    // Adding the bits is enough, whichever type was chosen before: BS_PUSHBUTTON is 0 and
    // BS_DEFPUSHBUTTON is 1, and either one combined with BS_OWNERDRAW, 11, is 11.
    ctl.style |= BS_OWNERDRAW;
    FN_FieldGetColors(ctl, Class::textcolor);

    const FN_FIELDS in = ctl.fields();
    auto& picture = FN_ClassData(ctl).get<FN_PICTURE_DATA>();
    picture.name = in.text(Class::picturename);
    picture.disabled_name = in.text(Class::disabledname);
    picture.text_across = in.choice_up_to(Class::htextalign, enums::alignment::right);
    picture.text_down = in.choice<enums::vtextalign>(Class::vtextalign);
    picture.original_size = in.flag(Class::originalsize);
    picture.map_3d_colors = in.flag(Class::map3dcolors);
    picture.tip = in.text(Class::korvtiptext);
}

void FN_FieldUpdateCommandButton(FN_CTLDATA& ctl, uint32_t field) {
    using Class = fields::commandbutton;
    static constexpr FN_UPDATE_ROW ROWS[] = {
        {Class::cancel, {FN_FieldUpdateCancel}},
        {Class::default_, {FN_FieldUpdateDefault}},
        {Class::flatstyle, {FN_CtlRecreateControl}},
    };
    FN_UpdateControl<Class>(ctl, field, ROWS);
}

void FN_FieldUpdatePictureButton(FN_CTLDATA& ctl, uint32_t field) {
    using Class = fields::picturebutton;
    static constexpr FN_UPDATE_ROW ROWS[] = {
        {Class::text, {FN_FieldUpdateText, FN_Repaint}},
        {{Class::originalsize, Class::map3dcolors}, {FN_FieldUpdateOriginalSize}},
        {{Class::picturename, Class::disabledname}, {FN_FieldUpdatePictureName}},
        {{Class::htextalign, Class::vtextalign, Class::textcolor, Class::backcolor}, {FN_Repaint}},
        {Class::korvtiptext, {FN_FieldUpdateTip}},
    };
    // The picture's rows come first, so that a changed text also repaints the button. Fields such
    // as cancel and flatstyle fall through to the command button's rows.
    if (!FN_UpdateByRows(ctl, field, ROWS))
        FN_FieldUpdateCommandButton(ctl, field);
}

FN_ANSWER command_button(const FN_CTLMESSAGE& message) {
    FN_CTLDATA& ctl = message.ctl;
    // True for picture buttons and flat command buttons. The mask and the comparison are both
    // needed: testing for common bits would also accept BS_DEFPUSHBUTTON, as 1 and 11 share a bit.
    const auto is_drawn_by_engine = [&] {
        return (ws_style(ctl.hwnd) & BS_TYPEMASK) == BS_OWNERDRAW;
    };
    switch (message.number) {
    case WM_MOUSEMOVE:
    case WM_MOUSELEAVE:
        if (is_drawn_by_engine())
            FN_ButtonSetHot(ctl, message.number == WM_MOUSEMOVE);
        break;
    case WM_SETFOCUS: FN_DefaultButtonFocusGot(ctl); break;
    // For WM_KILLFOCUS, wparam is the window that receives the focus.
    case WM_KILLFOCUS: FN_DefaultButtonFocusLost(ctl, message.wparam); break;
    case WM_PAINT: // The engine's own drawing fades by itself.
        if (is_drawn_by_engine()) {
            // Going straight to the default path skips the fading of text that the procedure is
            // declared with. paint_caption has its own blend, and the caption would otherwise fade
            // twice.
            FN_CtlCommonMessage(message);
            return FN_CtlDefaultPath(message);
        }
        break;
    case WM_LBUTTONDBLCLK:
        // The system treats a double click on an owner-drawn button as a notification and not as a
        // second press. Setting and clearing the state shows the press that would otherwise be
        // missing.
        if (is_drawn_by_engine()) {
            ctl.send(BM_SETSTATE, true);
            ctl.send(BM_SETSTATE, false);
        }
        break;
    }
    // Cases that end in break come here too, so a picture's animation sees every message but the
    // WM_PAINT answered above.
    return ctl.is(classes::picturebutton) ? FN_PictureNextFrame(message) : std::nullopt;
}

FN_CONTROL_PROCEDURE(FN_CommandButtonWnd, .own_way = command_button, .map = FN_MESSAGE_MAP::Button,
                     .focus_code = FN_BN_SETFOCUS, .fading = FN_FADING::Text)

const FN_CONTROL_CLASS command_button_class({
    .ids = {classes::commandbutton},
    .kind = FN_CTLKIND::Button,
    .fill = FN_FieldGetCommandButton,
    .update = FN_FieldUpdateCommandButton,
    .draw = FN_Paint<FN_DrawButton>,
    .procedure = FN_CommandButtonWnd,
    .commands = {FN_BUTTON_CODES},
});

// Procedure and drawing are those of command buttons, and both ask for the class where a picture
// button differs. Only this class has a picture to load, free and repaint with its container.
const FN_CONTROL_CLASS picture_button_class({
    .ids = {classes::picturebutton},
    .kind = FN_CTLKIND::Button,
    .fill = FN_FieldGetPictureButton,
    .update = FN_FieldUpdatePictureButton,
    .load = FN_PictureLoad,
    .unload = FN_PictureFree,
    .draw = FN_Paint<FN_DrawButton>,
    .paint_with_container = FN_PictureFollowContainer,
    .procedure = FN_CommandButtonWnd,
    .commands = {FN_BUTTON_CODES},
});

} // namespace
