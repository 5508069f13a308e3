// The two interfaces, made from the list of positions.
#include "kx_export.h"
#include "rbe/rbe_operations.h"

namespace rbe {
namespace {

// The object is held while the work runs. A handle that leads to no object skips the work, and
// whatever the caller put in the result stays.
template <RbSubject SUBJECT, class Work>
void with_object(OsHandle subject, Work work) {
    if (const Hold held{SUBJECT == RbSubject::Window ? Object::of_window(subject) : Object::of(subject)})
        guarded([&] { work(*held); });
}

// An entry has the form in which its position is called.
template <RbSubject SUBJECT, class Signature, auto FUNCTION>
struct Entry;

template <RbSubject SUBJECT, auto FUNCTION, class Result, class... Arguments>
struct Entry<SUBJECT, Result(Arguments...), FUNCTION> {
    static void run(RbFunctions*, OsHandle subject, Arguments... arguments, Result* result) {
        // The result is written only once FUNCTION has returned, so running out of memory leaves
        // the caller's failure there.
        with_object<SUBJECT>(subject, [&](Object& object) { *result = FUNCTION(object, arguments...); });
    }
};

template <RbSubject SUBJECT, auto FUNCTION, class... Arguments>
struct Entry<SUBJECT, void(Arguments...), FUNCTION> {
    static void run(RbFunctions*, OsHandle subject, Arguments... arguments) {
        with_object<SUBJECT>(subject, [&](Object& object) { FUNCTION(object, arguments...); });
    }
};

template <class Signature, auto FUNCTION>
struct PlainEntry;

template <auto FUNCTION, class Result, class... Arguments>
struct PlainEntry<Result(Arguments...), FUNCTION> {
    static void run(RbFunctions*, Arguments... arguments, Result* result) {
        guarded([&] { *result = FUNCTION(arguments...); });
    }
};

template <auto FUNCTION, class... Arguments>
struct PlainEntry<void(Arguments...), FUNCTION> {
    static void run(RbFunctions*, Arguments... arguments) {
        guarded([&] { FUNCTION(arguments...); });
    }
};

// The cast drops the function's type, and RbPosition::enter puts it back before the call. The two
// agree because both are spelled from the same line of rbepos.inc.
template <RbSubject SUBJECT, class Signature, auto FUNCTION>
RbOperation entry() {
    if constexpr (SUBJECT == RbSubject::None)
        return reinterpret_cast<RbOperation>(PlainEntry<Signature, FUNCTION>::run);
    else
        return reinterpret_cast<RbOperation>(Entry<SUBJECT, Signature, FUNCTION>::run);
}

void leave_unanswered() {}

struct Tables {
    RbOperation External[152] = {};
    RbOperation Semantic[197] = {};
    // These point into the arrays above, so the tables must stay where they were built: a copy
    // would still point to the first one's arrays.
    RbFunctions external{External};
    RbFunctions semantic{Semantic};

    Tables() {
// The list's first word, External or Semantic, serves here as the name of the array, so the arrays
// must be named like the values of RbInterface.
#define RBE_POSITION(interface, number, subject, Result, name, ...)                                          \
    interface[number] = entry<RbSubject::subject, Result(__VA_ARGS__), op::name>();
#define RBE_UNANSWERED(interface, number, ...) interface[number] = leave_unanswered;
#include "rbe/rbepos.inc"
        register_window_class();
    }
};

Tables& tables() {
    // Whichever export is called first builds both interfaces and registers the window class,
    // once.
    static Tables made;
    return made;
}

} // namespace

// The interfaces last as long as the module, which stays until the process ends.
void op::release_external() {}
void op::release_semantic() {}

int32_t hand_over(TextView text, char16_t* buffer, size_t size) {
    // One unit is left for the terminator: "abcdef" in a buffer of 4 becomes "abc" and a zero.
    // With a size of 0 nothing is written.
    if (size)
        buffer[text.copy(buffer, size - 1)] = 0;
    return 1;
}

} // namespace rbe

KX_API RbFunctions* CreateExternalFunctions() {
    return &rbe::tables().external;
}

KX_API RbFunctions* CreateSemanticFunctions() {
    return &rbe::tables().semantic;
}
