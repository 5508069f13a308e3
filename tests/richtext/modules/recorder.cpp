// A rich-text engine that only notes what it is asked. It takes the real engine's place behind a control that
// is open already.
#include "controls/richtext/fnrichtext.h"
#include "os/os_module.h"
#include "shr/text/shr_text.h"

namespace {

std::u16string calls;
std::u16string taken;
int32_t answer = 0;
bool owns_windows = true;
WsWindowProc procedure = nullptr;

std::u16string shown(const char16_t* text) {
    return text ? text : u"none";
}

std::u16string shown(auto number) {
    return shr_from_utf8(std::to_string(static_cast<int64_t>(number)));
}

int32_t note(const char* name, auto... arguments) {
    calls += (calls.empty() ? u"" : u"; ") + shr_from_utf8(name);
    ((calls += u" " + shown(arguments)), ...);
    return answer;
}

// The block gets as much as was told before, so that one that is too small shows.
int32_t fill(const char* name, char16_t* block, auto... arguments) {
    *std::fill_n(block, answer, u'x') = 0;
    return note(name, arguments...);
}

int32_t attribute(const char* name, int32_t* cell, RtcAccess access) {
    if (access == RtcAccess::Write)
        return note(name, u"=", *cell);
    *cell = answer;
    return note(name);
}

int32_t text_attribute(const char* name, char16_t* text, RtcAccess access) {
    if (access == RtcAccess::Write)
        return note(name, u"=", static_cast<const char16_t*>(text));
    *std::fill_n(text, RTC_TEXT_ATTRIBUTE - 1, u'x') = 0;
    return note(name);
}

intptr_t listen(WsWindow window, uint32_t number, uintptr_t wparam, intptr_t lparam) {
    if (number == RTC_PRINT) {
        const auto& [range, copies, collate, no_cancel_dialog, print_dialog] =
            *ws_record<RichTextPrintRequest>(lparam);
        return note("print", range, copies, collate, no_cancel_dialog, print_dialog);
    }
    if (number == RTC_GET_RTF)
        return fill("rtf", ws_buffer(lparam).data(), wparam);
    if (number == WM_SETTINGCHANGE)
        return note("settings", ws_text(lparam).data());
    if (number >= RTC_LINE_COUNT && number <= RTC_RTF_LENGTH)
        return note("message", number, wparam);
    return procedure(window, number, wparam, lparam);
}

} // namespace

#pragma GCC visibility push(default)
extern "C" {

void use_engine(const char16_t* module) {
    FN_RTCRBSetInstHandle(os_module_load(module));
}

void record(int32_t window, int32_t all_answers, bool is_own) {
    os_module_pin(&calls);
    use_engine(u"richtext_recorder.dll");
    procedure = ws_set_window_proc(window, listen);
    calls.clear();
    answer = all_answers;
    owns_windows = is_own;
}

const char16_t* recorded() {
    taken = std::exchange(calls, {});
    return taken.c_str();
}
}
#pragma GCC visibility pop

const void* RTC_UtilGetProp(WsWindow) {
    return owns_windows ? &calls : nullptr;
}

// clang-format off
#define ENTRY(name, parameters, result) int32_t RTC_##name parameters { return result; }
#define ATTRIBUTE(name) ENTRY(name, (WsWindow, int32_t* cell, RtcAccess access), attribute(#name, cell, access))
#define PLAIN(name) ENTRY(name, (WsWindow), note(#name))
#define NUMBER(name) ENTRY(name, (WsWindow, int32_t number), note(#name, number))
#define FILL(name) ENTRY(name, (WsWindow, char16_t* block), fill(#name, block))
#define NOTED(name, parameters, ...) ENTRY(name, parameters, note(#name, __VA_ARGS__))
RTC_ATTRIBUTE_ENTRIES(ATTRIBUTE)
RTC_PLAIN_ENTRIES(PLAIN)
RTC_NUMBER_ENTRIES(NUMBER)
RTC_FILL_ENTRIES(FILL)

using Text = const char16_t*;
ENTRY(Attr_DocumentName, (WsWindow, char16_t* a, RtcAccess b), text_attribute("Attr_DocumentName", a, b))
ENTRY(Attr_Pointer, (WsWindow, char16_t* a, RtcAccess b), text_attribute("Attr_Pointer", a, b))
ENTRY(CopyRTF, (WsWindow, char16_t* a, bool b), fill("CopyRTF", a, b))
ENTRY(IFGetData, (WsWindow, Text a, char16_t* b), fill("IFGetData", b, a))
NOTED(Attr_Margin, (WsWindow, int32_t* a, RtcSide b, RtcAccess c), *a, b, c)
NOTED(Find, (WsWindow, Text a, bool b, bool c, bool d, bool e), a, b, c, d, e)
NOTED(IFChangeData, (WsWindow, Text a, Text b), a, b)
NOTED(IFGetDataLength, (WsWindow, Text a), a)
NOTED(IFInsert, (WsWindow, int32_t a, Text b), a, b)
NOTED(IFLocate, (WsWindow, RtcLocation a, Text b), a, b)
NOTED(InsertDocument, (WsWindow, Text a, bool b, RtcFormat c), a, b, c)
NOTED(InsertPicture, (WsWindow, Text a, int32_t b), a, b)
NOTED(PasteRTF, (WsWindow, Text a, RtcBand b, bool c), a, b, c)
NOTED(Position, (WsWindow, int32_t*, int32_t*, int32_t*, int32_t*, uint32_t a), a)
NOTED(ReplaceText, (WsWindow, Text a), a)
NOTED(SaveDocument, (WsWindow, Text a, RtcFormat b), a, b)
NOTED(SelectText, (WsWindow, int32_t a, int32_t b), a, b)
NOTED(SetCursorPosition, (WsWindow, int32_t a, int32_t b), a, b)
NOTED(SetParagraphSetting, (WsWindow, RtcParagraphSetting a, int32_t b), a, b)
NOTED(SetTextStyle, (WsWindow, bool a, bool b, bool c, bool d, bool e, bool f), a, b, c, d, e, f)
NOTED(ShowHeadFoot, (WsWindow, bool a, bool b), a, b)
// clang-format on
