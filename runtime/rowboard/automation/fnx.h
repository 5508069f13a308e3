// What a server for testing applications calls in order to see and work their windows. All goes by handles,
// on the thread of the windows.
//
// A buffer's length counts the terminator, which is always written. Unless more is said, a function that
// fills one gives the text's full length, and the others 1 or -1.
#pragma once

#include "kx_export.h"
#include "shr/values/shr_datetime.h"
#include "ws/ws_window.h"

class KX_UNKNOWN;
struct RtcCharacterFormat;

// --- Windows and menus -------------------------------------------------------------------------------------

KX_API int32_t FNX_IsKorvObject(WsWindow window); // 1 or 0
KX_API int32_t FNX_ObjectClassName(WsWindow window, char16_t* buffer, int32_t length);
KX_API int32_t FNX_ObjectIUnknown(WsWindow window, KX_UNKNOWN** object); // of an OLE control
KX_API int32_t FNX_GetMenuString(WsMenu menu, uint32_t id, char16_t* buffer, int32_t length); // 1 or 0

// --- Rowboards ---------------------------------------------------------------------------------------------

KX_API int32_t FNX_RowboardDescribe(WsWindow window, const char16_t* paths, char16_t* buffer, int32_t length);
KX_API int32_t FNX_RowboardGetBandAtPointer(WsWindow window, char16_t* buffer, int32_t length);
KX_API int32_t FNX_RowboardGetObjectAtPointer(WsWindow window, char16_t* buffer, int32_t length);

// A window that is no Rowboard gives 0.
KX_API WsWindow FNX_RowboardGetChild(WsWindow window, const char16_t* column);
KX_API int16_t FNX_RowboardGetCurrentColumn(WsWindow window);
KX_API int32_t FNX_RowboardGetCurrentRow(WsWindow window);
KX_API int32_t FNX_RowboardGetRowCount(WsWindow window);

// They fail for a column of another type, and for a null.
KX_API int32_t FNX_RowboardGetItemString(WsWindow window, int32_t row, int16_t column, char16_t* buffer,
                                         int16_t length);
KX_API int32_t FNX_RowboardGetItemDateTime(WsWindow window, int32_t row, int16_t column, ShrDateTime* value);
KX_API int32_t FNX_RowboardGetItemNumber(WsWindow window, int32_t row, int16_t column, double* value);

// The format is a `saveastype`, and the file is in UTF-16.
KX_API int32_t FNX_RowboardSaveAs(WsWindow window, int32_t format, const char16_t* file, int32_t with_titles);
KX_API int32_t FNX_RowboardSelectRow(WsWindow window, int32_t row, int32_t selected);
KX_API int32_t FNX_RowboardSetAllEvents(WsWindow window); // Also those without a script are reported.
KX_API int32_t FNX_RowboardSetCurrentColumn(WsWindow window, int16_t column);
KX_API int32_t FNX_RowboardSetCurrentRow(WsWindow window, int32_t row);

// --- Rich text ---------------------------------------------------------------------------------------------
// They give the control's answer. Lines and columns count from 1; the bands are 1 header, 2 footer, 3 detail.

KX_API int32_t FNX_RteLineCount(WsWindow window);
KX_API int32_t FNX_RteLineLength(WsWindow window, int32_t line);
KX_API int32_t FNX_RteGetLine(WsWindow window, int32_t line, char16_t* buffer,
                              int32_t length); // The caret goes there.
KX_API int32_t FNX_RteGetSelection(WsWindow window, int32_t* start_line, int32_t* start_column,
                                   int32_t* end_line, int32_t* end_column);
KX_API int32_t FNX_RteGetCharFormat(WsWindow window, RtcCharacterFormat* format);
KX_API int32_t FNX_RteGetCurrentBand(WsWindow window);
KX_API int32_t FNX_RteSetCurrentBand(WsWindow window, int32_t band);

// With an end of 0, 0 it only moves the caret.
KX_API int32_t FNX_RteSetSelection(WsWindow window, int32_t start_line, int32_t start_column,
                                   int32_t end_line, int32_t end_column);
