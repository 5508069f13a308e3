// The fillers of windows, user objects, tabs, the MDI client, Rowboards and DataStores.
#include "host/creation/fncontrol.h"
#include "host/descriptors/fnfillers.h"
#include "shr/files/shr_cut.h"
#include "ws/controls/tabs/ws_tab.h"
#include "ws/ws_mdi.h"

namespace {

// Clipping the children keeps a container from painting over the controls inside it.
constexpr uint32_t CONTAINER_STYLE = FN_CONTROL_STYLE | WS_CLIPCHILDREN;

void set_bits(uint32_t& word, uint32_t bits, bool on) {
    // Clears as well as sets, which a plain |= could not do for a style that starts from a live
    // window: 0x5 with bits 0x4 off becomes 0x1.
    word = on ? word | bits : word & ~bits;
}

template <class Class>
FN_SCROLL_DATA scroll_steps(const FN_FIELDS& in) {
    // The values go in by position: line, page, column, then page of columns. Swapping two would
    // still compile.
    return {in.integer(Class::unitsperline), in.integer(Class::linesperpage),
            in.integer(Class::unitspercolumn), in.integer(Class::columnsperpage)};
}

// A live window keeps the bits that no field tells, such as WS_MINIMIZE.
void fill_window_style(FN_CTLDATA& ctl, const FN_FIELDS& in) {
    using Class = fields::window;
    // Assigns the style afresh, so whatever the caller wants to add must come after this call.
    // exStyle, in contrast, is changed in place.
    ctl.style = ws_style(ctl.hwnd) | WS_CLIPSIBLINGS | WS_CLIPCHILDREN;
    set_bits(ctl.style, WS_VISIBLE, in.flag(Class::visible));
    // The field tells the opposite of the style bit, hence the negation.
    set_bits(ctl.style, WS_DISABLED, !in.flag(Class::enabled));
    set_bits(ctl.style, WS_CAPTION, in.flag(Class::titlebar));
    set_bits(ctl.style, WS_SYSMENU, in.flag(Class::controlmenu));
    set_bits(ctl.style, WS_MINIMIZEBOX, in.flag(Class::minbox));
    set_bits(ctl.style, WS_MAXIMIZEBOX, in.flag(Class::maxbox));
    set_bits(ctl.style, WS_HSCROLL, in.flag(Class::hscrollbar));
    set_bits(ctl.style, WS_VSCROLL, in.flag(Class::vscrollbar));
    set_bits(ctl.style, WS_THICKFRAME, in.flag(Class::resizable));
    // Has to follow the title bar, because WS_CAPTION contains the bit of WS_BORDER. With a border
    // but no title bar, 0x00C00000 is cleared first and then 0x00800000 is set; the other way
    // round the border would be lost.
    set_bits(ctl.style, WS_BORDER, in.flag(Class::border));
    set_bits(ctl.exStyle, FN_EX_RIGHT_TO_LEFT, in.flag(Class::righttoleft));
    set_bits(ctl.exStyle, WS_EX_CLIENTEDGE, in.flag(Class::clientedge));
    // This is a group of bits, among them the one for a topmost window, and all of them are set or
    // cleared together.
    set_bits(ctl.exStyle, WS_EX_PALETTEWINDOW, in.flag(Class::palettewindow));
    set_bits(ctl.exStyle, WS_EX_CONTEXTHELP, in.flag(Class::contexthelp));
}

uint32_t tab_position_style(enums::tabposition position) {
    using enum enums::tabposition;
    switch (position) {
    case tabsontop: return 0;
    case tabsonleft: return TCS_ON_LEFT;
    case tabsonright: return TCS_ON_RIGHT;
    case tabsonbottom: return TCS_ON_BOTTOM;
    case tabsonleftandright: return TCS_ON_LEFT_AND_RIGHT;
    case tabsontopandbottom: return TCS_ON_TOP_AND_BOTTOM;
    // A swapped pair uses the style of its unswapped twin plus one bit, so code that asks just
    // whether tabs lie on two sides needs to test one style.
    case tabsonrightandleft: return TCS_ON_LEFT_AND_RIGHT | TCS_SIDES_SWAPPED;
    case tabsonbottomandtop: return TCS_ON_TOP_AND_BOTTOM | TCS_SIDES_SWAPPED;
    }
    // Reached when the field holds a number outside the enumeration, since choice() casts without
    // a check. Such tabs lie on top.
    return 0;
}

} // namespace

