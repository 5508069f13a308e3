// The windows of OLE controls: their creation from the fields, their painting, and what their procedure
// passes on.
#include "classes/queries/obclassinfo.h"
#include "classes/types/obancest.h"
#include "classes/types/obtype.h"
#include "groups/loading/obgrptab.h"
#include "host/descriptors/fnclassdata.h"
#include "host/events/fnnotify.h"
#include "host/procedures/fntranslucent.h"
#include "host/windows/fnfocus.h"
#include "numbers/classes.h"
#include "numbers/fields.h"
#include "numbers/texts.h"
#include "ole/fnoledraw.h"
#include "ole/fnolesettings.h"
#include "ole/fnolewindow.h"
#include "ole/hosting/window/fnolesite.h"
#include "shr/files/shr_library.h"
#include "shr/text/shr_text.h"
#include "ws/draw/readers/ws_readers.h"
#include "ws/draw/ws_draw.h"
#include "ws/ws_input.h"
#include "ws/ws_position.h"

namespace {

// --- Creation ----------------------------------------------------------------------------------------------

std::u16string application_name(const FN_CTLDATA& ctl, bool in_design_mode) {
    if (in_design_mode)
        return kx_message(texts::product_name);
    const std::u16string shown = FN_FieldGetAppString(ctl.context, fields::application::displayname);
    return shown.empty() ? FN_FieldGetAppString(ctl.context, fields::application::appname) : shown;
}

// The entry is a row of blocks, each behind its size in four bytes.
std::optional<std::string> read_saved_state(const char16_t* path, const std::u16string& group,
                                            int32_t index) {
    const std::unique_ptr<ShrLibrary, void (*)(ShrLibrary*)> library(shr_lib_open(path, ShrLibMode::Read),
                                                                     shr_lib_close);
    if (index < 0 || !library ||
        shr_lib_open_entry(library.get(), (group + u".bin").c_str(), ShrLibMode::Read, nullptr))
        return std::nullopt;
    WsByteReader entry(shr_lib_entry_bytes(library.get()));
    std::span<const uint8_t> block;
    for (int32_t passed = 0; passed <= index && !entry.failed(); ++passed)
        block = entry.take(entry.little_endian(sizeof(uint32_t)));
    return entry.failed() ? std::nullopt : std::optional(std::string(block.begin(), block.end()));
}

// The key names the group of the control's class or of an ancestor; without an instance, that of any class.
std::optional<std::string> saved_state(FN_CTLDATA& ctl) {
    COB_THIS* ctx = ctl.context;
    const auto& ole = ctl.data<FN_OLE_DATA>();
    const std::u16string group = ole.binary_key.substr(0, ole.binary_key.rfind(u'.'));
    if (group.empty())
        return std::nullopt;
    OB_CLASS_KEY key = ctl.instance ? ob_get_obinst_class_hndl(ctx, ctl.instance.get())
                                    : ob_global_class_search(ctx, group.c_str());
    for (; key != OB_NO_CLASS_KEY && ob_key_group(key) != ctx->sys_group_id;
         key = ob_get_parent_class(ctx, ob_key_group(key), ob_key_type(key))) {
        const OB_GROUP_SLOT* slot = ob_group_slot(ctx, ob_key_group(key));
        if (!slot || !slot->entry_name || !slot->library)
            break;
        const std::u16string_view entry = slot->entry_name;
        if (shr_names_equal(entry.substr(0, entry.rfind(u'.')), group))
            return read_saved_state(slot->library->name, group, ole.binary_index);
    }
    return std::nullopt;
}

void apply_setting(FN_CTLDATA& ctl, KXROICONTROL* control, uint32_t field) {
    using Class = fields::olecontrol;
    const auto& ole = ctl.data<FN_OLE_DATA>();
    switch (field) {
    case Class::isdragtarget: KXROI_ControlSetIsDropTarget(control, ole.is_drag_target); break;
    case Class::displaytype: KXROI_ControlSetDisplayType(control, ole.display_type); break;
    case Class::contentsallowed: KXROI_ControlSetContentsAllowed(control, ole.contents_allowed); break;
    case Class::linkupdateoptions: KXROI_ControlSetLinkUpdateOptions(control, ole.link_update); break;
    case Class::sizemode: KXROI_ControlSetSizeMode(control, ole.size_mode); break;
    }
}

// The window has been made hidden.
void settle_visibility(FN_CTLDATA& ctl) {
    if (KXROI_ControlGetInvisibleAtRuntime(ctl)) {
        ctl.fields().set_flag(fields::omcontrol::visible, false);
        ctl.style &= ~WS_VISIBLE;
    } else if (ctl.style & WS_VISIBLE) {
        ws_show_window(ctl.hwnd, SW_SHOWNA);
    } else {
        KXROI_ControlDoVerb(ctl, OLEIVERB_HIDE);
    }
}

void set_anchor(const FN_CTLDATA& ctl, KXROICONTROL* control) {
    if (ctl.instance)
        ob_set_longptr_field(ctl.context, ctl.instance.get(), fields::omcontrol::anchor,
                             reinterpret_cast<intptr_t>(control));
}

// The entries hold the control themselves.
KXROICONTROL* control_of(const FN_CTLDATA& ctl) {
    return FN_OleControlOf(ctl).get();
}

bool ask(const FN_CTLDATA& ctl, KXROI_QUESTION* question) {
    bool answer = false;
    question(control_of(ctl), &answer);
    return answer;
}

} // namespace

