// The script functions of Ink edits and Ink pictures.
#include "host/descriptors/fnctlcall.h"
#include "numbers/classes.h"
#include "ole/ink/kxinkhost.h"

namespace {

template <class Component>
constexpr uint16_t CLASS_OF = std::same_as<Component, CKXInkEdit> ? classes::inkedit : classes::inkpicture;

// As fn_call, for a body whose first parameter is the component. Without one the result is `failure`.
template <class Result, class Component, class... Parameters>
uint32_t run_with(COB_THIS* ctx, Result (*body)(Component&, Parameters...), Result failure) {
    return fn_call(ctx, [&](FnThis self, Parameters... arguments) -> Result {
        const FN_CTLREF ctl = FN_ActObjFromInstance(ctx, self.instance);
        const auto ink = ctl && ctl->is(CLASS_OF<Component>) ? FN_InkComponent<Component>(*ctl) : nullptr;
        return ink ? body(*ink, arguments...) : failure;
    });
}

uint32_t ask(COB_THIS* ctx, auto body) {
    return run_with(ctx, +body, {});
}

// The same for those that answer an integer, and -1 for a failure.
uint32_t order(COB_THIS* ctx, auto body) {
    return run_with(ctx, +body, fn_status(false));
}

template <class Component, void (Component::*COMMAND)()>
uint32_t command(COB_THIS* ctx) {
    return order(ctx, [](Component& ink) {
        (ink.*COMMAND)();
        return fn_status(true);
    });
}

KXAxInkEdit* edit_host(FN_CTLDATA& ctl) {
    return ctl.is(classes::inkedit) ? static_cast<KXAxInkEdit*>(ctl.state<FN_INK_STATE>().host.get())
                                    : nullptr;
}

// What isn't given, or is none of the values, counts as the first.
template <class Choice>
Choice choice(std::optional<Choice> given, Choice last) {
    return given && *given >= Choice{} && *given <= last ? *given : Choice{};
}

int16_t hand_over(const FnRef& variable, const std::string& bytes) {
    return fn_status(variable.set(bytes) && !bytes.empty());
}

} // namespace

// --- The Ink edit ------------------------------------------------------------------------------------------

uint32_t fnInkEditClear(COB_THIS* ctx, uint32_t) {
    return command<CKXInkEdit, &CKXInkEdit::Clear>(ctx);
}

uint32_t fnInkEditCopy(COB_THIS* ctx, uint32_t) {
    return command<CKXInkEdit, &CKXInkEdit::Copy>(ctx);
}

uint32_t fnInkEditCut(COB_THIS* ctx, uint32_t) {
    return command<CKXInkEdit, &CKXInkEdit::Cut>(ctx);
}

uint32_t fnInkEditPaste(COB_THIS* ctx, uint32_t) {
    return command<CKXInkEdit, &CKXInkEdit::Paste>(ctx);
}

uint32_t fnInkEditPosition(COB_THIS* ctx, uint32_t) {
    return order(ctx, [](CKXInkEdit& ink) -> int16_t { return ink.get_SelStart() + 1; });
}

uint32_t fnInkEditRecognizeText(COB_THIS* ctx, uint32_t) {
    return order(ctx, [](CKXInkEdit& ink) { return fn_status(ink.Recognize()); });
}

uint32_t fnInkEditReplaceText(COB_THIS* ctx, uint32_t) {
    return order(ctx, [](CKXInkEdit& ink, FnText text) {
        ink.put_SelText(std::u16string(text));
        return fn_status(true);
    });
}

uint32_t fnInkEditSelectedLength(COB_THIS* ctx, uint32_t) {
    return order(ctx, [](CKXInkEdit& ink) -> int16_t { return ink.get_SelLength(); });
}

uint32_t fnInkEditSelectedText(COB_THIS* ctx, uint32_t) {
    return ask(ctx, [](CKXInkEdit& ink) { return ink.get_SelText(); });
}

uint32_t fnInkEditSelectText(COB_THIS* ctx, uint32_t) {
    return ask(ctx, [](CKXInkEdit& ink, uint32_t start, uint32_t length) -> int32_t {
        const uint32_t all = ink.get_Text().size();
        const bool is_inside = start >= 1 && start <= all;
        const uint32_t selected = is_inside ? std::min(length, all - start + 1) : 0;
        ink.put_SelStart(is_inside ? start - 1 : 0);
        ink.put_SelLength(selected);
        return selected;
    });
}

