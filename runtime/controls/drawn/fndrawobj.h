// Drawing objects: lines, ovals and rectangles. They have no window; their container paints them in the order
// of its control array. A line's x and y are where it begins, and its width and height where it ends.
#pragma once

#include "host/descriptors/fnctldata.h"

KX_API void FN_DrawLine(FN_CTLDATA& ctl, WsDc dc);
KX_API void FN_DrawRectangle(FN_CTLDATA& ctl, WsDc dc); // also ovals and round rectangles

// It reaches the controls that lie over the object too, since they may show it through.
void FN_DrawObjInvalidate(FN_CTLDATA& ctl);

// Each shows its change at once. Places and sizes are pixels.
void FN_DrawObjShow(FN_CTLDATA& ctl, bool write_field);
void FN_DrawObjHide(FN_CTLDATA& ctl, bool write_field);
void FN_DrawObjMove(FN_CTLDATA& ctl, WsPoint place, bool write_fields);
void FN_DrawObjResize(FN_CTLDATA& ctl, WsSize size, bool write_fields);
