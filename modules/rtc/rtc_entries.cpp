// The exported entries. Each finds the control behind its window and holds it until it returns.
#include "rtc/control/rtc_control.h"

#include "host/resources/fnresource.h"

using namespace rtc;

namespace {

// An answer that is a bool tells whether the work is done.
template <class Work>
int32_t with(WsWindow window, const Work& work) try {
    // This owner keeps the control alive even if a script that the work sets off closes the
    // window.
    const std::shared_ptr<Control> control = WsControl::of<Control>(window);
    if (!control)
        return RTC_FAILED;
    // The constant makes the deduced type `const bool`, which the test below compares with. A
    // false thus becomes -1, while work for which 0 is a proper answer must give an int32_t.
    const auto answer = std::invoke(work, *control);
    if constexpr (std::is_same_v<decltype(answer), const bool>)
        return answer ? RTC_DONE : RTC_FAILED;
    else
        return static_cast<int32_t>(answer);
} catch (const std::bad_alloc&) {
    // Only a failed allocation is turned into an answer; other exceptions go on to the caller.
    return RTC_FAILED;
}

// An attribute is a number that `get` gives and that `set` may refuse.
int32_t attribute(WsWindow window, int32_t* cell, RtcAccess access, const auto& get, const auto& set) {
    // The bool return type makes a refusal by `set` come out as -1. A value that is read goes
    // through the cell instead, so a 0 or -1 in it isn't mistaken for a failure.
    return with(window, [&](Control& control) -> bool {
        // An access other than Write reads, so `cell` must point to a number either way.
        if (access == RtcAccess::Write)
            return set(control, *cell);
        *cell = static_cast<int32_t>(get(control));
        return true;
    });
}

// T comes from the member pointer, so one template serves fields of different types.
template <class T>
int32_t option(WsWindow window, int32_t* cell, RtcAccess access, T Options::*member) {
    return attribute(
        window, cell, access, [&](Control& control) { return control.options.*member; },
        [&](Control& control, int32_t value) {
            // The option is stored before it is applied, and no number is refused: in a bool
            // field, each one but 0 is true.
            control.options.*member = static_cast<T>(value);
            control.apply_options();
            return true;
        });
}

// Texts can't pass through a number's cell, so they don't use `option`. Writing copies `text` into
// the string and doesn't call `apply_options`; reading needs a block with room for
// RTC_TEXT_ATTRIBUTE characters.
int32_t text_option(WsWindow window, char16_t* text, RtcAccess access, std::u16string Options::*member) {
    return with(window, [&](Control& control) {
        if (access == RtcAccess::Write)
            control.options.*member = text;
        else
            fill(control.options.*member, text, RTC_TEXT_ATTRIBUTE);
        return true;
    });
}

int32_t paper_measure(WsWindow window, int32_t* cell, RtcAccess access,
                      const std::function<int32_t&(Paper&)>& measure) {
    return with(window, [&](Control& control) {
        // Works on a copy, so that the control's paper changes only through `set_paper`, which can
        // refuse it.
        Paper paper = control.paper();
        if (access == RtcAccess::Read)
            *cell = measure(paper);
        // In a read this puts back the number just taken, which changes nothing. In a write it is
        // the new measure, which `set_paper` then gets along with the rest of the paper.
        measure(paper) = *cell;
        return access == RtcAccess::Read || control.set_paper(paper);
    });
}

// The work gives an int32_t and not a bool, so that an effect that is off is answered with 0, and
// only a failure with -1.
int32_t has_effect(WsWindow window, Effect effect) {
    return with(window,
                [&](Control& control) -> int32_t { return (control.current_style().effects & effect) != 0; });
}

// No field counts as an empty name, so the entry for its length answers 0 there and not -1. The
// view shows the field's own text, and is good only as long as that is.
std::u16string_view name_of(const Field* field) {
    return field ? field->name : std::u16string_view();
}

// IFInsert relies on the empty result: a name that no field has yet starts without data, and one
// that is in use brings its data along.
std::u16string_view data_of(const Field* field) {
    return field ? field->data : std::u16string_view();
}

} // namespace

// It answers a pointer, so it can't go through `with`. The shared owner is gone on return: the
// pointer tells whether there is a control, but doesn't keep it alive.
const void* RTC_UtilGetProp(WsWindow window) {
    return WsControl::of<Control>(window).get();
}

// --- Attributes --------------------------------------------------------------------------------------------

#define OPTION(name, member)                                                                                 \
    int32_t RTC_Attr_##name(WsWindow window, int32_t* cell, RtcAccess access) {                              \
        return option(window, cell, access, &Options::member);                                               \
    }
