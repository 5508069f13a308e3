// The classes of Rowboards and DataStores, which the row engine works.
#include "classes/instances/obcreate.h"
#include "host/creation/fncontrol.h"
#include "host/descriptors/fnactobj.h"
#include "host/descriptors/fnclassdata.h"
#include "host/descriptors/fnctlclass.h"
#include "host/descriptors/fnfillers.h"
#include "host/events/fnstore.h"
#include "host/procedures/fnkeys.h"
#include "host/procedures/fnroad.h"
#include "host/updates/fnupdaters.h"
#include "host/windows/fnassist.h"
#include "host/windows/fnbackground.h"
#include "ole/fnolewindow.h"
#include "rowboard/fnrowboard.h"
#include "rowboard/fnsettings.h"
#include "ws/ws_input.h"
#include "ws/ws_paint.h"
#include "ws/ws_position.h"
#include "ws/ws_screen.h"

using namespace events;

// Fills a Rowboard's descriptor. The switches become style bits, some of them standard window
// styles and some the engine's own from FN_ROWBOARD_DATA. FN_FieldUpdateRowboard lists the same
// switches in its FN_FieldUpdateStyles row, the resizable border aside.
void FN_FieldGetRB(FN_CTLDATA& ctl) {
    using Class = fields::rowboard;
    const FN_FILLER in(ctl, FN_ROWBOARD_CLASS, FN_CONTAINER_STYLE);
    in.read_common<Class>();
    ctl.text = in.text(Class::title);
    in.style_if(Class::titlebar, WS_CAPTION);
    in.style_if(Class::controlmenu, WS_SYSMENU);
    in.style_if(Class::minbox, WS_MINIMIZEBOX);
    in.style_if(Class::maxbox, WS_MAXIMIZEBOX);
    in.style_if(Class::hscrollbar, WS_HSCROLL);
    in.style_if(Class::vscrollbar, WS_VSCROLL);
    in.read_border<Class>(in.flag(Class::resizable));
    in.style_if(Class::hsplitscroll, FN_ROWBOARD_DATA::SPLIT_SCROLLING);
    in.style_if(Class::livescroll, FN_ROWBOARD_DATA::LIVE_SCROLLING);
    // Reading from right to left needs two bits, one in the style and one in the extended style,
    // and both depend on the same field.
    in.style_if(Class::righttoleft, FN_ROWBOARD_DATA::RIGHT_TO_LEFT);
    in.ex_style_if(Class::righttoleft, FN_EX_RIGHT_TO_LEFT);
    auto& board = FN_ClassData(ctl).get<FN_ROWBOARD_DATA>();
    board.data_object = in.text(Class::dataobject);
    board.toolbar_activation = in.integer(Class::richtexttoolbaractivation);
    FN_ClassData(ctl).get<FN_ICON_DATA>().name = FN_FieldGetIconName(in, Class::icon);
}

// A DataStore uses the same window class as a Rowboard and is told apart by the DATA_STORE bit. It
// reads no common fields and no border, only the name of its data object.
void FN_FieldGetDS(FN_CTLDATA& ctl) {
    ctl.className = FN_ROWBOARD_CLASS;
    ctl.style = FN_CONTAINER_STYLE | FN_ROWBOARD_DATA::DATA_STORE;
    FN_ClassData(ctl).get<FN_ROWBOARD_DATA>().data_object = ctl.fields().text(fields::datastore::dataobject);
}

