/*
 * Carries out what modules ask of OLE controls, dispatchers and storages, mostly by forwarding to
 * a member function and packing the code that comes back. Control calls go through kxroi_perform
 * and its relatives, while dispatcher and storage calls test for null themselves. Work on a
 * control's type information shares one helper, which fetches the coclass and hands it to a
 * lambda. The dialog for insertion and the list of class names first ensure that the thread has an
 * application. KXROI_ErrorMessage takes a packed result apart again to show it.
 */
#include "api/kxcontainers.h"

#include "classes/instances/obcreate.h"
#include "numbers/classes.h"
#include "numbers/texts.h"
#include "ole/client/kxolebrowse.h"
#include "ole/floor/kxoledata.h"
#include "ole/hosting/kxroiperform.h"
#include "shr/text/shr_format.h"
#include "ws/dialogs/ws_message_box.h"

// --- Controls ----------------------------------------------------------------------------------------------

static int32_t with_class_info(KXROICONTROL* control, const auto& work) {
    Counted<ITypeInfo> coclass;
    const int32_t code = kxroi_perform(control, &KXOLECONTROL::ClassInfo, &coclass);
    // The work runs only when the coclass has been fetched. Nothing is taken back from it, so the
    // result tells about the fetching alone.
    if (!code)
        work(coclass);
    return KXROI_Result(code, {roi::no_object});
}

int32_t KXROI_ControlSetIROIClientSite(KXROICONTROL* control, IROIControlSite* site) {
    return KXROI_Result(kxroi_perform(control, [&](KXOLECONTROL& it) {
        it.SetSite(site);
        return 0;
    }));
}

int32_t KXROI_ControlGetIROIControlSite(KXROICONTROL* control, IROIControlSite** out) {
    // The site is detached from its counted pointer, so the caller gets a reference of its own to
    // release. The target is written just inside the lambda and keeps its old value when that
    // doesn't run.
    return KXROI_Result(kxroi_perform(control, [&](KXOLECONTROL& it) {
        *out = it.Site().detach();
        return 0;
    }));
}

int32_t KXROI_ControlSetNotify(KXROICONTROL* control, KXROI_CALLBACK callback, void* data) {
    return kxroi_perform(control, [&](KXOLECONTROL& it) {
        // Both fields change in one visit, so that a new callback isn't left with the data of the
        // one before.
        it.callback = callback;
        it.callback_data = data;
        return 0;
    });
}

int32_t KXROI_ControlGetDisplayType(KXROICONTROL* control, enums::omdisplaytype* out) {
    return KXROI_Result(kxroi_ask(control, &KXOLECONTROL::DisplayType, out));
}

int32_t KXROI_ControlGetContentsAllowed(KXROICONTROL* control, enums::omcontentsallowed* out) {
    return KXROI_Result(kxroi_ask(control, &KXOLECONTROL::contents_allowed, out));
}

int32_t KXROI_ControlGetLinkUpdateOptions(KXROICONTROL* control, enums::omlinkupdateoptions* out) {
    return KXROI_Result(kxroi_ask(control, &KXOLECONTROL::link_update, out));
}

int32_t KXROI_ControlDrawMode(KXROICONTROL* control, bool draws_natural) {
    return KXROI_Result(kxroi_set(control, &KXOLECONTROL::draws_natural, draws_natural));
}

int32_t KXROI_ControlWindowAttributeChanged(KXROICONTROL* control, uint32_t field) {
    // A null control is answered with 0 before kxroi_perform sees it, so it doesn't count as a
    // failure here.
    return control ? kxroi_perform(control, &KXOLECONTROL::WindowAttributeChanged, field) : 0;
}

int32_t KXROI_ControlFreezeEvents(KXROICONTROL* control, bool freeze) {
    return kxroi_perform(control, &KXOLECONTROL::FreezeEvents, freeze);
}

int32_t KXROI_ControlGetIsOCX(KXROICONTROL* control, bool* out) {
    return KXROI_Result(kxroi_ask(control, &KXOLECONTROL::IsOCX, out));
}

