// Help. A file goes to the desktop's opener, which knows nothing of topics and keywords; a plain text is
// shown as a tip.
#include "core/context/obentryname.h"
#include "host/descriptors/fnctlcall.h"
#include "host/windows/fnrelatives.h"
#include "os/os_desktop.h"
#include "shr/text/shr_text.h"
#include "ws/controls/tips/ws_tooltip.h"
#include "ws/ws_input.h"
#include "ws/ws_position.h"

namespace {

// A help window may be named behind a ">".
int16_t show_help(FnText file, enums::helpcommand command, std::optional<FnValue> subject) {
    const bool needs_subject = command == enums::helpcommand::topic || command == enums::helpcommand::keyword;
    return fn_status(needs_subject == subject.has_value() &&
                     os_open_document(shr_to_utf8(file.substr(0, file.find(u'>')))));
}

bool names_help_file(FnText text) {
    const std::u16string lower = ob_lowered(text);
    return (lower.ends_with(u".hlp") && lower != u".hlp") || lower.find(u".chm") != lower.npos ||
           lower.find(u"::/") != lower.npos;
}

int16_t show_popup_help(COB_THIS* ctx, FnText lent, OB_OBJECT* control, int32_t) {
    const FN_CTLREF ctl = FN_ActObjFromInstance(ctx, control);
    if (!ctl || !FN_ActObjFindByHwnd(ctx, ws_active_window()) || names_help_file(lent))
        return -1;
    const std::u16string text(lent);
    const WsToolInfo tip = {.rect = ws_window_rect(ctl->hwnd), .text = text.c_str()};
    return fn_status(ws_send(FN_GetTooltipWindow(ws_active_window()), TTM_SHOWTEXT, 0, ws_address(&tip)));
}

} // namespace

uint32_t fnShowHelp(COB_THIS* ctx, uint32_t) {
    return fn_call_outside(ctx, u"ShowHelp", show_help);
}

uint32_t fnShowPopupHelp(COB_THIS* ctx, uint32_t) {
    return fn_call_outside(ctx, u"ShowPopupHelp", show_popup_help);
}
