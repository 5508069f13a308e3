// For modules and tools that hold OLE objects of their own: what they ask of controls, of dispatchers and of
// storages beyond what the engine itself does with them.
//
// A result is 0 or packed (ole/floor/kxroicodes.h), unless it is said to be raw: a code, or a flag. Controls,
// dispatchers and storages may be null.
#pragma once

#include "ole/client/kxroidsp.h"
#include "ole/hosting/kxoleclassinfo.h"
#include "ole/hosting/kxroict.h"
#include "ole/storages/kxroistg.h"

// --- Settings of a control ---------------------------------------------------------------------------------

KX_API int32_t KXROI_ControlSetIROIClientSite(KXROICONTROL* control, IROIControlSite* site);
KX_API int32_t KXROI_ControlGetIROIControlSite(KXROICONTROL* control, IROIControlSite** out);
KX_API int32_t KXROI_ControlSetNotify(KXROICONTROL* control, KXROI_CALLBACK callback, void* data); // raw
KX_API int32_t KXROI_ControlGetDisplayType(KXROICONTROL* control, enums::omdisplaytype* out);
KX_API int32_t KXROI_ControlGetContentsAllowed(KXROICONTROL* control, enums::omcontentsallowed* out);
KX_API int32_t KXROI_ControlGetLinkUpdateOptions(KXROICONTROL* control, enums::omlinkupdateoptions* out);
KX_API int32_t KXROI_ControlDrawMode(KXROICONTROL* control, bool draws_natural);
KX_API int32_t KXROI_ControlWindowAttributeChanged(KXROICONTROL* control,
                                                   uint32_t field); // These two are raw.
KX_API int32_t KXROI_ControlFreezeEvents(KXROICONTROL* control, bool freeze);

// --- Its class and its object ------------------------------------------------------------------------------

KX_API KXROI_QUESTION KXROI_ControlGetIsOCX, KXROI_ControlGetIsButton, KXROI_ControlGetIsExclusive,
    KXROI_ControlGetIsTriState, KXROI_ControlCanPaste, KXROI_ControlCanPasteLink,
    KXROI_ControlCanPasteSpecial;

KX_API int32_t KXROI_ControlUserClassName(KXROICONTROL* control, std::u16string* out); // raw
KX_API int32_t KXROI_ControlsysGetOleIDataObject(KXROICONTROL* control, IDataObject** out);
KX_API int32_t KXROI_ControlGetDispatcher(KXROICONTROL* control, KXROIDISPATCHER** out); // It is only lent.
KX_API int32_t KXROI_ControlGetDispatchObInst(KXROICONTROL* control, COB_THIS* ctx, OB_OBJECT** out);

KX_API int32_t KXROI_ControlBrowseClass(KXROICONTROL* control, WsWindow owner);
KX_API int32_t KXROI_ControlListBox(KXROICONTROL* control, const KXOLE_LIST_REQUEST& request);
KX_API int32_t KXROI_ControlEnumSyntax(KXROICONTROL* control, std::vector<std::u16string>* declarations);
KX_API int32_t KXROI_ControlRunHelp(KXROICONTROL* control); // raw

// --- Its contents and their activation ---------------------------------------------------------------------

KX_API int32_t KXROI_ControlDialog(WsWindow owner, KXROI_INSERTCHOICE* choice);
// A script's class that is named gets the events of the new object.
KX_API int32_t KXROI_ControlInsertFromDialogResult(KXROICONTROL* control, const KXROI_INSERTCHOICE& choice,
                                                   COB_THIS* ctx = nullptr, OB_CLASS_KEY script_class = 0);
KX_API int32_t KXROI_ControlInvalidate(KXROICONTROL* control); // raw
KX_API int32_t KXROI_ControlAddVerbsToMenu(KXROICONTROL* control, const KXROI_VERBMENU& request);
KX_API int32_t KXROI_ControlInPlaceSetObjectRects(KXROICONTROL* control, const WsRect& position,
                                                  const WsRect& clip);
KX_API bool KXROI_ControlTranslateAccelerator(KXROICONTROL* control, const WsMessage& message);

// --- Dispatchers -------------------------------------------------------------------------------------------

// An OLEObject with the same connection, which nobody holds yet.
KX_API int32_t KXROI_DispatcherCreateObInst(KXROIDISPATCHER* dispatcher, COB_THIS* ctx, OB_OBJECT** out);
KX_API int32_t KXROI_DispatcherGetIDispatch(KXROIDISPATCHER* dispatcher, IDispatch** out); // It is only lent.
KX_API int32_t KXROI_DispatcherCallMethod(KXROIDISPATCHER* dispatcher, const KXROI_DISPATCHCALL& request);
KX_API int32_t KXROI_DispatcherGetProperty(KXROIDISPATCHER* dispatcher, const KXROI_DISPATCHPROP& request);
KX_API int32_t KXROI_DispatcherSetProperty(KXROIDISPATCHER* dispatcher, const KXROI_DISPATCHPROP& request);

// A list is filled with the members of the object, or with the ProgIDs of all registered classes.
KX_API int32_t KXROI_DispatcherListBox(KXROIDISPATCHER* dispatcher, const KXROI_LISTBOXINFO& request);
KX_API int32_t KXROI_DispatcherClassNameListBox(KXROIDISPATCHER* unused, WsWindow list,
                                                uint32_t is_combo_box);

// --- Storages ----------------------------------------------------------------------------------------------

KX_API int32_t KXROI_StorageHasChanged(KXROISTORAGE* storage, bool* changed);
KX_API int32_t KXROI_StorageMemberListBox(KXROISTORAGE* storage, const KXROI_MEMBER_LIST& request);
KX_API int32_t KXROI_StreamInfo(KXROISTREAM* stream, uint32_t* size); // as KXROI_StreamLength

// --- The thread's application and its failures -------------------------------------------------------------

KX_API int32_t KXROI_GetActiveObjectCount();

// Shows a packed result or a bare code, and tells whether it is a failure.
KX_API uint32_t KXROI_ErrorMessage(WsWindow owner, int32_t result);
// Describes a failure of the server's own objects. Nothing is taken from the owner, which has failed.
KX_API int32_t KXROI_PopulateOLEException(void* owner, ComException* exception, const char16_t* source,
                                          uint32_t code);

// Sets the fourth word of the information to whether the fifteenth of the object is 0. The result is 0, or -1
// when one of the two is null.
KX_API int32_t KXROI_FillInInitInfo(const uint32_t* object, uint32_t* information);
