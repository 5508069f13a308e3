// The fillers of buttons, static texts, pictures and animations. All of them are windows of the button class.
#include "host/descriptors/fnfillers.h"
#include "ws/controls/buttons/ws_button.h"

namespace {

constexpr uint32_t DRAWN_STYLE = FN_CONTROL_STYLE | BS_OWNERDRAW;

// These buttons know the two borders with depth, and paint them themselves.
enums::border deep_border(const FN_FIELDS& in, uint32_t field, enums::border otherwise) {
    // For example, a check box whose field says box gets noborder, while a group box whose field
    // says noborder gets box.
    const auto kind = in.choice<enums::border>(field);
    return kind == enums::border::lowered || kind == enums::border::raised ? kind : otherwise;
}

// Fills what check boxes and radio buttons share. The button kind is left to the callers: it is a
// number in the low four bits of the style, not a set of flags, so two kinds must not be mixed
// carelessly.
template <class Class>
FN_FILLER fill_checkable(FN_CTLDATA& ctl) {
    const FN_FILLER in(ctl, WS_BUTTON_CLASS, FN_CONTROL_STYLE);
    in.read_common<Class>();
    in.style_if(Class::lefttext, BS_LEFTTEXT);
    in.style_if(Class::righttoleft, BS_RIGHT);
    in.ex_style_if(Class::righttoleft, WS_EX_RTLREADING);
    ctl.borderKind = deep_border(in, Class::borderstyle, enums::border::noborder);
    FN_ClassData(ctl).get<FN_CHECK_DATA>().checked = in.flag(Class::checked);
    return in;
}

} // namespace

void FN_FieldGetCheckBox(FN_CTLDATA& ctl) {
    using Class = fields::checkbox;
    const FN_FILLER in = fill_checkable<Class>(ctl);
    // Two flags choose among four kinds. The AUTO kinds change their own mark when clicked; the
    // others leave that to the program. Three states with automatic off, for instance, gives
    // BS_3STATE.
    if (in.flag(Class::threestate))
        ctl.style |= in.flag(Class::automatic) ? BS_AUTO3STATE : BS_3STATE;
    else
        ctl.style |= in.flag(Class::automatic) ? BS_AUTOCHECKBOX : BS_CHECKBOX;
    // Read even when threestate is off, so the data can say third state for a box that has two.
    FN_ClassData(ctl).get<FN_CHECK_DATA>().third_state = in.flag(Class::thirdstate);
}

void FN_FieldGetRadioButton(FN_CTLDATA& ctl) {
    fill_checkable<fields::radiobutton>(ctl);
    // This is the kind that does not move its mark by itself on a click.
    ctl.style |= BS_RADIOBUTTON;
}

void FN_FieldGetCommandButton(FN_CTLDATA& ctl) {
    using Class = fields::commandbutton;
    const FN_FILLER in(ctl, WS_BUTTON_CLASS, FN_CONTROL_STYLE);
    in.read_common<Class>();
    auto& button = FN_ClassData(ctl).get<FN_BUTTON_DATA>();
    // Replaces the whole structure, so nothing of an earlier fill remains in it.
    button = {in.flag(Class::cancel), in.flag(Class::default_), in.flag(Class::flatstyle)};
    // Flat goes before default: a button that is both is drawn by its owner, and that it is the
    // default can then be told from the data but not from the style.
    ctl.style |= button.flat ? BS_OWNERDRAW : button.is_default ? BS_DEFPUSHBUTTON : BS_PUSHBUTTON;
}

