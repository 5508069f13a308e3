// The fillers of the controls into which one types or writes.
#include "host/descriptors/fnfillers.h"
#include "ws/controls/buttons/ws_button.h"
#include "ws/controls/text/ws_edit_mask.h"

namespace {

uint32_t alignment_style(enums::alignment alignment) {
    // ES_LEFT is 0, so left adds nothing to a style, and an alignment other than center or right
    // counts as left.
    return alignment == enums::alignment::center  ? ES_CENTER
           : alignment == enums::alignment::right ? ES_RIGHT
                                                  : ES_LEFT;
}

// Single-line edits, multi-line edits and, through the latter, edit masks are filled here. What
// differs is passed in: extra style bits, and the extended style that right to left brings.
template <class Class>
FN_FILLER fill_edit(FN_CTLDATA& ctl, uint32_t style, uint32_t right_to_left) {
    const FN_FILLER in(ctl, WS_EDIT_CLASS, FN_CONTROL_STYLE | style);
    in.read_common<Class>();
    in.read_border<Class>();
    in.style_if(Class::autohscroll, ES_AUTOHSCROLL);
    // The style bit says the reverse of the field: it keeps the selection visible when the focus
    // is elsewhere.
    in.style_unless(Class::hideselection, ES_NOHIDESEL);
    in.style_if(Class::displayonly, ES_READONLY);
    in.style_if(Class::righttoleft, ES_RIGHT);
    in.ex_style_if(Class::righttoleft, right_to_left);
    const auto letters = in.choice<enums::textcase>(Class::textcase);
    ctl.style |= letters == enums::textcase::upper   ? ES_UPPERCASE
                 : letters == enums::textcase::lower ? ES_LOWERCASE
                                                     : 0;

    auto& edit = FN_ClassData(ctl).get<FN_EDIT_DATA>();
    edit.limit = in.integer(Class::limit);
    // Also stored as data, besides the ES_READONLY style above.
    edit.display_only = in.flag(Class::displayonly);
    return in;
}

template <class Class>
FN_FILLER fill_ink(FN_CTLDATA& ctl) {
    // The base window of an ink control is an owner-drawn button, not an edit, so no ES_ style
    // belongs in ctl.style here.
    const FN_FILLER in(ctl, WS_BUTTON_CLASS, FN_CONTROL_STYLE | BS_OWNERDRAW);
    in.read_common<Class>();
    in.read_border<Class>();
    // The tip in this structure is the shape of the pen's point. Ink pictures have another tip in
    // their own data, which is a text.
    FN_ClassData(ctl).get<FN_PEN_DATA>() = {
        .ignore_pressure = in.flag(Class::ignorepressure),
        .antialiased = in.flag(Class::inkantialiased),
        .color = in.color(Class::inkcolor),
        .height = in.integer(Class::inkheight),
        .width = in.integer(Class::inkwidth),
        .transparency = in.integer(Class::inktransparency),
        .tip = in.choice<enums::inkpentip>(Class::pentip),
    };
    return in;
}

} // namespace

void FN_FieldGetSingleLineEdit(FN_CTLDATA& ctl) {
    using Class = fields::singlelineedit;
    // The filler comes back from fill_edit, so the one field that is left can be read in the same
    // statement.
    fill_edit<Class>(ctl, 0, FN_EX_READS_RIGHT).style_if(Class::password, ES_PASSWORD);
}

