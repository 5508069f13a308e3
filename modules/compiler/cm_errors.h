// Mistakes in the source. One is thrown where it is found and caught around the statement or declaration that
// has it; none leaves the compiler.
#pragma once

#include "groups/building/obcompiler.h"

#include <set>
#include <string>
#include <string_view>
#include <utility>

namespace cm {

using Text = std::u16string;
using TextView = std::u16string_view;

struct Position {
    uint32_t line = 0; // in the source entry
    uint32_t column = 0;
};

// The numbers in the error list.
enum class Fault : uint32_t {
    Syntax = 1,
    Declaration = 2,
    UnknownName = 3,
    Type = 4,
    Access = 5,
    Flow = 6,
    Limit = 7,
    Unsupported = 8,
};

struct Mistake {
    Fault fault;
    Position at;
    Text text;         // empty: it only follows from one that was told
    Text unknown = {}; // the name that wasn't found
    bool is_warning = false;
};

inline void append(Text& text, TextView part) {
    text += part;
}
inline void append(Text& text, int64_t number) {
    for (const char digit : std::to_string(number))
        text += static_cast<char16_t>(digit);
}
template <class... Parts>
Text join(const Parts&... parts) {
    Text text;
    (append(text, parts), ...);
    return text;
}

template <class... Parts>
[[noreturn]] void fail(Fault fault, Position at, const Parts&... parts) {
    throw Mistake{fault, at, join(parts...)};
}
template <class... Parts>
[[noreturn]] void fail_unknown(const Text& name, Position at, const Parts&... parts) {
    throw Mistake{Fault::UnknownName, at, join(parts...), name};
}
[[noreturn]] inline void fail_silently() {
    throw Mistake{};
}

// Gathers the messages of one compile: the first of each line, and no more than anybody reads.
class Errors {
public:
    void report(Mistake mistake);
    template <class... Parts>
    void report(Fault fault, Position at, const Parts&... parts) {
        report({fault, at, join(parts...)});
    }

    // What may be meant so, and doesn't keep the source from being built.
    template <class... Parts>
    void warn(Position at, const Parts&... parts) {
        warnings_.push_back({Fault::Declaration, at, join(parts...), {}, true});
    }

    // False when the work ended in a mistake.
    template <class Work>
    bool attempt(Work work) {
        try {
            work();
            return true;
        } catch (Mistake& mistake) {
            report(std::move(mistake));
            return false;
        }
    }

    // Who takes a reserved word for a name uses it in many places: only the first is worth a message. False
    // when the word has had it.
    bool misuse(const Text& word) { return misused_.insert(word).second; }
    bool is_misused(const Text& word) const { return misused_.contains(word); }

    bool any() const { return !mistakes_.empty(); }
    size_t lines() const { return lines_.size(); } // that have one
    bool any_between(uint32_t first_line, uint32_t last_line) const;
    void hand_over(OB_COMPILER* compiler); // in the order of their lines

private:
    std::vector<Mistake> mistakes_;
    std::vector<Mistake> warnings_;
    std::set<uint32_t> lines_;
    std::set<Text> misused_;
};

} // namespace cm