void FN_OleControlCreate(FN_CTLDATA& ctl) {
    if (const Counted<KXROICONTROL> kept = FN_OleControlOf(ctl))
        return kept->EnterWindow();
    const FN_OLE_DATA ole = ctl.data<FN_OLE_DATA>();
    OB_OBJECT* instance = ctl.instance.get();
    const bool takes_class_name =
        ole.display_name.empty() && instance &&
        ob_key_group(ob_get_obinst_class_hndl(ctl.context, instance)) != ctl.context->sys_group_id;
    KXROICONTROL*& control = ctl.state<FN_OLE_STATE>().control;
    if (KXROI_ControlCreate({.display_name = takes_class_name
                                                 ? ob_get_obinst_class_name(ctl.context, instance)
                                                 : ole.display_name,
                             .application_name = application_name(ctl, ole.design_mode),
                             .ctx = ctl.context,
                             .instance = instance,
                             .site = FN_OleCreateSite(ctl)},
                            &control))
        return;
    set_anchor(ctl, control);
    apply_setting(ctl, control, fields::omcontrol::isdragtarget);
    if (ctl.is(classes::olecontrol)) {
        for (const uint32_t field : {fields::olecontrol::displaytype, fields::olecontrol::contentsallowed,
                                     fields::olecontrol::linkupdateoptions, fields::olecontrol::sizemode})
            apply_setting(ctl, control, field);
    }
    if (const auto state = saved_state(ctl))
        KXROI_ControlSetBinary(control, *state);
    if (ctl.instance && !ole.design_mode)
        settle_visibility(ctl);
}

void FN_OleControlLeaveWindow(FN_CTLDATA& ctl) {
    if (const Counted<KXROICONTROL> control = FN_OleControlOf(ctl))
        control->LeaveWindow();
}

void FN_OleControlDestroy(FN_CTLDATA& ctl) {
    set_anchor(ctl, nullptr);
    KXROI_ControlDestroy(std::exchange(ctl.state<FN_OLE_STATE>().control, nullptr));
}

// --- Painting ----------------------------------------------------------------------------------------------

void FN_OleControlShow(FN_CTLDATA& ctl, const WsDrawItem& item) {
    // The window of an active object isn't drawn where only the control is.
    const bool is_printing = FN_OleControlIsActive(ctl) && !ws_dc_window(item.dc);
    const auto show = [&](WsDc dc, const WsRect& rect) {
        if (FN_IsTransparent(ctl.backColor))
            FN_PaintBackdrop(ctl.hwnd, dc);
        else
            ws_fill_color(dc, rect, FN_ResMapColor(ctl.backColor));
        KXROI_ControlShow(control_of(ctl), {dc, rect, is_printing});
    };
    if (ctl.transparency > 0) {
        const FN_BlendBuffer buffer(item.rect.size(), item.dc);
        FN_PaintBackdrop(ctl.hwnd, buffer.behind());
        show(buffer.front(), buffer.rect());
        buffer.blendTo(item.dc, item.rect.origin(), ctl.transparency);
    } else {
        show(item.dc, item.rect);
    }
    if (item.state & ODS_FOCUS && ctl.data<FN_OLE_DATA>().focus_rectangle)
        ws_draw_focus_rect(item.dc, item.rect.inset(1));
}

// --- Fields ------------------------------------------------------------------------------------------------

