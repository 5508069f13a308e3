/*
 * Turns parsed SQL statements into pushes of their operands and an opcode, often with a record
 * from the group's pool. Control enters at compile, which picks a path by the verb; the checker
 * makes nodes of the operands, the generator pushes them, and the opcode is emitted last with a
 * stack effect worked out from the counts. A declaration emits nothing: its nodes wait in a map
 * until a statement names the cursor, while a cursor from outside the routine is parsed again from
 * its source. Order of pushes, counts and opcode belong together, so a change to one needs the
 * others changed too.
 */
#include "compiler/code/cm_sql.h"

#include "compiler/syntax/cm_parser.h"

namespace cm {
namespace {

constexpr char16_t STAGING_AREA[] = u"dynamicstagingarea";
constexpr char16_t DESCRIPTION_AREA[] = u"dynamicdescriptionarea";

// FNV-1a over whole UTF-16 units, wrapping modulo 2^32. For ASCII text this equals the hash of the
// bytes: "a" gives 0xE40C292C.
uint32_t hash_of(TextView text) {
    uint32_t hash = 2166136261;
    for (const char16_t unit : text)
        hash = (hash ^ unit) * 16777619;
    return hash;
}

// The record has the statement's text and what there is to say of its inputs.
RT_STATEMENT_RECORD record_of(Unit& unit, const Sql& sql) {
    RT_STATEMENT_RECORD record;
    // One zero flag for each input. A fetch replaces this list with the flags of its outputs.
    record.flags = store_in_group(unit, std::vector<uint16_t>(sql.inputs.size()));
    if (sql.cursor)
        record.name = store_in_group(unit, sql.cursor->name);
    if (sql.text.empty())
        return record;
    std::vector<uint16_t> positions;
    // A flat list of pairs: inputs at 10 to 12 and 20 to 23 give 10, 12, 20, 23.
    for (const Sql::Input& input : sql.inputs)
        positions.insert(positions.end(),
                         {static_cast<uint16_t>(input.begin), static_cast<uint16_t>(input.end)});
    record.positions = store_in_group(unit, positions);
    record.text = store_in_group(unit, sql.text);
    return record;
}

// Call it when the record is complete: a field set afterwards doesn't reach the pool.
Wide store(Unit& unit, const RT_STATEMENT_RECORD& record) {
    return {store_in_group(unit, record.KIND, &record, 1, sizeof record)};
}

// Signed, because callers subtract it to get a stack effect; an unsigned size would wrap.
int32_t count_of(const Sql& sql) {
    return static_cast<int32_t>(sql.inputs.size());
}

} // namespace

Node store_cursor(Unit& unit, const Sql& declaration, bool only_read) {
    RT_STATEMENT_RECORD record = record_of(unit, declaration);
    record.declaration = store_in_group(unit, Text(declaration.source));
    record.dynamic = declaration.dynamic ? record.DYNAMIC : 0;
    record.access = only_read ? record.ONLY_READ : 0;
    // The name is hashed in lower case, so its spelling makes no difference; the number is taken
    // anew for each stored declaration.
    record.identity[0] = hash_of(lower_case(unit.group->entry_name));
    record.identity[1] = unit.next_cursor_number();
    // This type is how cursor() and open() later tell a cursor from a procedure.
    const uint16_t type = declaration.verb == Sql::DeclareCursor ? OB_CURSOR : OB_PROC;
    return make_literal({type, int64_t{store(unit, record).value}}, declaration.at);
}

// --- Operands ----------------------------------------------------------------------------------------------

Node SqlCompiler::transaction(Checker& checker, const Sql& sql) {
    // A statement that names no transaction uses sqlca, looked up like a name written in the
    // script.
    return area(checker, sql.transaction.value_or(Expression{Expression::Name, sql.at, u"sqlca"}),
                u"transaction");
}

// The type is dereferenced unchecked, so it must be one that the unit can find.
Node SqlCompiler::area(Checker& checker, const Expression& object, const char16_t* type) {
    return checker.instance_of(object, *unit_.find_type(type));
}

// Serves inputs and outputs alike. An array is refused unless its elements are chars.
Node SqlCompiler::host_variable(Node variable) const {
    const Type& type = variable.type;
    if (type.group || (type.array && type.code != OB_CHAR))
        fail(Fault::Type, variable.at, u"expected a value that a database can hold, found ",
             unit_.name_of(type));
    return variable;
}

// The checker is passed in because the inputs of a cursor declared outside must not see the
// routine's locals.
std::vector<Node> SqlCompiler::inputs(Checker& checker, const Sql& sql) {
    std::vector<Node> values;
    for (const Sql::Input& input : sql.inputs)
        values.push_back(host_variable(checker.value(input.value)));
    return values;
}

void SqlCompiler::push(std::span<const Node> values) {
    for (const Node& value : values)
        generator_.push(value);
}

// Two slots, the source on top: they are the 2 in the stack effects of open, fetch and change.
void SqlCompiler::push(const DeclaredCursor& cursor) {
    generator_.push(cursor.record);
    generator_.push(cursor.source);
}

// Gives the number of slots.
uint16_t SqlCompiler::push_outputs(const Sql& sql, RT_STATEMENT_RECORD& record) {
    // One flag for each slot, not for each column. An output with an indicator and one without
    // give three flags, a result of 3 and two columns.
    std::vector<uint16_t> flags;
    const auto push_item = [&](const Expression& name, uint16_t flag) {
        const Node variable = host_variable(checker_.target(name));
        if (!variable.is_place())
            fail(Fault::Type, name.at, u"expected a variable, but '", variable.name,
                 u"' is reached through functions");
        // The push happens inside this condition; its result only decides whether
        // RT_HOST_OWNS_PACKET joins the flag.
        flags.push_back(generator_.push_reference(variable) ? flag | RT_HOST_OWNS_PACKET : flag);
        return variable.type;
    };
    for (const Sql::Output& output : sql.outputs) {
        // The indicator's slot comes right after that of its variable, whose flag announces it.
        push_item(output.variable, output.indicator ? RT_HOST_HAS_INDICATOR : 0);
        if (output.indicator && !push_item(*output.indicator, 0).is(OB_INT))
            fail(Fault::Type, output.indicator->at, u"expected a variable of type integer as an indicator");
    }
    record.flags = store_in_group(unit_, flags);
    record.columns = static_cast<uint16_t>(sql.outputs.size());
    return static_cast<uint16_t>(flags.size());
}

// --- Cursors and procedures --------------------------------------------------------------------------------

SqlCompiler::DeclaredCursor SqlCompiler::check_declaration(Checker& checker, const Sql& declaration,
                                                           Node record) {
    // Only makes nodes; nothing is pushed until a statement uses the cursor. A dynamic declaration
    // must have its staging area set.
    return {std::move(record),
            declaration.dynamic ? area(checker, *declaration.staging, STAGING_AREA)
                                : transaction(checker, declaration),
            inputs(checker, declaration), declaration.dynamic};
}

// A "where current of" can stand in the script, or in a text that the script runs.
bool SqlCompiler::may_change_at_cursors() const {
    // A plain search for words that errs towards yes: a variable named current_row is enough. An
    // empty script counts as yes too, as there is nothing to judge by.
    const Text script = lower_case(script_);
    return script.empty() ||
           std::ranges::any_of(std::initializer_list<TextView>{u"current", u"immediate", u"prepare"},
                               [&](TextView word) { return script.find(word) != Text::npos; });
}

void SqlCompiler::declare(const Sql& sql) {
    const Text& name = sql.cursor->name;
    // Only the routine's own cursors clash. One of the same name outside is hidden, since
    // find_cursor looks here first.
    if (cursors_.contains(name))
        fail(Fault::Declaration, sql.cursor->at, u"'", name, u"' is declared already");
    const bool only_read = !sql.dynamic && !may_change_at_cursors();
    // A failed check throws before anything is entered, so the map keeps no half-made cursor. The
    // doubt then keeps later uses of the name from causing a second message.
    if (!unit_.errors.attempt([&] {
            cursors_.emplace(name, check_declaration(checker_, sql, store_cursor(unit_, sql, only_read)));
        }))
        locals_.doubt(cursor_variable_name(name));
}

// A declaration outside the routine is read anew here, with the routine's own variables out of sight.
std::optional<SqlCompiler::DeclaredCursor> SqlCompiler::find_cursor(const Expression& name) {
    if (const auto own = cursors_.find(name.name); own != cursors_.end())
        return own->second;
    const Text hidden = cursor_variable_name(name.name);
    // The mistake behind the doubt has been met already, so this use fails without a message.
    if (locals_.is_doubtful(hidden) || unit_.is_doubtful(hidden))
        fail_silently();
    const std::optional<Node> variable = checker_.find_name({Expression::Name, name.at, hidden});
    if (!variable || !(variable->type.is(OB_CURSOR) || variable->type.is(OB_PROC)))
        return std::nullopt;
    try {
        // Only a cursor that is a field may refer to the object's members; any other is read with
        // an empty type as its self.
        Checker outside(unit_, variable->kind == Node::Field ? self_ : Type{}, nullptr);
        // The variable itself serves as the record, so no second one is stored.
        return check_declaration(outside, parse_sql(variable->value.text(), name.at), *variable);
    } catch (Mistake& mistake) {
        unit_.doubt(hidden);
        // An empty text marks a silent failure, which must stay silent instead of getting the
        // prefix below.
        if (mistake.text.empty())
            throw;
        fail(mistake.fault, name.at, u"in the declaration of '", name.name, u"': ", mistake.text);
    }
}

// Without a type, a cursor and a procedure are both accepted. A name that isn't found is put in
// doubt, so it is reported once; one of the wrong type isn't.
SqlCompiler::DeclaredCursor SqlCompiler::cursor(const Expression& name, std::optional<uint16_t> type) {
    std::optional<DeclaredCursor> found = find_cursor(name);
    if (!found)
        locals_.doubt(cursor_variable_name(name.name));
    if (!found || (type && !found->record.type.is(*type)))
        fail(Fault::UnknownName, name.at, u"expected a declared ",
             !type               ? u"cursor or procedure"
             : type == OB_CURSOR ? u"cursor"
                                 : u"procedure",
             u", found '", name.name, u"'");
    return std::move(*found);
}

void SqlCompiler::open(const Sql& sql, const DeclaredCursor& cursor) {
    const bool procedure = cursor.record.type.is(OB_PROC);
    if (sql.dynamic != cursor.dynamic)
        fail(Fault::Type, sql.at, u"expected '", procedure ? u"execute" : u"open",
             cursor.dynamic ? u" dynamic', as in the declaration"
                            : u"' without 'dynamic', as in the declaration");
    // The inputs come from the declaration but are pushed here, so they have their values at the
    // time of opening. The cursor lies below them: three inputs give an effect of -5.
    if (!cursor.dynamic) {
        const auto count = static_cast<int32_t>(cursor.inputs.size());
        push(cursor);
        push(cursor.inputs);
        return code_.emit_varying(-2 - count, procedure ? SM_DBEXECUTE : SM_DBOPEN, count);
    }
    // Here the cursor goes on top, above the descriptor or the inputs that this statement brings.
    if (sql.description)
        generator_.push(area(checker_, *sql.description, DESCRIPTION_AREA));
    push(inputs(checker_, sql));
    push(cursor);
    const Wide record = store(unit_, record_of(unit_, sql));
    if (sql.description)
        code_.emit(procedure ? SM_DBEXECDYNWITHDESC : SM_DBOPENDYNWITHDESC, record);
    else
        code_.emit_varying(-2 - count_of(sql), procedure ? SM_DBEXECDYNPROC : SM_DBOPENDYN, record,
                           count_of(sql));
}

void SqlCompiler::execute(const Sql& sql) {
    if (sql.dynamic)
        return open(sql, cursor(*sql.cursor, OB_PROC));
    const Expression& subject = *sql.staging;
    // A name that stands for nothing at all is also taken as a procedure, so that cursor() reports
    // it as an undeclared one.
    if (subject.kind == Expression::Name && (find_cursor(subject) || !checker_.find_name(subject))) {
        const DeclaredCursor procedure = cursor(subject, OB_PROC);
        // A dynamic procedure is let through, since open() then asks for the missing 'dynamic'.
        if (!procedure.dynamic && (sql.description || !sql.inputs.empty()))
            fail(Fault::Syntax, sql.at,
                 u"expected no 'using': the declaration has the procedure's arguments");
        return open(sql, procedure);
    }
    if (sql.description)
        fail(Fault::Syntax, sql.description->at, u"only a dynamic cursor or procedure takes a descriptor");
    generator_.push(area(checker_, subject, STAGING_AREA));
    push(inputs(checker_, sql));
    code_.emit_varying(-1 - count_of(sql), SM_DBEXECUTEDYN, store(unit_, record_of(unit_, sql)),
                       count_of(sql));
}

void SqlCompiler::fetch(const Sql& sql) {
    const DeclaredCursor from = cursor(*sql.cursor);
    RT_STATEMENT_RECORD record = record_of(unit_, sql);
    record.direction = sql.direction;
    // The count is of slots: two columns, one with an indicator, give 3 and an effect of -5.
    // push_outputs must run before the record is stored, because it fills in flags and columns.
    if (!sql.description) {
        const uint16_t count = push_outputs(sql, record);
        push(from);
        return code_.emit_varying(-2 - count, SM_DBFETCH, store(unit_, record), count);
    }
    if (!from.dynamic)
        fail(Fault::Type, sql.description->at, u"only a dynamic cursor or procedure takes a descriptor");
    generator_.push(area(checker_, *sql.description, DESCRIPTION_AREA));
    push(from);
    code_.emit(SM_DBFETCHWITHDESC, store(unit_, record));
}

// --- Single statements -------------------------------------------------------------------------------------

void SqlCompiler::change(const Sql& sql, RT_OPCODE opcode) {
    // With three inputs the effect is -4 on a transaction and -5 at a cursor, which takes two
    // slots.
    push(inputs(checker_, sql));
    if (sql.cursor)
        push(cursor(*sql.cursor, OB_CURSOR));
    else
        generator_.push(transaction(checker_, sql));
    code_.emit_varying(-count_of(sql) - (sql.cursor ? 2 : 1), opcode, store(unit_, record_of(unit_, sql)),
                       count_of(sql));
}

void SqlCompiler::select(const Sql& sql, RT_OPCODE opcode) {
    RT_STATEMENT_RECORD record;
    // Two records: the inner one has the text and the inputs, the outer one the outputs. The inner
    // is stored first because the outer refers to it.
    record.inner = store(unit_, record_of(unit_, sql)).value;
    const uint16_t outputs = push_outputs(sql, record);
    push(inputs(checker_, sql));
    generator_.push(transaction(checker_, sql));
    code_.emit_varying(-1 - count_of(sql) - outputs, opcode, store(unit_, record), count_of(sql), outputs);
}

void SqlCompiler::compile(const Sql& sql) {
    // Pushes the transaction last, so a case with other operands must push them before it calls
    // this.
    const auto on_transaction = [&](RT_OPCODE opcode) {
        generator_.push(transaction(checker_, sql));
        code_.emit(opcode);
    };
    switch (sql.verb) {
    case Sql::Connect: return on_transaction(SM_DBSTART);
    case Sql::Disconnect: return on_transaction(SM_DBSTOP);
    case Sql::Commit: return on_transaction(SM_DBCOMMIT);
    case Sql::Rollback: return on_transaction(SM_DBROLLBACK);
    case Sql::Insert: return change(sql, SM_DBINSERT);
    case Sql::Update: return change(sql, sql.cursor ? SM_DBUPDATEWITHCURS : SM_DBUPDATE);
    case Sql::Delete: return change(sql, sql.cursor ? SM_DBDELETEWITHCURS : SM_DBDELETE);
    case Sql::Select: return select(sql, SM_DBSELECT);
    case Sql::SelectBlob: return select(sql, SM_DBSELECTBLOB);
    case Sql::UpdateBlob: // the blob is its first input, and isn't counted
        push(inputs(checker_, sql));
        generator_.push(transaction(checker_, sql));
        // A blob and one more input give an effect of -3 but a count of 1.
        return code_.emit_varying(-1 - count_of(sql), SM_DBUPDATEBLOB, store(unit_, record_of(unit_, sql)),
                                  count_of(sql) - 1);
    case Sql::DeclareCursor:
    case Sql::DeclareProcedure: return declare(sql);
    case Sql::Open: return open(sql, cursor(*sql.cursor, OB_CURSOR));
    case Sql::Execute: return execute(sql);
    case Sql::Fetch: return fetch(sql);
    case Sql::Close: push(cursor(*sql.cursor)); return code_.emit(SM_DBCLOSE);
    case Sql::ExecuteImmediate:
        // The statement's text is an operand here, a string computed when the script runs, so no
        // record is stored.
        generator_.push(checker_.value(sql.inputs[0].value, {OB_STRING}));
        return on_transaction(SM_DBEXECUTEIMMED);
    case Sql::Prepare:
        generator_.push(area(checker_, *sql.staging, STAGING_AREA));
        generator_.push(checker_.value(sql.inputs[0].value, {OB_STRING}));
        return on_transaction(SM_DBPREPARE);
    case Sql::Describe:
        generator_.push(area(checker_, *sql.staging, STAGING_AREA));
        generator_.push(area(checker_, *sql.description, DESCRIPTION_AREA));
        return code_.emit(SM_DBDESCRIBE);
    }
}

} // namespace cm
