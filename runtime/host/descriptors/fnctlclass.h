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

    // These are for the controls that the engine draws itself, or that host another one (fnowner.h).
    void (*load)(FN_CTLDATA& ctl) = nullptr;
    void (*unload)(FN_CTLDATA& ctl) = nullptr;
    bool (*draw)(FN_CTLDATA& ctl, const WsDrawItem& item) = nullptr;

    // The procedure that takes the place of the window's own (host/procedures/fnroad.h). The second chooses
    // it where the controls of one class have several, and gives null to leave the window its own.
    WsWindowProc procedure = nullptr;
    WsWindowProc (*choose_procedure)(FN_CTLDATA& ctl) = nullptr;

    // The events of the codes that the control reports by WM_COMMAND or a scroll message, and by WM_NOTIFY.
    FN_EVENT_ROWS commands[2] = {};
    FN_EVENT_ROWS notices = {};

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
