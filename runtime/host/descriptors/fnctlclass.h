// The classes of controls. All that the engine does in a way of its own for the controls of a system class
// stands in one row, beside the functions that the row names: in runtime/controls each family has a file.
// Defining a row at namespace scope enters it in the table, so nothing else has to name the class:
//
//     const FN_CONTROL_CLASS date_picker({
//         .ids = {classes::datepicker},
//         .fill = FN_FieldGetDatePicker,
//         ...
//     });
//
// What a row leaves out is done as for most classes, or not at all.
#pragma once

#include "host/descriptors/fnctldata.h"
#include "numbers/classes.h"
#include "ws/ws_records.h"

#include <array>
#include <span>

// The events of a run of codes, whose numbers follow each other as the codes do.
struct FN_EVENT_ROW {
    int32_t code;
    uint32_t event;
    uint32_t length = 1;
};
using FN_EVENT_ROWS = std::span<const FN_EVENT_ROW>;

// What of a control is painted in the colours that its fields tell.
enum class FN_COLORING {
    Nothing,
    Background,
    Text,  // and the background
    Field, // The same, but in the system's colours while it is disabled: it is edited or chosen from.
};

struct FN_CTLCLASS {
    static constexpr size_t MOST_IDS = 4;

    std::array<uint16_t, MOST_IDS> ids{}; // The classes that are alike in all of this, or nearly so.
    FN_CTLKIND kind = FN_CTLKIND::Other;

    // Reads the fields into the descriptor (fnfillers.h).
    void (*fill)(FN_CTLDATA& ctl) = nullptr;

    // Makes the window in a way of its own.
    WsWindow (*create)(FN_CTLDATA& ctl, WsCreation creation) = nullptr;

    // Gives a new window what the class data says. Without it, `load` does.
    void (*set_up)(FN_CTLDATA& ctl) = nullptr;

    // When a control is made anew, this takes over from its old window what no field tells.
    void (*take_over)(WsWindow from, FN_CTLDATA& to) = nullptr;

    // Brings the live control into line after an assignment to that field (host/updates/fnupdaters.h).
    void (*update)(FN_CTLDATA& ctl, uint32_t field) = nullptr;

    // What a control shows that the engine draws itself, or that hosts another one: called by FN_OwnerInit,
    // FN_OwnerFree and FN_OwnerDraw.
    void (*load)(FN_CTLDATA& ctl) = nullptr;
    void (*unload)(FN_CTLDATA& ctl) = nullptr;
    bool (*draw)(FN_CTLDATA& ctl, const WsDrawItem& item) = nullptr;

    // The part of an object in its container's painting into that DC, and in its scrolling. Drawing objects
    // have no window that would do it.
    void (*paint_with_container)(FN_CTLDATA& ctl, WsDc dc) = nullptr;
    void (*scroll_with_container)(FN_CTLDATA& ctl, WsPoint by) = nullptr;

    // The procedure that takes the place of the window's own (host/procedures/fnroad.h). Where the controls
    // of one class have several, `choose_procedure` gives it, or null to leave the window its own.
    WsWindowProc procedure = nullptr;
    WsWindowProc (*choose_procedure)(FN_CTLDATA& ctl) = nullptr;

    // The same for the two parts of a drop-down list.
    WsWindowProc edit_procedure = nullptr;
    WsWindowProc list_procedure = nullptr;

    // Takes a message for an object that has no window.
    void (*receive)(FN_CTLDATA& ctl, const WsMessage& message) = nullptr;

    // The item on which the pointer was at the last message, by its number in scripts; -1 without one.
    int32_t (*item_at_pointer)(FN_CTLDATA& ctl) = nullptr;

    // That number of an item that a notice tells of. Without it the items are counted.
    int32_t (*number_of_item)(FN_CTLDATA& ctl, uint32_t item) = nullptr;

    // For a control with pages. `lay_out_pages` moves them into its room, `turn_page` brings the next or the
    // previous one to the front, and `take_page_letter` the one whose tab marks the letter. These two are
    // false when there is no other page, and no such letter.
    void (*lay_out_pages)(FN_CTLDATA& ctl) = nullptr;
    bool (*turn_page)(FN_CTLDATA& ctl, bool backwards) = nullptr;
    bool (*take_page_letter)(FN_CTLDATA& ctl, char16_t letter) = nullptr;

    // The events of the codes that the control reports by WM_COMMAND or a scroll message, and by WM_NOTIFY.
    FN_EVENT_ROWS commands[2] = {};
    FN_EVENT_ROWS notices = {};

    // Gives the event of such a message where no table can, or FN_UNMAPPED.
    uint32_t (*map_event)(FN_CTLDATA& ctl, const WsMessage& message) = nullptr;

    // What a command asks for, whether it has an event or not.
    void (*serve_command)(FN_CTLDATA& ctl, uint16_t code) = nullptr;

    // Stores in the fields what the command tells, for the script of its event.
    void (*before_command)(FN_CTLDATA& ctl, const WsMessage& message, uint16_t code) = nullptr;

    // What follows that event. It takes the event's result, and gives the one that holds.
    int32_t (*after_command)(FN_CTLDATA& ctl, const WsMessage& message, uint32_t event,
                             int32_t result) = nullptr;

    // Does what is due before the event of a notice, and gives the event that is still to be fired. The code
    // in the record's head says which record it is.
    uint32_t (*before_notice)(FN_CTLDATA& ctl, intptr_t record, uint32_t event) = nullptr;

    // What follows that event, whose result it takes. It gives the answer to the notice.
    intptr_t (*after_notice)(FN_CTLDATA& ctl, intptr_t record, uint32_t event, intptr_t result) = nullptr;

    uint32_t input_mode_field = 0; // for controls in which the user types; 0: there is none
    FN_COLORING coloring = FN_COLORING::Nothing;
    bool worked_by_keys = true;      // A label's marked letter can lead to it.
    bool adds_double_clicks = false; // Its window class has none by itself.
};

class FN_CONTROL_CLASS {
public:
    explicit FN_CONTROL_CLASS(const FN_CTLCLASS& row);

private:
    const FN_CTLCLASS row_;
};

// An object that isn't a control has an empty row.
const FN_CTLCLASS& FN_ClassOf(uint16_t class_id);
inline const FN_CTLCLASS& FN_ClassOf(const FN_CTLDATA& ctl) {
    return FN_ClassOf(ctl.classId);
}

inline bool FN_IsEdit(const FN_CTLDATA& ctl) {
    return FN_ClassOf(ctl).kind == FN_CTLKIND::Edit;
}
inline bool FN_IsDropDown(const FN_CTLDATA& ctl) {
    return FN_ClassOf(ctl).kind == FN_CTLKIND::DropDown;
}
inline bool FN_IsDrawObject(const FN_CTLDATA& ctl) {
    return FN_ClassOf(ctl).kind == FN_CTLKIND::Drawing;
}

// --- What the engine draws itself --------------------------------------------------------------------------
// Other classes are left alone.

// Loads what the control shows, and again whenever that or its size changes.
KX_API void FN_OwnerInit(FN_CTLDATA& ctl);
void FN_OwnerFree(FN_CTLDATA& ctl);

// Draws the control, or one of its items, into the item's rectangle. False when it is not the engine's to
// draw.
KX_API bool FN_OwnerDraw(FN_CTLDATA& ctl, const WsDrawItem& item);