// The first name is the entry's and the second that of the field in Options, and they can differ:
// RTC_Attr_ReadOnly reads and writes `display_only`. The field's type isn't given, as `option`
// deduces it.
OPTION(BackColor, back_color)
OPTION(ControlCharsVisible, control_characters)
OPTION(HScrollBar, horizontal_bar)
OPTION(HeaderFooter, header_footer)
OPTION(InputFieldBackColor, field_color)
OPTION(InputFieldNamesVisible, field_names)
OPTION(InputFieldsVisible, fields_visible)
OPTION(Modified, modified)
OPTION(PictureFrame, pictures_as_frames)
OPTION(PopMenu, pop_menu)
OPTION(ReadOnly, display_only)
OPTION(RulerBar, ruler_bar)
OPTION(StatusBar, status_bar)
OPTION(ToolBar, toolbar)
OPTION(UndoDepth, undo_depth)
OPTION(Unit, unit)
OPTION(VScrollBar, vertical_bar)
OPTION(WordWrap, word_wrap)

int32_t RTC_SetTransparency(WsWindow window, int32_t percent) {
    // The parameter itself serves as the cell, which lasts long enough, as `option` is done with
    // it on return. The access is fixed, so this entry can't tell the present value.
    return option(window, &percent, RtcAccess::Write, &Options::transparency);
}

int32_t RTC_Attr_DocumentName(WsWindow window, char16_t* text, RtcAccess access) {
    return text_option(window, text, access, &Options::document_name);
}

int32_t RTC_Attr_Pointer(WsWindow window, char16_t* text, RtcAccess access) {
    return text_option(window, text, access, &Options::pointer);
}

int32_t RTC_Attr_Margin(WsWindow window, int32_t* cell, RtcSide side, RtcAccess access) {
    // The written return type keeps this a reference into `paper`, through which `paper_measure`
    // writes; a deduced one would be a plain number.
    return paper_measure(window, cell, access, [&](Paper& paper) -> int32_t& {
        auto& [left, top, right, bottom] = paper.margins;
        // Sides are matched by name, because RtcSide starts with Right as 1 and runs in another
        // order than the margins. Any number that is none of these three means the bottom.
        return side == RtcSide::Left    ? left
               : side == RtcSide::Top   ? top
               : side == RtcSide::Right ? right
                                        : bottom;
    });
}

int32_t RTC_Attr_PaperWidth(WsWindow window, int32_t* cell, RtcAccess access) {
    return paper_measure(window, cell, access, [](Paper& paper) -> int32_t& { return paper.size.width; });
}

int32_t RTC_Attr_PaperHeight(WsWindow window, int32_t* cell, RtcAccess access) {
    return paper_measure(window, cell, access, [](Paper& paper) -> int32_t& { return paper.size.height; });
}

int32_t RTC_Attr_PaperOrientation(WsWindow window, int32_t* cell, RtcAccess access) {
    return attribute(
        window, cell, access, [](Control& control) { return control.paper().is_landscape(); },
        [](Control& control, bool landscape) {
            // Turning the paper swaps its measures: 8500 by 11000 becomes 11000 by 8500. When it
            // already lies as asked nothing is swapped, so that a repeated write doesn't turn it
            // back. The margins keep their sides.
            Paper paper = control.paper();
            if (landscape != paper.is_landscape())
                std::swap(paper.size.width, paper.size.height);
            return control.set_paper(paper);
        });
}

// The entry counts from 1 and the control from 0, so reading adds 1 and writing takes it off.
int32_t RTC_Attr_SelectStart(WsWindow window, int32_t* cell, RtcAccess access) {
    return attribute(
        window, cell, access, [](Control& control) { return control.selection().from + 1; },
        [](Control& control, int32_t start) {
            // Writing a start drops the selected length: 5 selects the empty range from 4 to 4. A
            // caller therefore sets the start first and the length after it. The check comes
            // before the subtraction, as 0 would wrap round to a huge position.
            return start >= 1 && control.show_selection({start - 1u, start - 1u});
        });
}

int32_t RTC_Attr_SelectLength(WsWindow window, int32_t* cell, RtcAccess access) {
    return attribute(
        window, cell, access, [](Control& control) { return control.selection().length(); },
        [](Control& control, int32_t length) {
            // Only the end moves: with the start at 4, a length of 3 selects 4 to 7, and 0 leaves
            // an empty range. A negative length is refused before it is added to the unsigned
            // start.
            const size_t from = control.selection().from;
            return length >= 0 && control.show_selection({from, from + length});
        });
}

// --- The rest ----------------------------------------------------------------------------------------------

