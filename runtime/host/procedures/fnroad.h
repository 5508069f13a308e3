// The road that every message to a control takes. It ends at the first of these that answers:
//
//   1. what the control's class does in its own way;
//   2. what all classes do, as their traits say: keep the fields up to date, report the focus, erase, fade;
//   3. the shared step: keys, mnemonics, dragging, the user's activity, the repainting of transparent
//   controls;
//   4. the default path: the message's event, and unless the script has processed it, the window's own
//   procedure.
//
// Each stage may run scripts. The descriptor stays where it is meanwhile, but may be freed: it then has no
// window and no instance, and all that is done with it does nothing.
#pragma once

#include "host/descriptors/fnwndinfo.h"
#include "host/events/fnfire.h"

using FN_PROCEDURE = std::remove_pointer_t<WsWindowProc>;
using FN_ANSWER = std::optional<intptr_t>; // Without one the message goes on along the road.

// A message to a control, or to a part of one.
struct FN_CTLMESSAGE : WsMessage {
    FN_CTLDATA& ctl;
    WsWindowProc previous; // the window's own procedure
    FN_MESSAGE_MAP map = FN_MESSAGE_MAP::None;

    WsDc dc() const { return static_cast<WsDc>(wparam); }
    WsPoint mouse() const { return ws_unpack_point(lparam); }
    bool is_key(uint32_t key) const { return number == WM_KEYDOWN && wparam == key; }
    bool types(uint32_t key) const { return number == WM_CHAR && wparam == key; } // Tab, Enter or Escape
    bool is_stroke_of(uint32_t key) const {
        return wparam == key && (number == WM_KEYDOWN || number == WM_KEYUP || number == WM_CHAR);
    }
    bool asks_for_colors() const { return number >= WM_CTLCOLORMSGBOX && number <= WM_CTLCOLORSTATIC; }

    // Another message on the same way.
    FN_CTLMESSAGE as(uint32_t other, uintptr_t other_wparam = 0, intptr_t other_lparam = 0) const {
        return {{window, other, other_wparam, other_lparam}, ctl, previous, map};
    }

    intptr_t pass_on() const { return FN_CallOldWndProc(previous, *this); }
    intptr_t send_to_parent() const { return ws_send(ws_parent(ctl.hwnd), number, wparam, lparam); }
};

// What shows through a control that has a transparency.
enum class FN_FADING { Never, Text, OverParent, ErasedOverParent, OverBrush, WithChildren };

enum class FN_ERASING {
    ByItself,
    WithBackdrop, // A transparent control gets a brush of what lies behind it, and paints with that.
    ByEngine,     // The engine fills it with its brush, or with what lies behind it.
};

struct FN_CTLTRAITS {
    FN_ANSWER (*own_way)(const FN_CTLMESSAGE& message) = nullptr;
    FN_MESSAGE_MAP map = FN_MESSAGE_MAP::None;
    uint16_t focus_code = 0; // The parent gets it with the focus, and the next one at its loss; 0 is none.
    FN_FADING fading = FN_FADING::Never;
    FN_ERASING erasing = FN_ERASING::ByItself;
    bool applies_input_mode = false; // The user types into the window itself.
    bool takes_shared_step = true;
};

// The whole road.
intptr_t FN_CtlProcedure(const FN_CTLTRAITS& traits, const WsMessage& message);

// Its last two stages. The first is true when it has used the message up.
bool FN_CtlCommonMessage(const FN_CTLMESSAGE& message);
intptr_t FN_CtlDefaultPath(const FN_CTLMESSAGE& message);

// A brush of what FN_PaintBackdrop paints for the window.
WsOwned FN_CreateBackdropBrush(WsWindow window);

// For the answers that are none when they are 0.
inline FN_ANSWER FN_UnlessZero(intptr_t answer) {
    return answer ? FN_ANSWER(answer) : std::nullopt;
}

// Defines the window procedure of a class, from the members of its traits.
#define FN_CONTROL_PROCEDURE(name, ...)                                                                      \
    intptr_t name(WsWindow window, uint32_t number, uintptr_t wparam, intptr_t lparam) {                     \
        static constexpr FN_CTLTRAITS TRAITS = {__VA_ARGS__};                                                \
        return FN_CtlProcedure(TRAITS, {window, number, wparam, lparam});                                    \
    }
