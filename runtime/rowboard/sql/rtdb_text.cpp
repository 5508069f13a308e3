/*
 * Reads the records of compiled statements into texts, declarations and INTO lists, and turns a
 * text into what a driver takes. A reader checks what the constant pool says before it uses it,
 * and raises an error and gives nothing if that doesn't hold. Results are kept in the session by
 * record or by the address of the instruction, and count for one generation of the code. A text
 * keeps the spans of its inputs, which are later filled with markers or with literals. Texts made
 * by scripts have their markers found by scanning.
 */
#include "rowboard/sql/rtdb_text.h"

#include "classes/routines/obgeneration.h"
#include "db/db_sqltext.h"
#include "groups/loading/obgrptab.h"
#include "shr/text/shr_text.h"

#include <cstring>

namespace {

using Text = std::u16string_view;
using enums::sqlfunction;

// --- Records -----------------------------------------------------------------------------------------------

// Becomes whatever a reader gives for nothing.
struct Refused {
    // Lets a reader end with one and the same return statement, whatever it gives: the empty
    // result is chosen by its return type.
    template <class T>
    operator std::optional<T>() const {
        return std::nullopt;
    }
    operator RTDB_TEXT_PTR() const { return nullptr; }
    operator RTDB_INTO_PTR() const { return nullptr; }
};

Refused refuse(COB_THIS* ctx) {
    rt_error(ctx, errors::internal);
    return {};
}

// Words lie at any address of a pool.
class Words {
public:
    // The whole range is checked here once. The index operator doesn't check, so are_whole must be
    // asked before a word is read.
    Words(const OB_CONPOOL* pool, uint32_t reference, uint32_t count)
        : bytes_(pool ? ob_checked_const(pool, reference, count * sizeof(uint16_t)) : nullptr),
          count_(count) {}

