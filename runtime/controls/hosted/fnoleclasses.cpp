// The classes of OLE controls and OLE custom controls.
#include "controls/drawn/fnpainters.h"
#include "host/creation/fncontrol.h"
#include "host/descriptors/fnclassdata.h"
#include "host/descriptors/fnctlclass.h"
#include "host/descriptors/fnfillers.h"
#include "host/procedures/fnroad.h"
#include "host/run/fnsession.h"
#include "host/updates/fnupdaters.h"
#include "ole/fninplace.h"
#include "ole/fnoledraw.h"
#include "ole/fnolesettings.h"
#include "ole/fnolewindow.h"
#include "rowboard/fnrowboard.h"
#include "ws/controls/buttons/ws_button.h"
#include "ws/ws_input.h"
#include "ws/ws_paint.h"

using namespace events;

namespace {

// Fills both OLE classes. The fields named through Both are read for either; the rest depend on
// the class, as the numbers of one class's own fields don't apply to the other.
void FN_FieldGetOleControl(FN_CTLDATA& ctl) {
    using Both = fields::omcontrol;
    using Document = fields::olecontrol;
    using Custom = fields::olecustomcontrol;
    // WS_CLIPCHILDREN keeps the host's painting off the child windows placed in it.
    const FN_FILLER in(ctl, WS_BUTTON_CLASS, FN_CONTROL_STYLE | WS_CLIPCHILDREN | BS_OWNERDRAW);
    auto& ole = FN_ClassData(ctl).get<FN_OLE_DATA>();
    ole.focus_rectangle = in.flag(Both::focusrectangle);
    ole.is_drag_target = in.flag(Both::isdragtarget);
    ole.binary_key = in.text(Both::binarykey);
    ole.binary_index = in.integer(Both::binaryindex);
    ole.display_name = in.text(Both::displayname);
    // Design mode holds whenever no runtime is active for the context.
    ole.design_mode = !FN_RtActive(ctl.context);
    if (ctl.is(classes::olecontrol)) {
        in.read_common<Document>();
        in.read_border<Document>(in.flag(Document::resizable));
        ole.activation = in.choice<enums::omactivation>(Document::activation);
        ole.display_type = in.choice<enums::omdisplaytype>(Document::displaytype);
        ole.contents_allowed = in.choice<enums::omcontentsallowed>(Document::contentsallowed);
        ole.link_update = in.choice<enums::omlinkupdateoptions>(Document::linkupdateoptions);
        ole.size_mode = in.choice<enums::sizemode>(Document::sizemode);
    } else {
        in.read_common<Custom>();
        in.read_border<Custom>();
        ole.alignment = in.alignment(Custom::alignment);
        // Only custom controls can act as the window's cancel or default button, so only they get
        // button data.
        FN_ClassData(ctl).get<FN_BUTTON_DATA>() = {in.flag(Custom::cancel), in.flag(Custom::default_), false};
    }
}

// With the runtime active, the window is created hidden whatever the style says; otherwise the
// mask is all ones and changes nothing. The creation record is a copy, so ctl.style keeps the
// visibility that was asked for.
WsWindow create_ole_control(FN_CTLDATA& ctl, WsCreation creation) {
    creation.style &= FN_RtActive(ctl.context) ? ~WS_VISIBLE : ~0u;
    return ws_create_window(creation);
}

void update_ole_visible(FN_CTLDATA& ctl, uint32_t field) {
    const bool custom = ctl.is(classes::olecustomcontrol);
    // A control that declares itself invisible at run time can't be shown by script: the field is
    // set back to false and the window is left alone.
    if (custom && KXROI_ControlGetInvisibleAtRuntime(ctl))
        return ctl.fields().set_flag(field, false);
    FN_FieldUpdateVisible(ctl);
    // The verb follows the style bit after FN_FieldUpdateVisible has run, so this call must stay
    // behind it.
    if (custom)
        KXROI_ControlDoVerb(ctl, ctl.style & WS_VISIBLE ? KXROI_VERB_SHOW : KXROI_VERB_HIDE);
}

void apply_ole_setting(FN_CTLDATA& ctl, uint32_t field) {
    if (field == fields::omcontrol::displayname)
        KXROI_ControlSetDisplayName(ctl, ctl.data<FN_OLE_DATA>().display_name);
    else
        FN_OleControlApplySetting(ctl, field);
}

// Tries the rows of the control's own class first. Fields they don't take go to the rows common to
// both classes and then to the handling shared by controls.
void FN_FieldUpdateOleControl(FN_CTLDATA& ctl, uint32_t field) {
    using Both = fields::omcontrol;
    using Document = fields::olecontrol;
    using Custom = fields::olecustomcontrol;
    static constexpr FN_UPDATE_ROW DOCUMENT_ROWS[] = {
        {FN_FIELD_SET::run(Document::activation, Document::sizemode), {apply_ole_setting}},
    };
    static constexpr FN_UPDATE_ROW CUSTOM_ROWS[] = {
        {Custom::default_, {FN_FieldUpdateDefault, KXROI_ControlAttributeChanged}},
        {Custom::cancel, {FN_FieldUpdateCancel, KXROI_ControlAttributeChanged}},
        {FN_FONT_FIELDS<Custom>, {FN_FieldUpdateFont, KXROI_ControlAttributeChanged}},
        {Custom::textcolor, {FN_FieldUpdateTextColor, KXROI_ControlAttributeChanged}},
        {Custom::backcolor, {FN_FieldUpdateBackColor, KXROI_ControlAttributeChanged}},
        {Custom::alignment, {KXROI_ControlAttributeChanged}},
    };
    static constexpr FN_UPDATE_ROW ROWS[] = {
        {Both::visible, {update_ole_visible}},
        {Both::focusrectangle, {FN_Repaint}},
        {{Both::isdragtarget, Both::displayname}, {apply_ole_setting}},
    };
    // The two tables have 1 and 6 rows and so are different array types. Naming FN_UPDATE_ROWS on
    // one side gives the conditional a common type.
    if (!FN_UpdateByRows(ctl, field,
                         ctl.is(classes::olecontrol) ? FN_UPDATE_ROWS(DOCUMENT_ROWS) : CUSTOM_ROWS))
        FN_UpdateControl<Both>(ctl, field, ROWS);
}

// Picks out the messages that child windows send to their parent. They are handed to
// FN_OleControlReflect before anything else in ole_control, so the switch there doesn't see them.
bool is_reflected(const FN_CTLMESSAGE& message) {
    switch (message.number) {
    // clang-format off
    case WM_COMMAND: case WM_NOTIFY: case WM_PARENTNOTIFY: case WM_HSCROLL: case WM_VSCROLL: case WM_DRAWITEM:
    case WM_MEASUREITEM: case WM_DELETEITEM: case WM_COMPAREITEM: case WM_VKEYTOITEM: case WM_CHARTOITEM:
        return true; // clang-format on
    default: return message.asks_for_colors();
    }
}

// Activates a document only when its activation setting is exactly this occasion. Custom controls
// and controls that are no longer alive are skipped.
void activate_on(FN_CTLDATA& ctl, enums::omactivation occasion) {
    if (ctl.alive() && ctl.is(classes::olecontrol) && ctl.data<FN_OLE_DATA>().activation == occasion)
        FN_OleControlActivate(ctl);
}

FN_ANSWER ole_control(const FN_CTLMESSAGE& message) {
    // The number is assigned by Windows at run time, so it can't be a case label and is compared
    // separately. Being static, it is registered on the first message only.
    static const uint32_t document_close = ws_register_message(FN_OLE_DOCUMENT_CLOSE);
    FN_CTLDATA& ctl = message.ctl;
    if (is_reflected(message))
        return FN_OleControlReflect(ctl, message);
    if (message.number == document_close && FN_OleControlIsDocument(ctl))
        FN_OleDeactivateInPlace(ctl.context, ctl.hwnd);

    switch (message.number) {
    case WM_SETFOCUS:
        FN_OleControlNoteFocus(ctl, true);
        // Activation can end the control's life, hence the second check before the focus is taken.
        activate_on(ctl, enums::omactivation::activateongetfocus);
        if (ctl.alive())
            FN_OleControlTakeFocus(ctl);
        // If the focus has moved elsewhere meanwhile, the message is answered here and the
        // ordinary focus handling is skipped.
        return ws_focus() == ctl.hwnd ? std::nullopt : FN_ANSWER(0);
    case WM_KILLFOCUS:
        if (FN_OleControlIsActive(ctl))
            ws_invalidate(ctl.hwnd);
        // A window inside the control still counts as the control's focus, so only a move outside
        // clears it.
        if (!ws_is_descendant(message.wparam, ctl.hwnd))
            FN_OleControlNoteFocus(ctl, false);
        break;
    case WM_LBUTTONDOWN:
        // A click on an inactive object first deactivates what is active in place, in Rowboards
        // and in OLE controls. An object that is already active is left as it is.
        if (!FN_OleControlIsActive(ctl)) {
            FN_RowboardOleDeactivate(ctl.context, ctl.hwnd);
            FN_OleDeactivateInPlace(ctl.context, ctl.hwnd);
        }
        // Once a drag has begun, the click neither activates the object nor goes further.
        if (FN_OleControlBeginDrag(ctl))
            return 0;
        activate_on(ctl, enums::omactivation::activateongetfocus);
        break;
    case WM_LBUTTONDBLCLK: activate_on(ctl, enums::omactivation::activateondoubleclick); break;
    // The window to deactivate comes in wparam and the message that prompted it in lparam. A close
    // is repeated only if the deactivation succeeded, and it is posted so that it runs after this
    // message is done.
    case FN_WM_OLE_RETRY_DEACTIVATE:
        if (FN_OleDeactivateInPlace(ctl.context, message.wparam, message.lparam) &&
            message.lparam == WM_CLOSE)
            ws_post(message.wparam, WM_CLOSE);
        break;
    case WM_SHOWWINDOW:
        // For WM_SHOWWINDOW a wparam of 0 means that the window is being hidden.
        if (!message.wparam)
            FN_OleWindowHidden(ctl.context, ctl.hwnd);
        break;
    case WM_SIZE: FN_OleControlPlaced(ctl); break;
    case FN_WM_OLE_NOTICE: FN_OleControlNotify(ctl, message.lparam); break;
    }
    return std::nullopt;
}

FN_CONTROL_PROCEDURE(FN_OleControlWnd, .own_way = ole_control, .map = FN_MESSAGE_MAP::Button)

constexpr FN_EVENT_ROW OLE_CODES[] = {
    {32, kxm_omndragenter},  {33, kxm_omndragwithin}, {34, kxm_omndragleave}, {35, kxm_omndragdrop},
    {36, kxm_omndatachange}, {37, kxm_omnviewchange}, {38, kxm_omnsave},      {39, kxm_omnrename},
    {40, kxm_omnclose},      {41, kxm_omnsaveobject},
};

// One record serves both classes, so its functions ask ctl.is() wherever documents and custom
// controls differ.
const FN_CONTROL_CLASS ole_control_class({
    .ids = {classes::olecontrol, classes::olecustomcontrol},
    .kind = FN_CTLKIND::Ole,
    .fill = FN_FieldGetOleControl,
    .create = create_ole_control,
    .update = FN_FieldUpdateOleControl,
    .load = FN_OleControlCreate,
    .unload = FN_OleControlDestroy,
    .draw = FN_PaintUnlessPressed<FN_OleControlShow>,
    .procedure = FN_OleControlWnd,
    .commands = {FN_BUTTON_CODES, OLE_CODES},
    .coloring = FN_COLORING::Background,
});

} // namespace
