// The Ink picture: strokes over a picture. The pen draws, erases or selects. Selected strokes can be dragged,
// and the Delete key removes them.
#pragma once

#include "ink/ink_control.h"
#include "ink/ink_files.h"
#include "ws/draw/ws_picture.h"

class CKXInkPicture final : public CKXInkBase {
public:
    static constexpr char16_t NAME[] = u"Ink Picture";
    static constexpr KX_GUID CLASS = {
        0x04A1E553, 0xFE36, 0x4FDE, {0x86, 0x5E, 0x34, 0x41, 0x94, 0xE6, 0x94, 0x24}};
    static constexpr KX_GUID IID = {
        0xE85662E0, 0x379A, 0x40D7, {0x9B, 0x5C, 0x75, 0x7D, 0x23, 0x3F, 0x99, 0x23}};
    static constexpr InkEventIds EVENTS = {
        .interface = {0x60FF4FEE, 0x22FF, 0x4484, {0xAC, 0xC1, 0xD3, 0x08, 0xD9, 0xCD, 0x7E, 0xA3}},
        .stroke = 1,
        .gesture = 10,
        .mouse_down = 27,
        .mouse_up = 32,
        .mouse_move = 31};
    static constexpr int32_t NEW_IN_AIR_PACKETS = 4;  // cursor, count, packets
    static constexpr int32_t CURSOR_OUT_OF_RANGE = 8; // cursor
    static constexpr int32_t SELECTION_CHANGING = 15; // strokes
    static constexpr int32_t SELECTION_CHANGED = 16;
    static constexpr int32_t SIZE_CHANGED = 41; // left, top, right, bottom

    enum class Collection { Ink, Gestures, InkAndGestures };
    enum class Editing { Ink, Delete, Select };
    enum class Eraser { Strokes, Points };
    enum class Sizing {
        Automatic,
        Centered,
        Normal,
        Stretched
    }; // The container sizes the control, so the first is the third.

    CKXInkPicture() : CKXInkBase(CLASS, NAME, EVENTS) {}

    int32_t QueryInterface(const KX_GUID& interface, void** out) override;
    int32_t Draw(uint32_t aspect, WsDc dc, const WsRect& bounds) override;

    // --- Settings ------------------------------------------------------------------------------------------

    bool get_AutoErase() const { return auto_erase_; } // It is only kept, for whoever watches the pen.
    void put_AutoErase(bool on) { auto_erase_ = on; }
    Editing get_EditingMode() const { return editing_; }
    void put_EditingMode(Editing mode);
    void put_CollectionMode(Collection mode) { collection_ = mode; }
    void put_DynamicRendering(bool on) { draws_at_once_ = on; }
    void put_EraserMode(Eraser mode) { eraser_ = mode; }
    void put_EraserWidth(int32_t width) { eraser_width_ = width; }
    void put_SupportHighContrastInk(bool) {}
    void put_InkEnabled(bool on) { ink_enabled_ = on; }
    void put_MarginX(int32_t pixels) {
        margin_.x = pixels;
    } // Ink goes so far beyond the edge, or keeps away from it.
    void put_MarginY(int32_t pixels) { margin_.y = pixels; }
    void put_SizeMode(Sizing mode);

    // --- Contents ------------------------------------------------------------------------------------------
    // What fails to load or save leaves the control and the file as they were.

    [[nodiscard]] bool LoadInk(std::string_view bytes);
    [[nodiscard]] bool LoadInk(std::u16string_view file);
    std::string SaveInk(InkFormat format, InkCompression compression) const;
    [[nodiscard]] bool SaveInk(std::u16string_view file, InkFormat format, InkCompression compression);
    void ClearInk();
    const std::u16string& get_InkFilename() const { return ink_file_; } // that was loaded or saved last

    [[nodiscard]] bool LoadPicture(std::string_view bytes);
    [[nodiscard]] bool LoadPicture(std::u16string_view file);
    // The control as it looks. The formats are those of ink_picture_file.
    std::string SavePicture(bool with_ink, int32_t format) const;
    [[nodiscard]] bool SavePicture(std::u16string_view file, bool with_ink, int32_t format) const;
    void ClearPicture();
    const std::u16string& get_PictureFilename() const { return picture_file_; }

private:
    class Window;

    WsWindow make_window(WsCreation creation) override;
    void draw_background(WsDc dc, const WsRect& area) const;

    Collection collection_ = Collection::Ink;
    Editing editing_ = Editing::Ink;
    Eraser eraser_ = Eraser::Strokes;
    Sizing sizing_ = Sizing::Normal;
    int32_t eraser_width_ = 0;
    WsPoint margin_;
    bool auto_erase_ = false;
    bool draws_at_once_ = true;
    bool ink_enabled_ = true;
    std::optional<WsPicture> picture_;
    std::u16string picture_file_;
    std::u16string ink_file_;
};