uint32_t fnInkEditGetStatus(COB_THIS* ctx, uint32_t) {
    using enum enums::inkeditstatus;
    return ask(ctx,
               [](CKXInkEdit& ink) { return ink.get_CollectingInk() ? inkeditcollectingink : inkeditidle; });
}

uint32_t fnInkEditGetModified(COB_THIS* ctx, uint32_t) {
    return fn_call_control(ctx,
                           [](FN_CTLDATA& ctl) { return edit_host(ctl) && edit_host(ctl)->GetModified(); });
}

uint32_t fnInkEditSetModified(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, [&](FnThis self, bool modified) {
        const FN_CTLREF ctl = FN_ActObjFromInstance(ctx, self.instance);
        if (KXAxInkEdit* host = ctl ? edit_host(*ctl) : nullptr)
            host->SetModified(modified);
    });
}

// --- The Ink picture ---------------------------------------------------------------------------------------

uint32_t fnInkPictureLoadInk(COB_THIS* ctx, uint32_t) {
    return order(ctx, [](CKXInkPicture& ink, FnText file) { return fn_status(ink.LoadInk(file)); });
}

uint32_t fnInkPictureLoadInkBlob(COB_THIS* ctx, uint32_t) {
    return order(ctx, [](CKXInkPicture& ink, FnBytes bytes) { return fn_status(ink.LoadInk(bytes)); });
}

uint32_t fnInkPictureLoadPicture(COB_THIS* ctx, uint32_t) {
    return order(ctx, [](CKXInkPicture& ink, FnText file) { return fn_status(ink.LoadPicture(file)); });
}

uint32_t fnInkPictureLoadPictureBlob(COB_THIS* ctx, uint32_t) {
    return order(ctx, [](CKXInkPicture& ink, FnBytes bytes) { return fn_status(ink.LoadPicture(bytes)); });
}

uint32_t fnInkPictureSave(COB_THIS* ctx, uint32_t) {
    if (fn_is_forbidden(ctx, u"Save"))
        return 1;
    return order(ctx, [](CKXInkPicture& ink, FnText file, int16_t format, std::optional<int16_t> with_ink) {
        return fn_status(ink.SavePicture(file, with_ink.value_or(true), format));
    });
}

uint32_t fnInkPictureSaveBlob(COB_THIS* ctx, uint32_t) {
    return order(ctx,
                 [](CKXInkPicture& ink, FnRef variable, int16_t format, std::optional<int16_t> with_ink) {
                     return hand_over(variable, ink.SavePicture(with_ink.value_or(true), format));
                 });
}

uint32_t fnInkPictureSaveInk(COB_THIS* ctx, uint32_t) {
    if (fn_is_forbidden(ctx, u"SaveInk"))
        return 1;
    return order(ctx, [](CKXInkPicture& ink, FnText file, std::optional<InkFormat> format,
                         std::optional<InkCompression> compression) {
        return fn_status(ink.SaveInk(file, choice(format, InkFormat::GifBase64),
                                     choice(compression, InkCompression::None)));
    });
}

uint32_t fnInkPictureSaveInkBlob(COB_THIS* ctx, uint32_t) {
    return order(ctx, [](CKXInkPicture& ink, FnRef variable, std::optional<InkFormat> format,
                         std::optional<InkCompression> compression) {
        return hand_over(variable, ink.SaveInk(choice(format, InkFormat::GifBase64),
                                               choice(compression, InkCompression::None)));
    });
}

uint32_t fnInkPictureResetInk(COB_THIS* ctx, uint32_t) {
    return command<CKXInkPicture, &CKXInkPicture::ClearInk>(ctx);
}

uint32_t fnInkPictureResetPicture(COB_THIS* ctx, uint32_t) {
    return command<CKXInkPicture, &CKXInkPicture::ClearPicture>(ctx);
}

uint32_t fnInkPictureGetStatus(COB_THIS* ctx, uint32_t) {
    using enum enums::inkpicstatus;
    return ask(ctx,
               [](CKXInkPicture& ink) { return ink.get_CollectingInk() ? inkpiccollectingink : inkpicidle; });
}

uint32_t fnInkPictureGetInkFilename(COB_THIS* ctx, uint32_t) {
    return ask(ctx, [](CKXInkPicture& ink) { return ink.get_InkFilename(); });
}

// No slot is bound to it.
KX_API uint32_t fnInkPictureGetPictureFilename(COB_THIS* ctx, uint32_t) {
    return ask(ctx, [](CKXInkPicture& ink) { return ink.get_PictureFilename(); });
}
