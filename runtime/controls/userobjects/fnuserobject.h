// Controls that scripts open and close while their window lives, and user objects of other modules' classes.
#pragma once

#include "host/descriptors/fnctldata.h"

// The procedure of the window class that custom user objects have.
intptr_t FN_UserCustomWnd(WsWindow window, uint32_t number, uintptr_t wparam, intptr_t lparam);

// Makes a control whose window has just been created the last of its parent's. When the parent has gone
// meanwhile, it ends the control instead and is false.
bool FN_UserObjectAttach(FN_CTLDATA& parent, const FN_CTLREF& ctl);

// Fires the constructors of such a control and of all that it holds, and has the tabs among them show their
// first pages. A page of a tab has that once.
void FN_ConstructControl(FN_CTLDATA& ctl);

// Fires the destructors, and destroys window and instance. One that is being closed already is left to that.
bool FN_UserObjectClose(FN_CTLDATA& ctl);

// Lists the children of a window, user object or tab in its field `control`.
void FN_CtlRebuildControlArray(FN_CTLDATA& container);

// Loads the module of an external user object, names its window class in the descriptor, and gives the style
// with which to create it. Without the module or the class it is an empty box.
uint32_t FN_ExternalObjectClass(FN_CTLDATA& ctl);
