// Constant pools in the log: item by item, then byte by byte.
#include "groups/reports/obdump.h"

#include "core/symbols/obconst.h"
#include "kx_log.h"
#include "shr/text/shr_text.h"

#include <algorithm>
#include <cstring>
#include <span>

namespace {

// One row per constant kind. The advance serves as the step to the next item, as the size checked
// before an item is read, and as the size printed in most lines. OB_CONST_TEXT, OB_CONST_ARRAYDEF
// and OB_CONST_ARRAY depart from it in places.
struct Kind {
    const char16_t* name;
    uint32_t advance; // bytes from one item to the next; 0: its items have no lines
};
// Indexed by the kind number in a mapping, so the rows must stay in the order of OB_CONST_KIND.
constexpr Kind KINDS[OB_CONST_KINDS] = {
    {u"string", 2},
    {u"short", 2},
    {u"long", 4},
    {u"float", 4},
    {u"double", 8},
    {u"decimal", 16},
    {u"time", 12},
    {u"function argument", 12},
    {u"array definition", 8},
    {u"DB statement", 64},
    {u"DB out variable", 2},
    {u"pcode", 6},
    {u"field named id", 8},
    {u"routine named id", 8},
    {u"OBINFO", 0},
    {u"OBDATA", 0},
    {u"function template argument", 8},
    {u"function template", 16},
    {u"class named id", 8},
    {u"array data", 40},
    {u"DB variables", 4},
    {u"indirect DB statement", 8},
    {u"ClassID", 2},
    {u"longlong", 8},
};

class PoolDump {
public:
    PoolDump(COB_THIS* ctx, const OB_CONPOOL* pool, uint32_t category)
        : ctx_(ctx), pool_(pool), category_(category) {}

    // Prints the headline of one mapping, then its items for as long as they lie inside the pool.
    // A kind number beyond the table gets the headline only, since its advance of 0 keeps the loop
    // from running.
    void items(const OB_CONST_MAPPING& mapping) {
        const Kind kind = mapping.kind < OB_CONST_KINDS ? KINDS[mapping.kind] : Kind{u"<unknown>", 0};
        line(u"-- %s, %d items --", kind.name, mapping.count);
        // The mapping's offset carries the OB_GROUP_CONST flag; without clearing it the value
        // would not be a position in this pool.
        offset_ = mapping.offset & ~OB_GROUP_CONST;
        for (uint32_t i = 0; i < mapping.count && kind.advance; ++i) {
            // The count comes from the pool itself and may be damaged, so each item is checked
            // before it is read, and the first one that fails ends this mapping.
            const uint8_t* bytes = ob_checked_const(pool_, offset_, item_size(mapping.kind, kind.advance));
            if (!bytes)
                return;
            item(static_cast<OB_CONST_KIND>(mapping.kind), bytes, kind.advance);
            // Texts vary in length, so their step is measured: "abc" at offset 10 takes (3 + 1) *
            // 2 = 8 bytes, and the next text starts at 18.
            offset_ += mapping.kind == OB_CONST_TEXT ? text_size() : kind.advance;
        }
    }

    void bytes() {
        constexpr uint32_t PER_LINE = 8;
        // The last line takes what is left: 20 used bytes give lines of 8, 8 and 4.
        for (uint32_t at = 0; at < pool_->used; at += PER_LINE)
            byte_line({ob_pool_data(pool_, at), std::min(pool_->used - at, PER_LINE)});
    }

private:
    template <class... Values>
    void line(const char16_t* format, Values... values) {
        kx_log(ctx_, category_, format, values...);
    }

    // The bytes that must be there before item() may run. An array definition is copied out as a
    // whole OB_ARRAYDEF, so all of that is checked; for array data one byte will do, because its
    // line shows only offset and size.
    static uint32_t item_size(uint32_t kind, uint32_t advance) {
        return kind == OB_CONST_ARRAYDEF ? sizeof(OB_ARRAYDEF) : kind == OB_CONST_ARRAY ? 1 : advance;
    }

    // Copies the value out, because an item in the pool need not be aligned for T. The caller must
    // have checked that the bytes up to the end of the value belong to the pool.
    template <class T>
    static T read(const uint8_t* bytes, uint32_t at = 0) {
        T value;
        std::memcpy(&value, bytes + at, sizeof value);
        return value;
    }

    // Null both for "no name" and for a reference that fails the check, so callers treat a damaged
    // name like a missing one.
    const char16_t* text_at(uint32_t reference) const {
        return reference == OB_NO_CONST ? nullptr : ob_checked_text(pool_, reference);
    }
    // Size of the text at offset_ with its terminator. If there is no valid text, the whole used
    // size is returned, which carries offset_ to the end of the pool or past it and so ends the
    // listing.
    uint32_t text_size() const {
        const char16_t* text = ob_checked_text(pool_, offset_);
        return text ? static_cast<uint32_t>((shr_str_length(text) + 1) * sizeof(char16_t)) : pool_->used;
    }

    // Items without a readable name get no line at all.
    void named(uint32_t size, const char16_t* name) {
        if (name)
            line(u"offset: %d, size: %d, name: %s", offset_, size, name);
    }