void FN_FieldGetWindow(FN_CTLDATA& ctl) {
    using Class = fields::window;
    const FN_FIELDS in = ctl.fields();
    // The position is taken from the fields just for a window still to be created; for a live one
    // it is left alone here.
    if (!ctl.hwnd)
        FN_FieldGetPosition(ctl, Class::x);
    FN_FieldGetPointer(ctl, Class::pointer);
    ctl.text = in.text(Class::title);
    ctl.bringToTop = in.flag(Class::bringtotop);
    ctl.backColor = in.color(Class::backcolor);
    // Must run before the type bits are added below, as it overwrites ctl.style.
    fill_window_style(ctl, in);

    const auto type = in.choice<enums::windowtype>(Class::windowtype);
    // Popup and response windows share a class and WS_POPUP. A child window gets the ordinary
    // class with WS_CHILD, and the remaining types get the ordinary class with neither bit.
    const bool pops_up = type == enums::windowtype::popup || type == enums::windowtype::response;
    ctl.className = pops_up ? FN_POPUP_CLASS : FN_WINDOW_CLASS;
    ctl.style |= pops_up ? WS_POPUP : type == enums::windowtype::child ? WS_CHILD : 0;
    // The trimmed menu name is made a string of its own within this statement, because the text it
    // is cut from is a temporary that ends with it.
    FN_ClassData(ctl).get<FN_WINDOW_DATA>() = {
        .menu_name = std::u16string(shr_str_trim(in.text(Class::menuname), false)),
        .type = type,
        .center = in.flag(Class::center),
    };
    FN_ClassData(ctl).get<FN_ICON_DATA>().name = FN_FieldGetIconName(in, Class::icon);
    FN_ClassData(ctl).get<FN_SCROLL_DATA>() = scroll_steps<Class>(in);
}

void FN_FieldGetUserObject(FN_CTLDATA& ctl) {
    using Class = fields::userobject;
    // Starts with no style, because the style depends on the object type, which is read next.
    const FN_FILLER in(ctl, FN_USER_OBJECT_CLASS, 0);
    // This reference is used to the end, also after other data has been fetched from the same
    // control, so get() must not move what it returned earlier.
    auto& object = FN_ClassData(ctl).get<FN_USER_OBJECT_DATA>();
    object.type = in.choice<enums::userobjects>(Class::objecttype);
    // A custom visual object is a container that scrolls by its own steps. The other types wrap a
    // window class named by the script, and take their style bits from a field.
    if (object.type == enums::userobjects::customvisual) {
        ctl.style |= CONTAINER_STYLE;
        FN_ClassData(ctl).get<FN_SCROLL_DATA>() = scroll_steps<Class>(in);
    } else {
        ctl.style |= in.long_value(Class::style);
        ctl.style |= object.type == enums::userobjects::vbxvisual ? FN_CONTROL_STYLE | WS_TABSTOP : 0;
        // The named class replaces the one given to the filler above, and is kept in the data as
        // well.
        ctl.className = object.class_name = in.text(Class::classname);
        object.library_name = in.text(Class::libraryname);
    }
    in.read_common<Class>();
    in.style_if(Class::hscrollbar, WS_HSCROLL);
    in.style_if(Class::vscrollbar, WS_VSCROLL);
    in.read_border<Class>();
    object.tab_text_color = in.color(Class::tabtextcolor);
    object.tab_back_color = in.color(Class::tabbackcolor);
    object.picture_name = in.text(Class::picturename);
    object.picture_mask = in.color(Class::picturemaskcolor);
    object.tip = in.text(Class::korvtiptext);
}

void FN_FieldGetMDIClient(FN_CTLDATA& ctl) {
    using Class = fields::mdiclient;
    const FN_FIELDS in = ctl.fields();
    ctl.className = WS_MDI_CLIENT_CLASS;
    // The style is fixed apart from the fields, and the client is visible from the start.
    // MDIS_ALLCHILDSTYLES lets the sheets have any window style instead of the usual limited set.
    ctl.style = CONTAINER_STYLE | WS_VISIBLE | MDIS_ALLCHILDSTYLES;
    ctl.backColor = in.color(Class::backcolor);
    ctl.bringToTop = in.flag(Class::bringtotop);
}