    // No words at all are fine even without a pool, as for a statement without inputs.
    bool are_whole() const { return bytes_ || count_ == 0; }
    uint16_t operator[](size_t index) const {
        uint16_t word;
        // Copied byte by byte, because a plain 16-bit read needs an even address.
        std::memcpy(&word, bytes_ + index * sizeof word, sizeof word);
        return word;
    }

private:
    const uint8_t* bytes_;
    uint32_t count_;
};

// The number of inputs is part of the key, since it decides how many pairs of positions are read.
// A text that is refused leaves its place null, so the next run tries again.
RTDB_TEXT_PTR read_text(COB_THIS* ctx, const OB_CONPOOL* pool, const RT_STATEMENT_RECORD& record,
                        uint32_t inputs) {
    if (!pool)
        return refuse(ctx);
    RTDB_TEXT_PTR& known = rtdb_session(ctx).texts.at({pool, record.text, record.positions, inputs});
    if (known)
        return known;
    const char16_t* text = ob_checked_text(pool, record.text);
    // Two words for each input: where its span begins, and where it ends.
    const Words positions(pool, record.positions, 2 * inputs);
    if (!text || !positions.are_whole())
        return refuse(ctx);
    const size_t length = shr_str_length(text);
    std::vector<RTDB_SPAN> spans(inputs);
    for (size_t i = 0, reached = 0; i < inputs; ++i) {
        const RTDB_SPAN span = spans[i] = {positions[2 * i], positions[2 * i + 1]};
        // Spans must be in order, not overlap, and not be empty. After 5 to 7, a span of 7 to 9 is
        // good, but 6 to 9 is refused because 6 lies before 7. The function rewritten subtracts
        // these positions and would wrap round otherwise.
        if (span.begin < reached || span.end <= span.begin || span.end > length)
            return refuse(ctx);
        reached = span.end;
    }
    return known = std::make_shared<RTDB_TEXT>(Text(text, length), std::move(spans));
}

const OB_CONPOOL* pool_of(COB_THIS* ctx, const OB_STATEMENT& declaration) {
    const OB_GROUP* group = ob_group_data(ctx, declaration.group);
    return group ? group->pool : nullptr;
}

const uint16_t* site_of(const COB_THIS* ctx) {
    // The counter is in bytes and the code in words, so a counter of 10 leads to word 5. Outside
    // of a code block there is no site.
    return ctx->pcode_block ? ctx->pcode_block->code + ctx->pc / sizeof(uint16_t) : nullptr;
}

[[gnu::noinline]] void make_known(RTDB_KNOWN_DECLARATION& known, const OB_STATEMENT& declaration) {
    // Instructions share places, so the place may hold another one's declaration, or one of older
    // code. Assigning anew also drops the name and text that were read for it.
    if (known.generation != ob_code_generation() || known.record.group != declaration.group ||
        std::memcmp(known.record.record, declaration.record, sizeof declaration.record) != 0)
        known = {.generation = ob_code_generation(), .record = declaration};
}

// Gives the place of the declaration that the instruction works on, with its record.
inline RTDB_KNOWN_DECLARATION& known_declaration(COB_THIS* ctx, const OB_STATEMENT& declaration) {
    RTDB_KNOWN_DECLARATION& known = rtdb_session(ctx).declaration(site_of(ctx));
    // The declaration may be the very record in this place, as rtdb_known_cursor gives it. Then
    // there is nothing to compare.
    if (&known.record != &declaration)
        make_known(known, declaration);
    return known;
}

// --- INTO lists --------------------------------------------------------------------------------------------

bool is_known(const RTDB_INTO& into, const uint16_t* site) {
    // Without a site nothing is known, or else two callers outside of code would match each other.
    return site && into.site == site && into.generation == ob_code_generation();
}

// Works out which slots are variables and which are indicators. This depends on the record alone,
// so it is kept between runs, while take_variables runs each time.
bool find_places(COB_THIS* ctx, uint32_t statement, size_t slots, RTDB_INTO& into) {
    const auto* record = rt_find_record<RT_STATEMENT_RECORD>(ctx, statement);
    if (!record)
        return false;
    const Words flags(rt_pool_of(ctx, record->flags), record->flags, slots);
    if (!flags.are_whole())
        return false;
    into.outputs.clear();
    for (size_t i = 0; i < slots; ++i) {
        const bool has_indicator = flags[i] & RT_HOST_HAS_INDICATOR;
        into.outputs.push_back({.slot = i, .has_indicator = has_indicator});
        // An indicator follows its variable and takes a slot of its own. With three slots and the
        // flag on the first, the outputs stand at 0 and 2. A flag on the last slot has no
        // indicator to follow, and the list is refused.
        i += has_indicator;
        if (i == slots)
            return false;
    }
    into.row.resize(into.outputs.size());
    into.direction = record->direction;
    into.query = record->inner;
    // The query may be another one now, so its text must be read again.
    into.text = nullptr;
    return true;
}

OB_REFPAK* packet_in(const OB_VALUE_SLOT& slot) {
    return slot.node.is_packet() ? slot.node.packet : nullptr;
}

// Takes the references of this run. A slot without one, be it for a variable or its indicator,
// makes the list useless.
bool take_variables(std::span<OB_VALUE_SLOT> variables, RTDB_INTO& into) {
    into.runs_no_script = true;
    for (size_t i = 0; i < into.outputs.size(); ++i) {
        RTDB_OUTPUT& output = into.outputs[i];
        output.variable = packet_in(variables[output.slot]);
        output.indicator = output.has_indicator ? packet_in(variables[output.slot + 1]) : nullptr;
        if (!output.variable || (output.has_indicator && !output.indicator))
            return false;
        into.row[i].type = output.type();
        into.runs_no_script = into.runs_no_script && output.runs_no_script();
    }
    // Needs a second pass, since the last output can still turn out to run a script. Then no
    // column may borrow its text, not even those before it.
    for (DBI_COLUMN& column : into.row)
        column.borrows = into.runs_no_script && column.type == DBI_VARCHAR;
    return true;
}

// --- Markers and literals ----------------------------------------------------------------------------------

std::u16string marker(DBI_BIND_STYLE style, int64_t number) {
    // Numbers start at 1, so the first marker is ?, :1 or @Parm1. Question marks are told apart by
    // their order alone.
    if (style == DBI_QUESTION_MARKERS)
        return u"?";
    return (style == DBI_COLON_MARKERS ? u":" : u"@Parm") + db_to_text(number);
}

sqlfunction kind_of(Text text) {
    constexpr std::pair<Text, sqlfunction> VERBS[] = {{u"select", sqlfunction::sqldbselect},
                                                      {u"insert", sqlfunction::sqldbinsert},
                                                      {u"update", sqlfunction::sqldbupdate},
                                                      {u"delete", sqlfunction::sqldbdelete},
                                                      {u"exec", sqlfunction::sqldbprocedure}};
    const Text verb = rtdb_without_leading_blanks(text);
    for (const auto& [known, kind] : VERBS) {
        // Compares just as many units as the known verb has, so "execute" counts as "exec".
        if (shr_names_equal(verb.substr(0, known.size()), known))
            return kind;
    }
    return sqlfunction::sqldbothers;
}

bool takes_literals(DBI_CONNECTION* connection, const RTDB_TEXT& source) {
    std::vector<size_t> places;
    std::ranges::transform(source.spans, std::back_inserter(places), &RTDB_SPAN::begin);
    return shr_dbi_takes_literals(connection, source.text, places);
}

// Keeps a blank between what would else be read as one word or literal. Drivers write "?" as a word.
void append_apart(std::u16string& text, Text more) {
    const auto joins = [](char16_t unit) {
        return db_is_word_unit(unit) || unit == u'\'' || unit == u'"' || unit == u'?';
    };
    // Without the blank, the literals 'a' and 'b' would meet as 'a''b', which SQL reads as one
    // literal with a quote in it.
    if (!text.empty() && !more.empty() && joins(text.back()) && joins(more.front()))
        text += u' ';
    text += more;
}

// Puts what `replacement` gives for its number in the place of each span, or gives null as soon as it gives
// nothing.
RTDB_SYNTAX rewritten(const RTDB_TEXT& source, auto replacement) {
    // Copies the units between the spans and skips the spans. In "a = :x and b" the span is 4 to
    // 6: units 0 to 4 are copied, the value follows, and the rest starts at 6. With "?" this gives
    // "a = ? and b".
    const Text text = source.text;
    std::u16string built;
    size_t reached = 0;
    for (size_t i = 0; i < source.spans.size(); ++i) {
        const std::optional<std::u16string> value = replacement(i);
        if (!value)
            return nullptr;
        append_apart(built, text.substr(reached, source.spans[i].begin - reached));
        append_apart(built, *value);
        reached = source.spans[i].end;
    }
    append_apart(built, text.substr(reached));
    return std::make_shared<const std::u16string>(std::move(built));
}

} // namespace

