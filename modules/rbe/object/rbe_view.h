// What shows an object in its window. A DataStore has none, and the object works the same without one.
#pragma once

#include "rbe/rows/rbe_rows.h"
#include "ws/ws_message.h"

#include <memory>

namespace rbe {

class Object;

// It belongs to its object, and stays as long as that is held, also when the window has gone. The five
// notices come when the change is complete, and run no script.
class View : public RowObserver {
public:
    virtual ~View() = default;

    virtual void definition_changed() = 0; // or the culture, or the rows that a field's choices come from
    virtual void groups_changed() = 0;
    virtual void cursor_moved() = 0;
    virtual void uncover_cursor() = 0; // People and scripts that go to a row open the folded groups round it.
    virtual void edit_changed() = 0;   // The edit text was set by a script, or has been accepted or given up.

    // Gets the window's messages, while the object is held. Nothing leaves one to default processing.
    virtual std::optional<intptr_t> message(const WsMessage& message) = 0;

    // Before the edit text is accepted: what keys have marked in an open list becomes that text. Runs
    // scripts.
    virtual void finish_typing() = 0;
    virtual bool has_typed_choice() const = 0; // Keys have marked one in an open list.

    // Scrolls, moves the current row with `move_to`, and gives what the script's function is to answer.
    virtual int32_t scroll(RbScroll how, int32_t row) = 0;
};

// The object has its window, which is being created.
std::unique_ptr<View> make_grid(Object& object);

} // namespace rbe
