// The engine object of a Rowboard, a DataStore or a child.
//
// A script may run in every notification and every expression, and may do anything. An object that is held
// stays in memory, but afterwards it may be dead, and may have another definition, other rows and another
// connection. So who goes on asks `alive()`, fetches `rows()` and `definition()` anew, and finds his row
// again by its mark.
#pragma once

#include "core/context/obowned.h"
#include "rbe/definition/rbe_definition.h"
#include "rbe/object/rbe_view.h"

#include <functional>
#include <map>
#include <tuple>
#include <utility>

namespace rbe {

struct Culture;
struct DatabaseState;

// It keeps an object in memory.
class Hold {
public:
    explicit Hold(Object* object = nullptr);
    Hold(const Hold& other) : Hold(other.object_) {}
    Hold& operator=(Hold other) noexcept {
        std::swap(object_, other.object_);
        return *this;
    }
    ~Hold();

    explicit operator bool() const { return object_; }
    Object& operator*() const { return *object_; }
    Object* operator->() const { return object_; }

private:
    Object* object_;
};

// Where an event has no item, its `rbobject` has only a name. The whole would give a field called "name"
// instead.
constexpr RbColumn NO_ITEM = -1;

// An event's argument that is the `rbobject` of an item.
struct Member {
    RbColumn item;
};

// A text is lent until the notification is over.
struct EventArgument {
    EventArgument(std::integral auto number) : word(number) {}
    template <class Enum>
    requires std::is_enum_v<Enum> EventArgument(Enum value) : word(static_cast<intptr_t>(value)) {}
    EventArgument(const Text& given) : word(reinterpret_cast<intptr_t>(given.c_str())), text(given.c_str()) {}
    EventArgument(Member member) : word(member.item), is_member(true) {}

    intptr_t word;
    const char16_t* text = nullptr;
    bool is_member = false;
};

// Row 0 or column 0 is none.
struct Cell {
    int32_t row = 0;
    RbColumn column = 0;

    bool operator==(const Cell&) const = default;
};

// The rows of the current buffer from first to last.
struct RowRange {
    int32_t first, last;
};

class Object final : RowObserver {
public:
    // --- Life ----------------------------------------------------------------------------------------------

    // It lives until it is destroyed, or its window is. It is null when there are no more handles.
    static Object* make(COB_THIS* ctx, Definition definition);
    static Object* of(RbHandle handle);
    static Object* of_window(RbWindow window);

    void destroy();
    bool alive() const { return handle_; }
    RbHandle handle() const { return handle_; }

    COB_THIS* const ctx;
    WeakHolder instance;
    RbWindow window = 0;
    std::unique_ptr<View> view;
    WsWindow owner_of_dialogs() const; // A DataStore has the active window own them.
    bool reads_right_to_left() const;
    std::vector<Text> libraries; // The objects of its choices are looked for in these.

    // --- The definition ------------------------------------------------------------------------------------

    const Definition& definition() const { return *definition_; }
    const DefinitionPtr& kept_definition() const { return definition_; }

    // Changes a copy, which takes the definition's place unless there is a mistake. Other margins fire their
    // event.
    std::optional<Mistake> change_definition(const std::function<void(Definition&)>& change);
    // Of a definition that was made from a text the first change looks for all functions.
    bool has_unknown_functions = false;

    const Culture* culture;
    Text answer; // of Describe, Modify and their like

    // --- Rows ----------------------------------------------------------------------------------------------

    Rows& rows() const { return *rows_; }
    const std::shared_ptr<Rows>& kept_rows() const { return rows_; }
    Rows empty_rows() const; // a set with the same columns, to be filled aside

    // While it stays the same, so do the object's life, its definition and its rows.
    using Stamp = std::pair<uint64_t, uint64_t>;
    Stamp stamp() const { return {revision_, rows_->version()}; }

    std::vector<Hold> sharers() const; // of its rows, with itself
    bool rows_are_written() const;     // An `Update` of one of them is at it.
    void share_with(Object& secondary);
    void stop_sharing(); // A primary keeps the rows, and a secondary is left with none.

