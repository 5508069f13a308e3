// The functions and properties of OLE controls.
#include "classes/queries/obclassinfo.h"
#include "core/arrays/otarray.h"
#include "core/context/obcontext.h"
#include "engine/calls/fncall.h"
#include "host/descriptors/fntask.h"
#include "numbers/classes.h"
#include "ole/client/fnoleobject.h"
#include "ole/hosting/window/fnolesite.h"
#include "shr/text/shr_encoding.h"
#include "shr/text/shr_text.h"

namespace {

constexpr int16_t NO_CONTROL = -99, FAILED = -1;

Counted<KXROICONTROL> own_control(COB_THIS* ctx) {
    return FN_OleControlOfInstance(ctx, ctx->curr_instance);
}

// The category of what the entry answers for the function's own control.
template <class... Parameters>
int16_t call(COB_THIS* ctx, int32_t (*entry)(KXROICONTROL*, Parameters...),
             std::type_identity_t<Parameters>... arguments) {
    const Counted<KXROICONTROL> control = own_control(ctx);
    return control ? KXROI_CategoryOf(entry(control.get(), arguments...)) : NO_CONTROL;
}

uint32_t call_plainly(COB_THIS* ctx, int32_t (*entry)(KXROICONTROL*)) {
    return fn_return(ctx, call(ctx, entry));
}

// --- Places ------------------------------------------------------------------------------------------------

// Does the work with a member of the storage, or without a storage with the name alone. After a success the
// control's field names the storage.
int16_t at_place(COB_THIS* ctx, std::optional<OB_OBJECT*> given, FnText name, const auto& work) {
    const WeakHolder self(ctx->curr_instance), storage(given.value_or(nullptr));
    const KXROI_PLACE place = {std::u16string(name), FN_OleStorageOfInstance(ctx, storage.get())};
    const int16_t result = given && !place.storage ? NO_CONTROL : work(place);
    if (!result && self)
        FN_OleSetStorageField(ctx, self.get(), storage.get());
    return result;
}

// For the functions that take a file, or a storage and a member.
uint32_t call_with_place(COB_THIS* ctx, const auto& work) {
    return fn_call(ctx, [&](FnValue first, std::optional<FnValue> member) {
        const FnValue name = member.value_or(first);
        if (name.type() != OB_STRING || ctx->args.count > 2 || (member && !first.as<OB_OBJECT*>()))
            return NO_CONTROL;
        return at_place(ctx, member ? std::optional(first.as<OB_OBJECT*>()) : std::nullopt, name.as<FnText>(),
                        work);
    });
}

int16_t insert(COB_THIS* ctx, KXROI_INSERT request, std::optional<OB_OBJECT*> storage,
               std::optional<FnText> member) {
    return at_place(ctx, storage, member.value_or(u""), [&](const KXROI_PLACE& place) {
        request.place = place;
        return call(ctx, KXROI_ControlInsert, request);
    });
}

// --- Data --------------------------------------------------------------------------------------------------

uint16_t format_of(const FnNullable<FnValue>& format) {
    if (format.null || format.value.type() == OB_STRING)
        return format.value.as<FnText>().empty() ? CF_UNICODETEXT
                                                 : com_format_number(format.value.as<FnText>());
    return format.value.as<int16_t>();
}

ShrEncoding encoding_of(uint16_t format) {
    constexpr uint16_t BYTE_TEXT = 1;
    return format == BYTE_TEXT ? ShrEncoding::ANSI : ShrEncoding::UTF16LE;
}

int16_t set_data(COB_THIS* ctx, uint16_t format, std::string_view bytes) {
    const Counted<KXROICONTROL> control = own_control(ctx);
    return control && !control->SetData(format, bytes) ? 0 : FAILED;
}

std::optional<std::string> get_data(COB_THIS* ctx, uint16_t format) {
    const Counted<KXROICONTROL> control = own_control(ctx);
    std::string bytes;
    return control && !control->GetData(format, &bytes) ? std::optional(bytes) : std::nullopt;
}

// --- Properties --------------------------------------------------------------------------------------------

uint32_t tell(COB_THIS* ctx, const Counted<KXROICONTROL>& control, const auto& question,
              const auto&... arguments) {
    return fn_return(ctx, control ? std::invoke(question, *control, arguments...) : std::u16string());
}

uint32_t tell_object_data(COB_THIS* ctx, const Counted<KXROICONTROL>& control) {
    std::string bytes;
    return control && KXROI_ControlGetBinary(control.get(), &bytes) ? 0 : fn_return(ctx, bytes);
}

} // namespace

// --- Contents ----------------------------------------------------------------------------------------------