    // One line for the item at offset_. Kinds whose contents aren't decoded end in the default
    // case with offset and size.
    void item(OB_CONST_KIND kind, const uint8_t* bytes, uint32_t size) {
        switch (kind) {
        case OB_CONST_TEXT:
            if (const char16_t* text = ob_checked_text(pool_, offset_))
                line(u"offset: %d value: %s", offset_, text);
            return;
        case OB_CONST_U16: return line(u"offset: %d value: %d", offset_, read<int16_t>(bytes));
        case OB_CONST_U32: return line(u"offset: %d value: %ld", offset_, read<int32_t>(bytes));
        case OB_CONST_U32_SECOND: return line(u"offset: %d value: %f", offset_, double{read<float>(bytes)});
        case OB_CONST_DOUBLE: return line(u"offset: %d value: %d", offset_, read<double>(bytes));
        case OB_CONST_U16_SECOND: return line(u"offset: %d value: %d", offset_, read<uint16_t>(bytes));
        case OB_CONST_LONGLONG: return line(u"offset: %d value: %I64d", offset_, read<int64_t>(bytes));
        case OB_CONST_DECIMAL:
            return line(u"offset: %d, size: %d, value: %s", offset_, size,
                        shr_dec_to_text(read<ShrDecimal>(bytes)).c_str());
        case OB_CONST_DATETIME: {
            const auto time = read<ShrDateTime>(bytes);
            return line(u"offset: %d, size: %d, time: %d-%d-%d-%d-%d-%d", offset_, size, time.year(),
                        time.month_from_0, time.day, time.hour, time.minute, time.second);
        }
        case OB_CONST_RECORD_7: return argument(read<OB_ARGUMENT>(bytes), size);
        // The printed size follows from the dimensions and not from the table: two dimensions give
        // 8 * 2 + 4 = 20.
        case OB_CONST_ARRAYDEF: {
            const uint32_t dimensions = read<OB_ARRAYDEF>(bytes).dimensions();
            return line(u"offset: %d, size: %d, no. of dimensions: %d", offset_, 8 * dimensions + 4,
                        dimensions);
        }
        case OB_CONST_RECORD_12: // {name, field number}
            if (const char16_t* name = text_at(read<uint32_t>(bytes)))
                return named(size, name);
            // Without a name the field is told by its number, the 16 bits after the 4 bytes of the
            // name reference.
            return line(u"offset: %d, size: %d, id: %d", offset_, size, read<uint16_t>(bytes, 4));
        // Here the name reference is the second word of the item, at byte 4, not the first.
        case OB_CONST_RECORD_13: return named(size, text_at(read<uint32_t>(bytes, 4)));
        case OB_CONST_RECORD_18: return named(size, text_at(read<uint32_t>(bytes)));
        case OB_CONST_RECORD_16: { // {name, flags}
            // The name is looked up only while the flags are zero; otherwise the line has offset
            // and size alone.
            const char16_t* name = read<uint16_t>(bytes, 4) ? nullptr : text_at(read<uint32_t>(bytes));
            return name ? line(u"offset: %d, size: %d, argument name: %s", offset_, size, name)
                        : line(u"offset: %d, size: %d", offset_, size);
        }
        default: return line(u"offset: %d, size: %d", offset_, size);
        }
    }

    void argument(const OB_ARGUMENT& argument, uint32_t size) {
        const char16_t* name = text_at(argument.name);
        if (name)
            line(argument.arraydef ? u"offset: %d, size: %d, name: %s, is an array"
                                   : u"offset: %d, size: %d, name: %s",
                 offset_, size, name);
        else
            line(argument.arraydef ? u"offset: %d, size: %d, is an array" : u"offset: %d, size: %d", offset_,
                 size);
    }

    // Two digits and a blank for each byte, a tab, then the bytes as characters, each followed by a blank.
    void byte_line(std::span<const uint8_t> bytes) {
        // Eight bytes at three characters each make 24, less the blank after the last one.
        constexpr uint32_t DIGITS_WIDTH = 23;
        std::u16string digits;
        std::u16string characters;
        for (const uint8_t byte : bytes) {
            digits += shr_format(u"%02x ", byte);
            const char letter = static_cast<char>(byte);
            // Shown as a dot, so that a byte can't end the log line or the text, or shift the
            // columns.
            const bool is_blank = byte == 0 || letter == '\n' || letter == '\r' || letter == '\t';
            // Each byte is converted by itself, so a character of several bytes doesn't appear as
            // one.
            characters += is_blank ? u"." : shr_to_wide({&letter, 1}, shr_code_page());
            characters += u' ';
        }
        // Cuts the last blank of a full line and pads a short one: three bytes give 9 characters
        // and 14 blanks, so the second column stays in place.
        digits.resize(DIGITS_WIDTH, u' ');
        // Needs at least one byte in the line, which bytes() ensures by stopping before the used
        // size.
        characters.pop_back();
        line(u"%s\t%s", digits.c_str(), characters.c_str());
    }

    COB_THIS* ctx_;
    const OB_CONPOOL* pool_;
    uint32_t category_;
    // Where the current item starts, without the flag. items() moves it on; item() and text_size()
    // rely on it.
    uint32_t offset_ = 0;
};

} // namespace

// The title is logged even for a null pool, so the log shows that the pool was asked for.
void ob_dump_pool(COB_THIS* ctx, const OB_CONPOOL* pool, const char16_t* title, uint32_t category) {
    kx_log(ctx, category, u"****** %s ******", title);
    if (!pool)
        return;
    PoolDump dump(ctx, pool, category);
    // mapping_used counts bytes, hence the division to get the number of mappings.
    for (const OB_CONST_MAPPING& mapping :
         std::span(pool->mapping, pool->mapping_used / sizeof *pool->mapping))
        dump.items(mapping);
    dump.bytes();
}
