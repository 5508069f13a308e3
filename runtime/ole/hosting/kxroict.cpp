#include "ole/hosting/kxroict.h"

#include "host/run/fntask.h"
#include "ole/hosting/kxoleclassinfo.h"
#include "ole/hosting/kxolecontrol.h"
#include "ws/draw/ws_icon.h"
#include "ws/ws_input.h"

namespace {

// The control is held meanwhile, since scripts may destroy it.
int32_t perform(KXROICONTROL* control, const auto& operation, const auto&... arguments) {
    return control ? std::invoke(operation, *Counted(control), arguments...) : roi::no_control;
}

int32_t perform_slowly(KXROICONTROL* control, const auto& operation, const auto&... arguments) {
    const WsCursor before = ws_set_cursor(ws_stock_cursor(IDC_WAIT));
    const int32_t code = perform(control, operation, arguments...);
    ws_set_cursor(before);
    return code;
}

template <class Answer>
int32_t ask(KXROICONTROL* control, const auto& question, Answer* out) {
    *out = control ? std::invoke(question, *Counted(control)) : Answer{};
    return control ? 0 : roi::no_control;
}

template <class Value>
int32_t set(KXROICONTROL* control, Value KXOLECONTROL::*setting, Value value) {
    if (control)
        control->*setting = value;
    return control ? 0 : roi::no_control;
}

int32_t with_class_info(KXROICONTROL* control, const auto& work) {
    Counted<ITypeInfo> coclass;
    const int32_t code = perform(control, &KXOLECONTROL::ClassInfo, &coclass);
    if (!code)
        work(coclass);
    return KXROI_Result(code, {roi::no_object});
}

int32_t result_without_object(int32_t code) {
    return KXROI_Result(code, {code == roi::no_control ? code : roi::no_object});
}

int32_t result_of_dialog(int32_t code, std::initializer_list<int32_t> listed) {
    return code == roi::cancelled ? KXROI_Pack(code, 1) : KXROI_Result(code, listed);
}

int32_t result_of_save_as(int32_t code) {
    return KXROI_Result(
        code, {roi::no_object, roi::storage_not_open, roi::bad_target_name, roi::target_parent_not_open});
}

// Every other failure of a control that is there has the second category.
int32_t result_of_copy(int32_t code) {
    return !code || code == roi::no_control ? KXROI_Result(code) : KXROI_Result(code, {roi::no_object, code});
}

} // namespace

// --- Life and settings -------------------------------------------------------------------------------------

int32_t KXROI_ControlCreate(const KXROI_CONTROLCREATE& request, KXROICONTROL** out) {
    *out = nullptr;
    if (!KXROI_GetThreadApplication()) {
        if (const int32_t result = KXROI_Init(); result < 0)
            return result;
        if (request.ctx && request.ctx->taskinfo)
            ++request.ctx->taskinfo->ole_initialisations;
    }
    *out = new KXOLECONTROL(request);
    return 0;
}

int32_t KXROI_ControlDestroy(KXROICONTROL* control) {
    return KXROI_Result(perform(control, [&](KXOLECONTROL& it) {
        it.Destroy();
        return 0;
    }));
}

int32_t KXROI_ControlClear(KXROICONTROL* control) {
    return KXROI_Result(perform_slowly(control, &KXOLECONTROL::Close));
}

int32_t KXROI_ControlSetIROIClientSite(KXROICONTROL* control, IROIControlSite* site) {
    return KXROI_Result(perform(control, [&](KXOLECONTROL& it) {
        it.SetSite(site);
        return 0;
    }));
}

int32_t KXROI_ControlGetIROIControlSite(KXROICONTROL* control, IROIControlSite** out) {
    return KXROI_Result(perform(control, [&](KXOLECONTROL& it) {
        *out = it.Site().detach();
        return 0;
    }));
}

int32_t KXROI_ControlSetNotify(KXROICONTROL* control, KXROI_CALLBACK callback, void* data) {
    return perform(control, [&](KXOLECONTROL& it) {
        it.callback = callback;
        it.callback_data = data;
        return 0;
    });
}

int32_t KXROI_ControlSetDisplayName(KXROICONTROL* control, const char16_t* name) {
    return perform(control, &KXOLECONTROL::SetDisplayName, name);
}

int32_t KXROI_ControlSetDisplayType(KXROICONTROL* control, enums::omdisplaytype type) {
    return KXROI_Result(perform(control, &KXOLECONTROL::SetDisplayType, type));
}

int32_t KXROI_ControlGetDisplayType(KXROICONTROL* control, enums::omdisplaytype* out) {
    return KXROI_Result(ask(control, &KXOLECONTROL::DisplayType, out));
}

int32_t KXROI_ControlSetContentsAllowed(KXROICONTROL* control, enums::omcontentsallowed contents) {
    return KXROI_Result(set(control, &KXOLECONTROL::contents_allowed, contents));
}

