// The toolbars that windows get from their menus, as the life of a window calls them. Every call takes a
// window object of any kind, and does nothing for one without toolbars.
#pragma once

#include "host/descriptors/fnctldata.h"

// Gives a new window the record that its kind has: its own, its frame's or none, with the application's
// settings and the renderer of its menu.
void FN_ToolBarAttach(FN_CTLDATA& window);

// Once the window has its menu: builds the groups from it, lays them out and makes room for them.
void FN_ToolBarBuild(FN_CTLDATA& window);

// The window's size has changed. A frame's client gets what the bars and the microhelp bar leave, unless the
// frame has other controls too. False when the window has no toolbars of its own to lay out.
bool FN_ToolBarLayOut(FN_CTLDATA& window);

void FN_WindowToolBarActivate(FN_CTLDATA& window, bool active); // for WM_NCACTIVATE

// Shows the tool set of the chosen window in the frame: its active sheet, or the frame itself.
void FN_ToolBarFollowSheet(FN_CTLDATA& frame, FN_CTLDATA& chosen);

// Gives the window's bars the colours that their menu has now.
void FN_ToolBarApplyColors(FN_CTLDATA& window);

void FN_ToolBarClosePopup(FN_CTLDATA& window);

// For WM_DESTROY, and for the window's last message.
void FN_ToolBarDestroyWindowGroups(FN_CTLDATA& window);
void FN_ToolBarDetach(FN_CTLDATA& window);

// Takes a WM_COMMAND that none of the window's controls has sent: it may be what a bar reports.
void FN_ToolBarCommand(const WsMessage& message);

bool FN_ToolBarIsFrameBar(const FN_CTLDATA& window);      // It is a frame that places its client itself.
WsRect FN_ToolBarDockThickness(const FN_CTLDATA& window); // Each member is what the bars take at that side.
