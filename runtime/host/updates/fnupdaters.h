// What the updaters of the classes are written with. They are tables: a row names some fields, and the steps
// that follow an assignment to any of them. The descriptor has been refreshed by then, so that the
// class's filler alone knows how a field gets into it, and a field that only the descriptor needs has no row.
#pragma once

#include "host/creation/fncontrol.h"
#include "host/updates/fnrecreate.h"
#include "host/updates/fnupdate.h"
#include "numbers/classes.h"
#include "numbers/fields.h"

#include <span>

using FN_UPDATER = void(FN_CTLDATA& ctl, uint32_t field);

// `part` is the FN_GRAPH_PART whose object has changed.
void FN_FieldUpdateGraphAxis(FN_CTLDATA& graph, uint32_t part);
void FN_FieldUpdateGraphDispAttr(FN_CTLDATA& graph, uint32_t part);

void FN_FieldUpdateApplication(COB_THIS* ctx, OB_OBJECT* instance, uint32_t field);

// --- Tables ------------------------------------------------------------------------------------------------

class FN_FIELD_SET {
public:
    constexpr FN_FIELD_SET(uint32_t field) { add(field); }
    constexpr FN_FIELD_SET(std::initializer_list<uint32_t> fields) {
        for (const uint32_t field : fields)
            add(field);
    }

    static constexpr FN_FIELD_SET run(uint32_t first, uint32_t last) {
        FN_FIELD_SET set(first);
        while (first < last)
            set.add(++first);
        return set;
    }

    constexpr bool has(uint32_t field) const {
        return field / BITS < std::size(words_) && words_[field / BITS] >> field % BITS & 1;
    }

private:
    static constexpr uint32_t BITS = 64;

    constexpr void add(uint32_t field) { words_[field / BITS] |= uint64_t{1} << field % BITS; }

    uint64_t words_[2] = {};
};

// A function of the descriptor, which may take the number of the assigned field too.
class FN_UPDATE_STEP {
public:
    constexpr FN_UPDATE_STEP() = default;

    template <class Function>
    constexpr FN_UPDATE_STEP(Function function) {
        if constexpr (std::is_invocable_v<Function, FN_CTLDATA&>)
            plain_ = function;
        else
            with_field_ = function;
    }

    void operator()(FN_CTLDATA& ctl, uint32_t field) const {
        if (plain_)
            plain_(ctl);
        else if (with_field_)
            with_field_(ctl, field);
    }

private:
    void (*plain_)(FN_CTLDATA&) = nullptr;
    FN_UPDATER* with_field_ = nullptr;
};

// A row without steps keeps its fields from the treatment that other classes give them.
struct FN_UPDATE_ROW {
    FN_FIELD_SET fields;
    FN_UPDATE_STEP steps[3] = {};
};
using FN_UPDATE_ROWS = std::span<const FN_UPDATE_ROW>;

// Takes the steps of the first row that has the field, as long as the control lives. False without such a
// row.
bool FN_UpdateByRows(FN_CTLDATA& ctl, uint32_t field, FN_UPDATE_ROWS rows);

// The same with the rows for the fields that all controls inherit.
bool FN_UpdateInherited(FN_CTLDATA& ctl, uint32_t field);

// --- Steps -------------------------------------------------------------------------------------------------

void FN_Repaint(FN_CTLDATA& ctl);

constexpr uint32_t FN_CLASS_STYLES = 0xFFFF; // The bits above these mean the same in all windows.

template <uint32_t MASK>
void FN_FollowStyle(FN_CTLDATA& ctl) {
    FN_FieldUpdateStyleBits(ctl, MASK);
}

template <uint32_t MASK>
void FN_FollowExStyle(FN_CTLDATA& ctl) {
    FN_FieldUpdateExStyleBits(ctl, MASK);
}

// The window gets the field's value in the one parameter of the message or the other.
template <uint32_t MESSAGE>
void FN_SendAsWparam(FN_CTLDATA& ctl, uint32_t field) {
    ctl.send(MESSAGE, ctl.fields().integer(field));
}

template <uint32_t MESSAGE>
void FN_SendAsLparam(FN_CTLDATA& ctl, uint32_t field) {
    ctl.send(MESSAGE, 0, ctl.fields().integer(field));
}

// Gives the control's window that size, unless it is empty.
void FN_ResizeControl(FN_CTLDATA& ctl, WsSize size);

// For `korvtiptext`: the tip is added, changed or removed.
void FN_FieldUpdateTip(FN_CTLDATA& ctl, uint32_t field);

template <class Class>
constexpr FN_FIELD_SET FN_FONT_FIELDS = FN_FIELD_SET::run(Class::textsize, Class::underline);

// Updates a control by its own rows. A field that has none is treated as it is in every class that has it.
template <class Class>
void FN_UpdateControl(FN_CTLDATA& ctl, uint32_t field, FN_UPDATE_ROWS rows) {
    if (FN_UpdateByRows(ctl, field, rows) || FN_UpdateInherited(ctl, field))
        return;
    const auto shared = [&](FN_FIELD_SET fields, FN_UPDATE_STEP step) {
        if (fields.has(field))
            step(ctl, field);
    };
    if constexpr (requires { Class::textsize; })
        shared(FN_FONT_FIELDS<Class>, FN_FieldUpdateFont);
    if constexpr (requires { Class::pointer; })
        shared(Class::pointer, FN_FieldUpdatePointer);
    if constexpr (requires { Class::textcolor; })
        shared(Class::textcolor, FN_FieldUpdateTextColor);
    if constexpr (requires { Class::backcolor; })
        shared(Class::backcolor, FN_FieldUpdateBackColor);
    if constexpr (requires { Class::enabled; })
        shared(Class::enabled, FN_FieldUpdateEnabled);
    if constexpr (requires { Class::text; })
        shared(Class::text, FN_FieldUpdateText);
    if constexpr (requires { Class::limit; })
        shared(Class::limit, FN_FieldUpdateLimit);
    if constexpr (requires { Class::accelerator; })
        shared(Class::accelerator, FN_FieldUpdateAccelerator);
    if constexpr (requires { Class::korvtiptext; })
        shared(Class::korvtiptext, FN_FieldUpdateTip);
    if constexpr (requires { Class::border; })
        shared({Class::border, Class::borderstyle}, FN_FieldUpdateBorder);
    if constexpr (requires { Class::resizable; })
        shared(Class::resizable, FN_FieldUpdateBorder);
}
