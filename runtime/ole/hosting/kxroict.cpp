#include "ole/hosting/kxroict.h"

#include "host/descriptors/fntask.h"
#include "ole/hosting/kxroiperform.h"

namespace {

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
    return KXROI_Result(kxroi_perform(control, [&](KXOLECONTROL& it) {
        it.Destroy();
        return 0;
    }));
}

int32_t KXROI_ControlClear(KXROICONTROL* control) {
    return KXROI_Result(kxroi_perform_slowly(control, &KXOLECONTROL::Close));
}

int32_t KXROI_ControlSetDisplayName(KXROICONTROL* control, const char16_t* name) {
    return kxroi_perform(control, &KXOLECONTROL::SetDisplayName, name);
}

int32_t KXROI_ControlSetDisplayType(KXROICONTROL* control, enums::omdisplaytype type) {
    return KXROI_Result(kxroi_perform(control, &KXOLECONTROL::SetDisplayType, type));
}

int32_t KXROI_ControlSetContentsAllowed(KXROICONTROL* control, enums::omcontentsallowed contents) {
    return KXROI_Result(kxroi_set(control, &KXOLECONTROL::contents_allowed, contents));
}

int32_t KXROI_ControlSetLinkUpdateOptions(KXROICONTROL* control, enums::omlinkupdateoptions options) {
    return KXROI_Result(kxroi_set(control, &KXOLECONTROL::link_update, options));
}

int32_t KXROI_ControlSetSizeMode(KXROICONTROL* control, enums::sizemode mode) {
    return KXROI_Result(kxroi_perform(control, &KXOLECONTROL::SetSizeMode, mode));
}

int32_t KXROI_ControlSetResizeFlag(KXROICONTROL* control, bool is_resized) {
    return KXROI_Result(kxroi_set(control, &KXOLECONTROL::is_resized, is_resized));
}

int32_t KXROI_ControlSetIsDropTarget(KXROICONTROL* control, bool is_target) {
    return KXROI_Result(kxroi_perform(control, &KXOLECONTROL::SetIsDropTarget, is_target));
}

int32_t KXROI_ControlAttributeChanged(KXROICONTROL* control, uint32_t field) {
    return control ? kxroi_perform(control, &KXOLECONTROL::AttributeChanged, field) : 0;
}

int32_t KXROI_ControlDisplayAsDefault(KXROICONTROL* control, bool is_default) {
    return control ? kxroi_perform(control, &KXOLECONTROL::DisplayAsDefault, is_default) : 0;
}

// --- Questions ---------------------------------------------------------------------------------------------

int32_t KXROI_ControlGetOKToSetFocus(KXROICONTROL* control, bool* out) {
    return KXROI_Result(kxroi_ask(control, &KXOLECONTROL::IsOKToSetFocus, out));
}

int32_t KXROI_ControlGetInvisibleAtRuntime(KXROICONTROL* control, bool* out) {
    return KXROI_Result(kxroi_ask(control, &KXOLECONTROL::IsInvisibleAtRuntime, out));
}

int32_t KXROI_ControlEatsEscape(KXROICONTROL* control, bool* out) {
    return kxroi_ask(control, &KXOLECONTROL::EatsEscape, out);
}

int32_t KXROI_ControlEatsReturn(KXROICONTROL* control, bool* out) {
    return kxroi_ask(control, &KXOLECONTROL::EatsReturn, out);
}

int32_t KXROI_ControlHasBinary(KXROICONTROL* control, bool* out) {
    return kxroi_ask(control, &KXOLECONTROL::HasBinary, out);
}

int32_t KXROI_ControlGetIUnknown(KXROICONTROL* control, KX_UNKNOWN** out) {
    return kxroi_ask(
        control, [](KXOLECONTROL& it) { return it.Object().detach(); }, out);
}

// --- Contents ----------------------------------------------------------------------------------------------

int32_t KXROI_ControlInsert(KXROICONTROL* control, const KXROI_INSERT& request) {
    return result_of_dialog(kxroi_perform(control, &KXOLECONTROL::Insert, request),
                            {roi::source_not_found, roi::item_not_found});
}

int32_t KXROI_ControlInsertClass(KXROICONTROL* control, std::u16string_view prog_id,
                                 const KXROI_PLACE& place) {
    return KXROI_Result(kxroi_perform_slowly(control, &KXOLECONTROL::InsertClass, prog_id, place),
                        {roi::unknown_class_name});
}

int32_t KXROI_ControlOpen(KXROICONTROL* control, const KXROI_OPEN& request) {
    const int32_t code = kxroi_perform_slowly(control, &KXOLECONTROL::Open, request);
    return code == roi::ole1_not_opened
               ? KXROI_Pack(code, -1)
               : KXROI_Result(code, {roi::not_a_compound_file, roi::no_parent_storage});
}

int32_t KXROI_ControlSave(KXROICONTROL* control) {
    return result_without_object(kxroi_perform_slowly(control, &KXOLECONTROL::Save));
}

int32_t KXROI_ControlSaveAs(KXROICONTROL* control, const KXROI_PLACE& place) {
    return result_of_save_as(kxroi_perform_slowly(control, &KXOLECONTROL::SaveAs, place));
}

