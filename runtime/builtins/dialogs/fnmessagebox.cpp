// The message box of scripts.
#include "builtins/values/fnformat.h"
#include "core/context/obcontext.h"
#include "engine/calls/fncall.h"
#include "host/descriptors/fnactobj.h"
#include "host/descriptors/fntask.h"
#include "host/windows/fnmessage.h"
#include "numbers/fields.h"
#include "ws/ws_input.h"
#include "ws/ws_position.h"

namespace {

constexpr int16_t NOT_SHOWN = -1;

// In the order of the enumerations `icon` and `button`; other values count as the first.
constexpr uint32_t ICONS[] = {MB_ICONINFORMATION, MB_ICONSTOP, MB_ICONEXCLAMATION, MB_ICONQUESTION, 0};
constexpr uint32_t BUTTON_SETS[] = {MB_OK,    MB_OKCANCEL,   MB_RETRYCANCEL, MB_ABORTRETRYIGNORE,
                                    MB_YESNO, MB_YESNOCANCEL};

thread_local bool box_is_open = false; // An event that runs under a box can't show another.

template <class Choice>
uint32_t chosen(std::span<const uint32_t> styles, std::optional<Choice> choice) {
    const auto index = static_cast<size_t>(choice.value_or(Choice{}));
    return styles[index < styles.size() ? index : 0];
}

bool reads_right_to_left(COB_THIS* ctx) {
    return ctx->taskinfo && FN_FIELDS{ctx, ctx->taskinfo->application}.flag(fields::application::righttoleft);
}

std::u16string text_of(COB_THIS* ctx, FnValue message) {
    if (message.type() == OB_STRING)
        return std::u16string(message.as<FnText>());
    char16_t formatted[256];
    FN_FormatData(ctx, &message.cell(), formatted, std::size(formatted));
    return formatted;
}

WsWindow owner_of_box(COB_THIS* ctx) {
    const FN_TASKINFO* task = ctx->taskinfo;
    return task && task->running && ws_is_visible(task->active_window) ? task->active_window : 0;
}

// It gives the position of the button pressed. The texts are copied, since events run meanwhile.
int16_t show_box(COB_THIS* ctx, FnText title, FnValue message, std::optional<enums::icon> icon,
                 std::optional<enums::button> buttons, std::optional<int16_t> default_button) {
    const std::u16string caption(title);
    const std::u16string text = text_of(ctx, message);
    uint32_t style = MB_TASKMODAL | chosen(ICONS, icon) | chosen(BUTTON_SETS, buttons);
    style |= default_button == 2 ? MB_DEFBUTTON2 : default_button == 3 ? MB_DEFBUTTON3 : 0;
    style |= reads_right_to_left(ctx) ? MB_RIGHT | MB_RTLREADING : 0;

    ws_send(ws_focus(), WM_CANCELMODE);
    ws_send(ws_capture(), WM_CANCELMODE);
    // Where nobody is present there is no box, and what a window asks at the end of the session is answered.
    if ((box_is_open && ws_user_is_present()) || ws_capture())
        return NOT_SHOWN;
    const bool outer = std::exchange(box_is_open, true);
    const WsAnswer answer =
        ob_wait_in(ctx, [&] { return FN_MessageBoxOwnedBy(owner_of_box(ctx), text, caption, style); });
    box_is_open = outer;

    const std::span<const WsAnswer> shown = ws_message_box_buttons(style);
    const auto pressed = std::ranges::find(shown, answer);
    return pressed == shown.end() ? NOT_SHOWN : static_cast<int16_t>(pressed - shown.begin() + 1);
}

} // namespace

uint32_t fnMessageBox(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, show_box);
}
