// Embedded SQL: the records of its statements, and the code that hands them their operands.
#pragma once

#include "compiler/checking/cm_checker.h"
#include "compiler/code/cm_generator.h"

namespace cm {

// Puts the record of a declaration into the group's pool: a literal that refers to it.
Node store_cursor(Unit& unit, const Sql& declaration, bool only_read = false);

// It compiles the statements of one routine, whose source is `script`.
class SqlCompiler {
public:
    SqlCompiler(Unit& unit, const Type& self, TextView script, Locals& locals, Generator& generator,
                Code& code)
        : unit_(unit), self_(self), script_(script), locals_(locals), checker_(unit, self, &locals),
          generator_(generator), code_(code) {}

    void compile(const Sql& sql);

private:
    // A procedure is one too. Its inputs are computed each time that it is opened, its source for every
    // statement.
    struct DeclaredCursor {
        Node record;
        Node source; // the transaction, or the staging area of a dynamic one
        std::vector<Node> inputs;
        bool dynamic;
    };

    Node transaction(Checker& checker, const Sql& sql);
    Node area(Checker& checker, const Expression& object, const char16_t* type);
    Node host_variable(Node variable) const;
    std::vector<Node> inputs(Checker& checker, const Sql& sql);
    DeclaredCursor check_declaration(Checker& checker, const Sql& declaration, Node record);
    std::optional<DeclaredCursor> find_cursor(const Expression& name);
    DeclaredCursor cursor(const Expression& name, std::optional<uint16_t> type = {});

    void push(std::span<const Node> values);
    void push(const DeclaredCursor& cursor);
    uint16_t push_outputs(const Sql& sql, RT_STATEMENT_RECORD& record);

    bool may_change_at_cursors() const;
    void declare(const Sql& sql);
    void change(const Sql& sql, RT_OPCODE opcode);
    void select(const Sql& sql, RT_OPCODE opcode);
    void open(const Sql& sql, const DeclaredCursor& cursor);
    void execute(const Sql& sql);
    void fetch(const Sql& sql);

    Unit& unit_;
    const Type& self_;
    TextView script_;
    Locals& locals_;
    Checker checker_;
    Generator& generator_;
    Code& code_;
    std::map<Text, DeclaredCursor> cursors_; // the routine's own
};

} // namespace cm
