// The classes of Ink edits and Ink pictures, which host a component each.
#include "controls/edits/fnedit.h"
#include "host/creation/fncontrol.h"
#include "host/descriptors/fnclassdata.h"
#include "host/descriptors/fnctlclass.h"
#include "host/descriptors/fnfillers.h"
#include "host/events/fnnotify.h"
#include "host/procedures/fnroad.h"
#include "host/updates/fnupdaters.h"
#include "ole/fnink.h"
#include "ws/controls/buttons/ws_button.h"
#include "ws/controls/text/ws_edit.h"
#include "ws/ws_input.h"

using namespace events;

namespace {

// The part of the filling that Ink edits and Ink pictures share. Class supplies the field numbers,
// so both field lists must use the same names for these properties. The filler is handed back so
// that the caller can go on to read the fields that only its own class has.
template <class Class>
FN_FILLER fill_ink(FN_CTLDATA& ctl) {
    // The host window is an owner-drawn button; the component's own window is a child of it.
    const FN_FILLER in(ctl, WS_BUTTON_CLASS, FN_CONTROL_STYLE | BS_OWNERDRAW);
    in.read_common<Class>();
    in.read_border<Class>();
    FN_ClassData(ctl).get<FN_PEN_DATA>() = {
        .ignore_pressure = in.flag(Class::ignorepressure),
        .antialiased = in.flag(Class::inkantialiased),
        .color = in.color(Class::inkcolor),
        .height = in.integer(Class::inkheight),
        .width = in.integer(Class::inkwidth),
        .transparency = in.integer(Class::inktransparency),
        .tip = in.choice<enums::inkpentip>(Class::pentip),
    };
    return in;
}

// The component gets all of the class's own fields but border and tip. Neither class is in the tab ring.
template <class Class, uint32_t LAST>
void update_ink(FN_CTLDATA& ctl, uint32_t field) {
    // The runs depend on the numbering of the fields: one goes from just after the transparency to
    // the back colour, the other from just after the border style to LAST. A field placed inside
    // either range is sent to the component without a row of its own. Transparency and enabled
    // have separate rows because the host window must be updated too, before the component.
    static constexpr FN_UPDATE_ROW ROWS[] = {
        {Class::taborder},
        {Class::transparency, {FN_FieldUpdateTransparency, FN_InkApplyField}},
        {Class::enabled, {FN_FieldUpdateEnabled, FN_InkApplyField}},
        {FN_FIELD_SET::run(Class::transparency + 1, Class::backcolor), {FN_InkApplyField}},
        {FN_FIELD_SET::run(Class::borderstyle + 1, LAST), {FN_InkApplyField}},
    };
    FN_UpdateControl<Class>(ctl, field, ROWS);
}

// The child takes the focus, and hands it back through no window when it wants that reported.
FN_ANSWER ink_picture(const FN_CTLMESSAGE& message) {
    FN_CTLDATA& ctl = message.ctl;
    // The component is resized with the host, and the message still goes on to the ordinary
    // handling.
    if (message.number == WM_SIZE)
        FN_InkResize(ctl);
    if (message.number != WM_SETFOCUS && message.number != WM_KILLFOCUS)
        return std::nullopt;
    const WsWindow child = ws_first_child(ctl.hwnd);
    // For WM_SETFOCUS this is the window that loses the focus, for WM_KILLFOCUS the one that gets
    // it. It is null when there is no such window.
    const WsWindow other = message.wparam;
    if (message.number == WM_KILLFOCUS) {
        // Focus that moves to the component's own window hasn't left the control, so no loss is
        // reported.
        if (!child || other != child)
            FN_NotifyParent(ctl, ctl.is(classes::inkedit) ? FN_INK_EDIT_KILLFOCUS : FN_BN_KILLFOCUS);
    } else if (!other || !child) {
        FN_NotifyParent(ctl, FN_INK_SETFOCUS);
    } else if (ws_focus() != child) {
        // Moving the focus on sends this window a WM_KILLFOCUS that names the child, which the
        // test above keeps silent. So a plain Tab or click into the control doesn't report a loss
        // on its way to the child.
        ws_set_focus(child);
    }
    return std::nullopt;
}

// --- Ink edits ---------------------------------------------------------------------------------------------

void FN_FieldGetInkEdit(FN_CTLDATA& ctl) {
    using Class = fields::inkedit;
    const FN_FILLER in = fill_ink<Class>(ctl);
    // Only these two members are set; the others of FN_EDIT_DATA keep what they hold. The Ink
    // settings below are replaced as a whole.
    auto& edit = FN_ClassData(ctl).get<FN_EDIT_DATA>();
    edit.limit = in.integer(Class::limit);
    edit.display_only = in.flag(Class::displayonly);
    // Scroll bars, alignment and reading order are kept as style bits in the Ink data instead of
    // being put on the host window.
    FN_ClassData(ctl).get<FN_INK_EDIT_DATA>() = {
        .factoid = in.text(Class::factoid),
        .mode = in.choice<enums::inkmode>(Class::inkmode),
        .insert_as_text = in.flag(Class::insertastext),
        .recognition_timer = in.long_value(Class::recognitiontimer),
        .use_mouse = in.flag(Class::usemouseforinput),
        .edit_style = in.bits_if(Class::hscrollbar, WS_HSCROLL) | in.bits_if(Class::vscrollbar, WS_VSCROLL) |
                      FN_EditAlignment(in.alignment(Class::alignment)),
        .edit_ex_style = in.bits_if(Class::righttoleft, WS_EX_RTLREADING | WS_EX_LEFTSCROLLBAR),
    };
}

void FN_FieldUpdateInkEdit(FN_CTLDATA& ctl, uint32_t field) {
    // The vertical scroll bar is the last field that is passed on to the component.
    update_ink<fields::inkedit, fields::inkedit::vscrollbar>(ctl, field);
}

// Handles the mouse and the background for Ink edits and leaves size and focus to ink_picture,
// which serves both classes.
FN_ANSWER ink_edit(const FN_CTLMESSAGE& message) {
    switch (message.number) {
    case WM_ERASEBKGND: return 0;
    case WM_RBUTTONDOWN: // The host has fired the event already, unless the component is hidden.
        if (message.ctl.transparency > 0)
            return std::nullopt;
        [[fallthrough]];
    // The result is turned round: 0 is answered when the common handling took the click, 1 when it
    // didn't. Either way the message ends here.
    case WM_LBUTTONDOWN: return !FN_CtlCommonMessage(message);
    default: return ink_picture(message);
    }
}

FN_CONTROL_PROCEDURE(FN_InkEditWnd, .own_way = ink_edit, .map = FN_MESSAGE_MAP::Button)

constexpr FN_EVENT_ROW INK_EDIT_CODES[] = {
    {EN_CHANGE, kxm_enchange},
    {FN_EN_MODIFIED, kxm_inkemodified},
    {FN_INK_SETFOCUS, kxm_bnsetfocus},
    {FN_INK_EDIT_KILLFOCUS, kxm_bnkillfocus},
    {FN_DRAG_CODES, kxm_bndragdrop, FN_DRAG_EVENTS},
};

// The loss of focus has a code of its own, FN_INK_EDIT_KILLFOCUS, sent by ink_picture for this
// class and mapped to its event in INK_EDIT_CODES. Changing one without the other would lose the
// event.
const FN_CONTROL_CLASS ink_edit_class({
    .ids = {classes::inkedit},
    .fill = FN_FieldGetInkEdit,
    .update = FN_FieldUpdateInkEdit,
    .load = FN_InkInit,
    .draw = FN_InkDraw,
    .procedure = FN_InkEditWnd,
    .commands = {FN_BUTTON_CODES, INK_EDIT_CODES},
});

// --- Ink pictures ------------------------------------------------------------------------------------------

void FN_FieldGetInkPicture(FN_CTLDATA& ctl) {
    using Class = fields::inkpicture;
    const FN_FILLER in = fill_ink<Class>(ctl);
    // The tip here is the text of the tooltip property; the shape of the pen's tip is in
    // FN_PEN_DATA, filled by fill_ink.
    FN_ClassData(ctl).get<FN_INK_PICTURE_DATA>() = {
        .auto_erase = in.flag(Class::autoerase),
        .collection_mode = in.choice<enums::inkcollectionmode>(Class::collectionmode),
        .dynamic_rendering = in.flag(Class::dynamicrendering),
        .edit_mode = in.choice<enums::inkpiceditmode>(Class::editmode),
        .eraser_mode = in.integer(Class::erasermode),
        .eraser_width = in.integer(Class::eraserwidth),
        .high_contrast = in.flag(Class::highcontrastink),
        .ink_enabled = in.flag(Class::inkenabled),
        .margin = {in.integer(Class::marginx), in.integer(Class::marginy)},
        .picture_file = in.text(Class::picturefilename),
        .tip = in.text(Class::korvtiptext),
        .size_mode = in.choice<enums::displaysizemode>(Class::picturesizemode),
    };
}

void FN_FieldUpdateInkPicture(FN_CTLDATA& ctl, uint32_t field) {
    update_ink<fields::inkpicture, fields::inkpicture::picturesizemode>(ctl, field);
}

// Uses ink_picture directly, so clicks and background erasing take the ordinary way, unlike in Ink
// edits.
FN_CONTROL_PROCEDURE(FN_InkPictureWnd, .own_way = ink_picture, .map = FN_MESSAGE_MAP::Button)

constexpr FN_EVENT_ROW INK_PICTURE_CODES[] = {
    {FN_INK_SETFOCUS, kxm_bnsetfocus},
    {FN_DRAG_CODES, kxm_bndragdrop, FN_DRAG_EVENTS},
};

const FN_CONTROL_CLASS ink_picture_class({
    .ids = {classes::inkpicture},
    .fill = FN_FieldGetInkPicture,
    .update = FN_FieldUpdateInkPicture,
    .load = FN_InkInit,
    .draw = FN_InkDraw,
    .procedure = FN_InkPictureWnd,
    .commands = {FN_BUTTON_CODES, INK_PICTURE_CODES},
});

} // namespace