// Defines an entry by what it answers, in terms of its arguments and `control`.
#define ENTRY(name, arguments, ...)                                                                          \
    int32_t RTC_##name arguments {                                                                           \
        return with(window, [&](Control& control) { return __VA_ARGS__; });                                  \
    }
// The type of the expression decides what the entries below answer. A bool tells done or failed,
// as 1 or -1, so where "no" is a proper answer, as in UNDOCanUndo and IsPreview, it is wrapped in
// an int32_t and gives 0. Enums and sizes are cast to their number: GetAlignment answers 2 for
// Center.
#define PLAIN(name, ...) ENTRY(name, (WsWindow window), __VA_ARGS__)
// SIZE_MAX sets no limit, so the caller must size the block by the entry that measures the same
// text: SelectedLength for SelectedText, LineLength for TextLine, IFGetCurrentNameLength for
// IFGetCurrentName. Both of a pair use the same expression and must go on doing so, or blocks
// would come out too short. CopyRTF and IFGetData are tied to CopyRTFLength and IFGetDataLength in
// the same way. The text must not change between the two calls.
#define FILL(name, text) ENTRY(name, (WsWindow window, char16_t* block), fill(text, block, SIZE_MAX))

// Editing
PLAIN(UNDOCanUndo, int32_t{control.can_undo()})
ENTRY(UNDOUndo, (WsWindow window, int32_t), control.undo())
ENTRY(Clear, (WsWindow window, int32_t), control.clear())
PLAIN(ClearAll, control.clear_all())
PLAIN(Copy, control.copy())
PLAIN(Cut, control.cut())
PLAIN(Paste, control.paste())
ENTRY(ReplaceText, (WsWindow window, const char16_t* text), control.replace_selection(text))
ENTRY(CopyRTFLength, (WsWindow window, int32_t selected), control.rtf(selected).size())
ENTRY(CopyRTF, (WsWindow window, char16_t* block, bool selected),
      fill(control.rtf(selected), block, SIZE_MAX))
ENTRY(PasteRTF, (WsWindow window, const char16_t* text, RtcBand band, bool), control.paste_rtf(text, band))
ENTRY(Find,
      (WsWindow window, const char16_t* text, bool forwards, bool ignore_case, bool whole_word,
       bool from_caret),
      control.find({text, forwards, ignore_case, whole_word}, from_caret))
PLAIN(FindNext, control.find_next())

// Selection and lines
ENTRY(SetCursorPosition, (WsWindow window, int32_t column, int32_t line), control.move_caret({line, column}))
ENTRY(SelectText, (WsWindow window, int32_t count, int32_t lines_down),
      control.extend_selection(count, lines_down))
PLAIN(SelectTextAll, control.show_selection({0, control.story().length()}))
PLAIN(SelectTextLine, control.show_selection(control.story().line_around(control.selection().from)))
PLAIN(SelectTextWord, control.show_selection(control.story().word_at(control.selection().from)))
PLAIN(SelectedColumn, control.place_of(control.caret()).column)
PLAIN(SelectedLine, control.place_of(control.caret()).line)
PLAIN(SelectedStart, control.place_of(control.selection().from).column)
PLAIN(SelectedLength, control.story().text(control.selection()).size())
FILL(SelectedText, control.story().text(control.selection()))
PLAIN(LineCount, control.story().line_count())
PLAIN(LineLength, control.story().text(control.story().line_around(control.caret())).size())
FILL(TextLine, control.story().text(control.story().line_around(control.caret())))

// Pages and scrolling
PLAIN(PageCount, control.pages().count())
PLAIN(SelectedPage, control.current_page() + 1)
PLAIN(ScrollNextPage, control.turn_page(1))
PLAIN(ScrollPriorPage, control.turn_page(-1))
ENTRY(Scroll, (WsWindow window, int32_t count), control.scroll_lines(count))
PLAIN(IsPreview, int32_t{control.is_preview()})
ENTRY(Preview, (WsWindow window, int32_t wanted), control.show_preview(wanted))

// Fields and rows
ENTRY(IFChangeData, (WsWindow window, const char16_t* name, const char16_t* data),
      control.change_field(name, data))
ENTRY(IFInsert, (WsWindow window, int32_t kind, const char16_t* name),
      kind == RTC_TEXT_FIELD && *name &&
          control.insert(Field{name, std::u16string(data_of(control.field_named(name)))}))
ENTRY(IFLocate, (WsWindow window, RtcLocation location, const char16_t* name),
      control.locate_field(location, name ? name : u""))
