// List boxes and drop-down lists, with and without pictures. Items count from 0 here, and from 1 in scripts.
#pragma once

#include "host/descriptors/fnctlclass.h"

// What the two families do alike, each under numbers of its own.
struct FN_LIST_MESSAGES {
    uint32_t add;
    uint32_t insert;
    uint32_t remove;
    uint32_t reset;
    uint32_t count;
    uint32_t find;
    uint32_t select;
    uint32_t select_by_text;
    uint32_t text;
    uint32_t text_length;
    uint32_t set_data;
    uint32_t height;
    uint32_t set_height;
    uint32_t picture_width_field; // The height and the mask colour follow it.
};
const FN_LIST_MESSAGES& FN_ListMessages(const FN_CTLDATA& list);

std::u16string FN_ListItemText(const FN_CTLDATA& list, intptr_t item); // It is empty for a wrong item.

// A drop-down list's item becomes its text. An index that isn't there changes nothing.
void FN_CtlStoreItemText(FN_CTLDATA& ctl, intptr_t index);

// Makes the items, and a drop-down list's field, high enough for the pictures.
void FN_ListFitPictures(FN_CTLDATA& list);

// The procedures of a drop-down list's parts.
intptr_t FN_DropDownEditWnd(WsWindow window, uint32_t number, uintptr_t wparam, intptr_t lparam);
intptr_t FN_DropDownListWnd(WsWindow window, uint32_t number, uintptr_t wparam, intptr_t lparam);

// There is room for the widest item.
void FN_DropDownSetWidth(FN_CTLDATA& list);
void FN_ListBoxSetHorizontalExtent(FN_CTLDATA& list);

// The items fit again after a change of their font, their pictures or the scroll bars.
void FN_ListMeasure(FN_CTLDATA& list);

// The item, counted from 1, on which the pointer was at the last message; -1 beyond the last one.
int32_t FN_ListBoxHitTestAtCursor(FN_CTLDATA& list);
