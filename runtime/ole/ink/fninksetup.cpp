#include "ole/fnink.h"

#include "host/descriptors/fnclassdata.h"
#include "host/procedures/fntranslucent.h"
#include "host/run/fnsession.h"
#include "host/windows/fnrelatives.h"
#include "numbers/classes.h"
#include "numbers/fields.h"
#include "ole/ink/kxinkhost.h"
#include "ws/controls/text/ws_edit.h"

namespace {

using Edit = fields::inkedit;
using Picture = fields::inkpicture;

// The fields that show in a designer too, and those that only count while the application runs.
constexpr uint32_t EDIT_LOOK[] = {Edit::backcolor, Edit::textsize, Edit::textcolor, Edit::alignment,
                                  Edit::hscrollbar};
constexpr uint32_t EDIT_BEHAVIOUR[] = {Edit::limit,
                                       Edit::displayonly,
                                       Edit::factoid,
                                       Edit::ignorepressure,
                                       Edit::inkantialiased,
                                       Edit::inkcolor,
                                       Edit::inkheight,
                                       Edit::inkwidth,
                                       Edit::inkmode,
                                       Edit::inktransparency,
                                       Edit::insertastext,
                                       Edit::pentip,
                                       Edit::recognitiontimer,
                                       Edit::usemouseforinput,
                                       Edit::enabled,
                                       Edit::pointer};
constexpr uint32_t PICTURE_LOOK[] = {Picture::picturesizemode, Picture::backcolor};
constexpr uint32_t PICTURE_BEHAVIOUR[] = {
    Picture::autoerase,       Picture::collectionmode, Picture::dynamicrendering, Picture::editmode,
    Picture::erasermode,      Picture::eraserwidth,    Picture::highcontrastink,  Picture::ignorepressure,
    Picture::inkantialiased,  Picture::inkcolor,       Picture::inkheight,        Picture::inkwidth,
    Picture::inktransparency, Picture::inkenabled,     Picture::marginx,          Picture::marginy,
    Picture::pentip,          Picture::enabled,        Picture::pointer,          Picture::korvtiptext};

void load_cursor(FN_CTLDATA& ctl, CKXInkBase& ink, const std::u16string& name) {
    FN_RESOURCE& cursor = ctl.state<FN_INK_STATE>().cursor;
    cursor = name.empty() ? FN_RESOURCE() : FN_ResCreateCursor(ctl.context, name);
    ink.put_MousePointer(cursor);
}

// The window of a translucent control is hidden, and its parent draws it.
template <class Class>
void apply_shared(FN_CTLDATA& ctl, CKXInkBase& ink, uint32_t field) {
    const auto& pen = ctl.data<FN_PEN_DATA>();
    switch (field) {
    case Class::transparency:
        ws_show_window(ink.get_hWnd(), ctl.transparency > 0 ? SW_HIDE : SW_SHOWNA);
        break;
    case Class::backcolor: // Pen controls can't be seen through.
        return ink.put_BackColor(FN_IsTransparent(ctl.backColor) ? ws_color(COLOR_WINDOW)
                                                                 : FN_ResMapColor(ctl.backColor));
    case Class::enabled: return ink.put_Enabled(!(ctl.style & WS_DISABLED));
    case Class::pointer: return load_cursor(ctl, ink, ctl.pointerName);
    case Class::ignorepressure: return ink.put_IgnorePressure(pen.ignore_pressure);
    case Class::inkantialiased: return ink.put_InkAntiAliased(pen.antialiased);
    case Class::inkcolor: return ink.put_InkColor(pen.color); // The pen knows no system colours.
    case Class::inkheight: return ink.put_InkHeight(pen.height);
    case Class::inkwidth: return ink.put_InkWidth(pen.width);
    case Class::inktransparency: return ink.put_InkTransparency(pen.transparency);
    case Class::pentip: return ink.put_PenTip(static_cast<InkTip>(pen.tip));
    }
}

void apply(FN_CTLDATA& ctl, CKXInkEdit& ink, uint32_t field) {
    using enum CKXInkEdit::Alignment;
    if (field >= Edit::textsize && field <= Edit::underline) {
        const bool has_own = ctl.logFont.height != FN_NO_FONT;
        const FN_RESOURCE font = has_own ? FN_ResCreateFont(ctl.context, ctl.logFont) : FN_RESOURCE();
        return ink.put_Font(ws_font_description(font));
    }
    const auto& edit = ctl.data<FN_INK_EDIT_DATA>();
    const uint32_t style = edit.edit_style;
    switch (field) {
    case Edit::alignment:
        return ink.put_TextAlignment(style & ES_CENTER ? Center : style & ES_RIGHT ? Right : Left);
    case Edit::displayonly: return ink.put_Locked(ctl.data<FN_EDIT_DATA>().display_only);
    case Edit::factoid: return ink.put_Factoid(edit.factoid);
    case Edit::hscrollbar:
    case Edit::vscrollbar:
        return ink.put_ScrollBars((style & WS_HSCROLL ? CKXInkEdit::BAR_ACROSS : 0) |
                                  (style & WS_VSCROLL ? CKXInkEdit::BAR_DOWN : 0));
    case Edit::righttoleft: return ink.put_RTL(edit.edit_ex_style & WS_EX_RTLREADING);
    case Edit::inkmode: return ink.put_InkMode(static_cast<CKXInkEdit::Mode>(edit.mode));
    case Edit::insertastext: return ink.put_InkInsertMode(!edit.insert_as_text);
    case Edit::limit: return ink.put_MaxLength(ctl.data<FN_EDIT_DATA>().limit);
    case Edit::recognitiontimer: return ink.put_RecognitionTimeout(edit.recognition_timer);
    case Edit::textcolor: return ink.put_TextColor(FN_ResMapColor(ctl.textColor));
    case Edit::text: return ink.put_Text(ctl.text);
    case Edit::usemouseforinput: return ink.put_UseMouseForInput(edit.use_mouse);
    default: return apply_shared<Edit>(ctl, ink, field);
    }
}

void apply(FN_CTLDATA& ctl, CKXInkPicture& ink, uint32_t field) {
    const auto& picture = ctl.data<FN_INK_PICTURE_DATA>();
    switch (field) {
    case Picture::autoerase: return ink.put_AutoErase(picture.auto_erase);
    case Picture::collectionmode:
        return ink.put_CollectionMode(static_cast<CKXInkPicture::Collection>(picture.collection_mode));
    case Picture::dynamicrendering: return ink.put_DynamicRendering(picture.dynamic_rendering);
    case Picture::editmode:
        return ink.put_EditingMode(static_cast<CKXInkPicture::Editing>(picture.edit_mode));
    case Picture::erasermode:
        return ink.put_EraserMode(static_cast<CKXInkPicture::Eraser>(picture.eraser_mode));
    case Picture::eraserwidth: return ink.put_EraserWidth(picture.eraser_width);
    case Picture::highcontrastink: return ink.put_SupportHighContrastInk(picture.high_contrast);
    case Picture::inkenabled: return ink.put_InkEnabled(picture.ink_enabled);
    case Picture::marginx: return ink.put_MarginX(picture.margin.x);
    case Picture::marginy: return ink.put_MarginY(picture.margin.y);
    case Picture::picturesizemode:
        return ink.put_SizeMode(static_cast<CKXInkPicture::Sizing>(picture.size_mode));
    case Picture::korvtiptext: return FN_CtlSetTip(ctl, picture.tip);
    case Picture::picturefilename:
        if (picture.picture_file.empty())
            ink.ClearPicture();
        else
            std::ignore = ink.LoadPicture(picture.picture_file);
        break;
    default: return apply_shared<Picture>(ctl, ink, field);
    }
}

} // namespace