int32_t KXROI_ControlGetIsButton(KXROICONTROL* control, bool* out) {
    return KXROI_Result(kxroi_ask(control, &KXOLECONTROL::IsButton, out));
}

int32_t KXROI_ControlGetIsExclusive(KXROICONTROL* control, bool* out) {
    return KXROI_Result(kxroi_ask(control, &KXOLECONTROL::IsExclusive, out));
}

int32_t KXROI_ControlGetIsTriState(KXROICONTROL* control, bool* out) {
    return KXROI_Result(kxroi_ask(control, &KXOLECONTROL::IsTriState, out));
}

int32_t KXROI_ControlCanPaste(KXROICONTROL* control, bool* out) {
    return KXROI_Result(kxroi_ask(control, &KXOLECONTROL::CanPaste, out));
}

int32_t KXROI_ControlCanPasteLink(KXROICONTROL* control, bool* out) {
    return KXROI_Result(kxroi_ask(control, &KXOLECONTROL::CanPasteLink, out));
}

int32_t KXROI_ControlCanPasteSpecial(KXROICONTROL* control, bool* out) {
    return KXROI_Result(kxroi_ask(control, &KXOLECONTROL::CanPasteSpecial, out));
}

int32_t KXROI_ControlUserClassName(KXROICONTROL* control, std::u16string* out) {
    // Two failures are told apart: no control gives no_control, a control without an object gives
    // E_FAIL. Neither writes to the target, whereas an empty name below is reported after writing
    // it.
    if (!control || !control->Object())
        return control ? E_FAIL : roi::no_control;
    *out = Counted(control)->ClassName(USERCLASSTYPE_FULL);
    return out->empty() ? roi::no_user_type : 0;
}

int32_t KXROI_ControlsysGetOleIDataObject(KXROICONTROL* control, IDataObject** out) {
    const Counted<IOleObject> object = control ? control->Object() : nullptr;
    *out = com_query<IDataObject>(object.get()).detach();
    // A missing result has two causes: an object that doesn't offer IDataObject gives
    // no_interface, and without an object the code is no_control, even if the control itself
    // exists. On success the caller owns the reference.
    return *out ? 0 : KXROI_Result(object ? roi::no_interface : roi::no_control);
}

int32_t KXROI_ControlGetDispatcher(KXROICONTROL* control, KXROIDISPATCHER** out) {
    return KXROI_Result(kxroi_ask(control, &KXOLECONTROL::Dispatcher, out));
}

int32_t KXROI_ControlGetDispatchObInst(KXROICONTROL* control, COB_THIS* ctx, OB_OBJECT** out) {
    // The control is used again after the update, which may run code of the object, so a reference
    // is held to the end.
    const Counted hold(control);
    const int32_t code = kxroi_perform(control, &KXOLECONTROL::UpdateDispatcher);
    // The dispatcher is read after the update, so that it is the current one.
    // KXROI_DispatcherCreateObInst packs its own result, hence only the first code is packed here.
    return code ? KXROI_Result(code) : KXROI_DispatcherCreateObInst(control->Dispatcher(), ctx, out);
}

int32_t KXROI_ControlBrowseClass(KXROICONTROL* control, WsWindow owner) {
    return with_class_info(control,
                           [=](const Counted<ITypeInfo>& coclass) { KXOLE_BrowseTypeInfo(coclass, owner); });
}

int32_t KXROI_ControlListBox(KXROICONTROL* control, const KXOLE_LIST_REQUEST& request) {
    return with_class_info(
        control, [&](const Counted<ITypeInfo>& coclass) { KXOLE_ListTypeInfoMembers(coclass, request); });
}

int32_t KXROI_ControlEnumSyntax(KXROICONTROL* control, std::vector<std::u16string>* declarations) {
    // The caller's vector is replaced on success and left as it was when there is no class
    // information. Only methods are asked for.
    return with_class_info(control, [=](const Counted<ITypeInfo>& coclass) {
        *declarations = KXOLE_EnumTypeInfoDecls(coclass, KXOLE_MEMBERS::Methods);
    });
}

