// The variables of the routine being compiled: its parameters first, then those that the script declares and
// those that its code needs.
#pragma once

#include "compiler/checking/cm_node.h"
#include "compiler/declaring/cm_unit.h"

#include <unordered_map>

namespace cm {

class Locals {
public:
    Locals(Unit& unit, OB_ROUTINE_ENTRY* routine) : unit_(unit), table_(&routine->variables) {}

    Node declare(const Text& name, Position at, const Type& type, OB_PASSING passing = OB_BY_VALUE);
    void define(const Text& name, Position at, Node meaning);
    void forget(const Text& name) { names_.erase(name); } // its cell stays, and the name may get another
    const Node* find(const Text& name) const;

    // One that no script can name, until it is given back.
    Node borrow(const Type& type, Position at);
    void give_back(Node variable) { spare_.push_back(std::move(variable)); }

    // Names whose declaration had a mistake, or that were reported as unknown.
    void doubt(const Text& name) { doubtful_.insert(name); }
    bool is_doubtful(const Text& name) const { return doubtful_.contains(name); }

private:
    Node add_cell(Text name, Position at, const Type& type, OB_PASSING passing);

    Unit& unit_;
    LookSymTable* table_;
    std::unordered_map<Text, Node> names_;
    std::set<Text> cell_names_;
    std::vector<Node> spare_;
    std::set<Text> doubtful_;
};

} // namespace cm
