#include "ws/dialogs/ws_message_box.h"

#include "shr/text/shr_text.h"
#include "shr/text/shr_texts.h"
#include "ws/controls/buttons/ws_button.h"
#include "ws/dialogs/ws_dialog.h"
#include "ws/dialogs/ws_dialog_door.h"
#include "ws/draw/ws_icon.h"
#include "ws/ws_clipboard.h"
#include "ws/ws_menu.h"

#include <cstdio>

namespace {

constexpr int32_t MARGIN = 20; // round icon and text
constexpr int32_t ICON_GAP = 14;
constexpr int32_t BUTTON_MARGIN = 12;
constexpr int32_t LEAST_WIDTH = 240;
constexpr int32_t READABLE_WIDTH = 420;
constexpr int32_t CAPTION_EXTRA = 60; // for the frame and the close box

WsAnswer default_answer(uint32_t style) {
    const std::span<const WsAnswer> buttons = ws_message_box_buttons(style);
    const size_t preferred = (style & MB_DEFMASK) / MB_DEFBUTTON2;
    return buttons[preferred < buttons.size() ? preferred : 0];
}

// What is asked must not be done because the user has gone and left the question.
WsAnswer refusal(uint32_t style) {
    const std::span<const WsAnswer> buttons = ws_message_box_buttons(style);
    for (const WsAnswer answer : {IDCANCEL, IDNO, IDABORT}) {
        if (std::ranges::count(buttons, answer))
            return answer;
    }
    return buttons.front();
}

WsIcon icon_of(uint32_t style) {
    switch (style & MB_ICONMASK) {
    case MB_ICONSTOP: return ws_stock_icon(IDI_HAND);
    case MB_ICONQUESTION: return ws_stock_icon(IDI_QUESTION);
    case MB_ICONEXCLAMATION: return ws_stock_icon(IDI_EXCLAMATION);
    case MB_ICONINFORMATION: return ws_stock_icon(IDI_ASTERISK);
    default: return 0;
    }
}

class MessageBox : WsDialog {
public:
    MessageBox(std::u16string_view text, uint32_t style) : text_(text), style_(style) {}

    std::optional<uint16_t> ask(WsWindow owner, std::u16string_view caption) {
        const WsSize size = lay_out(caption, room_near(owner).size());
        if (!create(owner, caption, size, style_ & MB_SYSTEMMODAL ? WS_EX_TOPMOST : 0))
            return std::nullopt;
        WsPoint corner = {size.width - BUTTON_MARGIN - buttons_width(), paper_.bottom + BUTTON_MARGIN};
        for (const WsAnswer answer : buttons()) {
            const uint32_t type = answer == default_answer(style_) ? BS_DEFPUSHBUTTON : BS_PUSHBUTTON;
            add(WS_BUTTON_CLASS, answer, WsRect::at(corner, WS_DIALOG_BUTTON), WS_TABSTOP | type,
                ws_answer_name(answer));
            corner.x += WS_DIALOG_BUTTON.width + WS_DIALOG_GAP;
        }
        if (!way_out())
            ws_enable_menu_item(ws_system_menu(window()), ws_by_command(SC_CLOSE), false);
        if (icon_of(style_))
            ws_beep();
        return run(default_answer(style_),
                   style_ & (MB_TASKMODAL | MB_SYSTEMMODAL) ? WsModality::Thread : WsModality::Owner);
    }

private:
    std::span<const WsAnswer> buttons() const { return ws_message_box_buttons(style_); }

    int32_t buttons_width() const {
        return static_cast<int32_t>(buttons().size()) * (WS_DIALOG_BUTTON.width + WS_DIALOG_GAP) -
               WS_DIALOG_GAP;
    }

    // What Escape and the close box answer. A question without Cancel has to be answered.
    std::optional<WsAnswer> way_out() const {
        return buttons().size() == 1 || buttons().back() == IDCANCEL ? std::optional(buttons().back())
                                                                     : std::nullopt;
    }

