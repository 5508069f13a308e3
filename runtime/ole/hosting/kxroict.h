// OLE controls as scripts, windows and modules call them. A result is 0 or packed (floor/kxroicodes.h),
// unless it is said to be raw: a code, or a flag. The control may be null.
#pragma once

#include "com/com_transfer.h"
#include "kx_export.h"
#include "ole/hosting/kxroirequests.h"

class KXOLECONTROL;
using KXROICONTROL = KXOLECONTROL;

// --- Life and settings -------------------------------------------------------------------------------------

KX_API int32_t KXROI_ControlCreate(const KXROI_CONTROLCREATE& request, KXROICONTROL** out);
KX_API int32_t KXROI_ControlDestroy(KXROICONTROL* control);
KX_API int32_t KXROI_ControlClear(KXROICONTROL* control);

KX_API int32_t KXROI_ControlSetDisplayName(KXROICONTROL* control, const char16_t* name); // raw
KX_API int32_t KXROI_ControlSetDisplayType(KXROICONTROL* control, enums::omdisplaytype type);
KX_API int32_t KXROI_ControlSetContentsAllowed(KXROICONTROL* control, enums::omcontentsallowed contents);
KX_API int32_t KXROI_ControlSetLinkUpdateOptions(KXROICONTROL* control, enums::omlinkupdateoptions options);
KX_API int32_t KXROI_ControlSetSizeMode(KXROICONTROL* control, enums::sizemode mode);
KX_API int32_t KXROI_ControlSetResizeFlag(KXROICONTROL* control, bool is_resized);
KX_API int32_t KXROI_ControlSetIsDropTarget(KXROICONTROL* control, bool is_target);
// The object's own code comes back when it is told of attributes.
KX_API int32_t KXROI_ControlAttributeChanged(KXROICONTROL* control, uint32_t field);
KX_API int32_t KXROI_ControlDisplayAsDefault(KXROICONTROL* control, bool is_default);

// --- Questions ---------------------------------------------------------------------------------------------

using KXROI_QUESTION = int32_t(KXROICONTROL* control, bool* out);
KX_API KXROI_QUESTION KXROI_ControlGetOKToSetFocus, KXROI_ControlGetInvisibleAtRuntime;
KX_API KXROI_QUESTION KXROI_ControlEatsEscape, KXROI_ControlEatsReturn, KXROI_ControlHasBinary; // raw

KX_API int32_t KXROI_ControlGetIUnknown(KXROICONTROL* control, KX_UNKNOWN** out); // raw

// --- Contents ----------------------------------------------------------------------------------------------

KX_API int32_t KXROI_ControlInsert(KXROICONTROL* control, const KXROI_INSERT& request);
KX_API int32_t KXROI_ControlInsertClass(KXROICONTROL* control, std::u16string_view prog_id,
                                        const KXROI_PLACE& place);
KX_API int32_t KXROI_ControlOpen(KXROICONTROL* control, const KXROI_OPEN& request);
KX_API int32_t KXROI_ControlSave(KXROICONTROL* control);
KX_API int32_t KXROI_ControlSaveAs(KXROICONTROL* control, const KXROI_PLACE& place);
KX_API int32_t KXROI_ControlSaveAsDirect(KXROICONTROL* control, const KXROI_PLACE& place);
KX_API int32_t KXROI_ControlGetBinary(KXROICONTROL* control, std::string* bytes); // These two are raw.
KX_API int32_t KXROI_ControlSetBinary(KXROICONTROL* control, std::string_view bytes);
KX_API int32_t KXROI_ControlUpdateLinksDialog(KXROICONTROL* control);

KX_API int32_t KXROI_ControlClipboardCopy(KXROICONTROL* control);
KX_API int32_t KXROI_ControlClipboardCut(KXROICONTROL* control);
KX_API int32_t KXROI_ControlClipboardPaste(KXROICONTROL* control);
KX_API int32_t KXROI_ControlClipboardPasteLink(KXROICONTROL* control);
KX_API int32_t KXROI_ControlClipboardPasteSpecial(KXROICONTROL* control, WsWindow owner);
// 0 tells of a copy, the category 1 of a drag that was given up, and 2 of a move.
KX_API int32_t KXROI_ControlDoDragDrop(KXROICONTROL* control);

KX_API int32_t KXROI_ControlShow(KXROICONTROL* control, const KXROI_SHOW& request);

// --- Activation --------------------------------------------------------------------------------------------

KX_API int32_t KXROI_ControlActivate(KXROICONTROL* control, const KXROI_ACTIVATION& request);
KX_API int32_t KXROI_ControlDoVerb(KXROICONTROL* control, int32_t verb);
KX_API int32_t KXROI_ControlUIActivate(KXROICONTROL* control);
KX_API int32_t KXROI_ControlUIDeactivate(KXROICONTROL* control);
KX_API int32_t KXROI_ControlInPlaceDeactivate(KXROICONTROL* control);
KX_API int32_t KXROI_ControlSelect(KXROICONTROL* control, const KXROI_VERBMENU& request);

KX_API int32_t KXROI_ControlInPlaceWindowActivated(KXROICONTROL* control, KXROI_BORDER window, bool active);
KX_API int32_t KXROI_ControlInPlaceResizeBorder(KXROICONTROL* control, KXROI_BORDER window,
                                                const WsRect& border);
KX_API bool KXROI_ControlInPlaceTranslateAccel(KXROICONTROL* control, const WsMessage& message);
KX_API bool KXROI_ControlPointInIPWindow(KXROICONTROL* control, WsPoint in_document);
KX_API bool KXROI_ControlReflectMessage(KXROICONTROL* control, const WsMessage& message, intptr_t* answer);

// --- For the row engine ------------------------------------------------------------------------------------
// They answer as built-in functions do. The first reads the name of a method, a count and an array of
// arguments.

KX_API uint32_t KXROI_ControlInvokeKXMethod(KXROICONTROL* control, COB_THIS* ctx);
KX_API uint32_t KXROI_ControlGetPropertyForRB(KXROICONTROL* control, COB_THIS* ctx, const char16_t* name);