void FN_FieldGetTab(FN_CTLDATA& ctl) {
    using Class = fields::tab;
    const FN_FILLER in(ctl, WS_TAB_CLASS, CONTAINER_STYLE);
    in.read_common<Class>();
    in.style_if(Class::fixedwidth, TCS_FIXEDWIDTH);
    in.style_if(Class::multiline, TCS_MULTILINE);
    in.style_if(Class::raggedright, TCS_RAGGEDRIGHT);
    in.style_if(Class::focusonbuttondown, TCS_FOCUSONBUTTONDOWN);
    // Needed twice: left is a bit of the window style, right is a bit of tab_style, and any other
    // alignment sets neither.
    const enums::alignment alignment = in.alignment(Class::alignment);
    ctl.style |= alignment == enums::alignment::left ? TCS_FORCELABELLEFT : 0;
    // tab_style is a word apart from the window style. Bottom tabs aligned right with showtext
    // off, and the pictures shown, give TCS_ON_BOTTOM, TCS_LABEL_RIGHT and TCS_NO_TEXT if the
    // other flags are off.
    FN_ClassData(ctl).get<FN_TABINFO>() = {
        .tab_style = tab_position_style(in.choice<enums::tabposition>(Class::tabposition)) |
                     (alignment == enums::alignment::right ? TCS_LABEL_RIGHT : 0) |
                     in.bits_if(Class::boldselectedtext, TCS_BOLD_SELECTION) |
                     in.bits_if(Class::pictureonright, TCS_PICTURE_RIGHT) |
                     in.bits_unless(Class::showtext, TCS_NO_TEXT) |
                     in.bits_unless(Class::showpicture, TCS_NO_PICTURE) |
                     in.bits_if(Class::perpendiculartext, TCS_PERPENDICULAR_TEXT) |
                     in.bits_if(Class::korvtips, TCS_TIPS),
        .selected_tab = in.integer(Class::selectedtab),
        .create_on_demand = in.flag(Class::createondemand),
    };
}

void FN_FieldGetRB(FN_CTLDATA& ctl) {
    using Class = fields::rowboard;
    const FN_FILLER in(ctl, FN_ROWBOARD_CLASS, CONTAINER_STYLE);
    in.read_common<Class>();
    // Comes after the common fields so that the title is what remains as the text.
    ctl.text = in.text(Class::title);
    in.style_if(Class::titlebar, WS_CAPTION);
    in.style_if(Class::controlmenu, WS_SYSMENU);
    in.style_if(Class::minbox, WS_MINIMIZEBOX);
    in.style_if(Class::maxbox, WS_MAXIMIZEBOX);
    in.style_if(Class::hscrollbar, WS_HSCROLL);
    in.style_if(Class::vscrollbar, WS_VSCROLL);
    in.read_border<Class>(in.flag(Class::resizable));
    // The FN_ROWBOARD_DATA bits share the style word with the WS_ ones, so a new one must not
    // overlap any of those used here.
    in.style_if(Class::hsplitscroll, FN_ROWBOARD_DATA::SPLIT_SCROLLING);
    in.style_if(Class::livescroll, FN_ROWBOARD_DATA::LIVE_SCROLLING);
    // Right to left is told twice: here to the Rowboard itself, and below to the window through
    // its extended style.
    in.style_if(Class::righttoleft, FN_ROWBOARD_DATA::RIGHT_TO_LEFT);
    in.ex_style_if(Class::righttoleft, FN_EX_RIGHT_TO_LEFT);
    auto& board = FN_ClassData(ctl).get<FN_ROWBOARD_DATA>();
    board.data_object = in.text(Class::dataobject);
    board.toolbar_activation = in.integer(Class::richtexttoolbaractivation);
    FN_ClassData(ctl).get<FN_ICON_DATA>().name = FN_FieldGetIconName(in, Class::icon);
}

void FN_FieldGetDS(FN_CTLDATA& ctl) {
    ctl.className = FN_ROWBOARD_CLASS;
    // A DataStore uses the Rowboard's window class and is told apart by the DATA_STORE bit. The
    // common fields, border and scroll bars are not read; of the object's own fields just the data
    // object is.
    ctl.style = CONTAINER_STYLE | FN_ROWBOARD_DATA::DATA_STORE;
    FN_ClassData(ctl).get<FN_ROWBOARD_DATA>().data_object = ctl.fields().text(fields::datastore::dataobject);
}