void FN_FieldGetMultiLineEdit(FN_CTLDATA& ctl) {
    using Class = fields::multilineedit;
    // Differs from the single-line edit in what right to left means: FN_EX_RIGHT_TO_LEFT instead
    // of FN_EX_READS_RIGHT.
    const FN_FILLER in = fill_edit<Class>(ctl, ES_MULTILINE, FN_EX_RIGHT_TO_LEFT);
    in.style_if(Class::hscrollbar, WS_HSCROLL);
    in.style_if(Class::vscrollbar, WS_VSCROLL);
    in.style_if(Class::autovscroll, ES_AUTOVSCROLL);
    ctl.style |= alignment_style(in.alignment(Class::alignment));
    // This is the data that fill_edit has begun, so members are added one by one; assigning a
    // whole structure would lose the limit.
    auto& edit = FN_ClassData(ctl).get<FN_EDIT_DATA>();
    edit.tab_stops = in.tab_stops(Class::tabstop);
    edit.ignore_default_button = in.flag(Class::ignoredefaultbutton);
}

void FN_FieldGetEditMask(FN_CTLDATA& ctl) {
    using Class = fields::editmask;
    // Reads by the field numbers of the multi-line edit, so the edit mask has to number those
    // fields in the same way.
    FN_FieldGetMultiLineEdit(ctl);
    // Has to come after the call above, which names the plain edit class.
    ctl.className = WS_EDIT_MASK_CLASS;
    // Both scrolling styles are set whatever the fields say.
    ctl.style |= ES_AUTOVSCROLL | ES_AUTOHSCROLL;

    const FN_FIELDS in = ctl.fields();
    // Spin and calendar exclude each other, and spin wins in a new control. The field itself is
    // changed, before the data is read: with both on, spin is read as true and drop_down_calendar
    // as false.
    if (!ctl.hwnd && in.flag(Class::spin)) // Of a live control the updater knows which was assigned last.
        in.set_flag(Class::dropdowncalendar, false);
    auto& mask = FN_ClassData(ctl).get<FN_EDIT_MASK_DATA>();
    mask.type = in.choice<enums::maskdatatype>(Class::maskdatatype);
    mask.mask = in.text(Class::mask);
    mask.auto_skip = in.flag(Class::autoskip);
    mask.spin = in.flag(Class::spin);
    mask.display_data = in.text(Class::displaydata);
    mask.increment = in.real(Class::increment);
    mask.min_max = in.text(Class::minmax);
    mask.use_code_table = in.flag(Class::usecodetable);
    mask.drop_down_calendar = in.flag(Class::dropdowncalendar);
    mask.drop_down_right = in.flag(Class::dropdownright);
    // The calendar colors lie in consecutive fields from calendartextcolor on, so index 2 is the
    // field two after it. Putting a field between them would shift the colors.
    for (uint32_t index = 0; index < FN_CALENDAR_COLORS; ++index)
        mask.calendar_colors[index] = FN_ResMapColor(in.color(Class::calendartextcolor + index));
}

void FN_FieldGetRichTextEdit(FN_CTLDATA& ctl) {
    using Class = fields::richtextedit;
    const FN_FILLER in(ctl, FN_RICH_TEXT_CLASS, FN_CONTROL_STYLE);
    in.read_common<Class>();
    in.read_border<Class>(in.flag(Class::resizable));
    // The init_ fields are read after the common ones, so that their pointer and background color
    // are the ones that stay.
    FN_FieldGetPointer(ctl, Class::init_pointer);
    ctl.backColor = in.color(Class::init_backcolor);
    // The background of the input fields travels in textColor, not the color of letters. It is
    // mapped from there just below.
    ctl.textColor = in.color(Class::init_inputfieldbackcolor);
    // Several members are copied from ctl, so the steps above have to be done by now. A
    // transparent background is passed on unmapped, as mapping could turn it into an ordinary
    // color. The margins are 32-bit values in the order left, top, right, bottom.
    FN_ClassData(ctl).get<FN_RICH_TEXT_DATA>() = {
        .input_field_back_color = FN_ResMapColor(ctl.textColor),
        .back_color = FN_IsTransparent(ctl.backColor) ? ctl.backColor : FN_ResMapColor(ctl.backColor),
        .horizontal_bar = in.flag(Class::init_hscrollbar),
        .vertical_bar = in.flag(Class::init_vscrollbar),
        .modified = in.flag(Class::init_modified),
        .word_wrap = in.flag(Class::init_wordwrap),
        .pictures_as_frames = in.flag(Class::init_pictureframe),
        .returns_visible = in.flag(Class::init_returnsvisible),
        .spaces_visible = in.flag(Class::init_spacesvisible),
        .tabs_visible = in.flag(Class::init_tabsvisible),
        .input_fields_visible = in.flag(Class::init_inputfieldsvisible),
        .input_field_names_visible = in.flag(Class::init_inputfieldnamesvisible),
        .ruler_bar = in.flag(Class::init_rulerbar),
        .toolbar = in.flag(Class::init_toolbar),
        .header_footer = in.flag(Class::init_headerfooter),
        .pop_menu = in.flag(Class::init_popmenu),
        .display_only = in.flag(Class::init_displayonly),
        .undo_depth = in.integer(Class::init_undodepth),
        .margins = {in.long_value(Class::init_leftmargin), in.long_value(Class::init_topmargin),
                    in.long_value(Class::init_rightmargin), in.long_value(Class::init_bottommargin)},
        .document_name = in.text(Class::init_documentname),
        .pointer_name = ctl.pointerName,
        .font = ctl.logFont,
        .transparency = ctl.transparency,
    };
}

