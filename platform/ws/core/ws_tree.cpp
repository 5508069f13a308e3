// The tree of windows, and the order of siblings.
#include "ws/core/ws_core.h"
#include "ws/screen/ws_compositor.h"

namespace {

using Record = WsWindowRecord;
using Records = std::vector<Record*>;

// The span looks into the live list, so it holds only under the lock and until the list changes.
// The handle 0 stands for the screen, whose children are the top-level windows; a dead handle
// gives an empty span.
std::span<Record* const> children_of(WsWindow parent) {
    if (!parent)
        return ws_shared().top_levels;
    const Record* record = ws_find_window(parent);
    return record ? record->children : std::span<Record* const>();
}

// Siblings run from the top down, so a step of 1 leads to the window below and -1 to the one
// above. Past either end the answer is 0.
WsWindow neighbour(WsWindow window, ptrdiff_t step) {
    return ws_with(window, [=](const Record& record) {
        const Records& all = ws_siblings(record);
        const ptrdiff_t index = std::ranges::find(all, &record) - all.begin() + step;
        return index >= 0 && index < std::ssize(all) ? all[index]->handle : 0;
    });
}

// Each window comes before its descendants, and these before its next sibling.
void collect(std::span<Record* const> windows, std::vector<WsWindow>& out) {
    for (const Record* window : windows) {
        out.push_back(window->handle);
        collect(window->children, out);
    }
}

// A window inherits this from its owner, and through it from the owner's owner. A dead owner ends
// the search with false.
bool stays_on_top(const Record* window) {
    return window &&
           (window->has_ex(WS_EX_TOPMOST | WS_EX_NOACTIVATE) || stays_on_top(ws_find_window(window->owner)));
}

// From the bottom up: a window, and then those that it owns and that have waited for it.
void pile(Record* window, Records& waiting, Records& piled) {
    piled.push_back(window);
    for (;;) {
        // The search starts afresh each time, since the recursive call also erases from `waiting`
        // and would leave an iterator dangling.
        const auto owned = std::ranges::find(waiting, window->handle, &Record::owner);
        if (owned == waiting.end())
            return;
        Record* const next = *owned;
        waiting.erase(owned);
        pile(next, waiting, piled);
    }
}

// Owned windows lie above their owners, and the topmost ones above all others.
void order_top_levels() {
    Records& all = ws_shared().top_levels;
    Records waiting, piled;
    // Example: from the top down the list is A, B, and A owns B. Going up, B waits because A isn't
    // piled yet; then A is piled and B on it, which reversed gives B, A.
    for (auto each = all.rbegin(); each != all.rend(); ++each) {
        // An owner that is dead or a child never gets into the pile, so a window that waited for
        // it would drop out of the list.
        const Record* owner = ws_find_window((*each)->owner);
        if (owner && !owner->parent && std::ranges::find(piled, owner) == piled.end())
            waiting.push_back(*each);
        else
            pile(*each, waiting, piled);
    }
    all.assign(piled.rbegin(), piled.rend());
    // Being stable, this keeps the order within both groups. Owners still lie below what they own,
    // because stays_on_top passes from owner to owned.
    std::ranges::stable_partition(all, stays_on_top);
}

} // namespace

// The live list, with the window itself in it. It is chosen by `parent`, so a window must leave
// its old list before that changes.
Records& ws_siblings(const Record& window) {
    return window.parent ? window.parent->children : ws_shared().top_levels;
}

Record& ws_root(Record& window) {
    return window.parent ? ws_root(*window.parent) : window;
}

// A window lies in itself. Null on either side, as from a dead handle, gives false.
bool ws_lies_in(const Record* window, const Record* ancestor) {
    return window && (window == ancestor || ws_lies_in(window->parent, ancestor));
}

bool ws_is_within(WsWindow window, WsWindow ancestor) {
    const auto lock = ws_lock();
    return ws_lies_in(ws_find_window(window), ws_find_window(ancestor));
}