ENTRY(IFGetDataLength, (WsWindow window, const char16_t* name), data_of(control.field_named(name)).size())
ENTRY(IFGetData, (WsWindow window, const char16_t* name, char16_t* block),
      fill(data_of(control.field_named(name)), block, SIZE_MAX))
PLAIN(IFGetCurrentNameLength, name_of(control.current_field()).size())
FILL(IFGetCurrentName, name_of(control.current_field()))
PLAIN(IFDeleteCurrent, control.delete_field())
ENTRY(RBShareData, (WsWindow window, OsHandle object), control.share_rows(object))
PLAIN(ScrollNextRow, control.show_row(control.row() + 1))
PLAIN(ScrollPriorRow, control.show_row(control.row() - 1))
ENTRY(ScrollToRow, (WsWindow window, int32_t row), control.show_row(row))

// Files
ENTRY(InsertDocument, (WsWindow window, const char16_t* file, bool clear, RtcFormat format),
      control.insert_document(file, clear, format))
ENTRY(SaveDocument, (WsWindow window, const char16_t* file, RtcFormat format),
      control.save_document(file, format))
ENTRY(InsertPicture, (WsWindow window, const char16_t* file, int32_t), control.insert_picture(file))

// Formatting
PLAIN(GetAlignment, control.current_format().alignment)
PLAIN(GetSpacing, control.current_format().spacing)
PLAIN(GetTextColor, control.current_style().color)
ENTRY(SetAlignment, (WsWindow window, int32_t number),
      control.reformat([&](Format& format) { format.alignment = RtcAlignment{number}; }))
ENTRY(SetSpacing, (WsWindow window, int32_t number),
      control.reformat([&](Format& format) { format.spacing = RtcSpacing{number}; }))
ENTRY(SetTextColor, (WsWindow window, int32_t color),
      control.restyle([&](Style& style) { style.color = FN_ResGetColor(color); }))
ENTRY(SetParagraphSetting, (WsWindow window, RtcParagraphSetting which, int32_t value),
      Format().set(which, value) && control.reformat([&](Format& format) { format.set(which, value); }))

#define EFFECT(name, effect)                                                                                 \
    int32_t RTC_GetText##name(WsWindow window) {                                                             \
        return has_effect(window, effect);                                                                   \
    }
EFFECT(Bold, BOLD)
EFFECT(Italic, ITALIC)
EFFECT(StrikeOut, STRIKEOUT)
EFFECT(Subscript, SUBSCRIPT)
EFFECT(Superscript, SUPERSCRIPT)
EFFECT(Underline, UNDERLINED)

int32_t RTC_SetTextStyle(WsWindow window, bool bold, bool italic, bool strikeout, bool subscript,
                         bool superscript, bool underlined) {
    return with(window, [&](Control& control) {
        // All six effects are given at once, so one passed as false is taken off. Face, size and
        // colour aren't touched here.
        return control.restyle([&](Style& style) {
            style.set(BOLD, bold);
            style.set(ITALIC, italic);
            style.set(STRIKEOUT, strikeout);
            style.set(SUBSCRIPT, subscript);
            style.set(SUPERSCRIPT, superscript);
            style.set(UNDERLINED, underlined);
        });
    });
}

int32_t RTC_GetParagraphSetting(WsWindow window, int32_t which) {
    return with(window, [&](Control& control) {
        // A copy that can be changed, as `setting` gives a pointer into the format. It must last
        // until the number is read.
        Format format = control.current_format();
        // A number for which there is no setting gives null. The -1 is then answered as it stands,
        // since the lambda returns an int32_t, which `with` passes on unchanged.
        const int32_t* value = format.setting(RtcParagraphSetting{which});
        return value ? *value : RTC_FAILED;
    });
}

int32_t RTC_Position(WsWindow window, int32_t* from_line, int32_t* from_column, int32_t* to_line,
                     int32_t* to_column, uint32_t count) {
    return with(window, [&](Control& control) {
        // The cells go in the order of RtcSelectionCells, the record that RTC_GET_SELECTION
        // carries too. No result is looked at, so having a control is enough for the answer 1.
        control.tell_selection({from_line, from_column, to_line, to_column, count});
        return true;
    });
}

int32_t RTC_ShowHeadFoot(WsWindow window, bool show, bool header) {
    return with(window, [&](Control& control) {
        // Showing a header or footer needs the `header_footer` option and is otherwise answered
        // with -1; going back to the detail works without it.
        if (show && !control.options.header_footer)
            return false;
        // `header` counts only while `show` is true: true with false chooses the footer, and a
        // false `show` the detail, whatever `header` is.
        control.show_band(!show ? RtcBand::Detail : header ? RtcBand::Header : RtcBand::Footer);
        return true;
    });
}