int32_t KXROI_ControlGetContentsAllowed(KXROICONTROL* control, enums::omcontentsallowed* out) {
    return KXROI_Result(ask(control, &KXOLECONTROL::contents_allowed, out));
}

int32_t KXROI_ControlSetLinkUpdateOptions(KXROICONTROL* control, enums::omlinkupdateoptions options) {
    return KXROI_Result(set(control, &KXOLECONTROL::link_update, options));
}

int32_t KXROI_ControlGetLinkUpdateOptions(KXROICONTROL* control, enums::omlinkupdateoptions* out) {
    return KXROI_Result(ask(control, &KXOLECONTROL::link_update, out));
}

int32_t KXROI_ControlSetSizeMode(KXROICONTROL* control, enums::sizemode mode) {
    return KXROI_Result(perform(control, &KXOLECONTROL::SetSizeMode, mode));
}

int32_t KXROI_ControlSetResizeFlag(KXROICONTROL* control, bool is_resized) {
    return KXROI_Result(set(control, &KXOLECONTROL::is_resized, is_resized));
}

int32_t KXROI_ControlSetIsDropTarget(KXROICONTROL* control, bool is_target) {
    return KXROI_Result(perform(control, &KXOLECONTROL::SetIsDropTarget, is_target));
}

int32_t KXROI_ControlDrawMode(KXROICONTROL* control, bool draws_natural) {
    return KXROI_Result(set(control, &KXOLECONTROL::draws_natural, draws_natural));
}

int32_t KXROI_ControlAttributeChanged(KXROICONTROL* control, uint32_t field) {
    return control ? perform(control, &KXOLECONTROL::AttributeChanged, field) : 0;
}

int32_t KXROI_ControlWindowAttributeChanged(KXROICONTROL* control, uint32_t field) {
    return control ? perform(control, &KXOLECONTROL::WindowAttributeChanged, field) : 0;
}

int32_t KXROI_ControlDisplayAsDefault(KXROICONTROL* control, bool is_default) {
    return control ? perform(control, &KXOLECONTROL::DisplayAsDefault, is_default) : 0;
}

int32_t KXROI_ControlFreezeEvents(KXROICONTROL* control, bool freeze) {
    return perform(control, &KXOLECONTROL::FreezeEvents, freeze);
}

// --- Questions ---------------------------------------------------------------------------------------------

int32_t KXROI_ControlGetIsOCX(KXROICONTROL* control, bool* out) {
    return KXROI_Result(ask(control, &KXOLECONTROL::IsOCX, out));
}

int32_t KXROI_ControlGetIsButton(KXROICONTROL* control, bool* out) {
    return KXROI_Result(ask(control, &KXOLECONTROL::IsButton, out));
}

int32_t KXROI_ControlGetIsExclusive(KXROICONTROL* control, bool* out) {
    return KXROI_Result(ask(control, &KXOLECONTROL::IsExclusive, out));
}

int32_t KXROI_ControlGetIsTriState(KXROICONTROL* control, bool* out) {
    return KXROI_Result(ask(control, &KXOLECONTROL::IsTriState, out));
}

int32_t KXROI_ControlGetOKToSetFocus(KXROICONTROL* control, bool* out) {
    return KXROI_Result(ask(control, &KXOLECONTROL::IsOKToSetFocus, out));
}

int32_t KXROI_ControlGetInvisibleAtRuntime(KXROICONTROL* control, bool* out) {
    return KXROI_Result(ask(control, &KXOLECONTROL::IsInvisibleAtRuntime, out));
}

int32_t KXROI_ControlCanPaste(KXROICONTROL* control, bool* out) {
    return KXROI_Result(ask(control, &KXOLECONTROL::CanPaste, out));
}

int32_t KXROI_ControlCanPasteLink(KXROICONTROL* control, bool* out) {
    return KXROI_Result(ask(control, &KXOLECONTROL::CanPasteLink, out));
}

int32_t KXROI_ControlCanPasteSpecial(KXROICONTROL* control, bool* out) {
    return KXROI_Result(ask(control, &KXOLECONTROL::CanPasteSpecial, out));
}

int32_t KXROI_ControlEatsEscape(KXROICONTROL* control, bool* out) {
    return ask(control, &KXOLECONTROL::EatsEscape, out);
}

int32_t KXROI_ControlEatsReturn(KXROICONTROL* control, bool* out) {
    return ask(control, &KXOLECONTROL::EatsReturn, out);
}

int32_t KXROI_ControlHasBinary(KXROICONTROL* control, bool* out) {
    return ask(control, &KXOLECONTROL::HasBinary, out);
}

