// Field updates. An assignment stores into the instance first; FN_FieldUpdate (h/obhost.h) then refreshes the
// descriptor, and has the updater of the object's class bring the live control into line. Here are the steps
// that many classes share.
//
// Every step sends messages, and so may run any script: the caller holds an FN_CTLREF.
#pragma once

#include "host/descriptors/fnctldata.h"

// --- Place and order ---------------------------------------------------------------------------------------

void FN_FieldUpdateVisible(FN_CTLDATA& ctl);
void FN_FieldUpdateEnabled(FN_CTLDATA& ctl);
void FN_FieldUpdateTabOrder(FN_CTLDATA& ctl);
void FN_FieldUpdateBringToTop(FN_CTLDATA& ctl);

// It applies all four of place and size, and leaves in them the units that their pixels give.
void FN_FieldUpdatePosition(FN_CTLDATA& ctl);

// --- Looks -------------------------------------------------------------------------------------------------

void FN_FieldUpdateFont(FN_CTLDATA& ctl);
void FN_FieldUpdatePointer(FN_CTLDATA& ctl);
void FN_FieldUpdateDragIcon(FN_CTLDATA& ctl);
void FN_FieldUpdateIcon(FN_CTLDATA& ctl);
void FN_FieldUpdateTextColor(FN_CTLDATA& ctl);
void FN_FieldUpdateBackColor(FN_CTLDATA& ctl);
void FN_FieldUpdateTransparency(FN_CTLDATA& ctl);
void FN_FieldUpdateWindowTransparency(FN_CTLDATA& ctl); // It corrects a field that is out of range.
void FN_FieldUpdateBorder(FN_CTLDATA& ctl);

// The first gives the window both styles of the descriptor, the others the bits under the mask of one.
void FN_FieldUpdateStyles(FN_CTLDATA& ctl);
void FN_FieldUpdateStyleBits(FN_CTLDATA& ctl, uint32_t mask);
void FN_FieldUpdateExStyleBits(FN_CTLDATA& ctl, uint32_t mask);

// Repaints the controls of a container that show its background.
void FN_RedrawTransparentChildren(WsWindow container);

// --- Contents ----------------------------------------------------------------------------------------------

void FN_FieldUpdateText(FN_CTLDATA& ctl);
void FN_FieldUpdateLimit(FN_CTLDATA& ctl);
void FN_FieldUpdateAccelerator(FN_CTLDATA& ctl);

// A window has at most one button in each role: the one that had it finds its field cleared.
void FN_FieldUpdateCancel(FN_CTLDATA& ctl);
void FN_FieldUpdateDefault(FN_CTLDATA& ctl);

// --- Telling -----------------------------------------------------------------------------------------------

void FN_NotifyCtlWinEvent(const FN_CTLDATA& ctl, uint32_t event); // EVENT_OBJECT_..., for assistive programs

// Raises the error for a field that can't change while the control lives. The field keeps its new value.
void FN_FieldNotAssignable(FN_CTLDATA& ctl, uint32_t field);
