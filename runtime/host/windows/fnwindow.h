// The life of window objects: they are opened, activated and closed here. README.md tells the road.
#pragma once

#include "host/descriptors/fnwndinfo.h"
#include "uis/uis_dock.h"
#include "ws/ws_position.h"

intptr_t FN_WindowWnd(WsWindow window, uint32_t number, uintptr_t wparam, intptr_t lparam);

// Default processing by the window's kind. It serves for any window of the engine's own classes.
KX_API intptr_t FN_WndProc(WsWindow window, uint32_t number, uintptr_t wparam, intptr_t lparam);

// --- Opening -----------------------------------------------------------------------------------------------

// Without a parent it chooses one by the window's type. For a response window it returns when that has
// closed.
[[nodiscard]] bool FN_WindowOpen(COB_THIS* ctx, OB_OBJECT* instance, WsWindow parent);

struct FN_SHEET_PLACE {
    int32_t window_list_position = FN_WINDOW_CREATION::ANY_POSITION;
    enums::arrangeopen arrangement = enums::arrangeopen::cascaded;
    UisPlacement docking = {}; // Only a docking frame looks at it.
};

// One of its sheets may stand for the frame.
[[nodiscard]] bool FN_SheetOpen(COB_THIS* ctx, OB_OBJECT* instance, WsWindow frame,
                                const FN_SHEET_PLACE& place);

// The work of WM_CREATE, which gives the window's descriptor. When the controls can't be made it destroys the
// window, and gives null.
FN_CTLREF FN_WindowOnCreate(WsWindow window, const WsCreation& creation);

// Registers and subclasses a container's new controls, and their own, as controls of the window object.
void FN_WindowInitControls(FN_CTLDATA& window, FN_CTLDATA& container);
void FN_WindowInitControl(FN_CTLDATA& window, FN_CTLDATA& ctl); // the rest, for one that is registered

// Tells all tabs, the container among them, that their window is complete, unless they have been told
// already.
void FN_SendTabInit(FN_CTLDATA& container);

void FN_WindowShow(COB_THIS* ctx, WsWindow window);

// The effect that the window's fields ask for; nothing without a style or without a time.
enum class FN_ANIMATION { Open, Close };
std::optional<WsAnimation> FN_WindowAnimation(const FN_CTLDATA& window, FN_ANIMATION which);
uint32_t FN_AnimationFlags(enums::windowanimationstyle style);

// Empties the three fields of the message object in which parameters travel between windows.
void FN_MessageClearParms(COB_THIS* ctx);

// --- Activation --------------------------------------------------------------------------------------------

void FN_WindowActivated(FN_CTLDATA& window); // Its keys are the task's from now on.

// Gives the frame the menu, keys and toolbars that are due when `activated`, which may be 0, becomes the
// active sheet. It is called for the sheet that wins and for the one that loses.
void FN_SheetActivate(FN_CTLDATA& sheet, WsWindow activated);

// While a response window is open, it and what has been opened over it are all that works. Enabling leaves
// out what another response window still keeps from the user. FN_ModalDisableOthers does nothing for any
// other window.
void FN_EnableOtherWindows(COB_THIS* ctx, WsWindow window, bool enable);
void FN_ModalDisableOthers(WsWindow window);

// --- Closing -----------------------------------------------------------------------------------------------

// Asks the window's script, its Rowboards and its child windows. True when one of them refuses.
bool FN_WindowCloseQuery(FN_CTLDATA& window, const WsMessage& message);

// The answer to WM_CLOSE. False when the window stays.
bool FN_WindowClose(FN_CTLDATA& window);

// Fires the close events of the window and of those that it owns, which will be destroyed next.
void FN_WindowClosing(WsWindow window);

void FN_WindowEndSession(FN_CTLDATA& window);

// Frees all that a destroyed window had, and ends the loop that waited for it. True when it was the last one.
bool FN_WindowOnNcDestroy(FN_CTLDATA& window);

// Takes a window object and all that it owns off the registry, and frees their descriptors. True when only
// DataStores are left there.
bool FN_WindowRelease(COB_THIS* ctx, WsWindow window);

// Stops the running scripts and has the windows close themselves; `silently`: no event is fired from now on.
void FN_CloseAllWindows(COB_THIS* ctx, bool silently);

// Ends all active objects at once and without events, as the session is ending.
void FN_DestroyAllWindows(COB_THIS* ctx);
