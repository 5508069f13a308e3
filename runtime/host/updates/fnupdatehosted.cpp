// The updaters of the controls that host a component: OLE controls and the two for ink.
#include "host/updates/fnupdaters.h"
#include "ole/fninksettings.h"
#include "ole/fnolesettings.h"
#include "ws/controls/text/ws_edit.h"
#include "ws/ws_paint.h"
#include "ws/ws_position.h"

namespace {

// --- OLE ---------------------------------------------------------------------------------------------------

void update_ole_visible(FN_CTLDATA& ctl, uint32_t field) {
    const bool custom = ctl.is(classes::olecustomcontrol);
    if (custom && KXROI_ControlGetInvisibleAtRuntime(ctl))
        return ctl.fields().set_flag(field, false);
    FN_FieldUpdateVisible(ctl);
    const bool visible = ctl.style & WS_VISIBLE;
    if (custom || !visible)
        KXROI_ControlDoVerb(ctl, visible ? KXROI_VERB_SHOW : KXROI_VERB_HIDE);
}

void apply_ole_setting(FN_CTLDATA& ctl, uint32_t field) {
    if (field == fields::omcontrol::displayname)
        KXROI_ControlSetDisplayName(ctl, ctl.data<FN_OLE_DATA>().display_name);
    else
        FN_OleControlApplySettings(ctl);
}

// --- Ink ---------------------------------------------------------------------------------------------------

// The component's window is hidden while the control is translucent.
void update_ink_transparency(FN_CTLDATA& ctl, uint32_t field) {
    CKXInkBase* ink = FN_InkHostOf(ctl);
    if (ink && ctl.transparency > 0 && !ctl.fields().integer(field))
        ws_show_window(ink->get_hWnd(), SW_SHOW);
    FN_FieldUpdateTransparency(ctl);
}

// It is false for a field that only one of the two classes has.
template <class Class>
bool apply_ink_setting(FN_CTLDATA& ctl, CKXInkBase& ink, uint32_t field) {
    const auto& pen = ctl.data<FN_PEN_DATA>();
    switch (field) {
    case Class::backcolor: ink.put_BackColor(FN_ResMapColor(ctl.backColor)); break;
    case Class::enabled: ink.put_Enabled(!(ctl.style & WS_DISABLED)); break;
    case Class::pointer: ink.LoadCursorW(ctl.pointerName); break;
    case Class::ignorepressure: ink.put_IgnorePressure(pen.ignore_pressure); break;
    case Class::inkantialiased: ink.put_InkAntiAliased(pen.antialiased); break;
    case Class::inkcolor: ink.put_InkColor(pen.color); break;
    case Class::inkheight: ink.put_InkHeight(pen.height); break;
    case Class::inkwidth: ink.put_InkWidth(pen.width); break;
    case Class::inktransparency: ink.put_InkTransparency(pen.transparency); break;
    case Class::pentip: ink.put_PenTip(pen.tip); break;
    default: return false;
    }
    return true;
}

void apply_ink_font(CKXInkEdit& ink, const WsLogFont& font) {
    ink.put_FontName(font.face());
    ink.put_FontPointSize(-font.height);
    ink.put_FontBold(font.weight >= FW_BOLD);
    ink.put_FontItalic(font.italic);
    ink.put_FontUnderLine(font.underline);
}

// A new text would have the component's own colour and alignment.
void apply_ink_text(CKXInkEdit& ink, const FN_CTLDATA& ctl) {
    const CKXInkEdit::Alignment alignment = ink.get_SelAlignment();
    ink.put_Text(ctl.text);
    ink.put_TextColor(FN_ResMapColor(ctl.textColor));
    ink.put_TextAlignment(alignment);
}

void apply_ink_bars(CKXInkEdit& ink, uint32_t style) {
    ink.put_ScrollBars((style & WS_HSCROLL ? CKXInkEdit::BAR_ACROSS : 0) |
                       (style & WS_VSCROLL ? CKXInkEdit::BAR_DOWN : 0));
    ws_frame_changed(ink.get_hWnd());
    ws_redraw_window(ink.get_hWnd(), RDW_INVALIDATE | RDW_ERASE | RDW_FRAME | RDW_ALLCHILDREN);
}

void apply_ink_edit_setting(FN_CTLDATA& ctl, uint32_t field) {
    using Class = fields::inkedit;
    using enum CKXInkEdit::Alignment;
    auto* ink = static_cast<CKXInkEdit*>(FN_InkHostOf(ctl));
    if (!ink || apply_ink_setting<Class>(ctl, *ink, field))
        return;
    if (FN_FONT_FIELDS<Class>.has(field))
        return apply_ink_font(*ink, ctl.logFont);
    const auto& edit = ctl.data<FN_INK_EDIT_DATA>();
    switch (field) {
    case Class::alignment:
        return ink->put_TextAlignment(edit.edit_style & ES_CENTER  ? Center
                                      : edit.edit_style & ES_RIGHT ? Right
                                                                   : Left);
    case Class::displayonly: return ink->put_Locked(ctl.data<FN_EDIT_DATA>().display_only);
    case Class::factoid: return ink->put_Factoid(edit.factoid);
    case Class::hscrollbar:
    case Class::vscrollbar: return apply_ink_bars(*ink, edit.edit_style);
    case Class::righttoleft: return ink->put_RTL(edit.edit_ex_style & WS_EX_RTLREADING);
    case Class::inkmode: return ink->put_InkMode(edit.mode);
    case Class::insertastext: return ink->put_InkInsertMode(!edit.insert_as_text);
    case Class::limit: return ink->put_MaxLength(ctl.data<FN_EDIT_DATA>().limit);
    case Class::recognitiontimer: return ink->put_RecognitionTimeout(edit.recognition_timer);
    case Class::textcolor: return ink->put_TextColor(FN_ResMapColor(ctl.textColor));
    case Class::text: return apply_ink_text(*ink, ctl);
    case Class::usemouseforinput: return ink->put_UseMouseForInput(edit.use_mouse);
    }
}

void apply_ink_picture_setting(FN_CTLDATA& ctl, uint32_t field) {
    using Class = fields::inkpicture;
    auto* ink = static_cast<CKXInkPicture*>(FN_InkHostOf(ctl));
    if (!ink || apply_ink_setting<Class>(ctl, *ink, field))
        return;
    const auto& picture = ctl.data<FN_INK_PICTURE_DATA>();
    switch (field) {
    case Class::autoerase: return ink->put_AutoErase(picture.auto_erase);
    case Class::collectionmode: return ink->put_CollectionMode(picture.collection_mode);
    case Class::dynamicrendering: return ink->put_DynamicRendering(picture.dynamic_rendering);
    case Class::editmode: return ink->put_EditingMode(picture.edit_mode);
    case Class::erasermode: return ink->put_EraserMode(picture.eraser_mode);
    case Class::eraserwidth: return ink->put_EraserWidth(picture.eraser_width);
    case Class::highcontrastink: return ink->put_SupportHighContrastInk(picture.high_contrast);
    case Class::inkenabled: return ink->put_InkEnabled(picture.ink_enabled);
    case Class::marginx: return ink->put_MarginX(picture.margin.x);
    case Class::marginy: return ink->put_MarginY(picture.margin.y);
    case Class::picturefilename: return ink->LoadPicture(picture.picture_file);
    case Class::picturesizemode: return ink->put_SizeMode(picture.size_mode);
    }
}

// The component gets all of the class's own fields but the border. Neither class is in the tab ring.
template <class Class, uint32_t LAST, FN_UPDATER* APPLY>
void update_ink(FN_CTLDATA& ctl, uint32_t field) {
    static constexpr FN_UPDATE_ROW ROWS[] = {
        {Class::taborder},
        {Class::transparency, {update_ink_transparency}},
        {FN_FIELD_SET::run(Class::transparency + 1, Class::backcolor), {FN_Refill, APPLY}},
        {FN_FIELD_SET::run(Class::borderstyle + 1, LAST), {FN_Refill, APPLY}},
    };
    FN_UpdateControl<Class>(ctl, field, ROWS);
}

} // namespace