    // The first rows of the groups of a level, ascending. A change of values alone doesn't move them.
    const std::vector<int32_t>& group_starts(int32_t level);
    RowRange group_of(int32_t row, int32_t level); // The level 0 has all rows.
    void count_groups_anew();                      // in all that share the rows

    // The object whose rows are the choices of that field, made when it is first wanted; null without one.
    Object* child(RbColumn field);
    Object* parent() const { return parent_; }
    const std::map<RbColumn, Hold>& children() const { return children_; }

    // --- The current cell ----------------------------------------------------------------------------------

    Cell cursor() const { return cursor_; }
    void put_cursor(Cell cell); // It gives up the edit and fires nothing; people move it with `move_to`.

    // What has been typed into the current cell and isn't accepted yet. The grid writes it directly.
    std::optional<Text> edit;
    void set_edit(std::optional<Text> text); // The view is told.
    bool is_accepting = false;

    Cell clicked;

    // Follows whatever has added, removed or moved rows. Each object that shares them, and whose current row
    // is now another, fires `rowfocuschanged`.
    void announce_current_row();

    // Whether somebody has gone to one of these rows, or is typing in it, since they began to come.
    bool has_chosen_row() const { return edit || rows_->find(announced_); }

    // --- Notifications -------------------------------------------------------------------------------------

    bool wants(RbEvent event) const;
    // Gives the script's result, which is 0 without a script.
    int32_t notify(RbEvent event, std::initializer_list<EventArgument> arguments = {});
    // It is alive, and no error or halt is on its way up.
    bool can_go_on() const;

    void say(Text message); // `messagetext`
    Text last_message;

    // The `rbobject` of an item, or with 0 of the whole. Unless a script has it, nobody holds it yet.
    OB_OBJECT* member(RbColumn item);
    uintptr_t member_word(RbColumn item) const; // By this an `rbobject` finds its item.

    struct Notification {
        std::array<intptr_t, 6> arguments = {};
        int32_t result = 0;
    };
    Notification* notification = nullptr; // the innermost one
    uint64_t event_mask = RB_BASE_MASK;
    RbNotify notify_entry = nullptr;

    // --- What other parts keep -----------------------------------------------------------------------------

    DatabaseState& database() const { return *database_; }
    RbArguments arguments;         // those of the last retrieval
    std::vector<Value> parameters; // their values for formulas, where an array is null

    // Sums and their like, by their node, first and last row, until a row or the definition changes.
    std::map<std::tuple<const Node*, int32_t, int32_t>, Value> totals;

    // One record of each type, made on first use, for whoever wants to keep something with the object.
    template <class Record>
    Record& state() {
        static constexpr char KEY = 0;
        std::shared_ptr<void>& kept = records_[&KEY];
        if (!kept)
            kept = std::make_shared<Record>();
        return *static_cast<Record*>(kept.get());
    }

private:
    friend class Hold;

    Object(COB_THIS* ctx, Definition definition);
    ~Object();

    void rows_changed(const RowChange& change) override;
    void use_rows(std::shared_ptr<Rows> rows);

    uint32_t holds_ = 0;
    RbHandle handle_ = 0;
    uint64_t revision_ = 0;
    DefinitionPtr definition_;
    std::shared_ptr<Rows> rows_;
    bool is_secondary_ = false;
    std::vector<std::vector<int32_t>> group_starts_; // It is empty until they are wanted.
    Object* parent_ = nullptr;
    std::map<RbColumn, Hold> children_;
    Cell cursor_;
    RowMark cursor_mark_;
    RowMark announced_;
    std::map<RbColumn, WeakHolder> members_;
    std::unique_ptr<DatabaseState> database_;
    std::map<const char*, std::shared_ptr<void>> records_;
};

inline Hold::Hold(Object* object) : object_(object) {
    if (object_)
        ++object_->holds_;
}

inline Hold::~Hold() {
    if (object_ && --object_->holds_ == 0 && !object_->alive())
        delete object_;
}

void register_window_class();

// For what a script only learns by a -1.
void log_failure(COB_THIS* ctx, const Text& text);

// A set of rows for the fields of that definition.
Rows rows_for(const Definition& definition);

} // namespace rbe
