// A definition as a whole: what is compiled from its texts, and what must fit together.
#include "rbe/definition/rbe_expression.h"
#include "shr/text/shr_text.h"

#include <algorithm>

namespace rbe {
namespace {

// Compiles the texts of a definition into trees and formats, checks that its parts fit together
// and lists the library entries it needs. complete drives this: it finishes the items one by one,
// then measures the chains of formulas, then compiles the order and the keep filter and checks the
// key. The chains are measured on trees that the first pass made, so these passes can't change
// places. in_line runs a step and puts its line into a Mistake thrown there. entries_used reads
// the compiled trees, so it comes after complete.
template <class Work>
void in_line(uint32_t line, Work work) {
    try {
        work();
    } catch (Mistake& mistake) {
        mistake.line = line;
        throw;
    }
}

void compile_format(Item& item) {
    const auto take = [&](auto compiled) {
        if (!compiled)
            throw Mistake{u"'" + item.shown + u"' is no format for " + item.name};
        item.format = std::move(*compiled);
    };
    // An empty text clears the format, so one compiled earlier doesn't outlast a change to the
    // item.
    if (item.shown.empty())
        item.format = {};
    else if (rb_is_number(item.type))
        take(shr_format_compile_number(item.shown));
    else if (rb_is_moment(item.type))
        take(shr_format_compile_date(item.shown));
    else
        take(shr_format_compile_text(item.shown));
}

void complete_item(const Definition& definition, Item& item) {
    for (Expression* expression : {&item.test, &item.value, &item.category, &item.series})
        *expression = compile(definition, expression->text);
    compile_format(item);
    // This is only a check: the converted value is dropped and the text stays.
    if (item.starts && !convert(*item.starts, item.type))
        throw Mistake{item.name + u" can't start as '" + *item.starts + u"'"};
    for (const Choice& choice : item.choices) {
        if (!choice.stored.empty() && !convert(choice.stored, item.type))
            throw Mistake{item.name + u" can't store '" + choice.stored + u"'"};
    }
    if (item.kind == ItemKind::Formula && !item.value)
        throw Mistake{u"a formula needs 'is'"};
    if (item.kind == ItemKind::Chart && (!item.value || !item.category))
        throw Mistake{u"a chart needs 'category' and 'value'"};
    // Level 0 passes, so two groups allow 0 to 2. A level of -1 turns into a huge size_t and is
    // refused.
    if (static_cast<size_t>(item.band.level) > definition.groups.size())
        throw Mistake{u"there is no group " + number_text(item.band.level)};
}

// Formulas that use each other go round for ever, and so lie too deep as well.
class FormulaDepths {
public:
    // Numbers start at 1, hence the extra place. A depth of 0 means not yet measured.
    explicit FormulaDepths(const Definition& definition)
        : definition_(definition), depths_(definition.items.size() + 1) {}

    uint32_t of(RbColumn number, uint32_t above = 0) {
        constexpr uint32_t DEEPEST = 16;
        const Item& item = definition_.item(number);
        if (item.kind != ItemKind::Formula)
            return 0;
        // above counts the formulas already open. With above at 7, a formula known to be 10 deep
        // makes 17 and is refused; with 6 it makes 16 and passes. A circle gets no stored depth,
        // so above climbs to 16 and the recursion ends here.
        if (above + std::max(depths_[number], 1u) > DEEPEST)
            throw Mistake{item.name + u" depends on itself, or on too long a chain of formulas"};
        if (!depths_[number]) {
            uint32_t below = 0;
            // complete_item has refused formulas without a tree, so this one can be followed.
            walk(*item.value.tree, [&](const Node& node) {
                if (node.kind == Node::Item)
                    below = std::max(below, of(node.number, above + 1));
            });
            depths_[number] = below + 1;
        }
        return depths_[number];
    }

private:
    const Definition& definition_;
    std::vector<uint32_t> depths_;
};

} // namespace

// Item names are in lower case already, so just the name sought is lowered: 'Price' finds 'price'.
RbColumn Definition::number_of(TextView name) const {
    for (size_t index = 0; index < items.size(); ++index) {
        const Text& known = items[index].name;
        if (known.size() == name.size() && std::ranges::equal(known, name, {}, {}, shr_lower_ascii))
            return static_cast<RbColumn>(index + 1);
    }
    return 0;
}

void complete(Definition& definition) {
    for (Item& item : definition.items)
        in_line(item.line, [&] { complete_item(definition, item); });
    FormulaDepths depths(definition);
    for (RbColumn number = 1; definition.has(number); ++number)
        in_line(definition.item(number).line, [&] { depths.of(number); });

    in_line(definition.lines[u"order"],
            [&] { definition.sort_keys = compile_order(definition, definition.order); });
    in_line(definition.lines[u"keep"], [&] { definition.keep = compile(definition, definition.keep.text); });
    for (const RbColumn field : definition.key) {
        if (definition.item(field).stored.empty())
            throw Mistake{u"the key " + definition.item(field).name + u" isn't stored",
                          definition.lines[u"writes"]};
    }
}

std::vector<Text> entries_used(const Definition& definition) {
    std::vector<Text> entries;
    const auto add = [&](const Text& entry) {
        if (!std::ranges::count(entries, entry))
            entries.push_back(entry);
    };
    const auto add_functions = [&](const Expression& expression) {
        if (!expression)
            return;
        walk(*expression.tree, [&](const Node& node) {
            if (node.kind == Node::Global)
                add(std::get<Text>(node.value) + u".fun");
        });
    };
    for (const Item& item : definition.items) {
        // Just the object itself is named; what it needs in turn isn't followed.
        if (item.source)
            add(item.source->object + u".rbo");
        for (const Expression* expression : {&item.test, &item.value, &item.category, &item.series})
            add_functions(*expression);
    }
    for (const SortKey& key : definition.sort_keys)
        add_functions(key.value);
    add_functions(definition.keep);
    return entries;
}

} // namespace rbe
