// The Ink edit: a text field of many lines that can be written on. Its window answers the messages of
// ws_edit.h. There is no recogniser, so strokes stay until the text is set or they are cleared. Text and
// strokes outlive the window, and are saved.
//
// A quick stroke can be a gesture: to the left for Backspace, to the right for a blank, up and right for Tab,
// down and left for Enter. One that is cancelled counts as a stroke. A tap places the caret.
#pragma once

#include "ink/ink_control.h"
#include "ws/draw/ws_font.h"

class CKXInkEdit final : public CKXInkBase {
public:
    static constexpr char16_t NAME[] = u"Ink Edit";
    static constexpr KX_GUID CLASS = {
        0xE5CA59F5, 0x57C4, 0x4DD8, {0x9B, 0xD6, 0x1D, 0xEE, 0xED, 0xD2, 0x7A, 0xF4}};
    static constexpr KX_GUID IID = CLASS;
    static constexpr InkEventIds EVENTS = {
        .interface = {0xE3B0B797, 0xA72E, 0x46DB, {0xA0, 0xD7, 0x6C, 0x9E, 0xBA, 0x8E, 0x9B, 0xBC}},
        .stroke = 22,
        .gesture = 23,
        .mouse_down = 6,
        .mouse_up = 5,
        .mouse_move = 10};
    static constexpr int32_t CHANGE = 1, KEY_PRESS = 7, RECOGNITION_RESULT = 24;

    static constexpr InkGesture GESTURES[] = {InkGesture::Left,        InkGesture::Right,
                                              InkGesture::UpRightLong, InkGesture::DownLeftLong,
                                              InkGesture::UpRight,     InkGesture::DownLeft};
    static constexpr uint32_t BAR_ACROSS = 1, BAR_DOWN = 2;
    enum class Alignment { Left, Right, Center };
    enum class Mode { Disabled, Ink, InkAndGestures };

    CKXInkEdit() : CKXInkBase(CLASS, NAME, EVENTS) {}

    int32_t QueryInterface(const KX_GUID& interface, void** out) override;
    int32_t Draw(uint32_t aspect, WsDc dc, const WsRect& bounds) override;
    int32_t Load(IStorage* storage) override;
    int32_t Save(IStorage* storage, bool same_as_load) override;

    // --- The text ------------------------------------------------------------------------------------------

    std::u16string get_Text() const { return ws_is_window(window_) ? ws_window_text(window_) : text_; }
    void put_Text(const std::u16string& text); // That is no change.
    void put_Modify(bool on);

    uint32_t get_SelStart() const;
    uint32_t get_SelLength() const;
    std::u16string get_SelText() const { return get_Text().substr(get_SelStart(), get_SelLength()); }
    void put_SelStart(uint32_t start); // Nothing is selected afterwards.
    void put_SelLength(uint32_t length);
    void put_SelText(const std::u16string& text);

    void Copy() { ws_send(window_, WM_COPY); }
    void Cut() { ws_send(window_, WM_CUT); }
    void Paste() { ws_send(window_, WM_PASTE); }
    void Clear(); // the selection, and without one the strokes

    // --- Its look ------------------------------------------------------------------------------------------

    void put_TextAlignment(Alignment alignment);
    void put_TextColor(WsColor color);
    void put_Font(const WsLogFont& font);
    void put_Locked(bool on);
    void put_MaxLength(int32_t length);
    void put_ScrollBars(uint32_t bars);
    void put_RTL(bool on);

    // --- Ink -----------------------------------------------------------------------------------------------

    void put_InkMode(Mode mode) { mode_ = mode; }
    void put_UseMouseForInput(bool on) { uses_mouse_ = on; }

    // Only a recogniser of handwriting would heed what follows.
    void put_Factoid(std::u16string_view) {}
    void put_InkInsertMode(bool /*as_ink*/) {}
    void put_RecognitionTimeout(int32_t /*ms*/) {}
    [[nodiscard]] bool Recognize() { return false; }

private:
    class Window;

    WsWindow make_window(WsCreation creation) override;
    WsPoint ink_origin() const override; // The ink scrolls with the text.

    std::u16string text_; // while there is no window
    Mode mode_ = Mode::InkAndGestures;
    bool uses_mouse_ = false;
    WsColor text_color_ = ws_color(COLOR_WINDOWTEXT);
    WsOwned font_;
};