uint32_t fnInsertClass(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, [=](FnText name, std::optional<OB_OBJECT*> storage, std::optional<FnText> member) {
        return at_place(ctx, storage, member.value_or(u""), [&](const KXROI_PLACE& place) {
            return call(ctx, KXROI_ControlInsertClass, name, place);
        });
    });
}

uint32_t fnInsertObject(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, [=](std::optional<OB_OBJECT*> storage, std::optional<FnText> member) {
        return ob_wait_in(
            ctx, [&] { return insert(ctx, {.owner = ctx->taskinfo->active_window}, storage, member); });
    });
}

uint32_t fnInsertFile(COB_THIS* ctx, uint32_t) {
    return fn_call_outside(ctx, u"InsertFile",
                           [=](FnText file, std::optional<OB_OBJECT*> storage, std::optional<FnText> member) {
                               return insert(ctx, {std::u16string(file)}, storage, member);
                           });
}

uint32_t fnLinkTo(COB_THIS* ctx, uint32_t) {
    return fn_call_outside(
        ctx, u"LinkTo", [=](FnText file, std::optional<FnValue> second, std::optional<FnText> member) {
            const FnText item = second && !member ? second->as<FnText>() : u"";
            return insert(ctx, {std::u16string(file), std::u16string(item), true},
                          member ? std::optional(second->as<OB_OBJECT*>()) : std::nullopt, member);
        });
}

uint32_t fnOpenOle(COB_THIS* ctx, uint32_t) {
    return call_with_place(ctx,
                           [=](const KXROI_PLACE& place) { return call(ctx, KXROI_ControlOpen, {place}); });
}

uint32_t fnOLESave(COB_THIS* ctx, uint32_t) {
    return call_plainly(ctx, KXROI_ControlSave);
}

uint32_t fnOLESaveAs(COB_THIS* ctx, uint32_t) {
    if (fn_is_forbidden(ctx, u"SaveAs"))
        return 1;
    return call_with_place(ctx,
                           [=](const KXROI_PLACE& place) { return call(ctx, KXROI_ControlSaveAs, place); });
}

// The object stays where it is.
uint32_t fnOLESaveAsDirect(COB_THIS* ctx, uint32_t) {
    return fn_call_outside(ctx, u"SaveAs", [=](FnValue first, std::optional<FnValue> second) {
        const FnValue name = second.value_or(first);
        OB_OBJECT* storage = first.as<OB_OBJECT*>();
        const bool is_storage = storage && ob_get_obinst_system_class(ctx, storage) == classes::olestorage;
        if (name.type() != OB_STRING || ctx->args.count > 2 || (second && !is_storage))
            return NO_CONTROL;
        return call(ctx, KXROI_ControlSaveAsDirect, {std::u16string(name.as<FnText>())});
    });
}

uint32_t fnOLEClear(COB_THIS* ctx, uint32_t) {
    return call_plainly(ctx, KXROI_ControlClear);
}

uint32_t KXROI_ControlsysUpdateLinksDialog(COB_THIS* ctx, uint32_t) {
    return call_plainly(ctx, KXROI_ControlUpdateLinksDialog);
}

// --- Activation and the clipboard --------------------------------------------------------------------------

uint32_t fnActivate(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, [=](enums::oleverbkind kind) { return call(ctx, KXROI_ControlActivate, {kind}); });
}

uint32_t fnDoVerb(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, [=](int16_t verb) {
        return call(ctx, KXROI_ControlActivate, {enums::oleverbkind::olenumberedverb, verb});
    });
}

uint32_t fnSelectObject(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, [=](bool selected) { return call(ctx, KXROI_ControlSelect, {selected}); });
}

uint32_t fnOLECopy(COB_THIS* ctx, uint32_t) {
    return call_plainly(ctx, KXROI_ControlClipboardCopy);
}

uint32_t fnOLECut(COB_THIS* ctx, uint32_t) {
    return call_plainly(ctx, KXROI_ControlClipboardCut);
}

uint32_t fnOLEPaste(COB_THIS* ctx, uint32_t) {
    return call_plainly(ctx, KXROI_ControlClipboardPaste);
}

uint32_t fnPasteLink(COB_THIS* ctx, uint32_t) {
    return call_plainly(ctx, KXROI_ControlClipboardPasteLink);
}

uint32_t fnPasteSpecial(COB_THIS* ctx, uint32_t) {
    return fn_return(ctx, call(ctx, KXROI_ControlClipboardPasteSpecial, 0));
}

// --- Data and pointers -------------------------------------------------------------------------------------

uint32_t KXROI_ControlsysSetDataString(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, [=](FnNullable<FnValue> given, FnText text) {
        const uint16_t format = format_of(given);
        return set_data(ctx, format, encoding_of(format).encode(std::u16string(text) + u'\0'));
    });
}

uint32_t KXROI_ControlsysSetDataBinary(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, [=](FnNullable<FnValue> format, FnBytes bytes) {
        return set_data(ctx, format_of(format), std::string(bytes));
    });
}

