// Classes whose routines are declared in a line each: "private f(int, ref string, readonly date[], ...)
// long", "event ue_paid(dec)". Calls are written likewise, with `ref` for a variable: "f(5 types ...)" is
// told by types alone, as in "f(int, ref string[0 to 9])".
#pragma once

#include "classes/calls/obsearch.h"
#include "classes/routines/obprotoquery.h"
#include "support/type_library.h"

#include <initializer_list>
#include <sstream>
#include <string>
#include <vector>

// Parses one-line routine heads and turns them into what the class tables and the routine search
// take. A DeclaredRoutine is the parsed line, for a declaration and a call alike; `parameters`
// makes it a prototype's arguments, with array bounds stored in the pool of the group's types, and
// `actuals` makes it the arguments of a call. `declare_class` takes a whole class through these
// steps. Type names are resolved during parsing, so a class must be declared before a line can
// name it.
struct DeclaredType {
    OB_PASSING passing = OB_BY_VALUE;
    uint16_t type = OB_VOID;
    bool array = false;
    std::vector<OB_BOUNDS> bounds;
};

struct DeclaredRoutine {
    std::u16string name;
    bool event = false;
    uint32_t access = 0;
    std::vector<DeclaredType> arguments;
    uint16_t return_type = OB_VOID;

    // Takes the words before the parenthesis as modifiers, and one that is neither "event",
    // "private" nor "protected" as the name. Without a modifier for access it stays 0.
    DeclaredRoutine(COB_THIS* ctx, OB_GROUP* group, const std::string& line) {
        const size_t open = line.find('(');
        const size_t close = line.rfind(')');
        std::istringstream head(line.substr(0, open));
        for (std::string word; head >> word;) {
            if (word == "event")
                event = true;
            else if (word == "private" || word == "protected")
                access = word == "private" ? 1 : 2;
            else
                name = shr_from_utf8(word);
        }
        std::string argument;
        int depth = 0;
        // The added comma ends the last argument. Commas within brackets don't separate: "int, ref
        // string[0 to 9, 1 to 2]" gives two arguments. An empty list gives none, as empty pieces
        // are dropped.
        for (const char c : line.substr(open + 1, close - open - 1) + ",") {
            depth += c == '[' ? 1 : c == ']' ? -1 : 0;
            if (c != ',' || depth)
                argument += c;
            else if (!argument.empty())
                arguments.push_back(parse(ctx, group, std::exchange(argument, {})));
        }
        // Skips the parenthesis and one space: in "f() long" the first is at 2 and the type begins
        // at 4. Without a type the routine returns OB_VOID.
        if (close + 2 < line.size())
            return_type = resolve(ctx, group, line.substr(close + 2));
    }

private:
    static uint16_t resolve(COB_THIS* ctx, OB_GROUP* group, const std::string& name) {
        const uint16_t type = ob_resolve_type_name(ctx, group, shr_from_utf8(name).c_str());
        // An unknown name fails the test but doesn't stop it; OB_NO_CLASS goes on as the type.
        EXPECT_NE(type, OB_NO_CLASS) << name;
        return type;
    }

    static DeclaredType parse(COB_THIS* ctx, OB_GROUP* group, const std::string& text) {
        DeclaredType declared;
        // The words before the bracket may come in any order. "..." names no type, so the type
        // stays OB_VOID.
        std::istringstream words(text.substr(0, text.find('[')));
        std::string word;
        while (words >> word) {
            if (word == "ref")
                declared.passing = OB_BY_REFERENCE;
            else if (word == "readonly")
                declared.passing = OB_READ_ONLY;
            else if (word == "...")
                declared.passing = OB_VARIABLE_LIST;
            else
                declared.type = resolve(ctx, group, word);
        }
        declared.array = text.find('[') != std::string::npos;
        std::istringstream bounds(declared.array ? text.substr(text.find('[') + 1) : "");
        OB_BOUNDS pair;
        char separator = ',';
        // `word` swallows the "to", and `separator` gets the comma before another dimension or the
        // bracket that ends the list. "[0 to 9]" gives one pair, 0 and 9; "[]" fails at the first
        // number and leaves an array without bounds.
        while (separator == ',' && bounds >> pair.lower >> word >> pair.upper >> separator)
            declared.bounds.push_back(pair);
        return declared;
    }
};

