// The rich-text engine's border: the entries that it exports, and the messages of its window. The window's
// class and creation record are FN_RICH_TEXT_CLASS and FN_RICH_TEXT_DATA.
//
// Lines and columns count from 1, and distances are thousandths of an inch. An entry answers what it was
// asked for, or 1, and -1 when it fails. The engine copies the texts that it keeps. A block has room for as
// many characters as the entry tells that measures them, and for the terminator. Any entry that changes the
// document may run an event's script.
#pragma once

#include "os/os_handle.h"

constexpr char16_t RTC_MODULE[] = u"kxrtc126.dll";
constexpr char16_t RTC_INPUT_CLASS[] = u"RT15PINPUT"; // The child that carries the mode of the input method.

constexpr int32_t RTC_DONE = 1;
constexpr int32_t RTC_FAILED = -1;

enum class RtcAccess : int32_t { Read, Write };
enum class RtcBand : int32_t { Detail, Header, Footer };
enum class RtcSide : int32_t { Right = 1, Left, Top, Bottom };
enum class RtcAlignment : int32_t { Left, Right, Center, Justify };
enum class RtcSpacing : int32_t { Single, OneAndAHalf, Double };
enum class RtcParagraphSetting : int32_t { None, RightMargin, LeftMargin, Indent };
enum class RtcLocation : int32_t { Next = 1, Prior, First, Last };
enum class RtcFormat : int32_t { Ansi = 1, Rtf = 3, Utf8, Utf16Le, Utf16Be, Html, Doc, Pdf = 11 };

constexpr int32_t RTC_TEXT_ATTRIBUTE = 256; // the room of the block into which one is read
constexpr int32_t RTC_TEXT_FIELD = 36;      // the only kind of input field

// --- Entries -----------------------------------------------------------------------------------------------

// clang-format off
// (window, cell, access)
#define RTC_ATTRIBUTE_ENTRIES(X) \
    X(Attr_BackColor) X(Attr_ControlCharsVisible) X(Attr_HScrollBar) X(Attr_HeaderFooter) \
    X(Attr_InputFieldBackColor) X(Attr_InputFieldNamesVisible) X(Attr_InputFieldsVisible) X(Attr_Modified) \
    X(Attr_PaperHeight) X(Attr_PaperOrientation) X(Attr_PaperWidth) X(Attr_PictureFrame) X(Attr_PopMenu) \
    X(Attr_ReadOnly) X(Attr_RulerBar) X(Attr_SelectLength) X(Attr_SelectStart) X(Attr_StatusBar) \
    X(Attr_ToolBar) X(Attr_UndoDepth) X(Attr_Unit) X(Attr_VScrollBar) X(Attr_WordWrap)

// (window)
#define RTC_PLAIN_ENTRIES(X) \
    X(ClearAll) X(Copy) X(Cut) X(FindNext) X(GetAlignment) X(GetSpacing) X(GetTextBold) X(GetTextColor) \
    X(GetTextItalic) X(GetTextStrikeOut) X(GetTextSubscript) X(GetTextSuperscript) X(GetTextUnderline) \
    X(IFDeleteCurrent) X(IFGetCurrentNameLength) X(IsPreview) X(LineCount) X(LineLength) X(PageCount) X(Paste) \
    X(ScrollNextPage) X(ScrollNextRow) X(ScrollPriorPage) X(ScrollPriorRow) X(SelectTextAll) X(SelectTextLine) \
    X(SelectTextWord) X(SelectedColumn) X(SelectedLength) X(SelectedLine) X(SelectedPage) X(SelectedStart) \
    X(UNDOCanUndo)

// (window, number)
#define RTC_NUMBER_ENTRIES(X) \
    X(Clear) X(CopyRTFLength) X(GetParagraphSetting) X(Preview) X(Scroll) X(ScrollToRow) X(SetAlignment) \
    X(SetSpacing) X(SetTextColor) X(SetTransparency) X(UNDOUndo)

// (window, block)
#define RTC_FILL_ENTRIES(X) X(IFGetCurrentName) X(SelectedText) X(TextLine)

// Each with its arguments after the window.
#define RTC_OTHER_ENTRIES(X) \
    X(Attr_DocumentName, char16_t* text, RtcAccess access) \
    X(Attr_Margin, int32_t* cell, RtcSide side, RtcAccess access) \
    X(Attr_Pointer, char16_t* text, RtcAccess access) \
    X(CopyRTF, char16_t* block, bool selected) \
    X(Find, const char16_t* text, bool forwards, bool ignore_case, bool whole_word, bool from_caret) \
    X(IFChangeData, const char16_t* name, const char16_t* data) \
    X(IFGetData, const char16_t* name, char16_t* block) \
    X(IFGetDataLength, const char16_t* name) \
    X(IFInsert, int32_t kind, const char16_t* name) \
    X(IFLocate, RtcLocation location, const char16_t* name_or_null) \
    X(InsertDocument, const char16_t* file, bool clear, RtcFormat format) \
    X(InsertPicture, const char16_t* file, int32_t number) \
    X(PasteRTF, const char16_t* text, RtcBand band, bool at_selection) \
    X(Position, int32_t* from_line, int32_t* from_column, int32_t* to_line, int32_t* to_column, uint32_t count) \
    X(RBShareData, OsHandle rowboard_object) \
    X(ReplaceText, const char16_t* text) \
    X(SaveDocument, const char16_t* file, RtcFormat format) \
    X(SelectText, int32_t count, int32_t lines_down) \
    X(SetCursorPosition, int32_t column, int32_t line) \
    X(SetParagraphSetting, RtcParagraphSetting which, int32_t value) \
    X(SetTextStyle, bool bold, bool italic, bool strikeout, bool subscript, bool superscript, bool underlined) \
    X(ShowHeadFoot, bool show, bool header)

