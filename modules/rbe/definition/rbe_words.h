// The words of a definition text, each with how it is told and set. Reading, writing, Describe and Modify all
// go by them.
#pragma once

#include "rbe/definition/rbe_definition.h"

#include <span>

namespace rbe {

// A type's word and, for a decimal, its places.
void read_type(Clauses& clauses, Item& item);

enum class Form {
    Flag,     // It stands alone in the text, and is told as "yes" or "no".
    Quoted,   // A text.
    Name,     // A text, or a word.
    Bare,     // The setter reads the pieces.
    ToldOnly, // It is no clause.
};

struct ItemWord {
    TextView word;
    Form form;
    uint8_t kinds; // a bit for each ItemKind
    Text (*tell)(const Item& item);
    void (*set)(Item& item, TextView value) = nullptr;

    bool fits(const Item& item) const { return kinds >> static_cast<int>(item.kind) & 1; }
};

struct WholeWord {
    TextView word;
    Form form;
    Text (*tell)(const Definition& definition);
    void (*set)(Definition& definition, TextView value) = nullptr;
};

std::span<const ItemWord> item_words();
std::span<const WholeWord> whole_words();
const ItemWord* find_word(const Item& item, TextView word);
const WholeWord* find_word(TextView word);

constexpr TextView KIND_WORDS[] = {u"field", u"formula", u"button", u"chart"};
inline constexpr TextView BORDER_WORDS[] = {u"none",      u"shadow",  u"box",   u"resize",
                                            u"underline", u"lowered", u"raised"};

// Field names parted by blanks.
std::vector<RbColumn> read_fields(const Definition& definition, Clauses& clauses);
Text names_of(const Definition& definition, std::span<const RbColumn> items, TextView separator);

} // namespace rbe
