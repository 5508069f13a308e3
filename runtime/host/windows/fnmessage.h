// Message boxes.
#pragma once

#include <cstdint>
#include <span>

// A style has at most one of each group.
constexpr uint32_t FN_BOX_OK_ONLY = 0;
constexpr uint32_t FN_BOX_OK_CANCEL = 1;
constexpr uint32_t FN_BOX_ABORT_RETRY_IGNORE = 2;
constexpr uint32_t FN_BOX_YES_NO_CANCEL = 3;
constexpr uint32_t FN_BOX_YES_NO = 4;
constexpr uint32_t FN_BOX_RETRY_CANCEL = 5;

constexpr uint32_t FN_BOX_STOP_ICON = 0x10;
constexpr uint32_t FN_BOX_QUESTION_ICON = 0x20;
constexpr uint32_t FN_BOX_EXCLAMATION_ICON = 0x30;
constexpr uint32_t FN_BOX_INFORMATION_ICON = 0x40;

constexpr uint32_t FN_BOX_SECOND_IS_DEFAULT = 0x100;
constexpr uint32_t FN_BOX_THIRD_IS_DEFAULT = 0x200;

constexpr uint32_t FN_BOX_SYSTEM_MODAL = 0x1000;
constexpr uint32_t FN_BOX_TASK_MODAL = 0x2000;

constexpr uint32_t FN_BOX_RIGHT_TO_LEFT = 0x180000; // the reading order and the alignment

enum FN_BUTTON : uint32_t {
    FN_BOX_OK = 1,
    FN_BOX_CANCEL,
    FN_BOX_ABORT,
    FN_BOX_RETRY,
    FN_BOX_IGNORE,
    FN_BOX_YES,
    FN_BOX_NO
};
std::span<const FN_BUTTON> FN_BoxButtons(uint32_t style); // in their order

// Owned by the active window; gives the button chosen. Without a display, caption and text go to standard
// error and the answer is the default button, at once: no message is taken meanwhile.
FN_BUTTON FN_MessageBox(const char16_t* text, const char16_t* caption, uint32_t style);
