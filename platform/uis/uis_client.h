// The client of a docking frame, which keeps the frame's sheets and groups and knows the active sheet.
// Towards the frame and the sheets it behaves as an MDI client does.
#pragma once

#include "uis/uis_group.h"
#include "uis/uis_state.h"
#include "ws/ws_mdi.h"

class UisClient : public WsControl {
public:
    static std::shared_ptr<UisClient> create(WsWindow frame, const UisAppearance& appearance);
    static std::shared_ptr<UisClient> of_frame(WsWindow frame);
    static std::shared_ptr<UisClient> of_sheet(WsWindow sheet);

    WsWindow frame() const { return parent(); }
    const UisAppearance& appearance() const { return appearance_; }
    const UisSheetRef& active() const { return active_; }
    const UisSheets& sheets() const { return sheets_; }                // in the order of their opening
    const std::vector<UisGroupRef>& groups() const { return groups_; } // The outermost pane comes first.
    const WsRect& documents_area() const { return documents_area_; }

    UisLoadedPlaces loaded;

    // --- The lists: none of these runs a script ------------------------------------------------------------

    // Takes in a window that is being created, and forgets those that have ended without a word.
    void catch_up();

    UisSheetRef sheet_of(WsWindow window);
    UisGroupRef group_of(const UisSheetRef& sheet) const;
    UisGroupRef group_at(WsPoint on_screen, const UisGroupRef& ignored) const;

    // A new group, unless there are documents already. It goes with the next `arrange` if it is empty then.
    UisGroupRef group_for(const UisPlace& place);
    void make_outermost(const UisGroupRef& group);

    // They go before the sheet that has the index now. Those that have closed are left out.
    void move_sheets(const UisSheets& moved, const UisGroupRef& to, size_t index);
    void raise(UisSheet& sheet) { sheet.raised = ++clock_; }

    void group_ends(UisGroup& group);

    // --- The windows: each of these may run any script -----------------------------------------------------

    WsWindow open(WsCreation creation, const UisPlacement& placement);
    void arrange();
    void tell_sheets(const UisGroup& group); // of a new state or position
    void set_field(uint32_t field, uint32_t value);

    // The sheet comes to the front of its group, and gets the focus if the frame is in use.
    void activate(UisSheetRef sheet);

    // The frame or a floating group has been activated or deactivated, and the other window is its opposite.
    void follow_activation(bool active, WsWindow other);

    // Without an answer, default processing follows.
    std::optional<intptr_t> on_frame_message(const WsMessage& message);
    intptr_t on_sheet_message(const WsMessage& message);

private:
    UisGroupRef group_for(const UisPlacement& placement, const UisSheetRef& sheet);
    void plan();
    void place_group(UisGroup& group) const;
    void end_empty_groups();
    void list_sheets();

    bool is_ours(WsWindow top_level) const;
    void light(const UisSheetRef& sheet, WsWindow other);
    void activate_successor(const UisGroupRef& group); // in that group, if it has a sheet to show
    void activate_next(const UisSheetRef& from, bool backwards);
    void remove(const UisSheetRef& sheet);
    void hold_in_place(const UisSheetRef& sheet, WsWindowPos& pos) const;
    WsMenu set_menus(WsMenu bar, WsMenu window_menu);

    UisGroupRef pane_split_at(WsPoint point) const;

    std::optional<intptr_t> on_message(const WsMessage& message) override;
    void on_destroy() override;
    void paint(WsPainter& painter) override;
    WsCursor cursor_at(WsPoint point) const override;
    void on_mouse_down(const WsMouseEvent& event) override;
    void on_mouse_move(const WsMouseEvent& event) override;
    void on_mouse_up(const WsMouseEvent& event) override;
    void on_capture_lost() override { split_ = {}; }

    UisAppearance appearance_ = {};
    UisSheets sheets_;
    std::vector<UisGroupRef> groups_;
    WsRect documents_area_;
    UisSheetRef active_;
    UisSheetRef lit_; // It has been told that it looks active.
    uint64_t clock_ = 0;
    uint64_t arrangements_ = 0;
    bool ending_ = false;

    WsMenu window_menu_ = 0;
    WsSheetList list_;

    // The splitter that is being dragged.
    struct Split {
        std::weak_ptr<UisGroup> pane;
        WsPoint start;
        int32_t size = 0; // of the pane at the start
        int32_t most = 0;
    } split_;
};