// What a call with arguments of these types is searched with. The routine must outlive it.
inline std::vector<OB_ACTUAL> actuals(const OB_GROUP* group, const DeclaredRoutine& call) {
    std::vector<OB_ACTUAL> list;
    // Of the ways of passing, just `ref` is told to the search; a readonly argument looks like one
    // by value.
    for (const DeclaredType& type : call.arguments)
        list.push_back({type.type, group->id, type.array, type.passing == OB_BY_REFERENCE,
                        static_cast<uint32_t>(type.bounds.size()), type.bounds.data()});
    return list;
}

// The routine's parameters as the group's pools have them.
inline std::vector<OB_ARGUMENT> parameters(COB_THIS* ctx, OB_GROUP* group, const DeclaredRoutine& routine) {
    std::vector<OB_ARGUMENT> list;
    for (const DeclaredType& type : routine.arguments) {
        // The lowest bit tells an array, the bits above it the way of passing. OB_NO_CONST stays
        // for a plain value.
        OB_ARGUMENT argument = {OB_NO_CONST, 0, type.type,
                                static_cast<uint16_t>(type.passing << 1 | type.array)};
        if (type.array) {
            // One word, then a lower and an upper bound for each dimension: two dimensions take 5
            // words, 20 bytes.
            std::vector<uint32_t> record(1 + 2 * type.bounds.size());
            ob_set_arraydef(ctx, reinterpret_cast<OB_ARRAYDEF*>(record.data()),
                            static_cast<uint32_t>(type.bounds.size()), !type.bounds.empty(),
                            type.bounds.data());
            argument.arraydef = ob_add_const_data(ctx, group->types->pool, record.data(), OB_CONST_ARRAYDEF,
                                                  1, static_cast<uint32_t>(record.size() * sizeof(uint32_t)));
        }
        list.push_back(argument);
    }
    return list;
}

// The class's handle. Functions get a place among its routine names, events only with `scripted`.
inline uint16_t declare_class(TypeLibrary& session, OB_GROUP* group, const char16_t* name, uint16_t ancestor,
                              const std::vector<std::string>& routines, bool scripted = true) {
    COB_THIS* ctx = session.ctx;
    const uint16_t handle = session.declare_class(group, name, ancestor);
    OB_TYPE_DESCRIPT* type = ob_declared_descriptor(group, handle);
    // Opens the class for its prototypes; ob_type_decl_process below follows when all of them are
    // declared.
    ob_type_init_process(ctx, group, handle, false);
    for (const std::string& line : routines) {
        const DeclaredRoutine routine(ctx, group, line);
        const std::vector<OB_ARGUMENT> arguments = parameters(ctx, group, routine);
        OB_PROTO_DECLARATION declaration;
        declaration.name = routine.name.c_str();
        declaration.event = routine.event;
        declaration.return_type = routine.return_type;
        declaration.access = routine.access;
        declaration.arguments = arguments.data();
        declaration.argument_count = static_cast<uint32_t>(arguments.size());
        uint32_t status;
        const uint32_t index = ob_type_proto_decl(ctx, group, handle, &declaration, &status);
        // A line that repeats an earlier routine of the class fails here.
        EXPECT_EQ(status, OB_PROTO_NEW) << line;
        // Such an event has a prototype but no routine behind it.
        if (routine.event && !scripted)
            continue;
        OB_ROUTINE_DECLARATION known = {};
        known.name = routine.name.c_str();
        known.kind = routine.event;
        // The link goes both ways: the routine gets the index of its prototype here, and the
        // prototype gets the routine's id in the call below.
        known.prototype = static_cast<uint16_t>(index);
        ob_update_proto_mod_id(
            ctx, index, static_cast<uint16_t>(ob_rout_declare(ctx, group, type, &known, nullptr, &status)));
    }
    ob_type_decl_process(ctx, group, handle);
    return handle;
}