int32_t KXROI_ControlRunHelp(KXROICONTROL* control) {
    return kxroi_perform(control, &KXOLECONTROL::RunHelp);
}

int32_t KXROI_ControlDialog(WsWindow owner, KXROI_INSERTCHOICE* choice) {
    // The application has to be there before the dialog opens. A failure to get it is returned as
    // it stands, without packing.
    const int32_t result = KXROI_EnsureApplication();
    return result ? result : KXROI_Result(KXOLE_InsertObjectDialog(owner, choice));
}

int32_t KXROI_ControlInsertFromDialogResult(KXROICONTROL* control, const KXROI_INSERTCHOICE& choice,
                                            COB_THIS* ctx, OB_CLASS_KEY script_class) {
    const Counted hold(control);
    const int32_t code = kxroi_perform_slowly(control, &KXOLECONTROL::InsertChoice, choice, KXROI_PLACE{});
    // Events can be declared only after the insertion, as the class information comes from the new
    // object. A class key of 0, the default, skips the step.
    if (!code && script_class)
        with_class_info(control, [=](const Counted<ITypeInfo>& coclass) {
            KXOLE_DeclareEventsFromTypeInfo(ctx, script_class, coclass);
        });
    // Only the insertion decides the result: an object whose class information can't be had still
    // counts as inserted.
    return KXROI_Result(code);
}

int32_t KXROI_ControlInvalidate(KXROICONTROL* control) {
    return kxroi_perform(control, &KXOLECONTROL::Invalidate);
}

int32_t KXROI_ControlAddVerbsToMenu(KXROICONTROL* control, const KXROI_VERBMENU& request) {
    return KXROI_Result(kxroi_perform_slowly(control, &KXOLECONTROL::AddVerbsToMenu, request),
                        {roi::no_object});
}

int32_t KXROI_ControlInPlaceSetObjectRects(KXROICONTROL* control, const WsRect& position,
                                           const WsRect& clip) {
    return KXROI_Result(kxroi_perform(control, &KXOLECONTROL::InPlaceSetObjectRects, position, clip));
}

bool KXROI_ControlTranslateAccelerator(KXROICONTROL* control, const WsMessage& message) {
    // The temporary Counted lasts until the call has returned, so the control stays alive even if
    // the key makes others release it.
    return control && Counted(control)->TranslateAccelerator(message);
}

// --- Dispatchers -------------------------------------------------------------------------------------------

int32_t KXROI_DispatcherCreateObInst(KXROIDISPATCHER* dispatcher, COB_THIS* ctx, OB_OBJECT** out) {
    *out = nullptr;
    if (!dispatcher)
        return KXROI_Result(roi::no_dispatcher);
    if (!ob_instantiate_system_object(ctx, classes::oleobject, out))
        return KXROI_Result(roi::no_memory);
    // The new instance has a dispatcher of its own, which is given the connection of the one
    // passed in. If that fails, the target still refers to the instance.
    return KXROI_DispatcherAssign(KXROI_DispatcherOfInstance(ctx, *out), dispatcher->GetIDispatch());
}

int32_t KXROI_DispatcherGetIDispatch(KXROIDISPATCHER* dispatcher, IDispatch** out) {
    *out = dispatcher ? dispatcher->GetIDispatch() : nullptr;
    return KXROI_Result(dispatcher ? 0 : roi::no_dispatcher);
}

int32_t KXROI_DispatcherCallMethod(KXROIDISPATCHER* dispatcher, const KXROI_DISPATCHCALL& request) {
    // The temporary Counted keeps the dispatcher alive until the call is over, even if the called
    // method drops the last other reference. The property functions and the member list do the
    // same.
    return KXROI_Result(dispatcher ? Counted(dispatcher)->CallMethod(request) : roi::no_dispatcher);
}

int32_t KXROI_DispatcherGetProperty(KXROIDISPATCHER* dispatcher, const KXROI_DISPATCHPROP& request) {
    return KXROI_Result(dispatcher ? Counted(dispatcher)->GetProperty(request) : roi::no_dispatcher);
}