Text rtdb_without_leading_blanks(Text text) {
    if (!text.empty() && text.front() > u' ')
        return text;
    // A text of nothing but blanks gives npos, for which substr would throw. The smaller number,
    // its length, gives the empty text.
    return text.substr(std::min(text.find_first_not_of(u" \t\r\n"), text.size()));
}

// --- Texts -------------------------------------------------------------------------------------------------

RTDB_TEXT::RTDB_TEXT(Text text, std::vector<RTDB_SPAN> spans)
    : text(text), spans(std::move(spans)), kind(kind_of(text)) {}

// Keeps the text for one style, and builds it again when another is asked for. Whoever still holds
// the former one keeps it alive through its shared pointer.
RTDB_SYNTAX RTDB_TEXT::with_markers(DBI_BIND_STYLE style) {
    if (!marked_ || style != style_) {
        marked_ = rewritten(*this, [&](size_t index) { return std::optional(marker(style, index + 1)); });
        style_ = style;
    }
    return marked_;
}

RTDB_TEXT_PTR& RTDB_TEXTS::at(const Key& key) {
    // The keys hold addresses of pools, which may mean something else under new code, so a new
    // generation empties the map. References given out before end with it, whereas adding other
    // texts leaves them good.
    if (const uint64_t present = ob_code_generation(); generation_ != present) {
        texts_.clear();
        generation_ = present;
    }
    return texts_[key];
}

