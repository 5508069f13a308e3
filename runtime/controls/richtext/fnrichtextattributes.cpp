// The properties of the rich text control, which live in the engine. Until the control has a window, what is
// assigned waits in a field of the object, and what is read is 0, false or empty.
#include "controls/richtext/fnrichtextcall.h"
#include "host/creation/fncontrol.h"
#include "host/descriptors/fnactobj.h"
#include "numbers/fields.h"

namespace {

using Class = fields::richtextedit;
using NumberEntry = decltype(RtcEntries::Attr_Modified) RtcEntries::*;
using TextEntry = decltype(RtcEntries::Attr_Pointer) RtcEntries::*;

// A property with this has nowhere to wait, so assigning it before the control has a window fails.
constexpr std::optional<uint32_t> NO_FIELD;

// Each of these is one way into the engine.
struct Ignored {};

// The type of `way` picks the overload, so `get` and `set` needn't know whether they deal with an
// entry of their own, a margin or a property that is ignored.
int32_t access(FN_RICH_TEXT text, NumberEntry entry, int32_t* cell, RtcAccess how) {
    return text.ask(entry, cell, how);
}

// The four margins share one entry of the engine, and the side tells them apart.
int32_t access(FN_RICH_TEXT text, RtcSide margin, int32_t* cell, RtcAccess how) {
    return text.ask(&RtcEntries::Attr_Margin, cell, margin, how);
}

// The cell is left alone, so such a property reads as 0 or false even when it has been assigned.
// Before there is a window the value still goes into its field.
int32_t access(FN_RICH_TEXT, Ignored, int32_t*, RtcAccess) {
    return 0;
}

template <class T>
uint32_t get(COB_THIS* ctx, auto way) {
    // This 0 is the answer when there is no window or when the way into the engine leaves the cell
    // untouched.
    int32_t cell = 0;
    if (const WsWindow window = FN_RichTextWindow(ctx))
        access({ctx, window}, way, &cell, RtcAccess::Read);
    // Only a 32-bit property gets the whole cell. For all others the lower 16 bits count, and a
    // bool is true when any of those is set. The answer is null when the call has no instance.
    return fn_return(ctx, static_cast<T>(std::same_as<T, int32_t> ? cell : static_cast<int16_t>(cell)),
                     !ctx->curr_instance);
}

template <>
uint32_t get<FnText>(COB_THIS* ctx, TextEntry entry) {
    const FN_RICH_TEXT text = {ctx, FN_RichTextWindow(ctx)};
    const auto fill = [&](char16_t* block, uint32_t) {
        text.ask(entry, block, RtcAccess::Read);
    };
    // The limit of the engine includes the closing null character, which isn't part of the text.
    // Without a window the length is 0, and the answer is empty.
    const int32_t longest = text.window ? RTC_TEXT_ATTRIBUTE - 1 : 0;
    return fn_return(ctx, FN_RICH_TEXT::filled(longest, fill), !ctx->curr_instance);
}

void keep(const FN_FIELDS& object, uint32_t field, FnText value) {
    object.set_text(field, std::u16string(value));
}

void keep(const FN_FIELDS& object, uint32_t field, int32_t value) {
    object.set_long(field, value);
}

// It takes what the two above don't match exactly: bool, int16_t and the enumerations. A bool
// comes here and not to the 32-bit version, because a template that fits exactly goes before a
// conversion.
void keep(const FN_FIELDS& object, uint32_t field, auto value) {
    object.set_integer(field, static_cast<int32_t>(value));
}

// The engine takes the value from a cell by its address, for writing as for reading, hence the
// local copy.
int32_t write(FN_RICH_TEXT text, auto way, auto value) {
    auto cell = static_cast<int32_t>(value);
    return access(text, way, &cell, RtcAccess::Write);
}

// Whether something shows through the control is asked of its descriptor, as for all classes.
int32_t write(FN_RICH_TEXT text, NumberEntry entry, auto value) {
    auto cell = static_cast<int32_t>(value);
    // Only the background colour needs the descriptor. If there is none for this window, the
    // engine is still told.
    if (const FN_CTLREF ctl =
            entry == &RtcEntries::Attr_BackColor ? FN_ActObjFromHwnd(text.window) : nullptr) {
        // The field and the descriptor get the colour before the engine does, so all three agree
        // once the engine acts on it.
        keep(ctl->fields(), Class::init_backcolor, cell);
        ctl->backColor = cell;
    }
    return access(text, entry, &cell, RtcAccess::Write);
}

// The pointer itself is shown by the control's procedure, as for all classes.
int32_t write(FN_RICH_TEXT text, TextEntry entry, FnText value) {
    // The engine wants a block that it could write to, and the script's text is only lent. The
    // same copy serves the descriptor, so it mustn't be moved from there.
    std::u16string copy(value);
    if (const FN_CTLREF ctl = entry == &RtcEntries::Attr_Pointer ? FN_ActObjFromHwnd(text.window) : nullptr) {
        // The name must be in the descriptor before the cursor is made, since the call gets
        // nothing but the descriptor.
        ctl->pointerName = copy;
        FN_CtlResCreateCursor(*ctl);
    }
    return text.ask(entry, copy.data(), RtcAccess::Write);
}

template <class T>
uint32_t set(COB_THIS* ctx, auto way, std::optional<uint32_t> field) {
    return fn_call(ctx, [&](FnThis self, FnNullable<T> argument) -> FnNullable<int16_t> {
        // With a window the value goes straight to the engine and the field isn't touched. A null
        // argument never reaches the engine: the result is then RTC_FAILED and marked as null.
        if (const WsWindow window = FN_RichTextWindow(ctx))
            return {
                static_cast<int16_t>(argument.null ? RTC_FAILED : write({ctx, window}, way, argument.value)),
                argument.null};
        if (field)
            keep({ctx, self.instance}, *field, argument.value);
        // Without a window, success means only that the value waits in its field. The result is
        // null just when there is no instance.
        return {static_cast<int16_t>(field ? RTC_DONE : RTC_FAILED), !self.instance};
    });
}

} // namespace

