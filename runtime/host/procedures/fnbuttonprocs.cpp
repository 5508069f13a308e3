// The procedures of buttons, static texts, pictures, group boxes and animations.
#include "controls/drawn/fnowner.h"
#include "controls/drawn/fnpicture.h"
#include "host/creation/fncontrol.h"
#include "host/events/fnnotify.h"
#include "host/events/fnstore.h"
#include "host/procedures/fnkeys.h"
#include "host/procedures/fnprocedures.h"
#include "host/procedures/fnradio.h"
#include "host/procedures/fnroad.h"
#include "host/windows/fnmicrohelp.h"
#include "numbers/classes.h"
#include "numbers/fields.h"
#include "ws/controls/animation/ws_animate.h"
#include "ws/controls/buttons/ws_button.h"
#include "ws/ws_input.h"
#include "ws/ws_paint.h"
#include "ws/ws_position.h"

namespace {

// --- Buttons -----------------------------------------------------------------------------------------------

FN_ANSWER check_box(const FN_CTLMESSAGE& message) {
    if (message.number == BM_SETCHECK)
        FN_CtlStoreChecked(message.ctl, message.wparam);
    return std::nullopt;
}

// An unchecked button would take the focus for a click. One that isn't automatic seems checked meanwhile.
FN_ANSWER focus_radio_button(const FN_CTLMESSAGE& message) {
    FN_CTLDATA& ctl = message.ctl;
    if (ctl.fields().flag(fields::radiobutton::automatic))
        return std::nullopt;
    FN_NotifyParent(ctl, FN_BN_SETFOCUS);
    message.as(BM_SETCHECK, BST_CHECKED).pass_on();
    const intptr_t answer = FN_CtlDefaultPath(message);
    message.as(BM_SETCHECK, ctl.fields().flag(fields::radiobutton::checked)).pass_on();
    return answer;
}

FN_ANSWER radio_button(const FN_CTLMESSAGE& message) {
    if (message.number == WM_MOVE)
        FN_AssignRadioGroups(ws_parent(message.window));
    return message.number == WM_SETFOCUS ? focus_radio_button(message) : check_box(message);
}

FN_ANSWER next_frame(const FN_CTLMESSAGE& message) {
    if (message.number != WM_TIMER || message.wparam != FN_PICTURE_TIMER)
        return std::nullopt;
    FN_PictureStartTimer(message.ctl);
    return 0;
}

FN_ANSWER command_button(const FN_CTLMESSAGE& message) {
    FN_CTLDATA& ctl = message.ctl;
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
    case WM_KILLFOCUS: FN_DefaultButtonFocusLost(ctl, message.wparam); break;
    case WM_PAINT: // The engine's own drawing fades by itself.
        if (is_drawn_by_engine()) {
            FN_CtlCommonMessage(message);
            return FN_CtlDefaultPath(message);
        }
        break;
    case WM_LBUTTONDBLCLK:
        if (is_drawn_by_engine()) {
            ctl.send(BM_SETSTATE, true);
            ctl.send(BM_SETSTATE, false);
        }
        break;
    }
    return ctl.is(classes::picturebutton) ? next_frame(message) : std::nullopt;
}

FN_ANSWER group_box(const FN_CTLMESSAGE& message) {
    switch (message.number) {
    case WM_MOVE:
    case WM_SIZE: FN_AssignRadioGroups(ws_parent(message.window)); break;
    case WM_SETFOCUS: FN_GroupBoxFocusRadio(message.ctl); break;
    case WM_ENABLE: ws_invalidate(message.window); return 1;
    case WM_NCHITTEST: {
        const intptr_t hit = FN_CtlDefaultPath(message);
        return hit == HTTRANSPARENT ? intptr_t{HTCLIENT} : hit;
    }
    }
    return std::nullopt;
}

// --- Texts and pictures ------------------------------------------------------------------------------------

// The frame's microhelp bar tells where a link leads while the pointer is over it.
void show_link_target(const FN_CTLMESSAGE& message) {
    constexpr uint32_t TIMER = 20;
    constexpr uint32_t TIMER_MS = 500;
    const std::u16string& url = message.ctl.data<FN_LINK_DATA>().url;
    const WsWindow link = message.window;
    if (message.number == WM_MOUSEMOVE) {
        if (!url.empty() && FN_SetMicroHelp(ws_top_level(link), url))
            ws_timer_set(link, TIMER, TIMER_MS);
        return;
    }
    const bool has_left = message.number == WM_TIMER && message.wparam == TIMER &&
                          !ws_window_rect(link).contains(ws_pointer_position());
    if ((has_left || message.number == WM_DESTROY) && ws_timer_kill(link, TIMER)) {
        const WsWindow frame = ws_top_level(link);
        if (url.starts_with(ws_stored_text(FN_FindChildByClass(frame, FN_MICROHELP_CLASS))))
            FN_SetMicroHelp(frame, {});
    }
}