int32_t KXROI_ControlGetIUnknown(KXROICONTROL* control, KX_UNKNOWN** out) {
    return ask(
        control, [](KXOLECONTROL& it) { return it.Object().detach(); }, out);
}

int32_t KXROI_ControlUserClassName(KXROICONTROL* control, std::u16string* out) {
    if (!control || !control->Object())
        return control ? E_FAIL : roi::no_control;
    *out = Counted(control)->ClassName(USERCLASSTYPE_FULL);
    return out->empty() ? roi::no_user_type : 0;
}

int32_t KXROI_ControlsysGetOleIDataObject(KXROICONTROL* control, IDataObject** out) {
    const Counted<IOleObject> object = control ? control->Object() : nullptr;
    *out = com_query<IDataObject>(object.get()).detach();
    return *out ? 0 : KXROI_Result(object ? roi::no_interface : roi::no_control);
}

int32_t KXROI_ControlGetDispatcher(KXROICONTROL* control, KXROIDISPATCHER** out) {
    return KXROI_Result(ask(control, &KXOLECONTROL::Dispatcher, out));
}

int32_t KXROI_ControlGetDispatchObInst(KXROICONTROL* control, COB_THIS* ctx, OB_OBJECT** out) {
    const Counted hold(control);
    const int32_t code = perform(control, &KXOLECONTROL::UpdateDispatcher);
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
    return with_class_info(control, [=](const Counted<ITypeInfo>& coclass) {
        *declarations = KXOLE_EnumTypeInfoDecls(coclass, KXOLE_MEMBERS::Methods);
    });
}

int32_t KXROI_ControlRunHelp(KXROICONTROL* control) {
    return perform(control, &KXOLECONTROL::RunHelp);
}

// --- Contents ----------------------------------------------------------------------------------------------

int32_t KXROI_ControlInsert(KXROICONTROL* control, const KXROI_INSERT& request) {
    return result_of_dialog(perform(control, &KXOLECONTROL::Insert, request),
                            {roi::source_not_found, roi::item_not_found});
}

int32_t KXROI_ControlInsertClass(KXROICONTROL* control, std::u16string_view prog_id,
                                 const KXROI_PLACE& place) {
    return KXROI_Result(perform_slowly(control, &KXOLECONTROL::InsertClass, prog_id, place),
                        {roi::unknown_class_name});
}

int32_t KXROI_ControlDialog(WsWindow owner, KXROI_INSERTCHOICE* choice) {
    const int32_t result = KXROI_EnsureApplication();
    return result ? result : KXROI_Result(KXOLE_InsertObjectDialog(owner, choice));
}

int32_t KXROI_ControlInsertFromDialogResult(KXROICONTROL* control, const KXROI_INSERTCHOICE& choice,
                                            COB_THIS* ctx, OB_CLASS_KEY script_class) {
    const Counted hold(control);
    const int32_t code = perform_slowly(control, &KXOLECONTROL::InsertChoice, choice, KXROI_PLACE{});
    if (!code && script_class)
        with_class_info(control, [=](const Counted<ITypeInfo>& coclass) {
            KXOLE_DeclareEventsFromTypeInfo(ctx, script_class, coclass);
        });
    return KXROI_Result(code);
}

int32_t KXROI_ControlOpen(KXROICONTROL* control, const KXROI_OPEN& request) {
    const int32_t code = perform_slowly(control, &KXOLECONTROL::Open, request);
    return code == roi::ole1_not_opened
               ? KXROI_Pack(code, -1)
               : KXROI_Result(code, {roi::not_a_compound_file, roi::no_parent_storage});
}

int32_t KXROI_ControlSave(KXROICONTROL* control) {
    return result_without_object(perform_slowly(control, &KXOLECONTROL::Save));
}

int32_t KXROI_ControlSaveAs(KXROICONTROL* control, const KXROI_PLACE& place) {
    return result_of_save_as(perform_slowly(control, &KXOLECONTROL::SaveAs, place));
}

int32_t KXROI_ControlSaveAsDirect(KXROICONTROL* control, const KXROI_PLACE& place) {
    return result_of_save_as(perform_slowly(control, &KXOLECONTROL::SaveAsDirect, place));
}

int32_t KXROI_ControlGetBinary(KXROICONTROL* control, std::string* bytes) {
    return perform(control, &KXOLECONTROL::GetBinary, bytes);
}

int32_t KXROI_ControlSetBinary(KXROICONTROL* control, std::string_view bytes) {
    return perform(control, &KXOLECONTROL::SetBinary, bytes);
}

int32_t KXROI_ControlUpdateLinksDialog(KXROICONTROL* control) {
    return KXROI_Result(perform(control, &KXOLECONTROL::UpdateLinksDialog), {roi::no_object});
}

int32_t KXROI_ControlClipboardCopy(KXROICONTROL* control) {
    return result_of_copy(perform_slowly(control, &KXOLECONTROL::ClipboardCopy));
}

