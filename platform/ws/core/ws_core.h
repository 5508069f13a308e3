// What the files of the core call in each other. ws_state.h tells which of these need the lock.
#pragma once

#include "ws/core/ws_state.h"
#include "ws/ws_input.h"
#include "ws/ws_paint.h"

// --- Classes and life --------------------------------------------------------------------------------------

std::shared_ptr<WsClass> ws_class_record(std::u16string_view name); // under the lock

// Takes a window out of the tree, its queue and the table of handles. The caller lets go of the result only
// after the lock.
std::unique_ptr<WsWindowRecord> ws_remove_window(WsWindowRecord& window);

// --- The tree ----------------------------------------------------------------------------------------------

std::vector<WsWindowRecord*>& ws_siblings(const WsWindowRecord& window); // It is one of them.
WsWindowRecord& ws_root(WsWindowRecord& window);
bool ws_lies_in(const WsWindowRecord* window, const WsWindowRecord* ancestor); // or is that window
bool ws_is_within(WsWindow window, WsWindow ancestor);                         // the same

// Puts a window behind a sibling, or where one of WS_TO_... says, and tells whether the order has changed.
// `desktop_knows` that from itself.
bool ws_restack(WsWindowRecord& window, WsWindow behind, bool desktop_knows = false);

// --- Places ------------------------------------------------------------------------------------------------

WsRect ws_screen_rect(const WsWindowRecord& window);
WsRect ws_screen_client(const WsWindowRecord& window);

// The part of the screen from whose corner a child's place counts, and to which the child is clipped.
WsRect ws_screen_room(const WsWindowRecord& child);

WsRect ws_within_limits(const WsRect& rect);       // cut to the range of 16 bits
WsRect ws_ask_frame(WsWindow window, WsSize size); // what it leaves, by WM_NCCALCSIZE
void ws_fit_client(WsWindowRecord& window, const WsRect& inside);
void ws_send_move(WsWindow window);
void ws_send_size(WsWindow window);

WsWindowRecord* ws_top_level_at(WsPoint point);

// The enabled windows that hold a point of the screen, in the order in which they are asked for a click.
std::vector<WsWindow> ws_windows_at(const WsWindowRecord* top_level, WsPoint point);

struct WsHitWindow {
    WsWindow window = 0;
    int32_t part = HTNOWHERE;
};
WsHitWindow ws_hit_test(std::span<const WsWindow> candidates, WsPoint point);

// --- Focus and input ---------------------------------------------------------------------------------------

enum class WsActivation {
    Asked,
    Clicked,
    Forced,  // This one and the next can't be refused.
    Reported // by the desktop, which may have turned to another window since
};
void ws_activate(WsWindow window, WsActivation how);

// Where the user stays when a modal window keeps him from this disabled one, or 0: the active window, unless
// it is disabled too.
WsWindow ws_kept_in(WsWindow disabled);

bool ws_awaits_other_focus(WsWindow window); // The desktop will give it to a later window. Under the lock.
void ws_give_way(); // The thread's active window is so no longer, unless the foreground is still the
                    // thread's.

// The monitors' work areas have changed: a maximised window fills the new one, and a window moves as far as
// it has to if it lay within one of the old ones, or if nothing of it would be seen any more.
void ws_follow_work_areas(WsWindow window, const std::vector<WsRect>& before);

// The desktop has given a top-level window this state, and this place on the screen.
void ws_follow_desktop(WsWindow window, WsSizeState state, const WsRect& place);

// A window that is hidden, minimised or ending gives up capture, focus and activation.
void ws_withdraw(WsWindow window);

// Moves the focus if it can't stay where it is. Whoever has changed a window calls it when that one has
// become active, or when it or what it holds may have become fit or unfit to have the focus.
void ws_settle_focus(WsWindow changed);
void ws_move_caret_with(WsWindow moved); // The place of the caret on the screen has changed with that window.

// Under the lock.
void ws_queue_input(WsQueue& queue, WsInput input);
void ws_queue_errand(WsQueue& queue, std::function<void()> errand);
void ws_forget_captor(WsWindow window);

// Not under the lock: procedures may run.
bool ws_find_input(WsQueue& queue, const WsFilter& filter, WsPeek peek, WsMessage* out);
void ws_set_hovered(WsHitWindow place); // The pointer is there now, or over none of the thread's windows.

// What a key types on an American keyboard.
std::u16string ws_american_text(uint32_t key, WsModifiers modifiers);

// --- Painting ----------------------------------------------------------------------------------------------

// `area` is on the screen, and the flags are RDW_ERASE, RDW_FRAME and those for children.
void ws_make_invalid(WsWindowRecord& window, const WsRegion& area, uint32_t flags);
constexpr uint32_t WS_REDRAW_ALL = RDW_ERASE | RDW_FRAME | RDW_ALLCHILDREN;

void ws_expose(WsWindowRecord& window); // All that shows in its rectangle becomes invalid.

// Not under the lock: frames are painted on the way.
bool ws_find_paint(WsQueue& queue, const WsFilter& filter, WsMessage* out);
bool ws_needs_paint(WsQueue& queue); // under the lock

void ws_prepare_paint(WsWindow window); // It sends WM_NCPAINT and WM_ERASEBKGND where they are due.

// Prints what the PRF_... flags name, with the DC's origin at the client area.
void ws_print_parts(WsWindow window, WsDc dc, uint32_t flags, const std::function<void()>& print_client);
void ws_default_print(WsWindow window, WsDc dc, uint32_t flags);

// --- Time --------------------------------------------------------------------------------------------------

void ws_stop_clock(bool stopped);
void ws_advance_clock(uint32_t ms);

// Under the lock.
bool ws_find_tick(WsQueue& queue, const WsFilter& filter, WsPeek peek, WsMessage* out);
uint32_t ws_ms_to_next_tick(WsQueue& queue);
WsTimerProc ws_timer_procedure(const WsQueue& queue, const WsMessage& tick);
