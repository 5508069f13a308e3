/*
 * Carries sheets with the pointer, shows an outline where they would land and moves them there on
 * release. `track` does nothing until the pointer has gone WS_DRAG_DISTANCE along one axis; then
 * the group takes the focus and the outline follows. `landing_at` serves both the outline and the
 * drop, so the two come from the same rules. `drop` and `cancel` both run `finish`, which removes
 * the outline and hands the focus back. The source is held weakly and locked anew, because it may
 * end in between.
 */
#include "uis/uis_drag.h"

#include "uis/uis_client.h"
#include "ws/ws_drag_image.h"
#include "ws/ws_screen.h"

namespace {

// A drop docks this far inside an edge of the client, and this far outside it.
constexpr int32_t INNER_REACH = 48;
constexpr int32_t OUTER_REACH = 24;

constexpr int32_t PANE_SHARE = 3;  // A new pane gets at most this fraction of the client.
constexpr WsPoint GRIP = {48, 10}; // where the pointer holds a group that is to float

// The distances are negative outside the client, and the least one decides alone: a pointer 20
// beyond the left edge is near it, but if it is also 30 above the top, -30 wins and no edge is
// near.
std::optional<UisSide> edge_near(const WsRect& client, WsPoint pointer) {
    const std::pair<int32_t, UisSide> nearest = std::min(
        {std::pair(pointer.x - client.left, UisSide::Left),
         std::pair(client.right - pointer.x, UisSide::Right), std::pair(pointer.y - client.top, UisSide::Top),
         std::pair(client.bottom - pointer.y, UisSide::Bottom)});
    const bool is_near = nearest.first >= -OUTER_REACH && nearest.first < INNER_REACH;
    return is_near ? std::optional(nearest.second) : std::nullopt;
}

} // namespace

// `size_` reads the member `sheets_`, which is declared before it and so already filled; the
// parameter has been moved from by then. Unless the source floats, `sheets` must not be empty.
UisDrag::UisDrag(const UisGroupRef& source, UisSheets sheets, WsPoint start, bool carries_window)
    : source_(source), sheets_(std::move(sheets)), start_(start),
      size_(source->floats() ? ws_window_rect(source->window()).size() : sheets_.front()->own_size),
      carries_window_(carries_window), window_at_start_(ws_window_rect(source->window())) {}

// --- Where the sheets would land ---------------------------------------------------------------------------

bool UisDrag::may(uint32_t bit) const {
    return std::ranges::all_of(sheets_, [=](auto& sheet) { return sheet->allowed & bit; });
}

bool UisDrag::may_join(const UisGroup& group) const {
    // In its own group a drop only changes the order and needs no permission. One tab of three
    // passes, as 1 < 3; carrying all three would change nothing and is refused.
    if (&group == source_.lock().get())
        return sheets_.size() < group.sheets.size();
    return may(group.floats() ? UIS_MAY_FLOAT : group.is(UisKind::Pane) ? UIS_MAY_DOCK : UIS_MAY_BE_DOCUMENT);
}

UisDrag::Landing UisDrag::landing_at(const UisClient& client, WsPoint pointer) const {
    const UisGroupRef group = client.group_at(pointer, carries_window_ ? source_.lock() : nullptr);
    // A title or a tab strip settles the matter: if the sheets may not join there, the drop does
    // nothing, rather than dock or float them at the same spot.
    if (const std::optional<size_t> index = group ? group->joining_index(pointer) : std::nullopt)
        return may_join(*group) ? Landing{ws_window_rect(group->window()), group, *index} : Landing{};
    if (group && group->floats())
        return floating_at(pointer);
    const Landing docked = landing_in(client, pointer);
    return docked.outline.empty() ? floating_at(pointer) : docked;
}

// Without documents, the strip where their tabs would be stands for those.
UisDrag::Landing UisDrag::landing_in(const UisClient& client, WsPoint pointer) const {
    WsRect all = ws_client_screen_rect(client.window());
    const WsRect middle = client.documents_area().moved(all.origin());
    if (middle.contains(pointer) && pointer.y < middle.top + UIS_TABS_HEIGHT && may(UIS_MAY_BE_DOCUMENT))
        return {middle};
    const std::optional<UisSide> side = edge_near(all, pointer);
    if (!side || !may(UIS_MAY_DOCK))
        return {};
    // With 300 wanted and a client 600 across, the pane gets 600 / 3 = 200. UIS_LEAST_SIZE is
    // applied last, so it wins even over the share.
    const int32_t size = std::max(
        std::min(uis_thickness(size_, *side), uis_thickness(all.size(), *side) / PANE_SHARE), UIS_LEAST_SIZE);
    return {.outline = uis_cut_strip(all, *side, size), .place = {UisKind::Pane, *side, size}};
}

UisDrag::Landing UisDrag::floating_at(WsPoint pointer) const {
    // A carried window already lies where it would float, so there is nothing to outline or to
    // move.
    if (carries_window_ || !may(UIS_MAY_FLOAT))
        return {};
    const WsRect rect = uis_onto_screen(WsRect::at(pointer - GRIP, size_));
    return {.outline = rect, .place = {.kind = UisKind::Floating, .rect = rect}};
}

// --- Following the pointer ---------------------------------------------------------------------------------

void UisDrag::show(const WsRect& outline) {
    if (outline.empty() && !image_)
        return;
    if (outline.empty())
        image_ = nullptr;
    else if (!image_ || image_->size() != outline.size())
        image_ = std::make_shared<WsSurface>(uis_landing_image(outline.size()));
    ws_set_drag_image(image_, outline.origin());
}

void UisDrag::track(WsPoint pointer) {
    const UisGroupRef source = source_.lock();
    const auto client = source ? source->client() : nullptr;
    const WsPoint way = pointer - start_;
    if (!client || (!begun_ && std::max(std::abs(way.x), std::abs(way.y)) < WS_DRAG_DISTANCE))
        return;
    if (!std::exchange(begun_, true)) {
        focus_before_ = ws_focus();
        ws_set_focus(source->window());
    }
    // The way is counted from the start, not from the last move, so skipped moves add up to no
    // error.
    if (carries_window_ && !over_)
        ws_move_window(source->window(), window_at_start_.moved(way));
    if (!over_) // A script may have ended the drag.
        show(landing_at(*client, pointer).outline);
}

void UisDrag::finish() {
    over_ = true;
    show({});
    if (const UisGroupRef source = source_.lock(); begun_ && source && source->focused())
        ws_set_focus(ws_is_window(focus_before_) ? focus_before_ : ws_parent(source->window()));
}

void UisDrag::cancel() {
    if (const UisGroupRef source = source_.lock(); begun_ && source && carries_window_)
        ws_move_window(source->window(), window_at_start_);
    finish();
}

void UisDrag::drop(WsPoint pointer) {
    finish();
    const UisGroupRef source = source_.lock();
    const auto client = begun_ && source ? source->client() : nullptr;
    const Landing landing = client ? landing_at(*client, pointer) : Landing{};
    if (landing.outline.empty())
        return;
    if (const UisGroupRef group = landing.group ? landing.group : client->group_for(landing.place)) {
        // The outline of a new pane was cut from the whole client, so the pane has to lie outside
        // the others.
        if (!landing.group && group->is(UisKind::Pane))
            client->make_outermost(group);
        client->move_sheets(sheets_, group, landing.index);
        client->arrange();
        if (const UisSheetRef front = uis_last_raised(sheets_))
            client->activate(front);
    }
}