RTDB_TEXT_PTR RTDB_MADE_TEXTS::find(Text text) {
    constexpr size_t MOST = 16, MOST_UNITS = 4096;
    const auto known = std::ranges::find_if(
        texts_, [&](const RTDB_TEXT_PTR& made) { return rtdb_are_same(made->text, text); });
    if (known != texts_.end()) {
        // Moves the text to the end, as the last one used: a, b, c, d becomes a, c, d, b when b is
        // found.
        std::rotate(known, known + 1, texts_.end());
        return texts_.back();
    }
    auto made = std::make_shared<RTDB_TEXT>(text, rtdb_find_markers(text));
    // A text of 4096 units is still kept, a longer one belongs to the caller alone.
    if (text.size() > MOST_UNITS)
        return made;
    // The first one has gone unused for the longest time.
    if (texts_.size() == MOST)
        texts_.erase(texts_.begin());
    return texts_.emplace_back(std::move(made));
}

RTDB_TEXT_PTR rtdb_read_text(COB_THIS* ctx, uint32_t statement, uint32_t inputs) {
    const auto* record = rt_find_record<RT_STATEMENT_RECORD>(ctx, statement);
    return record ? read_text(ctx, rt_pool_of(ctx, record->text), *record, inputs) : refuse(ctx);
}

RTDB_TEXT_PTR rtdb_read_text(COB_THIS* ctx, const OB_STATEMENT& declaration, uint32_t inputs) {
    RTDB_KNOWN_DECLARATION& known = known_declaration(ctx, declaration);
    // The same declaration may be asked for with another number of inputs, for which the kept
    // spans would be wrong.
    if (!known.text || known.text->spans.size() != inputs)
        known.text = read_text(ctx, pool_of(ctx, declaration),
                               std::bit_cast<RT_STATEMENT_RECORD>(declaration.record), inputs);
    return known.text;
}

std::optional<RTDB_DECLARATION> rtdb_read_declaration(COB_THIS* ctx, const OB_STATEMENT& declaration) {
    RTDB_KNOWN_DECLARATION& known = known_declaration(ctx, declaration);
    if (known.read)
        return known.read;
    const auto record = std::bit_cast<RT_STATEMENT_RECORD>(declaration.record);
    const OB_CONPOOL* pool = pool_of(ctx, declaration);
    const char16_t* name = pool ? ob_checked_text(pool, record.name) : nullptr;
    if (!name)
        return refuse(ctx);
    // The name is a view into the pool and not a copy, so it is good only while the pool is.
    // make_known drops it with a new generation.
    known.read = {name, std::bit_cast<uint64_t>(record.identity), record.dynamic == record.DYNAMIC,
                  record.access == record.ONLY_READ};
    return known.read;
}

OB_STATEMENT* rtdb_known_cursor(COB_THIS* ctx, const OBDATA& constant) {
    const uint16_t* site = site_of(ctx);
    RTDB_KNOWN_DECLARATION& known = rtdb_session(ctx).declaration(site);
    // The site is compared as well as the constant, because code addresses 512 bytes apart share a
    // place. A place filled by make_known has no site and doesn't match here.
    const bool is_known = site && known.site == site && known.constant == constant.value &&
                          known.flags == constant.flags && known.group == constant.slot.group &&
                          known.generation == ob_code_generation();
    return is_known ? &known.record : nullptr;
}