bool ws_restack(Record& window, WsWindow behind, bool desktop_knows) {
    Records& all = ws_siblings(window);
    const Record* sibling = ws_find_window(behind);
    const bool to_top = behind == WS_TO_TOP || behind == WS_TO_TOPMOST || behind == WS_TO_NOT_TOPMOST;
    // A sibling to go behind must be another window with the same parent; otherwise nothing is
    // changed.
    if (!to_top && behind != WS_TO_BOTTOM &&
        (!sibling || sibling == &window || sibling->parent != window.parent))
        return false;

    // The whole order is compared at the end, since order_top_levels may undo a move: an owner
    // raised to the top sinks back below the windows it owns.
    const Records before = all;
    std::erase(all, &window);
    // The place is looked up only after the window has been taken out, as erasing shifts the
    // others.
    all.insert(to_top ? all.begin() : sibling ? std::ranges::find(all, sibling) + 1 : all.end(), &window);
    if (!window.parent) {
        // The style must change before the sorting, which goes by it. A window sent to the bottom
        // loses the topmost bit, or the sorting would lift it above the ordinary ones again.
        if (behind == WS_TO_TOPMOST)
            window.ex_style |= WS_EX_TOPMOST;
        else if (behind == WS_TO_NOT_TOPMOST || behind == WS_TO_BOTTOM)
            window.ex_style &= ~WS_EX_TOPMOST;
        order_top_levels();
        ws_tell_display_order(to_top ? window.handle : 0, desktop_knows);
    }
    // False also means that the order was right already, so it doesn't tell a refusal from a move
    // without effect.
    return all != before;
}

WsWindow ws_parent(WsWindow window) {
    return ws_with(window, [](const Record& record) {
        // A popup without a parent names its owner instead; any other top-level window gives 0.
        return record.parent ? record.parent->handle : record.has(WS_POPUP) ? record.owner : 0;
    });
}

WsWindow ws_owner(WsWindow window) {
    return ws_with(window, &Record::owner);
}

// Climbs the chain of owners, and a window counts as owned by itself. The lock is taken anew for
// each step.
bool ws_is_owned_by(WsWindow window, WsWindow owner) {
    while (window && window != owner)
        window = ws_owner(window);
    return window == owner;
}

WsWindow ws_top_level(WsWindow window) {
    return ws_with(window, [](Record& record) { return ws_root(record).handle; });
}

WsWindow ws_first_child(WsWindow parent) {
    const auto lock = ws_lock();
    const auto children = children_of(parent);
    return children.empty() ? 0 : children.front()->handle;
}

WsWindow ws_next_sibling(WsWindow window) {
    return neighbour(window, 1);
}

WsWindow ws_previous_sibling(WsWindow window) {
    return neighbour(window, -1);
}

WsWindow ws_child_by_id(WsWindow parent, uint16_t id) {
    return ws_with(parent, [=](const Record& record) {
        // Only direct children are searched, and of several with the same id the topmost is found.
        const auto found = std::ranges::find(record.children, id, &Record::id);
        return found == record.children.end() ? 0 : (*found)->handle;
    });
}

bool ws_is_descendant(WsWindow window, WsWindow ancestor) {
    return window != ancestor && ws_is_within(window, ancestor);
}

std::vector<WsWindow> ws_children(WsWindow parent) {
    const auto lock = ws_lock();
    std::vector<WsWindow> handles;
    for (const Record* child : children_of(parent))
        handles.push_back(child->handle);
    return handles;
}

std::vector<WsWindow> ws_descendants(WsWindow parent) {
    const auto lock = ws_lock();
    std::vector<WsWindow> handles;
    collect(children_of(parent), handles);
    return handles;
}

std::vector<WsWindow> ws_thread_windows(uint32_t thread) {
    std::vector<WsWindow> handles = ws_children(0);
    std::erase_if(handles, [=](WsWindow window) { return ws_window_thread(window) != thread; });
    return handles;
}

bool ws_set_parent(WsWindow window, WsWindow parent) {
    // A visible window that becomes a top-level one needs the display, which is opened before the
    // lock is taken.
    if (!parent && ws_style(window) & WS_VISIBLE)
        ws_open_display();
    const bool moved = ws_with(window, [=](Record& record) {
        Record* adopter = ws_find_window(parent);
        // The new parent must not be the window or lie in it: the tree would get a loop, and
        // ws_root would never return.
        if (parent && (!adopter || adopter->ending || ws_lies_in(adopter, &record)))
            return false;
        // Called while the record is still in its old place, and again below when it is in the new
        // one.
        ws_expose(record);
        std::erase(ws_siblings(record), &record);
        record.parent = adopter;
        // The style follows the parent: a child has WS_CHILD, no WS_POPUP and no owner. A window
        // that becomes top-level only loses WS_CHILD.
        record.style = adopter ? (record.style | WS_CHILD) & ~WS_POPUP : record.style & ~WS_CHILD;
        if (adopter)
            record.owner = 0;
        // The record has to be in its new list first; ws_restack then brings it to the top and,
        // among top-level windows, sorts the list.
        ws_siblings(record).push_back(&record);
        ws_restack(record, WS_TO_TOP);
        ws_tell_display(record);
        ws_expose(record);
        return true;
    });
    // A child can't stay the active window, so its new top-level window takes over. This waits
    // until the lock is free, since procedures may run.
    if (moved && parent && ws_active_window() == window)
        ws_activate(ws_top_level(window), WsActivation::Forced);
    ws_settle_focus(window);
    return moved;
}
