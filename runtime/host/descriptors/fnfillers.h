// What the fillers of the classes share. A filler reads the fields of a control into its descriptor.
#pragma once

#include "host/descriptors/fnclassdata.h"
#include "numbers/classes.h"
#include "numbers/fields.h"

inline FN_RECORDS& FN_ClassData(FN_CTLDATA& ctl) {
    return ctl.classData_;
}

// Runs the filler of the descriptor's class; false when it has none.
bool FN_FieldGetDispatch(FN_CTLDATA& ctl);

// The readers that several share. Each takes the number of the first of its fields.
void FN_FieldGetColors(FN_CTLDATA& ctl, uint32_t text_color);
void FN_FieldGetPointer(FN_CTLDATA& ctl, uint32_t pointer);
void FN_FieldGetDragInfo(FN_CTLDATA& ctl);
std::u16string FN_FieldGetIconName(const FN_FIELDS& fields, uint32_t icon);
WsLogFont FN_FieldGetFont(const FN_FIELDS& fields, uint32_t text_size);
WsLogFont FN_FieldGetCalendarFont(const FN_FIELDS& fields, uint32_t text_size);
uint8_t FN_PitchAndFamily(enums::fontpitch pitch, enums::fontfamily family);

KX_API void FN_FieldGetRB(FN_CTLDATA& ctl);
KX_API void FN_FieldGetDS(FN_CTLDATA& ctl);

constexpr uint32_t FN_CONTROL_STYLE = WS_CHILD | WS_CLIPSIBLINGS;
constexpr uint32_t FN_CONTAINER_STYLE = FN_CONTROL_STYLE | WS_CLIPCHILDREN;
constexpr uint32_t FN_EX_READS_RIGHT = WS_EX_RIGHT | WS_EX_RTLREADING;
constexpr uint32_t FN_EX_RIGHT_TO_LEFT = FN_EX_READS_RIGHT | WS_EX_LEFTSCROLLBAR;

// Windows and user objects have these.
template <class Class>
FN_SCROLL_DATA FN_ScrollSteps(const FN_FIELDS& in) {
    return {in.integer(Class::unitsperline), in.integer(Class::linesperpage),
            in.integer(Class::unitspercolumn), in.integer(Class::columnsperpage)};
}

// The fields of a control, read into its descriptor.
class FN_FILLER : public FN_FIELDS {
public:
    // Reads what every control has: place, drag settings, tab order, visibility and transparency.
    FN_FILLER(FN_CTLDATA& descriptor, const char16_t* class_name, uint32_t style);

    // Reads those of pointer, font, colours, text, enabled state and accelerator that the class has.
    template <class Class>
    void read_common() const {
        if constexpr (requires { Class::pointer; })
            FN_FieldGetPointer(ctl_, Class::pointer);
        if constexpr (requires { Class::textsize; })
            ctl_.logFont = FN_FieldGetFont(*this, Class::textsize);
        if constexpr (requires { Class::textcolor; })
            ctl_.textColor = color(Class::textcolor);
        if constexpr (requires { Class::backcolor; })
            ctl_.backColor = color(Class::backcolor);
        if constexpr (requires { Class::text; })
            ctl_.text = text(Class::text);
        if constexpr (requires { Class::enabled; })
            style_unless(Class::enabled, WS_DISABLED);
        if constexpr (requires { Class::accelerator; })
            ctl_.accelerator = integer(Class::accelerator);
    }

    template <class Class>
    void read_border(bool resizable = false) const {
        using enums::border;
        apply_border(resizable             ? border::resizeborder
                     : flag(Class::border) ? choice<border>(Class::borderstyle)
                                           : border::noborder);
    }

    uint32_t bits_if(uint32_t field, uint32_t bits) const { return flag(field) ? bits : 0; }
    uint32_t bits_unless(uint32_t field, uint32_t bits) const { return flag(field) ? 0 : bits; }
    void style_if(uint32_t field, uint32_t bits) const { ctl_.style |= bits_if(field, bits); }
    void style_unless(uint32_t field, uint32_t bits) const { ctl_.style |= bits_unless(field, bits); }
    void ex_style_if(uint32_t field, uint32_t bits) const { ctl_.exStyle |= bits_if(field, bits); }

    enums::alignment alignment(uint32_t field) const { return choice_up_to(field, enums::alignment::right); }
    std::vector<int32_t> tab_stops(uint32_t field) const; // A single 0 stands for none.
    std::vector<int32_t> picture_indexes(uint32_t field) const;
    FN_PICTURE_SET pictures(uint32_t names) const; // Width, height and mask colour follow the names.

private:
    void apply_border(enums::border kind) const;

    FN_CTLDATA& ctl_;
};
