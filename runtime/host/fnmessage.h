// Message boxes, and the request that ends the thread's message loop.
#pragma once

#include <cstdint>
#include <optional>

constexpr uint32_t FN_BOX_STOP_ICON = 0x0010;
constexpr uint32_t FN_BOX_SYSTEM_MODAL = 0x1000;
constexpr uint32_t FN_BOX_TASK_MODAL = 0x2000;
constexpr uint32_t FN_BOX_OK = 1;

// Owned by the active window; gives the button chosen. Without a display, caption and text go to standard
// error and the answer is FN_BOX_OK.
uint32_t FN_MessageBox(const char16_t* text, const char16_t* caption, uint32_t style);

void FN_PostQuitMessage(int32_t exit_code);
std::optional<int32_t> FN_TakeQuitMessage(); // out of the thread's queue, with its exit code