// `Type` decides how the value is read, narrowed and kept, and `way` which overload of `access` is
// used. Both must fit the engine's entry.
#define ATTRIBUTE(name, Type, way, field)                                                                    \
    uint32_t rtc_attr##name##Get(COB_THIS* ctx, uint32_t) {                                                  \
        return get<Type>(ctx, way);                                                                          \
    }                                                                                                        \
    uint32_t rtc_attr##name##Set(COB_THIS* ctx, uint32_t) {                                                  \
        return set<Type>(ctx, way, field);                                                                   \
    }

// To add a property, one more line is enough. For example, assigning TabBar before there is a
// window puts the value into `init_tabbar`, while reading it gives false both before and after.
// SelectStart has no field, so an early assignment gives RTC_FAILED.
ATTRIBUTE(Pointer, FnText, &RtcEntries::Attr_Pointer, Class::init_pointer)
ATTRIBUTE(HScrollBar, bool, &RtcEntries::Attr_HScrollBar, Class::init_hscrollbar)
ATTRIBUTE(VScrollBar, bool, &RtcEntries::Attr_VScrollBar, Class::init_vscrollbar)
ATTRIBUTE(BackColor, int32_t, &RtcEntries::Attr_BackColor, Class::init_backcolor)
ATTRIBUTE(Modified, bool, &RtcEntries::Attr_Modified, Class::init_modified)
ATTRIBUTE(WordWrap, bool, &RtcEntries::Attr_WordWrap, Class::init_wordwrap)
ATTRIBUTE(PictureFrame, bool, &RtcEntries::Attr_PictureFrame, Class::init_pictureframe)
ATTRIBUTE(ReturnsVisible, bool, Ignored{}, Class::init_returnsvisible)
ATTRIBUTE(SpacesVisible, bool, Ignored{}, Class::init_spacesvisible)
ATTRIBUTE(TabsVisible, bool, Ignored{}, Class::init_tabsvisible)
ATTRIBUTE(ControlCharsVisible, bool, &RtcEntries::Attr_ControlCharsVisible, NO_FIELD)
ATTRIBUTE(InputFieldBackColor, int32_t, &RtcEntries::Attr_InputFieldBackColor,
          Class::init_inputfieldbackcolor)
ATTRIBUTE(InputFieldsVisible, bool, &RtcEntries::Attr_InputFieldsVisible, Class::init_inputfieldsvisible)
ATTRIBUTE(InputFieldNamesVisible, bool, &RtcEntries::Attr_InputFieldNamesVisible,
          Class::init_inputfieldnamesvisible)
ATTRIBUTE(RulerBar, bool, &RtcEntries::Attr_RulerBar, Class::init_rulerbar)
ATTRIBUTE(TabBar, bool, Ignored{}, Class::init_tabbar)
ATTRIBUTE(StatusBar, bool, &RtcEntries::Attr_StatusBar, NO_FIELD)
ATTRIBUTE(ToolBar, bool, &RtcEntries::Attr_ToolBar, Class::init_toolbar)
ATTRIBUTE(HeaderFooter, bool, &RtcEntries::Attr_HeaderFooter, Class::init_headerfooter)
ATTRIBUTE(PopMenu, bool, &RtcEntries::Attr_PopMenu, Class::init_popmenu)
ATTRIBUTE(UndoDepth, int16_t, &RtcEntries::Attr_UndoDepth, Class::init_undodepth)
ATTRIBUTE(MarginLeft, int32_t, RtcSide::Left, Class::init_leftmargin)
ATTRIBUTE(MarginTop, int32_t, RtcSide::Top, Class::init_topmargin)
ATTRIBUTE(MarginRight, int32_t, RtcSide::Right, Class::init_rightmargin)
ATTRIBUTE(MarginBottom, int32_t, RtcSide::Bottom, Class::init_bottommargin)
ATTRIBUTE(DocumentName, FnText, &RtcEntries::Attr_DocumentName, Class::init_documentname)
ATTRIBUTE(DisplayOnly, bool, &RtcEntries::Attr_ReadOnly, Class::init_displayonly)
ATTRIBUTE(SelectStart, int32_t, &RtcEntries::Attr_SelectStart, NO_FIELD)
ATTRIBUTE(SelectLen, int32_t, &RtcEntries::Attr_SelectLength, NO_FIELD)
ATTRIBUTE(PaperOrientation, enums::orientationtype, &RtcEntries::Attr_PaperOrientation, NO_FIELD)
ATTRIBUTE(PaperWidth, int32_t, &RtcEntries::Attr_PaperWidth, NO_FIELD)
ATTRIBUTE(PaperHeight, int32_t, &RtcEntries::Attr_PaperHeight, NO_FIELD)
ATTRIBUTE(Unit, int16_t, &RtcEntries::Attr_Unit, NO_FIELD)