namespace {

// If FN_RowboardCreateControl fails, the control still gets a window from FN_CreateEngineControl.
// Code that needs the engine therefore has to ask has_engine first.
WsWindow create_rowboard(FN_CTLDATA& ctl, WsCreation creation) {
    return FN_RowboardCreateControl(ctl, creation) ? ctl.hwnd : FN_CreateEngineControl(creation);
}

// Destroys the object held in the field, if there is one. Both classes call it on WM_DESTROY, each
// with the number of its own field.
void destroy_object_in(FN_CTLDATA& ctl, uint32_t field) {
    if (OB_OBJECT* object = ctl.fields().object(field))
        ob_destroy_obinst(ctl.context, object);
}

// Maps the engine's notification codes to events. Rowboards and DataStores share the table, so a
// row added here applies to both.
constexpr FN_EVENT_ROW ROWBOARD_CODES[] = {
    {0x100, kxm_rbnitemchange},
    {0x200, kxm_rbnitemvalidationerror},
    {0x300, kxm_rbnretrievestart},
    {0x301, kxm_rbnretrieveend},
    {0x302, kxm_rbnretrieverow},
    {0x400, kxm_rbnupdatestart},
    {0x401, kxm_rbnupdateend},
    {0x500, kxm_rbnlbuttondblclk},
    {0x501, kxm_rbnlbuttonclk},
    {0x502, kxm_rbnrbuttondblclk},
    {0x600, kxm_rbndberror},
    {0x601, kxm_rbnwserror},
    {0x700, kxm_rbnitemchangefocus},
    {0x800, kxm_rbnrowchange},
    {0x802, kxm_rbnrowchanging},
    {0x900, kxm_rbntabout},
    {0x901, kxm_rbnbacktabout},
    {0x902, kxm_rbntabupout},
    {0x903, kxm_rbntabdownout},
    {0x904, kxm_rbnprocessenter},
    {0x905, kxm_rbnkillfocus},
    {0x906, kxm_rbnsetfocus},
    {0x907, kxm_rbnmousemove},
    {0x909, kxm_rbnlbuttonup},
    {0x90A, kxm_rbnrbuttondown},
    {0x90B, kxm_rbnrbuttonup},
    {0x90C, kxm_rbnchanging},
    {0x90D, kxm_rbnhscroll},
    {0x90E, kxm_rbnvscroll},
    {0x90F, kxm_rbnsql},
    {0x910, kxm_rbnresize},
    {0x913, kxm_rbnprintstart},
    {0x914, kxm_rbnprintpage},
    {0x915, kxm_rbnprintend},
    {0x916, kxm_rbnkey},
    {0x917, kxm_rbndropdown},
    {0x918, kxm_rbngraphcreate},
    {0x919, kxm_rbnprintmarginchange},
    {0x922, kxm_rbnmessagetext},
    {0x933, kxm_rbnbuttonclicking},
    {0x934, kxm_rbnbuttonclicked},
    {0xA00, kxm_rbndragdrop, FN_DRAG_EVENTS},
    {0xC00, kxm_rbnhtmlcontextapplied},
    {0xC01, kxm_rbnexpanding},
    {0xC02, kxm_rbncollapsing},
    {0xC03, kxm_rbnexpanded},
    {0xC04, kxm_rbncollapsed},
    {0xC05, kxm_rbntreenodeselecting},
    {0xC06, kxm_rbntreenodeselected},
    {0xC10, kxm_rbnrichtextlimiterror},
    {0xC11, kxm_rbnrichtextcurrentstylechanged},
    {0xC12, kxm_rbnrichtextlosefocus},
};

// Serves notifications that are work for the host. For a mnemonic the character isn't in the
// notification and is fetched from the engine by a message; action code 1 reports that some
// control took it. The range of OLE codes includes both ends.
void serve_rowboard(FN_CTLDATA& ctl, uint16_t code) {
    if (code == FN_RBN_MNEMONIC) {
        if (FN_MnemonicDispatch(ctl, static_cast<char16_t>(ctl.send(FN_RBM_PENDING_MNEMONIC))))
            FN_RowboardSetActionCode(ctl, 1);
    } else if (code >= FN_RBN_FIRST_OLE && code <= FN_RBN_LAST_OLE) {
        FN_RowboardOleNotify(ctl, code);
    }
}

// Returns a script's result to the engine as the action code once the event has run. A result of 0
// sets no code by itself.
int32_t answer_engine(FN_CTLDATA& ctl, const WsMessage&, uint32_t event, int32_t result) {
    if (event == kxm_rbnprocessenter && ctl.is(classes::rowboard)) {
        const FN_WNDINFO* window = FN_ActObjWindowInfo(ctl.owner);
        // Enter in a Rowboard sets action code 1 when the window's declared default button is
        // visible. A nonzero result from the script is set afterwards and replaces it: result 2
        // leaves code 2, while result 0 leaves code 1.
        if (window && ws_is_visible(window->declared_default))
            FN_RowboardSetActionCode(ctl, 1);
    }
    if (result)
        FN_RowboardSetActionCode(ctl, result);
    return result;
}

// --- Rowboards ---------------------------------------------------------------------------------------------

template <void (*SET)(FN_CTLDATA&, int32_t)>
void tell_rowboard(FN_CTLDATA& ctl, uint32_t field) {
    // The setter is a template argument, which gives each instance the plain signature an update
    // row needs. The value is read straight from the field.
    SET(ctl, ctl.fields().integer(field));
}

void FN_FieldUpdateRowboard(FN_CTLDATA& ctl, uint32_t field) {
    using Class = fields::rowboard;
    // A new data object rebuilds the whole control, whereas the other rows change the existing
    // window.
    static constexpr FN_UPDATE_ROW ROWS[] = {
        {Class::transparency, {tell_rowboard<FN_RowboardSetTransparency>, FN_Repaint}},
        {{Class::titlebar, Class::controlmenu, Class::minbox, Class::maxbox, Class::hscrollbar,
          Class::vscrollbar, Class::hsplitscroll, Class::livescroll, Class::righttoleft},
         {FN_FieldUpdateStyles}},
        {Class::title, {FN_FieldUpdateText}},
        {Class::dataobject, {FN_CtlRecreateControl}},
        {Class::richtexttoolbaractivation, {tell_rowboard<FN_RowboardSetToolBarActivation>}},
        {Class::icon, {FN_FieldUpdateIcon}},
    };
    FN_UpdateControl<Class>(ctl, field, ROWS);
}

// The engine keeps its object in the window's first word. Without one the control is a plain window.
bool has_engine(const FN_CTLDATA& ctl) {
    return ws_window_word(ctl.hwnd, 0);
}

// The engine answers a key with 0 when it has used it, and a character with 0 when it hasn't.
FN_ANSWER rowboard_keys(const FN_CTLMESSAGE& message) {
    switch (message.number) {
    case WM_KEYDOWN:
        // Without an engine the key goes straight to the common handling. With one, a nonzero
        // reply means the key wasn't used, so the common handling gets it next. The answer is 0 in
        // both cases.
        if (!has_engine(message.ctl) || message.pass_on())
            FN_CtlCommonMessage(message);
        return 0;
    // Here a reply of 0 means unused, so the common handling is tried only then. The answer is 1
    // if either took the character.
    case WM_CHAR: return message.pass_on() || FN_CtlCommonMessage(message);
    case WM_SYSKEYDOWN: // Alt+Down drops the choices of a cell.
        // The parent is asked first, whatever the key is. Only a nonzero reply from it, or the
        // Down key, lets the message go on to the default path.
        return message.send_to_parent() || message.wparam == VK_DOWN ? FN_CtlDefaultPath(message) : 0;
    // With an engine the character goes directly to it. Without one the common handling comes
    // first, and what it doesn't take is passed on.
    case WM_SYSCHAR: return has_engine(message.ctl) || !FN_CtlCommonMessage(message) ? message.pass_on() : 0;
    // Escape is offered to the parent as an ordinary key press.
    case FN_RBM_ESCAPE: return FN_UnlessZero(message.as(WM_KEYDOWN, VK_ESCAPE).send_to_parent());
    default: return std::nullopt;
    }
}

// A Rowboard may have a title bar, and so be minimised, maximised and closed.
FN_ANSWER rowboard_frame(const FN_CTLMESSAGE& message) {
    FN_CTLDATA& ctl = message.ctl;
    switch (message.number) {
    case WM_PAINT:
        if (!ws_is_minimized(ctl.hwnd))
            return std::nullopt;
        // The temporary WsPaint lives until the end of this statement, so its device context stays
        // valid during the drawing.
        FN_PaintIconic(ctl.hwnd, WsPaint(ctl.hwnd).dc());
        return 0;
    // While minimised, a nonzero answer tells Windows that the background is done.
    case WM_ERASEBKGND: return FN_UnlessZero(ws_is_minimized(ctl.hwnd));
    case WM_QUERYDRAGICON: return OsHandle{ctl.bigIcon};
    case WM_GETMINMAXINFO: {
        // The default path fills in the limits first, and the maximum size is replaced after it.
        // The other way round the default would overwrite it.
        const intptr_t answer = FN_CtlDefaultPath(message);
        if (auto* limits = ws_record<WsMinMax>(message.lparam))
            limits->max_size = ws_client_rect(ws_parent(ctl.hwnd)).inset(-WS_BORDER_WIDTH).size();
        return answer;
    }
    case WM_SYSCOMMAND:
        // Windows uses the low four bits of a system command internally, so they are masked off
        // before the comparison.
        if ((message.wparam & SC_MASK) != SC_CLOSE)
            return std::nullopt;
        // A script's answer to the event takes precedence. Without one, closing only hides the
        // control: its visible state is stored as false and the window lives on.
        if (const FN_ANSWER answer = FN_WndFireMessageEvent(ctl, message, events::kxm_syscommand))
            return answer;
        FN_CtlStoreVisible(ctl, false);
        ws_show_window(ctl.hwnd, SW_HIDE);
        return 0;
    default: return std::nullopt;
    }
}

// Asks three sets of rules in turn: the messages handled here, then the keys, then the frame. The
// first answer wins, and an empty one leaves the message to the ordinary handling.
FN_ANSWER rowboard_way(const FN_CTLMESSAGE& message) {
    FN_CTLDATA& ctl = message.ctl;
    switch (message.number) {
    case WM_DESTROY:
        // Both icons are taken off the window before it goes, and then the object in the field is
        // destroyed. The empty answer lets the ordinary destruction follow.
        ctl.send(WM_SETICON, ICON_BIG);
        ctl.send(WM_SETICON, ICON_SMALL);
        destroy_object_in(ctl, fields::rowboard::object);
        return std::nullopt;
    case WM_MOUSEACTIVATE: // The click is delivered.
        // Without bringToTop a click doesn't activate the window; otherwise the ordinary handling
        // decides.
        return ctl.bringToTop ? std::nullopt : FN_ANSWER(MA_NOACTIVATE);
    case WM_GETOBJECT:
    case FN_RBM_GET_OBJECT:
    case FN_RBM_GET_CHILD_OBJECT: return FN_UnlessZero(FN_RowboardAccessible(ctl.hwnd, message.lparam));
    }
    const FN_ANSWER answer = rowboard_keys(message);
    return answer ? answer : rowboard_frame(message);
}

FN_CONTROL_PROCEDURE(FN_RowboardWnd, .own_way = rowboard_way, .map = FN_MESSAGE_MAP::Rowboard,
                     .fading = FN_FADING::OverParent)

const FN_CONTROL_CLASS rowboard_class({
    .ids = {classes::rowboard},
    .kind = FN_CTLKIND::Rowboard,
    .fill = FN_FieldGetRB,
    .create = create_rowboard,
    .update = FN_FieldUpdateRowboard,
    .procedure = FN_RowboardWnd,
    .commands = {ROWBOARD_CODES},
    .serve_command = serve_rowboard,
    .after_command = answer_engine,
});

// --- DataStores --------------------------------------------------------------------------------------------

void FN_FieldUpdateDataStore(FN_CTLDATA& ctl, uint32_t field) {
    // The data object is the one property whose change is acted on, and it rebuilds the control.
    if (field == fields::datastore::dataobject)
        FN_CtlRecreateControl(ctl);
}

// Answers every message itself, so none reaches the ordinary control handling. WM_NCDESTROY is
// passed on and the others take the default path.
FN_ANSWER data_store(const FN_CTLMESSAGE& message) {
    if (message.number == WM_DESTROY)
        destroy_object_in(message.ctl, fields::datastore::object);
    return message.number == WM_NCDESTROY ? message.pass_on() : FN_CtlDefaultPath(message);
}

// Uses the same message map as a Rowboard, as the same engine notifications arrive here.
FN_CONTROL_PROCEDURE(FN_DataStoreWnd, .own_way = data_store, .map = FN_MESSAGE_MAP::Rowboard)

const FN_CONTROL_CLASS data_store_class({
    .ids = {classes::datastore},
    .kind = FN_CTLKIND::Rowboard,
    .fill = FN_FieldGetDS,
    .create = create_rowboard,
    .update = FN_FieldUpdateDataStore,
    .procedure = FN_DataStoreWnd,
    .receive = FN_RowboardDataStoreMessage,
    .commands = {ROWBOARD_CODES},
    .serve_command = serve_rowboard,
    .after_command = answer_engine,
});

} // namespace