void FN_FieldUpdateOleControl(FN_CTLDATA& ctl, uint32_t field) {
    using Both = fields::omcontrol;
    using Document = fields::olecontrol;
    using Custom = fields::olecustomcontrol;
    static constexpr FN_UPDATE_ROW DOCUMENT_ROWS[] = {
        {FN_FIELD_SET::run(Document::activation, Document::sizemode), {FN_Refill, apply_ole_setting}},
    };
    static constexpr FN_UPDATE_ROW CUSTOM_ROWS[] = {
        {Custom::default_, {FN_FieldUpdateDefault, KXROI_ControlAttributeChanged}},
        {Custom::cancel, {FN_FieldUpdateCancel, KXROI_ControlAttributeChanged}},
        {FN_FONT_FIELDS<Custom>, {FN_FieldUpdateFont, KXROI_ControlAttributeChanged}},
        {Custom::textcolor, {FN_FieldUpdateTextColor, KXROI_ControlAttributeChanged}},
        {Custom::backcolor, {FN_FieldUpdateBackColor, KXROI_ControlAttributeChanged}},
        {Custom::alignment, {FN_Refill, KXROI_ControlAttributeChanged}},
    };
    static constexpr FN_UPDATE_ROW ROWS[] = {
        {Both::visible, {update_ole_visible}},
        {Both::focusrectangle, {FN_Refill, FN_Repaint}},
        {{Both::isdragtarget, Both::displayname}, {FN_Refill, apply_ole_setting}},
    };
    if (!FN_UpdateByRows(ctl, field,
                         ctl.is(classes::olecontrol) ? FN_UPDATE_ROWS(DOCUMENT_ROWS) : CUSTOM_ROWS))
        FN_UpdateControl<Both>(ctl, field, ROWS);
}

void FN_FieldUpdateInkEdit(FN_CTLDATA& ctl, uint32_t field) {
    update_ink<fields::inkedit, fields::inkedit::vscrollbar, apply_ink_edit_setting>(ctl, field);
}

void FN_FieldUpdateInkPicture(FN_CTLDATA& ctl, uint32_t field) {
    update_ink<fields::inkpicture, fields::inkpicture::picturesizemode, apply_ink_picture_setting>(ctl,
                                                                                                   field);
}
