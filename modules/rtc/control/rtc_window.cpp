/*
 * Ties the rich text control to its window: creation data becomes options, a base style and an
 * empty document, and messages become calls on the control. What on_message doesn't know goes on
 * to on_edit_message, which answers nothing for the rest. The key and mouse handlers work around
 * those of WsTextEditor and tell the parent through report, which sends WM_COMMAND and waits for
 * the answer. The parent's code thus runs in the middle of a handler, and its answer can refuse a
 * key or withhold the menu by way of flags that the next message reads.
 */
#include "rtc/control/rtc_control.h"

#include "host/descriptors/fnclassdata.h"
#include "ws/draw/ws_icon.h"

namespace rtc {

namespace {

constexpr int32_t LARGEST_POINTS = 500;

// The module is never unloaded, so this happens once.
[[maybe_unused]] const bool registered =
    ws_register_class(
        {.name = FN_RICH_TEXT_CLASS, .procedure = ws_control_proc<Control>, .style = CS_DBLCLKS}) &&
    ws_register_class({.name = RTC_INPUT_CLASS, .procedure = ws_default_proc});

// A font's height is in points here.
Style style_of(const WsLogFont& font) {
    Style style;
    if (!font.face().empty())
        style.face = font.face();
    // Either sign counts by its magnitude: -12 gives 24 half points, and 9000 is held to 500 and
    // gives 1000. The clamp comes before abs, which would overflow for the smallest int32_t. A
    // height of 0 or FN_NO_FONT leaves the size that Style begins with.
    if (font.height != 0 && font.height != FN_NO_FONT)
        style.set_size(2 * std::abs(std::clamp(font.height, -LARGEST_POINTS, LARGEST_POINTS)));
    style.set(BOLD, font.weight >= FW_BOLD);
    style.set(ITALIC, font.italic);
    style.set(UNDERLINED, font.underline);
    return style;
}

Options options_of(const FN_RICH_TEXT_DATA& data) {
    return {.back_color = static_cast<int32_t>(data.back_color),
            .field_color = static_cast<int32_t>(data.input_field_back_color),
            .transparency = data.transparency,
            .undo_depth = data.undo_depth,
            .horizontal_bar = data.horizontal_bar,
            .vertical_bar = data.vertical_bar,
            .word_wrap = data.word_wrap,
            .modified = data.modified,
            .display_only = data.display_only,
            .pop_menu = data.pop_menu,
            .header_footer = data.header_footer,
            .control_characters = data.returns_visible || data.spaces_visible || data.tabs_visible,
            .fields_visible = data.input_fields_visible,
            .field_names = data.input_field_names_visible,
            .pictures_as_frames = data.pictures_as_frames,
            .ruler_bar = data.ruler_bar,
            .toolbar = data.toolbar,
            .document_name = data.document_name,
            .pointer = data.pointer_name};
}

intptr_t status(bool done) {
    return done ? RTC_DONE : RTC_FAILED;
}

} // namespace

// A null block takes nothing and gives 0; otherwise the result is that of ws_copy_text.
int32_t fill(std::u16string_view text, char16_t* block, size_t capacity) {
    return block ? static_cast<int32_t>(ws_copy_text(text, {block, capacity})) : 0;
}

// Creation fails without the data, since options, font and margins come from it. The options are
// set before apply_options reads them, and the base style before the empty document is made with
// it. Last comes the child window for input, whose success is the answer.
bool Control::on_create(const WsCreation& creation) {
    const auto* data = static_cast<const FN_RICH_TEXT_DATA*>(creation.parameter);
    if (!data)
        return false;
    options = options_of(*data);
    WsLogFont description = data->font;
    if (description.height > 0) // Only a negative size is in points.
        description.height = rescale(description.height, WS_DENSITY_DOWN, WS_POINTS_PER_INCH);
    base_style_ = style_of(description);
    load(Document(passage_of({}, base_style_), base_style_));
    set_paper({.margins = data->margins});
    apply_options();
    return ws_create_window({.class_name = RTC_INPUT_CLASS, .style = WS_CHILD, .parent = window()});
}

// The font is that of text which has none of its own yet.
void Control::on_font_changed() {
    WsLogFont description; // Without a font of its own the control is as it was made.
    if (font()) {
        description = ws_font_description(font());
        // Unlike in on_create, a height of either sign is converted here; style_of then drops the
        // sign.
        description.height = rescale(description.height, WS_DENSITY_DOWN, WS_POINTS_PER_INCH);
    }
    base_style_ = style_of(description);
    // One step covers the bands that are still empty. A story of length 0 has a single paragraph,
    // so paragraph 0 is replaced by an empty one in the new style, with its format kept. Bands
    // with text stay as they are.
    Step step = {{}, band_, selection()};
    for (const RtcBand band : BANDS) {
        if (stories_[band].length() == 0)
            step.splices.emplace_back(
                band, Splice{0, 1, passage_of({}, base_style_, stories_[band].paragraph(0).format)});
    }
    apply(std::move(step));
}

// --- Events ------------------------------------------------------------------------------------------------

intptr_t Control::report(RtcEvent event, std::initializer_list<intptr_t> arguments) const {
    // Callers may pass three arguments at most, as the copy below doesn't check. Places that
    // aren't used stay 0.
    constexpr size_t MOST_ARGUMENTS = 3;
    intptr_t record[MOST_ARGUMENTS] = {};
    std::ranges::copy(arguments, record);
    const WsLoan lent = ws_address(std::span<const intptr_t>(record));
    // Events can nest, when the parent does something in its handler that reports another one. So
    // the outer record is put aside here and put back after the send, and the outer handler can
    // still ask for its own arguments.
    const intptr_t* outer = std::exchange(event_record_, record);
    // The arguments have no room in WM_COMMAND, which carries the id with the event, and the
    // window. The parent fetches them with RTC_EVENT_RECORD before it answers.
    const intptr_t answer =
        ws_send(parent(), WM_COMMAND, ws_pack(id(), static_cast<uint16_t>(event)), window());
    event_record_ = outer;
    return answer;
}

void Control::report_scrolling(WsPoint before) const {
    // Read once, before the first report, so that what the parent does on that event can't change
    // the second comparison.
    const WsPoint now = scroll_origin();
    if (now.x != before.x)
        report(RtcEvent::ScrolledHorizontally);
    if (now.y != before.y)
        report(RtcEvent::ScrolledVertically);
}

// A click on a field or a picture selects it.
void Control::report_inset(WsPoint point) {
    const std::optional<size_t> position = story().inset_at(to_content(point));
    if (!position)
        return;
    select(*position, *position + 1);
    // A copy, since the parent may change the text while it handles the event, and the field's
    // name has to last until the send is over.
    const Run run = *story().run_at(*position);
    if (run.field())
        report(RtcEvent::InputFieldSelected, {ws_address(run.field()->name.c_str())});
    else if (run.picture())
        report(RtcEvent::PictureSelected);
}

// --- Messages ----------------------------------------------------------------------------------------------

std::optional<intptr_t> Control::on_message(const WsMessage& message) {
    // Both parameters are cut to 32 bits with a sign, so 0xFFFFFFFF arrives as -1.
    const auto first = static_cast<int32_t>(message.wparam);
    const auto second = static_cast<int32_t>(message.lparam);
    switch (message.number) {
    case RTC_SELECT_HEADER: show_band(RtcBand::Header); return RTC_DONE;
    case RTC_SELECT_FOOTER: show_band(RtcBand::Footer); return RTC_DONE;
    case RTC_SELECT_DETAIL: show_band(RtcBand::Detail); return RTC_DONE;
    case RTC_CURRENT_BAND: return static_cast<intptr_t>(band_);
    case RTC_GET_SCROLL_X: return scroll_origin().x;
    case RTC_GET_SCROLL_Y: return scroll_origin().y;
    case RTC_SET_SCROLL_X: scroll_to({first, scroll_origin().y}); return RTC_DONE;
    case RTC_SET_SCROLL_Y: scroll_to({scroll_origin().x, first}); return RTC_DONE;
    case WM_GETFONT: return 0; // No one font is that of the text.
    case RTC_MOVED: refresh(); return RTC_DONE;
    // The record lies on the stack of report, so the address is good just while the event is being
    // handled.
    case RTC_EVENT_RECORD: return reinterpret_cast<intptr_t>(event_record_);
    case RTC_RTF_LENGTH: return rtf(false).size();
    case RTC_GET_RTF: return ws_answer_text(rtf(false), message.wparam, message.lparam);
    case RTC_PRINT:
        return status(
            ws_take<RichTextPrintRequest>(message.lparam, [&](auto& request) { return print(request); }));

    case RTC_LINE_COUNT: return story().line_count();
    case RTC_LINE_LENGTH:
        // Lines count from 1 here and from 0 in the story. The check is needed because the story
        // takes a number past the end for its last line, and would answer for the wrong one. The
        // length is that of the text as shown, so a field counts with all it shows.
        return second < 1 || static_cast<size_t>(second) > story().line_count()
                   ? RTC_FAILED
                   : static_cast<intptr_t>(story().text(story().line(second - 1)).size());
    case RTC_COPY_LINE:
        return ws_answer_text(story().text(story().line_around(caret())), message.wparam, message.lparam);
    // Mind the order: move_caret takes the lparam first, extend_selection the wparam.
    case RTC_MOVE_CARET: return status(move_caret({second, first}));
    case RTC_EXTEND_SELECTION: return status(extend_selection(first, second));
    case RTC_GET_SELECTION:
        if (auto* cells = ws_record<RtcSelectionCells>(message.lparam)) {
            tell_selection(*cells);
            return RTC_DONE;
        }
        return RTC_FAILED;
    case RTC_GET_CHARACTER_FORMAT:
        if (auto* format = ws_record<RtcCharacterFormat>(message.lparam)) {
            const Style style = current_style();
            *format = {{}, style.half_points, style.color, style.effects};
            // This has to follow the assignment, which resets the whole record. The size in it
            // stays in half points.
            fill(style.face, format->face, std::size(format->face));
        }
        return status(message.lparam);
    default: return on_edit_message(message);
    }
}

// What the user asks for by key or menu. Scripts may change a text that he can only look at.
std::optional<intptr_t> Control::on_edit_message(const WsMessage& message) {
    switch (message.number) {
    case WM_COPY: return copy();
    // A refused command answers 0 and not nullopt, so it still counts as handled.
    case WM_CUT: return read_only() ? 0 : cut();
    case WM_CLEAR: return read_only() ? 0 : clear();
    case WM_PASTE: return !read_only() && paste();
    case WM_UNDO: return !read_only() && undo();
    case EM_SETSEL:
        select(static_cast<uint32_t>(message.wparam), static_cast<uint32_t>(message.lparam));
        return true;
    case WM_CONTEXTMENU:
        // Without a menu of its own the control leaves the message unhandled.
        if (!options.pop_menu || preview_)
            return std::nullopt;
        // The parent's answer to RightButtonDown holds for one menu: the exchange clears it, and
        // the next menu is shown again.
        if (!std::exchange(withholds_menu_, false))
            show_menu(message.lparam);
        return 0;
    default: return std::nullopt;
    }
}

// --- Keys and mouse ----------------------------------------------------------------------------------------

void Control::on_focus(bool gained, WsWindow) {
    // A key that was refused before the focus changed must not swallow a character typed
    // afterwards.
    drops_characters_ = false;
    restart_caret();
    report(gained ? RtcEvent::GotFocus : RtcEvent::LostFocus);
}

bool Control::on_preview_key(uint32_t key) {
    const bool goes_on = key == VK_NEXT || key == VK_DOWN;
    return (goes_on || key == VK_PRIOR || key == VK_UP) && turn_page(goes_on ? 1 : -1);
}

bool Control::on_key(const WsKeyEvent& event) {
    // The second argument has 1 for Shift and 2 for Control, so both together give 3. Any answer
    // but 0 refuses the key.
    const bool is_refused = report(RtcEvent::Key, {event.key, event.shift + 2 * event.control}) != 0;
    // The character of a refused key comes in a message of its own, and on_char drops it by this
    // flag.
    drops_characters_ = is_refused;
    // The parent may have destroyed the control in its handler; then nothing more is done with it.
    if (is_refused || !alive())
        return true;
    if (preview_)
        return on_preview_key(event.key);
    const size_t before = caret();
    const bool is_taken = WsTextEditor::on_key(event);
    // Up that leaves the caret in place, though there are lines above, means that it is stuck
    // behind a field of several lines.
    if (event.key == VK_UP && alive() && caret() == before && story().line_of(before) > 0)
        pass_field(event.shift);
    return is_taken;
}

// Where a field goes over several lines, nothing but its start is above the place behind it.
void Control::pass_field(bool selects) {
    // The anchor is the end of the selection where the caret isn't. With 5 to 9 selected and the
    // caret at 9, extending over a field at 8 selects from 5 to 8; without extending, both ends go
    // to 8.
    const size_t anchor = caret() == selection().to ? selection().from : selection().to;
    const size_t start = story().previous(caret());
    select(selects ? anchor : start, start);
    reveal_caret();
}

bool Control::on_char(char16_t unit) {
    // The exchange clears the flag, so one refused key costs one character.
    return std::exchange(drops_characters_, false) || WsTextEditor::on_char(unit);
}

void Control::on_mouse_down(const WsMouseEvent& event) {
    if (event.button == WsButton::Right)
        withholds_menu_ = report(RtcEvent::RightButtonDown) != 0;
    if (preview_)
        ws_set_focus(window());
    else
        WsTextEditor::on_mouse_down(event);
    // Reported after the editor has dealt with the press, so the parent finds the new caret and
    // selection. Double clicks arrive because the class has CS_DBLCLKS.
    if (event.button == WsButton::Left)
        report(event.double_click ? RtcEvent::DoubleClicked : RtcEvent::LeftButtonDown);
}

void Control::on_mouse_up(const WsMouseEvent& event) {
    // Asked before the editor handles the release, which ends the drag. A drag that has selected
    // something isn't a click.
    const bool was_click = dragging() && selection().empty() && event.button == WsButton::Left;
    WsTextEditor::on_mouse_up(event);
    if (was_click)
        report_inset(event.point);
    if (event.button == WsButton::Left || event.button == WsButton::Right)
        report(event.button == WsButton::Left ? RtcEvent::LeftButtonUp : RtcEvent::RightButtonUp);
}

void Control::on_mouse_move(const WsMouseEvent& event) {
    WsTextEditor::on_mouse_move(event);
    report(RtcEvent::MouseMove);
}

WsCursor Control::cursor_at(WsPoint) const {
    return preview_ ? 0 : ws_stock_cursor(IDC_IBEAM);
}

} // namespace rtc