void FN_FieldGetInkEdit(FN_CTLDATA& ctl) {
    using Class = fields::inkedit;
    const FN_FILLER in = fill_ink<Class>(ctl);
    // Uses the same data type as the ordinary edits, but is filled here because fill_ink does not
    // touch it.
    auto& edit = FN_ClassData(ctl).get<FN_EDIT_DATA>();
    edit.limit = in.integer(Class::limit);
    edit.display_only = in.flag(Class::displayonly);
    // The styles for the text part are kept in the data, apart from ctl.style, which belongs to
    // the owner-drawn button. With a vertical bar and centered text, edit_style is WS_VSCROLL with
    // ES_CENTER.
    FN_ClassData(ctl).get<FN_INK_EDIT_DATA>() = {
        .factoid = in.text(Class::factoid),
        .mode = in.choice<enums::inkmode>(Class::inkmode),
        .insert_as_text = in.flag(Class::insertastext),
        .recognition_timer = in.long_value(Class::recognitiontimer),
        .use_mouse = in.flag(Class::usemouseforinput),
        .edit_style = in.bits_if(Class::hscrollbar, WS_HSCROLL) | in.bits_if(Class::vscrollbar, WS_VSCROLL) |
                      alignment_style(in.alignment(Class::alignment)),
        .edit_ex_style = in.bits_if(Class::righttoleft, WS_EX_RTLREADING | WS_EX_LEFTSCROLLBAR),
    };
}

void FN_FieldGetInkPicture(FN_CTLDATA& ctl) {
    using Class = fields::inkpicture;
    const FN_FILLER in = fill_ink<Class>(ctl);
    // The pen has its own structure from fill_ink, so assigning this one whole does not disturb
    // it. The margin is given as x, then y.
    FN_ClassData(ctl).get<FN_INK_PICTURE_DATA>() = {
        .auto_erase = in.flag(Class::autoerase),
        .collection_mode = in.choice<enums::inkcollectionmode>(Class::collectionmode),
        .dynamic_rendering = in.flag(Class::dynamicrendering),
        .edit_mode = in.choice<enums::inkpiceditmode>(Class::editmode),
        .eraser_mode = in.integer(Class::erasermode),
        .eraser_width = in.integer(Class::eraserwidth),
        .high_contrast = in.flag(Class::highcontrastink),
        .ink_enabled = in.flag(Class::inkenabled),
        .margin = {in.integer(Class::marginx), in.integer(Class::marginy)},
        .picture_file = in.text(Class::picturefilename),
        .tip = in.text(Class::korvtiptext),
        .size_mode = in.choice<enums::displaysizemode>(Class::picturesizemode),
    };
}
