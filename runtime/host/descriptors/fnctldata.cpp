// Making and refreshing descriptors, and the readers that the fillers share.
#include "classes/instances/obcreate.h"
#include "classes/queries/obclassinfo.h"
#include "host/descriptors/fnctlclass.h"
#include "host/descriptors/fnfillers.h"
#include "host/descriptors/fntask.h"
#include "host/descriptors/fnunits.h"
#include "shr/files/shr_cut.h"
#include "ws/ws_border.h"

#include <algorithm>

namespace {

// The eight fields of a font, counted from the first.
enum FontField : uint32_t { SIZE, WEIGHT, CHARSET, PITCH, FAMILY, FACE, ITALIC, UNDERLINE };

// The field is left with the units that its pixels give.
int32_t read_pixels(const FN_FIELDS& fields, uint32_t field, int32_t (*pixels_of)(int32_t),
                    int16_t (*units_of)(int32_t)) {
    const int32_t units = fields.integer(field);
    const int32_t pixels = pixels_of(units);
    // The pixels come from the units as they were, and the field is written only if it differs
    // from what those pixels convert back to. If 10 units gave 2 pixels, and these 9 units, the
    // field would become 9 and the result would be 2.
    if (const int32_t rounded = units_of(pixels); rounded != units)
        fields.set_integer(field, rounded);
    return pixels;
}

} // namespace

bool FN_FieldGetDispatch(FN_CTLDATA& ctl) {
    const auto fill = FN_ClassOf(ctl).fill;
    if (fill)
        fill(ctl);
    // This tells whether the class has a filler, not what the filler found.
    return fill;
}

FN_CTLREF FN_FieldGetDescriptor(COB_THIS* ctx, OB_OBJECT* instance, uint16_t class_id) {
    // The descriptor is not listed yet: its registration is 0 until the registry takes it. For a
    // class without a filler it is dropped again here.
    const auto ctl = std::make_shared<FN_CTLDATA>();
    ctl->context = ctx;
    ctl->classId = class_id;
    ctl->instance = instance;
    return FN_FieldGetDispatch(*ctl) ? ctl : nullptr;
}

FN_CTLREF FN_FieldGetCtl(COB_THIS* ctx, OB_OBJECT* instance) {
    return FN_FieldGetDescriptor(ctx, instance, ob_get_obinst_system_class(ctx, instance));
}

FN_CTLREF FN_FieldGetWN(COB_THIS* ctx, OB_OBJECT* instance) {
    return FN_FieldGetDescriptor(ctx, instance, classes::window);
}

bool FN_FieldGetRefresh(FN_CTLDATA& ctl) {
    // The records are made anew in place before the filler runs, so that no value of the last
    // reading is left over. References to them stay good, but hold blank values until the filler
    // has written them.
    FN_ClassData(ctl).renew();
    return FN_FieldGetDispatch(ctl);
}

void FN_CtlDataFree(FN_CTLDATA& ctl) {
    // The class's `unload` comes first, as it may still need the records that the next two lines
    // reset.
    FN_OwnerFree(ctl);
    ctl.classExt.renew();
    FN_ClassData(ctl).renew();
}

void FN_FieldGetPosition(FN_CTLDATA& ctl, uint32_t x) {
    // The four fields must follow each other as x, y, width and height. The first and third are
    // converted by the scale across, the others by the scale down.
    const FN_FIELDS fields = ctl.fields();
    ctl.x = read_pixels(fields, x, fn_pixels_across, fn_units_across);
    ctl.y = read_pixels(fields, x + 1, fn_pixels_down, fn_units_down);
    ctl.width = read_pixels(fields, x + 2, fn_pixels_across, fn_units_across);
    ctl.height = read_pixels(fields, x + 3, fn_pixels_down, fn_units_down);
}

void FN_FieldGetColors(FN_CTLDATA& ctl, uint32_t text_color) {
    ctl.textColor = ctl.fields().color(text_color);
    ctl.backColor = ctl.fields().color(text_color + 1);
}

void FN_FieldGetPointer(FN_CTLDATA& ctl, uint32_t pointer) {
    ctl.pointerName = ctl.fields().text(pointer);
}

void FN_FieldGetDragInfo(FN_CTLDATA& ctl) {
    const FN_FIELDS object = ctl.fields();
    ctl.dragIcon = object.text(fields::dragobject::dragicon);
    // A blank name gets this one in the descriptor only; the field stays blank.
    if (ctl.dragIcon.empty())
        ctl.dragIcon = u"none!";
    ctl.dragAuto = object.flag(fields::dragobject::dragauto);
    ctl.bringToTop = object.flag(fields::dragobject::bringtotop);
}

std::u16string FN_FieldGetIconName(const FN_FIELDS& fields, uint32_t icon) {
    const std::u16string name = fields.text(icon);
    return name.empty() ? u"appicon!" : name;
}

uint8_t FN_PitchAndFamily(enums::fontpitch pitch, enums::fontfamily family) {
    constexpr uint32_t FAMILY_SHIFT = 4;
    // The pitch takes the low four bits and the family the next ones, so a pitch of 1 with a
    // family of 1 gives 17. A value beyond the last known choice counts as 0.
    return (pitch <= enums::fontpitch::variable ? static_cast<uint8_t>(pitch) : 0) |
           (family <= enums::fontfamily::decorative ? static_cast<uint8_t>(family) << FAMILY_SHIFT : 0);
}

