// Message boxes.
#pragma once

#include "ws/ws_message.h"

#include <span>

// A style has at most one of each group.
constexpr uint32_t MB_OK = 0;
constexpr uint32_t MB_OKCANCEL = 1;
constexpr uint32_t MB_ABORTRETRYIGNORE = 2;
constexpr uint32_t MB_YESNOCANCEL = 3;
constexpr uint32_t MB_YESNO = 4;
constexpr uint32_t MB_RETRYCANCEL = 5;
constexpr uint32_t MB_TYPEMASK = 0xF;

constexpr uint32_t MB_ICONSTOP = 0x10;
constexpr uint32_t MB_ICONQUESTION = 0x20;
constexpr uint32_t MB_ICONEXCLAMATION = 0x30;
constexpr uint32_t MB_ICONINFORMATION = 0x40;
constexpr uint32_t MB_ICONMASK = 0xF0;

constexpr uint32_t MB_DEFBUTTON2 = 0x100;
constexpr uint32_t MB_DEFBUTTON3 = 0x200;
constexpr uint32_t MB_DEFMASK = 0xF00;

constexpr uint32_t MB_SYSTEMMODAL = 0x1000; // The box also stays above all windows.
constexpr uint32_t MB_TASKMODAL = 0x2000;   // It disables all the thread's windows, not only its owner.

constexpr uint32_t MB_RIGHT = 0x80000;
constexpr uint32_t MB_RTLREADING = 0x100000;

// The answers, which are also the ids of the buttons in every dialog.
enum WsAnswer : uint16_t { IDOK = 1, IDCANCEL, IDABORT, IDRETRY, IDIGNORE, IDYES, IDNO };

std::span<const WsAnswer> ws_message_box_buttons(uint32_t style); // in their order
std::u16string_view ws_answer_name(WsAnswer answer);              // what its button says

// Gives the button chosen; when the box had to end without a choice that is Cancel, No or Abort, if there is
// one. When no user is present, caption and text go to standard error and the default button is the answer at
// once: nothing is loaded, and no message is taken meanwhile.
WsAnswer ws_message_box(WsWindow owner, std::u16string_view text, std::u16string_view caption,
                        uint32_t style);