int32_t KXROI_ControlClipboardCut(KXROICONTROL* control) {
    return result_of_copy(perform_slowly(control, &KXOLECONTROL::ClipboardCut));
}

int32_t KXROI_ControlClipboardPaste(KXROICONTROL* control) {
    return KXROI_Result(perform_slowly(control, &KXOLECONTROL::ClipboardPaste, false),
                        {roi::nothing_to_paste});
}

int32_t KXROI_ControlClipboardPasteLink(KXROICONTROL* control) {
    return KXROI_Result(perform_slowly(control, &KXOLECONTROL::ClipboardPaste, true),
                        {roi::nothing_to_paste});
}

int32_t KXROI_ControlClipboardPasteSpecial(KXROICONTROL* control, WsWindow owner) {
    return result_of_dialog(perform_slowly(control, &KXOLECONTROL::ClipboardPasteSpecial, owner),
                            {roi::nothing_to_paste});
}

int32_t KXROI_ControlDoDragDrop(KXROICONTROL* control) {
    const int32_t code = perform(control, &KXOLECONTROL::DoDragDrop);
    return code > 0 ? KXROI_Pack(code, code == roi::drag_cancelled ? 1 : 2)
                    : KXROI_Result(code, {roi::no_object});
}

int32_t KXROI_ControlShow(KXROICONTROL* control, const KXROI_SHOW& request) {
    return KXROI_Result(perform(control, &KXOLECONTROL::Show, request));
}

int32_t KXROI_ControlInvalidate(KXROICONTROL* control) {
    return perform(control, &KXOLECONTROL::Invalidate);
}

// --- Activation --------------------------------------------------------------------------------------------

int32_t KXROI_ControlActivate(KXROICONTROL* control, const KXROI_ACTIVATION& request) {
    return KXROI_Result(
        perform_slowly(control, &KXOLECONTROL::Activate, request),
        {roi::no_object, roi::invalid_verb, roi::verb_not_implemented, roi::no_verbs, roi::verb_refused});
}

int32_t KXROI_ControlDoVerb(KXROICONTROL* control, int32_t verb) {
    return KXROI_Result(perform(control, &KXOLECONTROL::DoVerb, verb));
}

int32_t KXROI_ControlUIActivate(KXROICONTROL* control) {
    return KXROI_ControlDoVerb(control, OLEIVERB_UIACTIVATE);
}

int32_t KXROI_ControlUIDeactivate(KXROICONTROL* control) {
    return KXROI_Result(perform(control, &KXOLECONTROL::UIDeactivate));
}

int32_t KXROI_ControlInPlaceDeactivate(KXROICONTROL* control) {
    return KXROI_Result(perform(control, &KXOLECONTROL::InPlaceDeactivate, false));
}

int32_t KXROI_ControlSelect(KXROICONTROL* control, const KXROI_VERBMENU& request) {
    return result_without_object(perform(control, &KXOLECONTROL::Select, request));
}

int32_t KXROI_ControlAddVerbsToMenu(KXROICONTROL* control, const KXROI_VERBMENU& request) {
    return KXROI_Result(perform_slowly(control, &KXOLECONTROL::AddVerbsToMenu, request), {roi::no_object});
}

int32_t KXROI_ControlInPlaceWindowActivated(KXROICONTROL* control, KXROI_BORDER window, bool active) {
    return KXROI_Result(perform(control, &KXOLECONTROL::InPlaceWindowActivated, window, active));
}

int32_t KXROI_ControlInPlaceResizeBorder(KXROICONTROL* control, KXROI_BORDER window, const WsRect& border) {
    return KXROI_Result(perform(control, &KXOLECONTROL::InPlaceResizeBorder, window, border));
}

int32_t KXROI_ControlInPlaceSetObjectRects(KXROICONTROL* control, const WsRect& position,
                                           const WsRect& clip) {
    return KXROI_Result(perform(control, &KXOLECONTROL::InPlaceSetObjectRects, position, clip));
}

bool KXROI_ControlInPlaceTranslateAccel(KXROICONTROL* control, const WsMessage& message) {
    return control && Counted(control)->InPlaceTranslateAccel(message);
}

bool KXROI_ControlTranslateAccelerator(KXROICONTROL* control, const WsMessage& message) {
    return control && Counted(control)->TranslateAccelerator(message);
}

bool KXROI_ControlPointInIPWindow(KXROICONTROL* control, WsPoint in_document) {
    return control && Counted(control)->PointInIPWindow(in_document);
}

bool KXROI_ControlReflectMessage(KXROICONTROL* control, const WsMessage& message, intptr_t* answer) {
    const auto given = control ? Counted(control)->ReflectMessage(message) : std::nullopt;
    *answer = given.value_or(0);
    return given.has_value();
}
