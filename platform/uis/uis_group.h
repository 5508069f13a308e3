// A group of sheets, and the window in which they lie. It draws its title bar and its tabs, and answers the
// mouse there; all changes are its client's.
#pragma once

#include "uis/uis_layout_text.h"
#include "uis/uis_look.h"
#include "ws/ws_control.h"

class UisClient;
class UisDrag;

struct UisSheet {
    UisSheetName name;
    uint32_t allowed = 0;
    WsSize own_size = {};
    WsWindow window = 0;
    bool opening = true; // Its creation hasn't returned, so it may have no window yet.
    uint64_t raised = 0; // The higher, the more recently it has come to the front.

    // What the sheet has last been told.
    UisDockState told_state = UisDockState::Docked;
    WsPoint told_corner = {};

    bool is_visible() const { return ws_style(window) & WS_VISIBLE; }
    bool takes_room() const { return opening || is_visible(); }
};
using UisSheetRef = std::shared_ptr<UisSheet>;
using UisSheets = std::vector<UisSheetRef>;

UisSheetRef uis_last_raised(const UisSheets& sheets); // of those that take room; null when none does

class UisGroup : public WsControl {
public:
    // The window is hidden. The result is null when the client is ending.
    static std::shared_ptr<UisGroup> create(const UisClient& client, const UisPlace& place);

    UisPlace place;
    UisSheets sheets;          // in the order of their tabs
    UisDivision::Pane planned; // Unless it floats, this is its place in the client.

    std::shared_ptr<UisClient> client() const;
    bool is(UisKind kind) const { return place.kind == kind; }
    bool floats() const { return is(UisKind::Floating); }
    UisSheetRef front() const { return uis_last_raised(sheets); }
    UisDockState state() const;
    WsRect content() const { return areas().content; } // which each sheet fills

    // Where sheets that are dropped at that point of the screen would go in its list; nothing unless the
    // point lies on its title or its tabs.
    std::optional<size_t> joining_index(WsPoint on_screen) const;

    // Shows anew its title and its tabs, among them the one in front.
    void refresh();

private:
    struct Areas {
        WsRect title;
        WsRect tabs;
        WsRect content;
    };
    struct Tab : UisTab {
        UisSheetRef sheet;
    };
    struct TabRow {
        std::vector<Tab> tabs;
        WsRect view; // Only this much of them is seen.
        WsRect back; // The arrows are empty while all tabs fit.
        WsRect forward;
    };

    enum class Part { None, Title, TitleButton, Tab, TabButton, Back, Forward };
    struct Hit {
        Part part = Part::None;
        UisSheetRef sheet = {};

        bool operator==(const Hit&) const = default;
    };

    size_t tab_count() const;
    Areas areas() const;
    UisTabLook tab_look() const;
    TabRow tab_row() const;
    Hit hit_at(WsPoint point) const;
    WsLook state_of(const Hit& part) const;
    void invalidate_header() const;
    void set_hot(const Hit& hit);
    void begin_press(const Hit& hit, UisSheets dragged);
    void end_press();

    std::optional<intptr_t> on_message(const WsMessage& message) override;
    std::optional<intptr_t> on_floating_message(const WsMessage& message);
    void on_destroy() override;
    void paint(WsPainter& painter) override;
    bool on_key(const WsKeyEvent& event) override;
    void on_mouse_down(const WsMouseEvent& event) override;
    void on_mouse_move(const WsMouseEvent& event) override;
    void on_mouse_up(const WsMouseEvent& event) override;
    void on_hover(bool inside) override;
    void on_capture_lost() override;

    WsWindow client_ = 0;
    int32_t scrolled_ = 0; // pixels of the tabs that lie left of the view
    Hit hot_;
    Hit pressed_;
    std::shared_ptr<UisDrag> drag_;
};
using UisGroupRef = std::shared_ptr<UisGroup>;