#define RTC_ENTRIES(X) \
    X(UtilGetProp) RTC_ATTRIBUTE_ENTRIES(X) RTC_PLAIN_ENTRIES(X) RTC_NUMBER_ENTRIES(X) RTC_FILL_ENTRIES(X) \
    RTC_OTHER_ENTRIES(X)
// clang-format on

#pragma GCC visibility push(default)
extern "C" {
const void* RTC_UtilGetProp(OsHandle window); // null unless the window is one of the engine's

#define RTC_ATTRIBUTE(name) int32_t RTC_##name(OsHandle window, int32_t* cell, RtcAccess access);
#define RTC_PLAIN(name) int32_t RTC_##name(OsHandle window);
#define RTC_NUMBER(name) int32_t RTC_##name(OsHandle window, int32_t number);
#define RTC_FILL(name) int32_t RTC_##name(OsHandle window, char16_t* block);
#define RTC_OTHER(name, ...) int32_t RTC_##name(OsHandle window, __VA_ARGS__);
RTC_ATTRIBUTE_ENTRIES(RTC_ATTRIBUTE)
RTC_PLAIN_ENTRIES(RTC_PLAIN)
RTC_NUMBER_ENTRIES(RTC_NUMBER)
RTC_FILL_ENTRIES(RTC_FILL)
RTC_OTHER_ENTRIES(RTC_OTHER)
#undef RTC_ATTRIBUTE
#undef RTC_PLAIN
#undef RTC_NUMBER
#undef RTC_FILL
#undef RTC_OTHER
}
#pragma GCC visibility pop

// How the entries of a loaded module are reached. Those that it lacks are null.
struct RtcEntries {
#define RTC_MEMBER(name, ...) decltype(&RTC_##name) name = nullptr;
    RTC_ENTRIES(RTC_MEMBER)
#undef RTC_MEMBER
};

// --- Messages ----------------------------------------------------------------------------------------------

enum RtcMessage : uint32_t {
    RTC_LINE_COUNT = 3007,
    RTC_LINE_LENGTH = 3008,      // lparam: the line
    RTC_GET_SELECTION = 3012,    // lparam: RtcSelectionCells
    RTC_PRINT = 3014,            // lparam: RichTextPrintRequest
    RTC_EXTEND_SELECTION = 3022, // as RTC_SelectText
    RTC_COPY_LINE = 3028,        // the caret's; wparam: the capacity; lparam: the block
    RTC_MOVE_CARET = 3056,       // as RTC_SetCursorPosition
    RTC_SELECT_HEADER = 3057,
    RTC_SELECT_FOOTER = 3058,
    RTC_SELECT_DETAIL = 3059,
    RTC_EVENT_RECORD = 3097, // It is answered with a word for each argument of the event being reported.
    RTC_CURRENT_BAND = 3117,
    RTC_GET_CHARACTER_FORMAT = 3119, // lparam: RtcCharacterFormat
    RTC_GET_SCROLL_X = 3129,
    RTC_SET_SCROLL_X = 3130, // wparam
    RTC_GET_SCROLL_Y = 3131,
    RTC_SET_SCROLL_Y = 3132,
    RTC_MOVED = 3133,   // after its place or size was assigned
    RTC_GET_RTF = 3160, // of the document, or of a header or footer that is shown; as RTC_COPY_LINE
    RTC_RTF_LENGTH = 3161,
};

// The codes of the WM_COMMAND that the parent gets. An answer other than 0 keeps the file, holds back the
// pop-up menu, drops the key, and leaves out the header or footer of that page.
enum class RtcEvent : uint16_t {
    PictureSelected = 1,
    InputFieldSelected, // its name
    DoubleClicked,
    FileExists,  // its name
    PrintHeader, // page, pages, row
    PrintFooter,
    Modified,
    RightButtonDown,
    ScrolledHorizontally,
    ScrolledVertically,
    LeftButtonDown,
    LeftButtonUp,
    MouseMove,
    RightButtonUp,
    Key, // the key, and 1 for Shift plus 2 for Ctrl
    GotFocus,
    LostFocus,
};

struct RichTextPrintRequest {
    const char16_t* page_range = nullptr; // as "1,3-5"; none or an empty one for all
    int16_t copies = 1;
    bool collate = true;
    bool no_cancel_dialog = false;
    bool print_dialog = false;
};

struct RtcSelectionCells {
    int32_t* from_line;
    int32_t* from_column;
    int32_t* to_line;
    int32_t* to_column;
    uint32_t count;
};

struct RtcCharacterFormat {
    char16_t face[32];
    int32_t half_points;
    uint32_t color;
    uint32_t effects; // a bit for each value of the scripts' `textstyle`
};