int32_t KXROI_DispatcherSetProperty(KXROIDISPATCHER* dispatcher, const KXROI_DISPATCHPROP& request) {
    return KXROI_Result(dispatcher ? Counted(dispatcher)->SetProperty(request) : roi::no_dispatcher);
}

int32_t KXROI_DispatcherListBox(KXROIDISPATCHER* dispatcher, const KXROI_LISTBOXINFO& request) {
    return KXROI_Result(dispatcher ? Counted(dispatcher)->EnumMethods(request) : roi::no_dispatcher);
}

int32_t KXROI_DispatcherClassNameListBox(KXROIDISPATCHER*, WsWindow list, uint32_t is_combo_box) {
    const int32_t result = KXROI_EnsureApplication();
    if (!result)
        KXOLE_ListClassNames(list, is_combo_box);
    return result;
}

// --- Storages ----------------------------------------------------------------------------------------------

int32_t KXROI_StorageHasChanged(KXROISTORAGE* storage, bool* changed) {
    if (!storage || !changed)
        return KXROI_Result(storage ? roi::no_flag : roi::no_storage);
    *changed = storage->has_changed;
    return 0;
}

int32_t KXROI_StorageMemberListBox(KXROISTORAGE* storage, const KXROI_MEMBER_LIST& request) {
    return KXROI_Result(storage ? storage->MemberListBox(request) : roi::no_storage);
}

int32_t KXROI_StreamInfo(KXROISTREAM* stream, uint32_t* size) {
    return KXROI_StreamLength(stream, size);
}

// --- The thread's application and its failures -------------------------------------------------------------

int32_t KXROI_GetActiveObjectCount() {
    KXROIAPPLICATION* application = KXROI_GetThreadApplication();
    // A thread without an application counts as having no objects, which isn't a failure.
    return application ? application->GetOleData().GetActiveObjectCount() : 0;
}

uint32_t KXROI_ErrorMessage(WsWindow owner, int32_t result) {
    constexpr int32_t LAST_SHOWN = 6000;
    // A result is taken as a bare code when it lies in 0 to 65535 or when unpacking it gives -1.
    const bool is_bare = std::in_range<uint16_t>(result) || KXROI_CodeOf(result) == -1;
    // The low 16 bits of a bare code are read as signed: 65531 is 0xFFFB and becomes -5.
    const int32_t code = is_bare ? static_cast<int16_t>(result) : KXROI_CodeOf(result);
    const int32_t category = is_bare ? 0 : KXROI_CategoryOf(result);
    // No box appears for 0, for codes beyond 6000 in either direction, or when a server is hosted.
    // The return value is the same with or without a box.
    if (result && std::abs(code) <= LAST_SHOWN && !KXROI_IsServerHosted()) {
        const char16_t* text = kx_message(KXROI_TextOfCode(code));
        // The sign of the whole result decides and not that of the code, so 65531 gets the
        // information layout although its code is -5.
        const char16_t* layout =
            kx_message(result < 0 ? texts::roi_error_layout : texts::roi_information_layout);
        // The code is negated for display, so -5 appears as 5. A code without a text still gets
        // its box, with an empty string in that place.
        ws_message_box(owner, shr_format(layout, -code, text ? text : u"", category), u"KX Remote Object",
                       MB_OK);
    }
    return result < 0;
}

int32_t KXROI_PopulateOLEException(void*, ComException* exception, const char16_t* source, uint32_t code) {
    KXOLE_FillExcepInfo(exception, source, KXOLE_SERVER_ERROR(code));
    return 0;
}

int32_t KXROI_FillInInitInfo(const uint32_t* object, uint32_t* information) {
    // Indexes count from 0, so the object must have at least 15 words and the information at least
    // 4.
    constexpr size_t TESTED_WORD = 14, FLAG_WORD = 3;
    if (!object || !information)
        return -1;
    // The comparison is stored as a number: 1 when the tested word is 0, otherwise 0.
    information[FLAG_WORD] = object[TESTED_WORD] == 0;
    return 0;
}
