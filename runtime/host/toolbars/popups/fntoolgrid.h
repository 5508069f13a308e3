// What the drop-down grids have in common: the anchor's life, the pop-up, its tips, and the mouse.
#pragma once

#include "host/toolbars/popups/fntoolgrids.h"
#include "ws/ws_control.h"

// The two window classes of one kind of grid.
struct FN_GRIDCLASSES {
    const char16_t* anchor;
    WsWindowProc procedure;
    const char16_t* popup;
    WsWindowProc popup_procedure;

    void add() const;
    void remove() const;
};

void FN_WellRegister();
void FN_WellUnregister();
void FN_CPaletteRegister();
void FN_CPaletteUnregister();
void FN_ButtonDDRegister();
void FN_ButtonDDUnregister();

KX_API intptr_t KXWellProc(WsWindow window, uint32_t number, uintptr_t wparam, intptr_t lparam);
KX_API intptr_t KXCPaletteProc(WsWindow window, uint32_t number, uintptr_t wparam, intptr_t lparam);
KX_API intptr_t KXButtonDDProc(WsWindow window, uint32_t number, uintptr_t wparam, intptr_t lparam);

// Their pop-ups differ by name alone.
KX_API intptr_t KXWellChildProc(WsWindow window, uint32_t number, uintptr_t wparam, intptr_t lparam);
KX_API intptr_t KXCPaletteChildProc(WsWindow window, uint32_t number, uintptr_t wparam, intptr_t lparam);
KX_API intptr_t KXButtonDDChildProc(WsWindow window, uint32_t number, uintptr_t wparam, intptr_t lparam);

// The control is the anchor.
class FN_TOOLGRID : public WsControl {
public:
    class Popup;

protected:
    struct Shape {
        int32_t columns;
        WsSize cell;
        int32_t margin; // round all cells
        int32_t gap = 0;
    };

    // It is false for a source without a toolbar.
    [[nodiscard]] bool take_source(const FN_DROPSOURCE& given);

    // Shows a cell for each tip. Tips that are empty aren't shown.
    [[nodiscard]] bool open(const char16_t* popup_class, const Shape& shape,
                            std::span<const std::u16string> tips);

    virtual bool is_enabled(size_t /*cell*/) const { return true; }
    virtual void paint_cell(const WsPainter& painter, size_t cell, const WsRect& rect, WsLook look) const = 0;

    // Presses and releases may run scripts. A release can also lie beside the cells; the anchor closes after
    // it.
    virtual void on_press(size_t /*cell*/) {}
    virtual void on_release(std::optional<size_t> cell) = 0;

    FN_TOOLBARREF toolbar;
    FN_DROPSOURCE source;
    std::optional<size_t> selected; // It follows the press.

private:
    std::optional<size_t> cell_at(WsPoint point) const; // of those that are enabled
    void mark(std::optional<size_t>& which, std::optional<size_t> cell);
    void press(size_t cell);

    std::optional<intptr_t> on_message(const WsMessage& message) override;
    bool on_key(const WsKeyEvent& event) override;
    void on_focus(bool gained, WsWindow other) override;
    void on_destroy() override;
    void paint(WsPainter&) override {}

    std::vector<WsRect> cells_;
    std::optional<size_t> hot_;
    WsWindow popup_ = 0;
    WsWindow focus_before_ = 0;
    bool closing_ = false;
};