    uint32_t format() const {
        uint32_t bits = DT_WORDBREAK | DT_NOPREFIX | DT_EXPANDTABS;
        if (style_ & MB_RIGHT)
            bits |= DT_RIGHT;
        return style_ & MB_RTLREADING ? bits | DT_RTLREADING : bits;
    }

    // A long text gets wider lines, and what even then would push the buttons off the monitor is cut.
    WsSize lay_out(std::u16string_view caption, WsSize room) {
        const WsSize most = {room.width * 3 / 4, room.height * 3 / 4};
        WsSize text = ws_measure_text(0, text_, format(), READABLE_WIDTH);
        if (text.height > most.height / 2)
            text = ws_measure_text(0, text_, format(), most.width);
        text.height = std::min(text.height, most.height);

        const bool has_icon = icon_of(style_);
        const int32_t left = MARGIN + (has_icon ? WS_ICON_SIZE.width + ICON_GAP : 0);
        const int32_t height = std::max(text.height, has_icon ? WS_ICON_SIZE.height : 0);
        const int32_t width =
            std::max({LEAST_WIDTH, left + text.width + MARGIN, buttons_width() + 2 * BUTTON_MARGIN,
                      std::min(ws_text_extent(0, caption).width + CAPTION_EXTRA, most.width)});
        text_rect_ = WsRect::at(
            {style_ & MB_RIGHT ? width - MARGIN - text.width : left, MARGIN + (height - text.height) / 2},
            text);
        paper_ = {0, 0, width, height + 2 * MARGIN};
        return {width, paper_.bottom + WS_DIALOG_BUTTON.height + 2 * BUTTON_MARGIN};
    }

    void paint(WsPainter& painter) override {
        painter.fill(paper_, ws_color(COLOR_WINDOW));
        ws_draw_icon(painter.dc(), WsRect::at({MARGIN, MARGIN}, WS_ICON_SIZE), icon_of(style_));
        painter.text(text_, text_rect_, ws_color(COLOR_WINDOWTEXT), format());
    }

    void on_command(uint16_t id, uint16_t code) override {
        if (id != IDCANCEL)
            WsDialog::on_command(id, code);
        else if (way_out())
            end(*way_out());
    }

    bool on_key(const WsMessage& message) override {
        const bool copies = message.wparam == 'C' && ws_modifiers().control;
        if (copies)
            ws_set_clipboard_text(text_);
        return copies;
    }

    const std::u16string text_;
    const uint32_t style_;
    WsRect paper_; // all above the buttons
    WsRect text_rect_;
};

} // namespace

std::span<const WsAnswer> ws_message_box_buttons(uint32_t style) {
    static constexpr struct {
        size_t count;
        WsAnswer buttons[3];
    } SETS[] = {
        {1, {IDOK}},
        {2, {IDOK, IDCANCEL}},
        {3, {IDABORT, IDRETRY, IDIGNORE}},
        {3, {IDYES, IDNO, IDCANCEL}},
        {2, {IDYES, IDNO}},
        {2, {IDRETRY, IDCANCEL}},
    };
    const uint32_t index = style & MB_TYPEMASK;
    const auto& set = SETS[index < std::size(SETS) ? index : MB_OK];
    return {set.buttons, set.count};
}

std::u16string_view ws_answer_name(WsAnswer answer) {
    using enum ShrText;
    static constexpr ShrText NAMES[] = {Ok, Cancel, Abort, Retry, Ignore, Yes, No};
    return answer >= IDOK && answer <= IDNO ? shr_text(NAMES[answer - IDOK]) : u"";
}

WsAnswer ws_message_box(WsWindow owner, std::u16string_view text, std::u16string_view caption,
                        uint32_t style) {
    if (const auto answer =
            WsDialogDoor::ask({WsDialogKind::Message, std::u16string(caption), std::u16string(text), style}))
        return answer->button;
    if (!ws_user_is_present()) {
        std::fprintf(stderr, "%s\n%s\n", shr_to_utf8(caption).c_str(), shr_to_utf8(text).c_str());
        return ws_session_end_interrupts() ? refusal(style) : default_answer(style);
    }
    return WsAnswer{MessageBox(text, style).ask(owner, caption).value_or(refusal(style))};
}
