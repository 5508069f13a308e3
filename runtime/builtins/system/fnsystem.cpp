// The application's run: its command line and its time, errors of its own, and a word to the user.
#include "builtins/values/fnformat.h"
#include "core/context/objapi.h"
#include "engine/calls/fncall.h"
#include "host/events/fnfire.h"
#include "host/run/fntask.h"
#include "host/windows/fnmessage.h"
#include "numbers/enums.h"
#include "numbers/fields.h"
#include "numbers/slots.h"
#include "os/os_thread.h"

#include <algorithm>
#include <thread>

uint32_t fnCommandParm(COB_THIS* ctx, uint32_t) {
    return fn_return(ctx, ctx->taskinfo ? FnText(ctx->taskinfo->command_line) : FnText());
}

uint32_t fnCPU(COB_THIS* ctx, uint32_t) {
    return fn_return(ctx,
                     static_cast<int32_t>(os_tick_ms() - (ctx->taskinfo ? ctx->taskinfo->start_tick : 0)));
}

uint32_t fnSleep(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, [](int32_t seconds) -> int16_t {
        std::this_thread::sleep_for(std::chrono::seconds(std::max(seconds, 0)));
        return 1;
    });
}

// --- Errors ------------------------------------------------------------------------------------------------

static OB_OBJECT* application_of(COB_THIS* ctx) {
    return ctx->taskinfo ? ctx->taskinfo->application : nullptr;
}

uint32_t fnSignalError(COB_THIS* ctx, uint32_t) {
    rt_call_error_callback(ctx, nullptr, false);
    FN_FireEvent(ctx, application_of(ctx), {}, FN_STANDARD_EVENT, slots::application::on_systemerror);
    return fn_return(ctx, int16_t{1});
}

// The text is copied, since the event's script can change the variable that lends it.
uint32_t fnSignalErrorMsg(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, [&](int16_t number, FnText text) -> int16_t {
        rt_user_error(ctx, number, std::u16string(text).c_str(), true);
        return 1;
    });
}

uint32_t fnPopulateError(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, [&](int16_t number, const char16_t* text) -> int16_t {
        ctx->error_flags |= RT_RAW_LOCATION;
        rt_user_error(ctx, number, text, false);
        ctx->error_flags &= ~RT_RAW_LOCATION;
        return 1;
    });
}

// --- Message boxes -----------------------------------------------------------------------------------------

// These follow the enumerations `icon` and `button`; other values count as the first.
static constexpr uint32_t ICONS[] = {MB_ICONINFORMATION, MB_ICONSTOP, MB_ICONEXCLAMATION, MB_ICONQUESTION, 0};
static constexpr uint32_t BUTTON_SETS[] = {MB_OK,    MB_OKCANCEL,   MB_RETRYCANCEL, MB_ABORTRETRYIGNORE,
                                           MB_YESNO, MB_YESNOCANCEL};

template <class Choice>
static uint32_t chosen(std::span<const uint32_t> styles, std::optional<Choice> choice) {
    const auto index = static_cast<size_t>(choice.value_or(Choice{}));
    return styles[index < styles.size() ? index : 0];
}

// The position of the button pressed.
static int16_t show_box(COB_THIS* ctx, const char16_t* title, FnValue message,
                        std::optional<enums::icon> icon, std::optional<enums::button> buttons,
                        std::optional<int16_t> default_button) {
    uint32_t style = MB_TASKMODAL | chosen(ICONS, icon) | chosen(BUTTON_SETS, buttons);
    style |= default_button == 2 ? MB_DEFBUTTON2 : default_button == 3 ? MB_DEFBUTTON3 : 0;
    if (application_of(ctx) && ob_get_int_field(ctx, application_of(ctx), fields::application::righttoleft))
        style |= MB_RIGHT | MB_RTLREADING;

    char16_t formatted[256];
    if (message.type() != OB_STRING)
        FN_FormatData(ctx, &message.cell(), formatted, std::size(formatted));
    const WsAnswer answer =
        FN_MessageBox(message.type() == OB_STRING ? message.as<const char16_t*>() : formatted, title, style);
    const std::span<const WsAnswer> shown = ws_message_box_buttons(style);
    const auto pressed = std::ranges::find(shown, answer);
    return static_cast<int16_t>(pressed == shown.end() ? 1 : pressed - shown.begin() + 1);
}

uint32_t fnMessageBox(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, show_box);
}