int32_t KXROI_ControlSaveAsDirect(KXROICONTROL* control, const KXROI_PLACE& place) {
    return result_of_save_as(kxroi_perform_slowly(control, &KXOLECONTROL::SaveAsDirect, place));
}

int32_t KXROI_ControlGetBinary(KXROICONTROL* control, std::string* bytes) {
    return kxroi_perform(control, &KXOLECONTROL::GetBinary, bytes);
}

int32_t KXROI_ControlSetBinary(KXROICONTROL* control, std::string_view bytes) {
    return kxroi_perform(control, &KXOLECONTROL::SetBinary, bytes);
}

int32_t KXROI_ControlUpdateLinksDialog(KXROICONTROL* control) {
    return KXROI_Result(kxroi_perform(control, &KXOLECONTROL::UpdateLinksDialog), {roi::no_object});
}

int32_t KXROI_ControlClipboardCopy(KXROICONTROL* control) {
    return result_of_copy(kxroi_perform_slowly(control, &KXOLECONTROL::ClipboardCopy));
}

int32_t KXROI_ControlClipboardCut(KXROICONTROL* control) {
    return result_of_copy(kxroi_perform_slowly(control, &KXOLECONTROL::ClipboardCut));
}

int32_t KXROI_ControlClipboardPaste(KXROICONTROL* control) {
    return KXROI_Result(kxroi_perform_slowly(control, &KXOLECONTROL::ClipboardPaste, false),
                        {roi::nothing_to_paste});
}

int32_t KXROI_ControlClipboardPasteLink(KXROICONTROL* control) {
    return KXROI_Result(kxroi_perform_slowly(control, &KXOLECONTROL::ClipboardPaste, true),
                        {roi::nothing_to_paste});
}

int32_t KXROI_ControlClipboardPasteSpecial(KXROICONTROL* control, WsWindow owner) {
    return result_of_dialog(kxroi_perform_slowly(control, &KXOLECONTROL::ClipboardPasteSpecial, owner),
                            {roi::nothing_to_paste});
}

int32_t KXROI_ControlDoDragDrop(KXROICONTROL* control) {
    const int32_t code = kxroi_perform(control, &KXOLECONTROL::DoDragDrop);
    return code > 0 ? KXROI_Pack(code, code == roi::drag_cancelled ? 1 : 2)
                    : KXROI_Result(code, {roi::no_object});
}

int32_t KXROI_ControlShow(KXROICONTROL* control, const KXROI_SHOW& request) {
    return KXROI_Result(kxroi_perform(control, &KXOLECONTROL::Show, request));
}

// --- Activation --------------------------------------------------------------------------------------------

int32_t KXROI_ControlActivate(KXROICONTROL* control, const KXROI_ACTIVATION& request) {
    return KXROI_Result(
        kxroi_perform_slowly(control, &KXOLECONTROL::Activate, request),
        {roi::no_object, roi::invalid_verb, roi::verb_not_implemented, roi::no_verbs, roi::verb_refused});
}

int32_t KXROI_ControlDoVerb(KXROICONTROL* control, int32_t verb) {
    return KXROI_Result(kxroi_perform(control, &KXOLECONTROL::DoVerb, verb));
}

int32_t KXROI_ControlUIActivate(KXROICONTROL* control) {
    return KXROI_ControlDoVerb(control, OLEIVERB_UIACTIVATE);
}

int32_t KXROI_ControlUIDeactivate(KXROICONTROL* control) {
    return KXROI_Result(kxroi_perform(control, &KXOLECONTROL::UIDeactivate));
}

int32_t KXROI_ControlInPlaceDeactivate(KXROICONTROL* control) {
    return KXROI_Result(kxroi_perform(control, &KXOLECONTROL::InPlaceDeactivate, false));
}

int32_t KXROI_ControlSelect(KXROICONTROL* control, const KXROI_VERBMENU& request) {
    return result_without_object(kxroi_perform(control, &KXOLECONTROL::Select, request));
}

int32_t KXROI_ControlInPlaceWindowActivated(KXROICONTROL* control, KXROI_BORDER window, bool active) {
    return KXROI_Result(kxroi_perform(control, &KXOLECONTROL::InPlaceWindowActivated, window, active));
}

int32_t KXROI_ControlInPlaceResizeBorder(KXROICONTROL* control, KXROI_BORDER window, const WsRect& border) {
    return KXROI_Result(kxroi_perform(control, &KXOLECONTROL::InPlaceResizeBorder, window, border));
}

bool KXROI_ControlInPlaceTranslateAccel(KXROICONTROL* control, const WsMessage& message) {
    return control && Counted(control)->InPlaceTranslateAccel(message);
}

bool KXROI_ControlPointInIPWindow(KXROICONTROL* control, WsPoint in_document) {
    return control && Counted(control)->PointInIPWindow(in_document);
}

bool KXROI_ControlReflectMessage(KXROICONTROL* control, const WsMessage& message, intptr_t* answer) {
    const auto given = control ? Counted(control)->ReflectMessage(message) : std::nullopt;
    *answer = given.value_or(0);
    return given.has_value();
}
