// The syntax tree: a source entry as it was written, with no name looked up yet. Its height is limited, so
// that whoever walks it may recurse.
#pragma once

#include "compiler/checking/cm_constant.h"
#include "engine/instructions/rtrecords.h"
#include "kx_class.h"

#include <array>
#include <list>
#include <memory>

namespace cm {

// --- Expressions -------------------------------------------------------------------------------------------

struct CallStyle {
    bool event = false;
    bool posted = false;
    bool dynamic = false;
};

struct Expression {
    enum Kind : uint8_t {
        Invalid, // its mistake was reported
        Literal,
        EnumValue,
        Name,
        This,
        Parent,
        Member,     // object
        Index,      // array, subscripts
        Call,       // arguments
        MemberCall, // object, arguments
        Reference,  // an argument marked "ref"
        Unary,
        Binary,
        List,
        Create,
        CreateUsing,
    };
    Kind kind = Invalid;
    Position at = {};
    Text name = {};
    std::optional<Text> scope = {}; // what stands before the name's last "::"
    std::vector<Expression> operands = {};
    Constant value = {};
    Operator op = {};
    CallStyle style = {};
    uint32_t height = 1;
    TextView spelling = {}; // of the name
};

// --- Embedded SQL ------------------------------------------------------------------------------------------

struct Sql {
    enum Verb : uint8_t {
        Connect,
        Disconnect,
        Commit,
        Rollback,
        Insert,
        Update,
        Delete,
        Select,
        SelectBlob,
        UpdateBlob,
        DeclareCursor,
        DeclareProcedure,
        Open,
        Execute, // a procedure, or a staging area
        Fetch,
        Close,
        ExecuteImmediate,
        Prepare,
        Describe,
    };
    struct Input {
        Expression value;
        size_t begin = 0; // of its place in the text
        size_t end = 0;
    };
    struct Output {
        Expression variable;
        std::optional<Expression> indicator;
    };

    Verb verb = Connect;
    Position at;
    TextView source;
    bool dynamic = false;
    RT_FETCH_DIRECTION direction = RT_FETCH_NEXT;
    Text text; // for the database
    std::vector<Input> inputs;
    std::vector<Output> outputs;
    std::optional<Expression> cursor;      // or procedure: its name
    std::optional<Expression> transaction; // none: sqlca
    std::optional<Expression> staging;
    std::optional<Expression> description;
};

// That of the variable which holds a cursor or procedure: only SQL can name it.
inline Text cursor_variable_name(const Text& cursor) {
    return u'\1' + cursor;
}

// --- Variables ---------------------------------------------------------------------------------------------

struct TypeName {
    Text name;
    Position at;
    std::optional<Expression> size = {}; // decimal places, or the length of a blob
};

struct Dimension {
    std::optional<Expression> lower;
    Expression upper;
};

enum Access : uint16_t { PUBLIC = 0, PRIVATE = 1, PROTECTED = 2, SYSTEM = 3 };

// Fields and parameters are variables too.
struct Variable {
    TypeName type;
    Text name;
    Position at;
    bool array = false;
    std::vector<Dimension> dimensions; // none: unbounded
    std::optional<Expression> value;
    bool constant = false;
    bool invalid = false; // only its name is known
    OB_PASSING passing = OB_BY_VALUE;
    Access access = PUBLIC;
    Access read_access = PUBLIC;
    Access write_access = PUBLIC;
    bool indirect = false;
    Text setter;
    Text getter;
    std::shared_ptr<const Sql> cursor; // a declaration in SQL, in the place of a type
};

// --- Statements --------------------------------------------------------------------------------------------

struct Statement;
using Body = std::vector<Statement>;

struct Declaration {
    std::vector<Variable> variables;
};
struct Assignment {
    Expression target;
    std::optional<Operator> op;
    std::optional<Expression> value; // none: "++" or "--"
};
struct Evaluation {
    Expression call;
};
struct If {
    struct Branch {
        Position at;
        std::optional<Expression> condition; // none: "else"
        Body body;
    };
    std::vector<Branch> branches;
};
struct Choose {
    struct Test {
        Operator op;
        Expression value;
        std::optional<Expression> upper; // of a range
    };
    struct Case {
        Position at;
        std::vector<Test> tests; // none: "case else"
        Body body;
    };
    Expression subject;
    std::vector<Case> cases;
};
struct For {
    Expression counter;
    Expression first;
    Expression last;
    std::optional<Expression> step;
    Body body;
    Position end;
};
struct Loop {
    std::optional<Expression> before; // the loop goes on while these hold
    std::optional<Expression> after;
    bool until = false; // or while they don't
    Body body;
    Position end;
};
struct Try {
    struct Catch {
        Variable variable;
        Body body;
    };
    Body body;
    std::vector<Catch> catches;
    std::optional<Body> finally;
    Position end;
};
struct Exit {};
struct Continue {};
struct Goto {
    Text label;
};
struct Label {
    Text name;
};
struct Return {
    std::optional<Expression> value;
};
struct Throw {
    Expression exception;
};
struct Destroy {
    Expression object;
};
struct Halt {
    bool close;
};
struct AncestorScript {
    Text ancestor;
    Text event;
};

struct Statement {
    using What = std::variant<Declaration, Assignment, Evaluation, If, Choose, For, Loop, Try, Exit, Continue,
                              Goto, Label, Return, Throw, Destroy, Halt, AncestorScript, Sql>;
    Position at;
    What what;
};

// --- Routines and classes ----------------------------------------------------------------------------------

struct Signature {
    Text name;
    Text spelling; // of a function's name
    Position at;
    bool event = false;
    bool global = false;
    bool invalid = false;  // no more than its name is known
    bool supplied = false; // by the compiler: an ancestor's script comes first
    Access access = PUBLIC;
    std::optional<TypeName> result;
    std::optional<std::vector<Variable>>
        parameters; // an event that leaves them out has those declared before
    bool variadic = false;
    std::vector<TypeName> throws;
    Text system_event;
    OB_ROUTINE_KIND kind = OB_ROUTINE_SCRIPT;
    Text library;
    Text alias;
};

struct Script {
    Signature signature;
    Body body;
    Position end;
    TextView text;
};

struct EnumValue {
    Text name;
    Position at;
    std::optional<Expression> number;
};

struct ClassSource {
    Text name;
    Position at;
    bool global = false;
    bool invalid = false;
    bool automatic = false;
    bool enumerated = false;
    TypeName ancestor;
    std::optional<TypeName> enclosing;
    Text native_library;

    std::vector<EnumValue> values;
    std::vector<Variable> properties; // those between "type" and "end type", which may repeat inherited ones
    std::vector<Variable> variables;
    std::vector<Signature> prototypes;
    std::vector<Script> scripts;
    std::array<Text, 4> texts; // by OB_CLASS_TEXT
};

struct Source {
    Text own_namespace;
    std::vector<Text> used_namespaces;
    std::vector<TypeName> announced; // by the forward block
    std::vector<Variable> globals;
    std::vector<Variable> shared;
    std::vector<ClassSource> classes;
    std::array<Text, 4> texts; // by OB_GROUP_TEXT
    std::list<Text> supplied;  // what the compiler has written itself, and the tree borrows
};

} // namespace cm