void FN_FieldGetPictureButton(FN_CTLDATA& ctl) {
    using Class = fields::picturebutton;
    // The command button's filler reads by that class's field numbers, so the picture button has
    // to number the inherited fields alike.
    FN_FieldGetCommandButton(ctl);
    // Works whatever kind was chosen before, because BS_OWNERDRAW (binary 1011) covers the bit of
    // BS_DEFPUSHBUTTON (0001): together they are still 1011.
    ctl.style |= BS_OWNERDRAW;
    FN_FieldGetColors(ctl, Class::textcolor);

    const FN_FIELDS in = ctl.fields();
    auto& picture = FN_ClassData(ctl).get<FN_PICTURE_DATA>();
    picture.name = in.text(Class::picturename);
    picture.disabled_name = in.text(Class::disabledname);
    // This read can also write: a value beyond right is set to 0 in the object, so the script sees
    // the corrected value too. The vertical alignment below is taken as it is.
    picture.text_across = in.choice_up_to(Class::htextalign, enums::alignment::right);
    picture.text_down = in.choice<enums::vtextalign>(Class::vtextalign);
    picture.original_size = in.flag(Class::originalsize);
    picture.map_3d_colors = in.flag(Class::map3dcolors);
    picture.tip = in.text(Class::korvtiptext);
}

void FN_FieldGetGroupBox(FN_CTLDATA& ctl) {
    using Class = fields::groupbox;
    const FN_FILLER in(ctl, WS_BUTTON_CLASS, FN_CONTROL_STYLE | BS_GROUPBOX);
    in.read_common<Class>();
    in.style_if(Class::righttoleft, BS_RIGHT);
    in.ex_style_if(Class::righttoleft, FN_EX_READS_RIGHT);
    // A group box without a deep border falls back to the box, even if its field asks for no
    // border.
    ctl.borderKind = deep_border(in, Class::borderstyle, enums::border::box);
}

void FN_FieldGetStaticText(FN_CTLDATA& ctl) {
    using Class = fields::statictext;
    const FN_FILLER in(ctl, WS_BUTTON_CLASS, DRAWN_STYLE);
    in.read_common<Class>();
    in.read_border<Class>();
    in.style_if(Class::righttoleft, BS_RIGHT);
    in.ex_style_if(Class::righttoleft, FN_EX_READS_RIGHT);
    // Members that are not listed get their defaults, since the structure is assigned as a whole.
    FN_ClassData(ctl).get<FN_STATIC_DATA>() = {
        .alignment = in.alignment(Class::alignment),
        .fill_pattern = in.choice<enums::fillpattern>(Class::fillpattern),
        .border_color = in.color(Class::bordercolor),
        .focus_rectangle = in.flag(Class::focusrectangle),
        .disabled_look = in.flag(Class::disabledlook),
    };
    // The url field is declared by the hyperlink class, so its number must not be used on a plain
    // static text.
    if (ctl.is(classes::statichyperlink))
        FN_ClassData(ctl).get<FN_LINK_DATA>().url = in.text(fields::statichyperlink::url);
}

void FN_FieldGetPicture(FN_CTLDATA& ctl) {
    using Class = fields::picture;
    const FN_FILLER in(ctl, WS_BUTTON_CLASS, DRAWN_STYLE);
    in.read_common<Class>();
    in.read_border<Class>();
    // The same data type serves picture buttons. Here it is filled member by member, so those that
    // a plain picture lacks, such as disabled_name, keep what they had.
    auto& picture = FN_ClassData(ctl).get<FN_PICTURE_DATA>();
    picture.name = in.text(Class::picturename);
    picture.original_size = in.flag(Class::originalsize);
    picture.map_3d_colors = in.flag(Class::map3dcolors);
    picture.invert = in.flag(Class::invert);
    picture.focus_rectangle = in.flag(Class::focusrectangle);
    picture.tip = in.text(Class::korvtiptext);
    if (ctl.is(classes::picturehyperlink))
        FN_ClassData(ctl).get<FN_LINK_DATA>().url = in.text(fields::picturehyperlink::url);
}

void FN_FieldGetAnimation(FN_CTLDATA& ctl) {
    using Class = fields::animation;
    const FN_FILLER in(ctl, WS_BUTTON_CLASS, DRAWN_STYLE);
    in.read_common<Class>();
    in.read_border<Class>();
    // Assigned as a whole, so a second fill leaves no old value behind.
    FN_ClassData(ctl).get<FN_ANIMATION_DATA>() = {
        .name = in.text(Class::animationname),
        .tip = in.text(Class::korvtiptext),
        .original_size = in.flag(Class::originalsize),
        .auto_play = in.flag(Class::autoplay),
        .transparent = in.flag(Class::transparent),
    };
}