uint32_t KXROI_ControlsysGetDataString(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, [=](FnNullable<FnValue> given, FnRef variable) -> int16_t {
        const uint16_t format = format_of(given);
        const auto bytes = get_data(ctx, format);
        return bytes && variable.set(encoding_of(format).decode(*bytes).c_str()) ? 0 : FAILED;
    });
}

uint32_t KXROI_ControlsysGetDataBinary(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, [=](FnNullable<FnValue> format, FnRef variable) -> int16_t {
        const auto bytes = get_data(ctx, format_of(format));
        return bytes && variable.set(*bytes) ? 0 : FAILED;
    });
}

uint32_t KXROI_ControlsysGetNativePointer(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, [=](FnRef variable) {
        Counted<KX_UNKNOWN> object;
        KXROI_ControlGetIUnknown(own_control(ctx).get(), object.receive());
        return FN_OleHandOutPointer(std::move(object), variable);
    });
}

uint32_t KXROI_ControlsysReleaseNativePointer(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, FN_OleTakeBackPointer);
}

// --- Properties --------------------------------------------------------------------------------------------

uint32_t KXROI_ControlsysGetClassShortName(COB_THIS* ctx, uint32_t) {
    return tell(ctx, own_control(ctx), &KXOLECONTROL::ClassName, USERCLASSTYPE_SHORT);
}

uint32_t KXROI_ControlsysGetClassLongName(COB_THIS* ctx, uint32_t) {
    return tell(ctx, own_control(ctx), &KXOLECONTROL::ClassName, USERCLASSTYPE_FULL);
}

uint32_t KXROI_ControlsysGetDocFileName(COB_THIS* ctx, uint32_t) {
    return tell(ctx, own_control(ctx), &KXOLECONTROL::DocFileName);
}

uint32_t KXROI_ControlsysGetLinkItem(COB_THIS* ctx, uint32_t) {
    return tell(ctx, own_control(ctx), &KXOLECONTROL::LinkItem);
}

uint32_t KXROI_ControlsysGetObjectData(COB_THIS* ctx, uint32_t) {
    return tell_object_data(ctx, own_control(ctx));
}

uint32_t KXROI_ControlsysSetObjectData(COB_THIS* ctx, uint32_t) {
    const auto bytes = FnArguments(ctx).next<FnBytes>();
    if (KXROI_ControlSetBinary(own_control(ctx).get(), bytes))
        return 0;
    ot_no_return_val(ctx);
    return 1;
}

// --- For the row engine ------------------------------------------------------------------------------------

uint32_t KXROI_ControlGetPropertyForRB(KXROICONTROL* control, COB_THIS* ctx, const char16_t* name) {
    const auto is = [=](const char16_t* wanted) {
        return control && name && shr_names_equal(name, wanted);
    };
    if (is(u"ClassLongName") || is(u"ClassShortName"))
        return tell(ctx, control, &KXOLECONTROL::ClassName,
                    is(u"ClassLongName") ? USERCLASSTYPE_FULL : USERCLASSTYPE_SHORT);
    if (is(u"LinkItem"))
        return tell(ctx, control, &KXOLECONTROL::LinkItem);
    return is(u"ObjectData") ? tell_object_data(ctx, control) : 0;
}

uint32_t KXROI_ControlInvokeKXMethod(KXROICONTROL* control, COB_THIS* ctx) {
    using Kind = enums::oleverbkind;
    FnArguments arguments(ctx);
    const auto name = arguments.next<FnText>();
    const auto count = arguments.next<uint16_t>();
    OB_NARRAY* array = count ? arguments.next<OB_NARRAY*>() : nullptr;
    if (!control || arguments.met_null() || (count && (!array || ot_array_num_items(ctx, array) < count)))
        return 0;
    const FnValue first(ctx, array ? ot_array_index(ctx, array, 0) : nullptr);
    const auto answer = [=](int32_t code) {
        return fn_return(ctx, static_cast<int16_t>(code));
    };
    const Counted hold(control);
    if (shr_names_equal(name, u"Activate"))
        return count && first.type() != type_id(Kind{})
                   ? 0
                   : answer(control->Activate({count ? first.as<Kind>() : Kind::oledefaultverb}));
    if (shr_names_equal(name, u"DoVerb"))
        return count && first.type() == OB_INT
                   ? answer(control->Activate({Kind::olenumberedverb, first.as<int16_t>()}))
                   : 0;
    if (shr_names_equal(name, u"Copy"))
        return count ? 0 : answer(control->ClipboardCopy());
    if (shr_names_equal(name, u"UpdateLinksDialog"))
        return count ? 0 : answer(control->UpdateLinksDialog());
    return answer(0);
}