void FN_OleControlApplySetting(FN_CTLDATA& ctl, uint32_t field) {
    apply_setting(ctl, control_of(ctl), field);
}

void KXROI_ControlSetDisplayName(FN_CTLDATA& ctl, const std::u16string& name) {
    KXROI_ControlSetDisplayName(control_of(ctl), name.c_str());
}

void KXROI_ControlDoVerb(FN_CTLDATA& ctl, int32_t verb) {
    KXROI_ControlDoVerb(control_of(ctl), verb);
}

void KXROI_ControlGetIUnknown(FN_CTLDATA& ctl, KX_UNKNOWN** object) {
    KXROI_ControlGetIUnknown(control_of(ctl), object);
}

bool KXROI_ControlGetInvisibleAtRuntime(FN_CTLDATA& ctl) {
    return ask(ctl, KXROI_ControlGetInvisibleAtRuntime);
}

void KXROI_ControlSetResizeFlag(FN_CTLDATA& ctl, bool resized) {
    KXROI_ControlSetResizeFlag(control_of(ctl), resized);
}

void KXROI_ControlAttributeChanged(FN_CTLDATA& ctl, uint32_t field) {
    KXROI_ControlAttributeChanged(control_of(ctl), field);
}

void KXROI_ControlDisplayAsDefault(FN_CTLDATA& ctl, bool is_default) {
    KXROI_ControlDisplayAsDefault(control_of(ctl), is_default);
}

// --- Messages ----------------------------------------------------------------------------------------------

int32_t FN_OleControlNotify(FN_CTLDATA& ctl, uint16_t notice) {
    constexpr uint16_t FIRST_CODE = 30;
    return ws_send(ws_parent(ctl.hwnd), WM_COMMAND, ws_pack(ws_window_id(ctl.hwnd), FIRST_CODE + notice),
                   ctl.hwnd);
}

void FN_OleControlNoteFocus(FN_CTLDATA& ctl, bool has_focus) {
    if (std::exchange(ctl.state<FN_OLE_STATE>().has_focus, has_focus) == has_focus)
        return;
    if (has_focus)
        FN_SetRememberedControl(ctl.hwnd);
    FN_NotifyParent(ctl, has_focus ? FN_BN_SETFOCUS : FN_BN_KILLFOCUS);
}

bool FN_OleControlIsActive(FN_CTLDATA& ctl) {
    return control_of(ctl) && control_of(ctl)->IsInPlace();
}

bool FN_OleControlIsDocument(FN_CTLDATA& ctl) {
    return control_of(ctl) &&
           control_of(ctl)->DisplayType() == enums::omdisplaytype::displayasactivexdocument;
}

void FN_OleControlActivate(FN_CTLDATA& ctl) {
    if (!FN_OleControlIsActive(ctl))
        KXROI_ControlActivate(control_of(ctl), {enums::oleverbkind::oledefaultverb});
}

void FN_OleControlTakeFocus(FN_CTLDATA& ctl) {
    const bool is_live = ctl.is(classes::olecustomcontrol) || FN_OleControlIsActive(ctl);
    if (is_live && ask(ctl, KXROI_ControlGetOKToSetFocus))
        KXROI_ControlUIActivate(control_of(ctl));
}

void FN_OleControlPlaced(FN_CTLDATA& ctl) {
    if (const Counted<KXROICONTROL> control = FN_OleControlOf(ctl))
        control->UpdateObjectRect();
}

bool FN_OleControlBeginDrag(FN_CTLDATA& ctl) {
    const bool begins = ctl.dragAuto && ctl.is(classes::olecontrol) && ask(ctl, KXROI_ControlHasBinary);
    if (begins)
        KXROI_ControlDoDragDrop(ctl);
    return begins;
}

int16_t KXROI_ControlDoDragDrop(FN_CTLDATA& ctl) {
    return control_of(ctl) ? KXROI_CategoryOf(KXROI_ControlDoDragDrop(control_of(ctl))) : roi::no_start;
}

bool FN_OleControlEatsKey(FN_CTLDATA& ctl, uintptr_t key) {
    return ask(ctl, key == VK_RETURN ? KXROI_ControlEatsReturn : KXROI_ControlEatsEscape);
}

std::optional<intptr_t> FN_OleControlReflect(FN_CTLDATA& ctl, const WsMessage& message) {
    intptr_t answer;
    return KXROI_ControlReflectMessage(control_of(ctl), message, &answer) ? std::optional(answer)
                                                                          : std::nullopt;
}
