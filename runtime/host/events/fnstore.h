// The way from a live window back into the fields of its object. The stores are plain: no update follows.
#pragma once

#include "host/descriptors/fnctldata.h"

// Of a check box or a radio button, as BM_SETCHECK gives it.
void FN_CtlStoreChecked(FN_CTLDATA& ctl, uintptr_t state);

// The first is for edits and drop-down lists. The second also makes it the descriptor's text.
void FN_CtlStoreText(FN_CTLDATA& ctl, const std::u16string& text);
void FN_CtlStoreTextField(FN_CTLDATA& ctl, uint32_t field, std::u16string text);

void FN_CtlStoreVisible(FN_CTLDATA& ctl, bool visible);
void FN_CtlStoreWindowState(FN_CTLDATA& ctl, uintptr_t size_type); // SIZE_...

// Each takes the number of the first of its two fields. The first stores any pixels, the others what the
// window has; a position doesn't count the parent's toolbars. The fields of a minimised window go on telling
// the place to which it comes back.
void FN_CtlStorePixels(FN_CTLDATA& ctl, uint32_t first_field, int32_t across, int32_t down);
void FN_CtlStorePosition(FN_CTLDATA& ctl, uint32_t x);
void FN_CtlStoreSize(FN_CTLDATA& ctl, uint32_t width);