// The pointer leads into the shared place, so it is good until another instruction takes that
// place over.
OB_STATEMENT* rtdb_keep_cursor(COB_THIS* ctx, const OBDATA& constant,
                               const std::optional<OB_STATEMENT>& declaration) {
    if (!declaration)
        return nullptr;
    const uint16_t* site = site_of(ctx);
    RTDB_KNOWN_DECLARATION& known = rtdb_session(ctx).declaration(site);
    known = {.generation = ob_code_generation(),
             .record = *declaration,
             .site = site,
             .constant = constant.value,
             .flags = constant.flags,
             .group = constant.slot.group};
    return &known.record;
}

RTDB_INTO_PTR rtdb_read_into(COB_THIS* ctx, uint32_t statement, std::span<OB_VALUE_SLOT> variables) {
    const uint16_t* site = site_of(ctx);
    std::unique_ptr<RTDB_INTO>& spare = rtdb_session(ctx).spare_into(site);
    // Takes the list out of its place while it is in use. If a script runs the same instruction
    // meanwhile, it finds the place empty and makes a list of its own.
    RTDB_INTO_PTR into(spare ? spare.release() : new RTDB_INTO, {ctx});
    // Forgets the locals of an earlier run, so that rtdb_same_into doesn't take the list for them
    // by mistake.
    into->locals = nullptr;
    const bool has_places = (is_known(*into, site) && into->statement == statement) ||
                            find_places(ctx, statement, variables.size(), *into);
    into->statement = statement;
    // Without places the list mustn't be known by its site, or the next run would use what is half
    // filled in.
    into->site = has_places ? site : nullptr;
    into->generation = ob_code_generation();
    return has_places && take_variables(variables, *into) ? std::move(into) : refuse(ctx);
}

RTDB_INTO_PTR rtdb_same_into(COB_THIS* ctx) {
    const uint16_t* site = site_of(ctx);
    std::unique_ptr<RTDB_INTO>& spare = rtdb_session(ctx).spare_into(site);
    // The variables are used again without a look at them, which is right only for the same
    // instruction, the same code and the same locals. If something differs, the list stays in its
    // place.
    const bool is_same = spare && is_known(*spare, site) && spare->locals == rtdb_locals(ctx);
    return {is_same ? spare.release() : nullptr, {ctx}};
}

std::vector<RTDB_SPAN> rtdb_find_markers(Text text) {
    std::vector<RTDB_SPAN> markers;
    // Spares texts without a question mark the scan. The scan decides for the others, as only one
    // that is a token of its own is a marker.
    if (text.find(u'?') == Text::npos)
        return markers;
    for (const DbToken& token : db_scan(text)) {
        if (token.is(u"?"))
            markers.push_back({token.begin, token.end()});
    }
    return markers;
}

// Gives null if the connection doesn't take literals at these places, or if one value can't be
// written as a literal. There must be a value for each span.
RTDB_SYNTAX rtdb_with_literals(DBI_CONNECTION* connection, RTDB_TEXT& source, const DBI_PARAMS& values) {
    if (!values.empty() && !takes_literals(connection, source))
        return nullptr;
    // The driver is asked which places are real only if there is a real value at all. It gets the
    // text with question marks, so its answer goes by the order of the inputs.
    const std::vector<bool> real_places =
        std::ranges::count(values, DBI_REAL, &DBI_PARAM::type)
            ? shr_dbi_real_places(connection, *source.with_markers(DBI_QUESTION_MARKERS))
            : std::vector<bool>();
    return rewritten(source, [&](size_t index) {
        const DBI_PARAM& value = values[index];
        const bool is_real = value.type == DBI_REAL && index < real_places.size() && real_places[index];
        // At a place that is real, the number goes in as its text instead of as a real value. A
        // null keeps its own type, and so does a value beyond the driver's answer.
        return is_real && !db_is_null(value.value)
                   ? shr_dbi_literal(connection, {.value = db_to_text(value.value), .items = {}})
                   : shr_dbi_literal(connection, value);
    });
}