void FN_InkApplyField(FN_CTLDATA& ctl, uint32_t field) {
    const Counted<CKXInkBase> ink = FN_InkComponent<CKXInkBase>(ctl);
    if (ink && ctl.is(classes::inkedit))
        apply(ctl, static_cast<CKXInkEdit&>(*ink), field);
    else if (ink)
        apply(ctl, static_cast<CKXInkPicture&>(*ink), field);
}

void FN_InkInit(FN_CTLDATA& ctl) {
    if (!ctl.hwnd)
        return;
    const bool is_edit = ctl.is(classes::inkedit), runs = FN_RtActive(ctl.context);
    Counted<KXInkAxContainer>& kept = ctl.state<FN_INK_STATE>().host;
    if (!kept)
        kept = is_edit ? static_cast<KXInkAxContainer*>(new KXAxInkEdit) : new KXAxInkPicture;
    const Counted<KXInkAxContainer> host = kept;
    // The component keeps its contents, which may have changed since the descriptor was filled.
    const bool is_new = !host->control();
    if (host->window() != ctl.hwnd)
        std::ignore = host->Create(ctl.hwnd, !runs);
    if (is_new)
        FN_InkApplyField(ctl, is_edit ? Edit::text : Picture::picturefilename);

    using Fields = std::span<const uint32_t>;
    for (const uint32_t field : !runs     ? Fields()
                                : is_edit ? Fields(EDIT_BEHAVIOUR)
                                          : Fields(PICTURE_BEHAVIOUR))
        FN_InkApplyField(ctl, field);
    for (const uint32_t field : is_edit ? Fields(EDIT_LOOK) : Fields(PICTURE_LOOK))
        FN_InkApplyField(ctl, field);
    const Counted<CKXInkBase> ink = host->control();
    if (ink && !runs && is_edit)
        load_cursor(ctl, *ink, u"Cross!");
    else if (ink && !runs)
        ink->put_Enabled(false);
}

void FN_InkResize(FN_CTLDATA& ctl) {
    const WsRect area = ws_client_rect(ctl.hwnd);
    if (const Counted<CKXInkBase> ink = FN_InkComponent<CKXInkBase>(ctl))
        ink->SetObjectRects(area, area);
}

bool FN_InkDraw(FN_CTLDATA& ctl, const WsDrawItem& item) {
    const Counted<CKXInkBase> ink = FN_InkComponent<CKXInkBase>(ctl);
    if (!ink || !ws_is_window(ink->get_hWnd()))
        return false;
    if (ctl.transparency < 1) {
        ws_invalidate(ink->get_hWnd());
        return true;
    }
    ws_show_window(ink->get_hWnd(), SW_HIDE);
    const FN_BlendBuffer buffer(item.rect.size(), item.dc);
    FN_PaintBackdrop(ctl.hwnd, buffer.behind());
    ink->Draw(DVASPECT_CONTENT, buffer.front(), buffer.rect());
    buffer.blendTo(item.dc, item.rect.origin(), ctl.transparency);
    return true;
}
