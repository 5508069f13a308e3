// The keyboard in a window's controls: the Tab key, mnemonics, and the default and cancel buttons.
#pragma once

#include "host/descriptors/fnwndinfo.h"

// Tab, the arrows of radio buttons, and whatever the parent takes. True when the key is used up.
bool FN_CtlKeyDown(FN_CTLDATA& ctl, const WsMessage& message);

// The first of these alone, also for a window that has the focus itself.
bool FN_TabKey(FN_CTLDATA& ctl, uintptr_t key);

// For a key that a window of foreign code in the control has got: it leads on, presses the form's buttons and
// finds marked letters as from any control, unless that window wants it. True when it is used up.
bool FN_KeyOut(FN_CTLDATA& ctl, const WsMessage& message);

// Ctrl+Tab turns the page of the tab round a control, or else of its window's first one.
bool FN_CtrlTabNextPage(FN_CTLDATA& ctl);

// Looks in the control's window for the one that the character stands for, gives it the focus, and presses it
// if it is a button. A label leads to the next control. True when there is one.
bool FN_MnemonicDispatch(FN_CTLDATA& ctl, char16_t character);

// --- Default buttons ---------------------------------------------------------------------------------------

// Enter presses the window's default button, and Escape its cancel button. True when one was pressed.
bool FN_DefaultButtonKey(FN_CTLDATA& window, uintptr_t key);

bool FN_WindowHasDefaultButton(WsWindow control); // one that Enter would press

// Sets a button's field `default`, and shows it.
void FN_SetButtonDefault(WsWindow button, bool is_default);

// In a window that declares a default button, whichever button has the focus takes its place.
void FN_DefaultButtonFocusGot(FN_CTLDATA& button);
void FN_DefaultButtonFocusLost(FN_CTLDATA& button, WsWindow next);

// When a control has ended, the next one that wants to can be its window's default or cancel button.
void FN_ButtonRolesEnd(WsWindow owner, WsWindow control);

// --- Drop-downs --------------------------------------------------------------------------------------------

// Closes the lists that the window's drop-downs and Rowboards have open.
void FN_CloseDropDowns(WsWindow window);
