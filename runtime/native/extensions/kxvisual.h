// What the window system needs of a visual class whose native object owns its window. The object is the
// instance's underlying one. A fault in the module counts as no answer.
#pragma once

#include "kx_export.h"
#include "kxx.h"

#include <string>

struct COB_THIS;

std::u16string ObVexaWindowClassName(IKX_NativeObject* object); // It is empty without an answer.
KX_API kxWindow ObVexaCreateControl(IKX_NativeObject* object, uint32_t ex_style, const char16_t* text,
                                    uint32_t style, int32_t x, int32_t y, int32_t width, int32_t height,
                                    kxWindow parent, uintptr_t module);
// The system event that the message is for scripts, or KX_NO_INDEX.
KX_API uint16_t ObVexaGetEventID(IKX_NativeObject* object, kxWindow window, uint32_t message,
                                 uintptr_t wparam, intptr_t lparam);

// Has the module draw a class without an instance. The result is the module's, or 0 when nothing was drawn.
KX_API int32_t DrawVexaObject(COB_THIS* ctx, kxDeviceContext dc, int32_t x, int32_t y, int32_t width,
                              int32_t height, uint16_t group, uint16_t handle, uintptr_t first,
                              uintptr_t second, uintptr_t third, uint32_t first_flag, uint32_t second_flag,
                              uintptr_t last);
