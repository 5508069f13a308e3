/*
 * Makes the cells that a routine's variables live in and keeps what each name means. A declared
 * variable gets its cell from add_cell and its meaning from define, while a borrowed one has a
 * cell but no meaning, and waits in spare_ after use until a type like its own is asked for.
 */
#include "compiler/checking/cm_locals.h"

namespace cm {

Node Locals::add_cell(Text name, Position at, const Type& type, OB_PASSING passing) {
    // A second 'i' in a table with 7 cells gets the cell name \1i7, so a forgotten name can be
    // declared again.
    if (name.empty() || !cell_names_.insert(name).second)
        name = join(u"\1", name, table_->lookup->used);
    const bool by_reference = passing == OB_BY_REFERENCE;
    Node variable = make_node(by_reference ? Node::ByReference : Node::Local, type, at);
    variable.number =
        declare_cell(unit_, table_, name, at, type, by_reference ? OB_REF_PACKET : OB_REF_PLAIN, 0);
    variable.name = std::move(name);
    if (passing == OB_READ_ONLY)
        variable.unwritable = u"is read-only";
    return variable;
}

Node Locals::declare(const Text& name, Position at, const Type& type, OB_PASSING passing) {
    Node variable = add_cell(name, at, type, passing);
    variable.name = name;
    if (!name.empty())
        define(name, at, variable);
    return variable;
}

void Locals::define(const Text& name, Position at, Node meaning) {
    if (!names_.emplace(name, std::move(meaning)).second)
        fail(Fault::Declaration, at, u"'", name, u"' is declared already");
}

const Node* Locals::find(const Text& name) const {
    const auto found = names_.find(name);
    return found == names_.end() ? nullptr : &found->second;
}

Node Locals::borrow(const Type& type, Position at) {
    // Comparing types ignores the size, so a shared cell is made without one.
    Type plain = type;
    plain.size.reset();
    const auto spare = std::ranges::find(spare_, plain, &Node::type);
    if (spare == spare_.end())
        return add_cell({}, at, plain, OB_BY_VALUE);
    Node variable = std::move(*spare);
    spare_.erase(spare);
    return variable;
}

} // namespace cm
