// The maps from messages and notifications to the system events of numbers/events.h.
#pragma once

#include "host/descriptors/fnctlclass.h"
#include "numbers/events.h"

constexpr uint32_t FN_UNMAPPED = 0xFFFF; // There is no event for it.

// Below WM_USER a message means the same to all. From there on each family of windows has its own map.
enum class FN_MESSAGE_MAP { None, Custom, Button, DropDown, Edit, ListBox, Rowboard };

// Windows and user objects have the custom events.
uint32_t FN_MessageEvent(uint32_t message, FN_MESSAGE_MAP map = FN_MESSAGE_MAP::Custom);

// For what a control of that class reports: the first takes the code of a WM_COMMAND or a scroll message, the
// second that of a WM_NOTIFY.
uint32_t FN_CommandEvent(uint16_t class_id, uint16_t code);
uint32_t FN_NotifyEvent(uint16_t class_id, int32_t code);

// The codes of WM_COMMAND that the engine makes beside those of the window layer's controls.
enum FN_COMMAND_CODE : uint16_t {
    FN_BN_SETFOCUS = 16, // All that use the buttons' map have its focus codes.
    FN_BN_KILLFOCUS = 17,
    FN_SBN_SETFOCUS = 19,
    FN_SBN_KILLFOCUS = 20,
    FN_CBN_MODIFIED = 19,
    FN_REN_MODIFIED = 7,
    FN_EN_MODIFIED = 1548,
    FN_DRAG_CODES = 90, // Drop, enter, leave and within, for the kinds without such codes of their own.
    FN_INK_EDIT_KILLFOCUS = 312,
    FN_INK_SETFOCUS = 514,
    FN_ACN_START = 680,
    FN_ACN_STOP = 681,
};

// --- Events that several classes have ----------------------------------------------------------------------

constexpr uint32_t FN_DRAG_EVENTS = 4; // Drop, enter, leave and within follow each other everywhere.

inline constexpr FN_EVENT_ROW FN_BUTTON_CODES[] = {
    {0, events::kxm_bnclicked},   {1, events::kxm_bnpaint},      {2, events::kxm_bnhilite},
    {3, events::kxm_bnunhilite},  {4, events::kxm_bndisable},    {5, events::kxm_bndoubleclicked},
    {16, events::kxm_bnsetfocus}, {17, events::kxm_bnkillfocus}, {18, events::kxm_bndragdrop, FN_DRAG_EVENTS},
};

inline constexpr FN_EVENT_ROW FN_PLAIN_DRAG_CODES[] = {{FN_DRAG_CODES, events::kxm_dragdrop, FN_DRAG_EVENTS}};
