// Groups of radio buttons: those in one group box form one, and all others of a window or user object
// another. The buttons of a group have consecutive ids.
#pragma once

#include "host/descriptors/fnctldata.h"

// It lies in a radio button's class extension.
struct FN_RADIO_GROUP {
    static constexpr int32_t UNNUMBERED = -1;

    WsWindow group_box = 0;
    int32_t first_id = UNNUMBERED;
    int32_t last_id = UNNUMBERED;
};

// Forms the groups anew, from where the buttons and boxes lie now.
void FN_AssignRadioGroups(WsWindow container);

// Checks an automatic button and clears the other automatic ones of its group. True when it was checked.
bool FN_RadioGroupCheck(FN_CTLDATA& radio);

// The button to which an arrow key leads; 0 when there is none.
WsWindow FN_RadioGroupNext(FN_CTLDATA& radio, uintptr_t key);

// The checked button in the box, or else its first, of those that can have the focus; 0 when there is none.
WsWindow FN_RadioOfGroupBox(const FN_CTLDATA& box);
void FN_GroupBoxFocusRadio(const FN_CTLDATA& box); // passes the focus on to it