FN_ANSWER static_text(const FN_CTLMESSAGE& message) {
    FN_CTLDATA& ctl = message.ctl;
    if (ctl.is(classes::statichyperlink))
        show_link_target(message);
    switch (message.number) {
    case WM_ENABLE:
        if (ctl.data<FN_STATIC_DATA>().disabled_look)
            ws_invalidate(ctl.hwnd);
        break;
    case WM_SETTEXT:
        FN_CtlStoreTextField(ctl, fields::statictext::text, std::u16string(ws_text(message.lparam)));
        ws_invalidate(ctl.hwnd);
        break;
    case WM_GETTEXT: return ws_answer_text(ctl.text, message.wparam, message.lparam);
    case WM_GETTEXTLENGTH: return ctl.text.size();
    case WM_ERASEBKGND: // A translucent text is blended with its background as it is drawn.
        return FN_UnlessZero(ctl.transparency > 0 && !FN_IsTransparent(ctl.backColor));
    case WM_NCPAINT: {
        const intptr_t answer = FN_CtlDefaultPath(message);
        if (ctl.alive())
            FN_StaticTextNCPaint(ctl);
        return answer;
    }
    }
    return std::nullopt;
}

FN_ANSWER picture(const FN_CTLMESSAGE& message) {
    if (message.ctl.is(classes::picturehyperlink))
        show_link_target(message);
    return next_frame(message);
}

FN_ANSWER graph(const FN_CTLMESSAGE& message) {
    return message.number == WM_ERASEBKGND ? FN_ANSWER(0) : std::nullopt;
}

// Its child plays the clip.
FN_ANSWER animation(const FN_CTLMESSAGE& message) {
    const uint16_t code = message.number == WM_COMMAND ? ws_high(message.wparam) : 0;
    if (code == ACN_START || code == ACN_STOP)
        FN_NotifyParent(message.ctl, code == ACN_START ? FN_ACN_START : FN_ACN_STOP);
    else if (message.asks_for_colors())
        return FN_UnlessZero(FN_CtlColorMessage(0, ws_parent(message.lparam), message.dc()));
    return std::nullopt;
}

constexpr FN_MESSAGE_MAP BUTTON_MAP = FN_MESSAGE_MAP::Button;

} // namespace

// clang-format off
FN_CONTROL_PROCEDURE(FN_CheckBoxWnd, .own_way = check_box, .map = BUTTON_MAP, .focus_code = FN_BN_SETFOCUS,
                     .fading = FN_FADING::Text, .erasing = FN_ERASING::WithBackdrop)
FN_CONTROL_PROCEDURE(FN_RadioButtonWnd, .own_way = radio_button, .map = BUTTON_MAP, .focus_code = FN_BN_SETFOCUS,
                     .fading = FN_FADING::Text, .erasing = FN_ERASING::WithBackdrop)
FN_CONTROL_PROCEDURE(FN_CommandButtonWnd, .own_way = command_button, .map = BUTTON_MAP,
                     .focus_code = FN_BN_SETFOCUS, .fading = FN_FADING::Text)
FN_CONTROL_PROCEDURE(FN_GroupBoxWnd, .own_way = group_box, .fading = FN_FADING::Text,
                     .erasing = FN_ERASING::ByEngine)
FN_CONTROL_PROCEDURE(FN_StaticTextWnd, .own_way = static_text, .map = BUTTON_MAP, .focus_code = FN_BN_SETFOCUS,
                     .erasing = FN_ERASING::ByEngine)
FN_CONTROL_PROCEDURE(FN_PictureWnd, .own_way = picture, .map = BUTTON_MAP, .focus_code = FN_BN_SETFOCUS)
FN_CONTROL_PROCEDURE(FN_GraphWnd, .own_way = graph, .map = BUTTON_MAP, .focus_code = FN_BN_SETFOCUS)
FN_CONTROL_PROCEDURE(FN_AnimationWnd, .own_way = animation, .map = BUTTON_MAP, .focus_code = FN_BN_SETFOCUS)
// clang-format on
