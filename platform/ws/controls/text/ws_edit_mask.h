// The class "KXEDIT126": an edit of one line whose text keeps to a mask. It answers all messages of
// ws_edit.h, and can have spin buttons or a calendar that drops down. ws_mask.h describes the masks.
//
// The operations are for the window's own thread. They answer false, 0 or nothing for any other window.
#pragma once

#include "shr/values/shr_datetime.h"
#include "ws/controls/text/ws_edit.h"
#include "ws/ws_window.h"

#include <variant>

constexpr char16_t WS_EDIT_MASK_CLASS[] = u"KXEDIT126";

enum WsMaskKind : uint32_t {
    WS_MASK_NONE,
    WS_MASK_TEXT,
    WS_MASK_NUMBER,
    WS_MASK_DATE,
    WS_MASK_TIME,
    WS_MASK_DATETIME,
    WS_MASK_DECIMAL,
};

constexpr uint32_t WS_MASK_AUTO_SKIP = 0x01; // Filling the last place posts the window a Tab key.
constexpr uint32_t WS_MASK_SPIN = 0x02;
constexpr uint32_t WS_MASK_DISPLAY_ONLY = 0x04;
constexpr uint32_t WS_MASK_CODE_TABLE = 0x08;
constexpr uint32_t WS_MASK_CALENDAR = 0x20; // It counts only for dates, and without spin buttons.

// The creation parameter. Any text may be null, and all are copied.
struct WsEditMaskCreation {
    const char16_t* mask = nullptr;
    uint32_t kind = WS_MASK_TEXT;
    const char16_t* code_table = nullptr; // "shown<tab>value/shown<tab>value/"
    const char16_t* range = nullptr;      // "least~most", which bounds spinning; either may be left out
    double increment = 0;                 // What the mask can't show of it is cut off. 0 counts as 1.
    uint32_t flags = 0;
};

// A text without its mask's literals, a number as plain text, or a date and time.
using WsMaskValue = std::variant<std::u16string, ShrDateTime>;

enum WsMaskCalendarColor : uint32_t {
    WS_MASK_CALENDAR_TEXT,
    WS_MASK_CALENDAR_TITLE_TEXT,
    WS_MASK_CALENDAR_TRAILING_TEXT,
    WS_MASK_CALENDAR_BACK,
    WS_MASK_CALENDAR_TITLE_BACK,
    WS_MASK_CALENDAR_COLORS
};

constexpr uint32_t WS_SPIN_BY_CODE_TABLE = 0x8000000;

// The value is kept as far as the new mask can show it. A mask that is refused changes nothing.
bool shr_editmask_set_mask(WsWindow window, const char16_t* mask, uint32_t kind);

uint32_t shr_editmask_kind(WsWindow window);                        // WsMaskKind
std::optional<WsMaskValue> shr_editmask_value(WsWindow window);     // A date that doesn't exist is no value.
bool shr_editmask_set_value(WsWindow window, const char16_t* text); // without WM_SETTEXT
bool shr_editmask_set_auto_skip(WsWindow window, bool auto_skip);
// The colour holds where the parent answers with no brush.
bool shr_ctl_set_back_color(WsWindow window, WsColor back);

// The range is what the spin buttons step through.
bool shr_editmask_add_spin(WsWindow window);
bool shr_editmask_remove_spin(WsWindow window);
bool shr_editmask_set_spin_range(WsWindow window, double increment, const char16_t* range,
                                 const char16_t* code_table, uint32_t flags);

bool shr_editmask_add_calendar(WsWindow window);
bool shr_editmask_remove_calendar(WsWindow window);
bool shr_editmask_align_calendar(WsWindow window, bool align_right);
// The index is a WsMaskCalendarColor.
bool shr_editmask_set_calendar_color(WsWindow window, WsColor color, uint32_t index);
