// Firing: running the routine of an instance for a system event, with the arguments that the event has.
//
// Any of these can destroy any window and any instance. An event runs on a call level of its own, and its
// result has been taken out of the context when the call returns.
#pragma once

#include "engine/calls/rtroutine.h"
#include "host/events/fnmaps.h"
#include "numbers/events.h"

#include <optional>

constexpr uint32_t FN_STANDARD_EVENT = 0xFFFF; // in place of a system event: the routine has no arguments

struct FN_FIRED {
    // RT_NOT_OPENED: there is no script for it. RT_FAILED also: no instance, or events are suspended.
    RT_EXEC_RESULT status = RT_FAILED;
    int32_t value = 0; // what the script returned, if it ran

    bool ran() const { return status == RT_RAN; }
};

// The two parameters from which an event's arguments are made.
struct FN_EVENT_PARAMETERS {
    // A script can only give a text. Its numbers lead to no record, and give empty arguments.
    enum class Source { Native, Script };

    uintptr_t wparam = 0;
    intptr_t lparam = 0;
    Source source = Source::Native;
};

// --- By event ----------------------------------------------------------------------------------------------

// The class's script for a system event. The parameters also go to the message object.
KX_API FN_FIRED FN_TriggerEventByToken(COB_THIS* ctx, OB_OBJECT* instance, uintptr_t wparam, intptr_t lparam,
                                       uint32_t event);
// The same for the object of a window or of a descriptor.
FN_FIRED FN_WndTriggerEvent(WsWindow window, uintptr_t wparam, intptr_t lparam, uint32_t event);
FN_FIRED FN_CtlTriggerEvent(const FN_CTLDATA& ctl, uint32_t event, uintptr_t wparam = 0, intptr_t lparam = 0);

// A standard event, by its slot (numbers/slots.h).
KX_API FN_FIRED FN_TriggerEventByVtableId(COB_THIS* ctx, OB_OBJECT* instance, uint32_t vtable_id);

// Fires the constructor or destructor event on all controls of a window, or on a control and all that it
// holds. False for a page of a tab that doesn't get it: the constructor reaches each page once, when that has
// its controls, and the destructor only the pages that it has reached.
bool FN_FireEventTree(WsWindow window, uint32_t event);

// What the others stand on. It fires although events are suspended.
KX_API FN_FIRED FN_FireEvent(COB_THIS* ctx, OB_OBJECT* instance, const FN_EVENT_PARAMETERS& parameters,
                             uint32_t event, uint32_t vtable_id);

// --- By message --------------------------------------------------------------------------------------------

// Offers a message to the script for `event`, which may be FN_UNMAPPED, or else to that for kxm_other. It
// gives the answer when the script has processed the message.
std::optional<intptr_t> FN_WndFireMessageEvent(const FN_CTLDATA& ctl, const WsMessage& message,
                                               uint32_t event);

// It gives 0 without a procedure, and when the window is gone.
intptr_t FN_CallOldWndProc(WsWindowProc procedure, const WsMessage& message);

// --- The message object ------------------------------------------------------------------------------------

void FN_SetMessageParameters(COB_THIS* ctx, uintptr_t wparam, uintptr_t lparam);
void FN_ResetMessageResult(COB_THIS* ctx); // `processed` and `returnvalue`