WsLogFont FN_FieldGetFont(const FN_FIELDS& fields, uint32_t text_size) {
    WsLogFont font;
    font.height = fields.integer(text_size + SIZE);
    font.weight = fields.integer(text_size + WEIGHT);
    font.charset = static_cast<uint8_t>(fields.integer(text_size + CHARSET));
    font.pitch_and_family = FN_PitchAndFamily(fields.choice<enums::fontpitch>(text_size + PITCH),
                                              fields.choice<enums::fontfamily>(text_size + FAMILY));
    font.set_face(fields.text(text_size + FACE));
    font.italic = fields.flag(text_size + ITALIC);
    font.underline = fields.flag(text_size + UNDERLINE);
    // A font whose fields all have their default values means that the control has none of its
    // own. Where only the face is missing, the default face is used, and its character set
    // replaces the one that the field tells.
    if (font == WsLogFont{}) {
        font.height = FN_NO_FONT;
    } else if (font.face().empty()) {
        font.charset = SHIFTJIS_CHARSET;
        font.set_face(WS_DEFAULT_FACE);
    }
    return font;
}

WsLogFont FN_FieldGetCalendarFont(const FN_FIELDS& fields, uint32_t text_size) {
    // The weight is corrected in the field itself, from 0 to 400, and must be so before
    // FN_FieldGetFont reads it.
    if (fields.integer(text_size + WEIGHT) == FW_DONTCARE)
        fields.set_integer(text_size + WEIGHT, FW_NORMAL);
    return FN_FieldGetFont(fields, text_size);
}

std::u16string FN_FieldGetAppString(COB_THIS* ctx, uint32_t field) {
    const FN_TASKINFO* task = ctx->taskinfo;
    // The application object is used only while the task is running; otherwise the reader gets a
    // null instance.
    return FN_FIELDS{ctx, task && task->running ? task->application : nullptr}.text(field);
}

OB_OBJECT* FN_ResetUnnamedObject(COB_THIS* ctx, OB_OBJECT* window) {
    const FN_FIELDS object = {ctx, window};
    OB_OBJECT* menu = object.object(fields::window::menuid);
    if (!menu)
        return nullptr;
    const std::u16string name(shr_str_trim(object.text(fields::window::menuname), false));
    // The trimmed name is stored back even when the menu is kept. A window without a menu object
    // has returned above, with its name untouched.
    object.set_text(fields::window::menuname, name);
    if (!name.empty())
        return menu;
    ob_destroy_obinst(ctx, menu); // That clears the field too.
    return nullptr;
}

// --- FN_FILLER ---------------------------------------------------------------------------------------------

FN_FILLER::FN_FILLER(FN_CTLDATA& descriptor, const char16_t* class_name, uint32_t style)
    : FN_FIELDS(descriptor.fields()), ctl_(descriptor) {
    using Control = fields::dragobject;
    ctl_.className = class_name;
    ctl_.style = style | bits_if(Control::visible, WS_VISIBLE);
    ctl_.exStyle = 0;
    // In a refresh the control may have a window, whose present place differs from the fields.
    // Then both the descriptor's place and the fields are left alone.
    if (!ctl_.hwnd)
        FN_FieldGetPosition(ctl_, Control::x);
    FN_FieldGetDragInfo(ctl_);
    // For these classes the descriptor keeps the tab order it had, which is 0 in a new one.
    if (!ctl_.is(classes::inkedit, classes::inkpicture))
        ctl_.tabOrder = integer(Control::taborder);
    // Only the descriptor's value is limited: 130 in the field gives 100 here, and -5 gives 0.
    if (!ctl_.is(classes::animation))
        ctl_.transparency = std::clamp(integer(Control::transparency), 0, FN_INVISIBLE);
}

void FN_FILLER::apply_border(enums::border kind) const {
    ctl_.borderKind = kind;
    // The border's bits are worked into the styles set so far. The constructor assigns both styles
    // afresh, so a border has to be applied again at each filling.
    ctl_.style = shr_apply_border_style(ctl_.style, static_cast<uint32_t>(kind));
    ctl_.exStyle = shr_apply_border_exstyle(ctl_.exStyle, static_cast<uint32_t>(kind));
}

std::vector<int32_t> FN_FILLER::tab_stops(uint32_t field) const {
    std::vector<int32_t> stops = integers(field);
    // A single 0 stands for no tab stops. A list such as 0, 8 is kept whole.
    if (stops == std::vector{0})
        stops.clear();
    return stops;
}

std::vector<int32_t> FN_FILLER::picture_indexes(uint32_t field) const {
    constexpr int32_t END = INT16_MAX;
    std::vector<int32_t> indexes = integers(field);
    // The list ends before the first END: 3, 1, 32767, 5 gives 3, 1. Without one, `find` gives the
    // end and nothing is erased.
    indexes.erase(std::ranges::find(indexes, END), indexes.end());
    return indexes;
}

FN_PICTURE_SET FN_FILLER::pictures(uint32_t names) const {
    // The field of the names must be followed by two integers and a colour, in this order.
    return {texts(names), {{integer(names + 1), integer(names + 2)}, color(names + 3)}};
}
