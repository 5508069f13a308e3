// The functions on text. Positions count UTF-16 units from 1; those out of range are moved into it. The
// functions that look only at a part of a text read no further than that part.
#include "builtins/values/fnstring.h"

#include "builtins/values/fnshort.h"
#include "core/context/obmemory.h"
#include "engine/operators/otany.h"
#include "numbers/errors.h"
#include "shr/files/shr_cut.h"
#include "shr/text/shr_pattern.h"
#include "shr/text/shr_text.h"

// --- Shared with the byte functions ------------------------------------------------------------------------

FnNewText fn_repeat(COB_THIS* ctx, FnText text, uint64_t length) {
    // Copying from an empty text adds nothing, so without this the loop below would never end.
    if (text.empty())
        length = 0;
    const FnNewText result = fn_new_text(ctx, length);
    if (!result.text)
        return result;
    // Copies at most length units, so a text that is longer than the result is simply cut.
    size_t filled = text.copy(result.text, length);
    // The filled part serves as the source for the next copy and so doubles each time: "abc" to
    // length 7 is filled to 3, 6 and then 7. Source and target never overlap, as one ends where
    // the other starts.
    while (filled < length)
        filled += FnText(result.text, filled).copy(result.text + filled, length - filled);
    return result;
}

char16_t fn_character_of(const FnValue& value) {
    if (value.is_number())
        return value.as<uint16_t>();
    const FnBytes bytes = value.as<FnBytes>();
    // Two bytes make one UTF-16 unit, the low byte first: 0xE9 0x03 gives 0x03E9. The casts to
    // uint8_t keep a byte of 0x80 or more from spreading its sign over the upper bits.
    if (bytes.size() >= 2)
        return static_cast<char16_t>(static_cast<uint8_t>(bytes[0]) | static_cast<uint8_t>(bytes[1]) << 8);
    return value.as<char16_t>();
}

// --- Characters and lengths --------------------------------------------------------------------------------

uint32_t fnAsc(COB_THIS* ctx, uint32_t) {
    // Units above 0x7FFF come out negative: 0xFFFD gives -3.
    return fn_call(ctx, [](char16_t first) { return static_cast<int16_t>(first); });
}

uint32_t fnChar(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, fn_character_of);
}

bool fn_has_length(COB_THIS* ctx, const FnValue& value) {
    if (value.type() == OB_STRING || value.type() == OB_BINARY)
        return true;
    // An array has an error of its own, as its element type alone might suggest that it could be
    // converted.
    if (value.cell().is_array())
        rt_error(ctx, errors::any_is_array);
    else
        rt_any_conversion_error(ctx, value.type(), OB_STRING);
    return false;
}

uint32_t fnLen(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, [&](FnValue value) {
        // The error is raised already; 0 only fills the place of the result.
        if (!fn_has_length(ctx, value))
            return 0;
        // Blobs count bytes, texts UTF-16 units, so a character outside the basic plane counts as
        // 2.
        return static_cast<int32_t>(value.type() == OB_BINARY ? value.as<FnBytes>().size()
                                                              : value.as<FnText>().size());
    });
}

uint32_t fnFill(COB_THIS* ctx, uint32_t) {
    // The count is the length of the result, not the number of repeats: "ab" with 5 gives "ababa".
    // A negative one gives an empty text.
    return fn_call(ctx, [&](FnText text, int32_t count) { return fn_repeat(ctx, text, fn_count(count)); });
}

uint32_t fnSpace(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, [&](int32_t count) { return fn_repeat(ctx, u" ", fn_count(count)); });
}

// --- Cutting -----------------------------------------------------------------------------------------------

static FnText from_position(FnText text, int32_t position) {
    // The offset is capped because substr throws beyond the end. In a text of 5 units, position 9
    // means offset 8, which becomes 5 and leaves an empty view at the end; positions below 1 mean
    // the start.
    return text.substr(std::min<size_t>(fn_offset(position), text.size()));
}

// Takes a bare pointer so that the text's length needn't be measured first. This body and the
// others named in ENTRIES must stay without captures, since fn_short creates them anew from their
// type alone.
constexpr auto left_part = [](const char16_t* text, int32_t count) {
    return shr_str_prefix(text, fn_count(count));
};
constexpr auto right_part = [](FnText text, int32_t count) {
    // The smaller of the two is subtracted, or the unsigned difference would wrap. "hello" with 3
    // starts at 5 - 3 = 2 and gives "llo"; with 9 it gives the whole text.
    return text.substr(text.size() - std::min(fn_count(count), text.size()));
};
// Without a length the rest of the text is taken. "hello" from 2 with length 3 goes from "ello" to
// "ell".
constexpr auto middle_part = [](FnText text, int32_t start, std::optional<int32_t> length) {
    return from_position(text, start).substr(0, fn_count(length.value_or(INT32_MAX)));
};

uint32_t fnLeft(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, left_part);
}

uint32_t fnRight(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, right_part);
}

uint32_t fnMid(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, middle_part);
}

uint32_t fnReplace(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, [&](FnText text, int32_t start, int32_t count, FnText replacement) {
        // A start beyond the end makes this the whole text, so that the replacement is appended.
        const FnText before = text.substr(0, fn_offset(start));
        // Counts on from where the first part really ended. In "abcdef" with start 3 and count 2,
        // "ab" stays, the rest begins at 2 + 2 = 4, and "X" as replacement gives "abXef".
        const FnText after = text.substr(std::min(before.size() + fn_count(count), text.size()));
        return fn_join(ctx, {before, replacement, after});
    });
}

// One body for the three trims. The null flag isn't looked at; the short road passes false as the
// value when the argument is lacking.
template <FnText (*TRIM)(FnText, bool)>
constexpr auto trimmed = [](FnText text, FnNullable<bool> all_spaces) {
    return TRIM(text, all_spaces.value);
};

uint32_t fnLeftTrim(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, trimmed<shr_str_trim_left>);
}

uint32_t fnRightTrim(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, trimmed<shr_str_trim_right>);
}

uint32_t fnTrim(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, trimmed<shr_str_trim>);
}

// --- Searching ---------------------------------------------------------------------------------------------

constexpr auto position_of = [](FnText text, FnText wanted, std::optional<int32_t> start) {
    const int32_t from = start.value_or(1);
    // A start below 1 finds nothing, whereas fnMid would move it to 1. The search gets only a
    // pointer and so runs to the terminator; a start past the end points right at that.
    const char16_t* found = from < 1 ? nullptr : shr_str_find(from_position(text, from).data(), wanted);
    // Measured from the beginning of the whole text, not from the start of the search: "an" in
    // "banana" from 3 is found at offset 3, which gives 4.
    return found ? fn_position(found - text.data()) : 0;
};

constexpr auto last_position_of = [](FnText text, FnText wanted, std::optional<int32_t> end) {
    // A match must lie wholly within the first units up to the end given: "an" in "banana" with 4
    // searches "bana" and gives 2.
    const FnText searched = text.substr(0, fn_count(end.value_or(INT32_MAX)));
    // An empty text would be found at the very end by rfind, so it is ruled out first.
    return wanted.empty() ? 0 : fn_position(searched.rfind(wanted));
};

uint32_t fnPos(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, position_of);
}

uint32_t fnLastPos(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, last_position_of);
}

uint32_t fnMatch(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, [](const char16_t* text, FnText pattern) {
        // The reference points into the thread's list of compiled patterns and holds only until
        // the next pattern is compiled, so it mustn't be kept.
        const std::optional<ShrPattern>& compiled = fn_compiled<shr_pattern_compile>(pattern);
        // An empty text matches nothing, not even a pattern that would allow it, and a pattern
        // that didn't compile counts as no match.
        return *text && !pattern.empty() && compiled && shr_pattern_match(text, *compiled);
    });
}

// --- Case --------------------------------------------------------------------------------------------------

// Double-byte characters and half-width katakana neither begin nor end a word.
static char16_t* capitalize_words(char16_t* text) {
    bool begins_word = true;
    for (char16_t* unit = text; *unit; ++unit) {
        // Skipping leaves begins_word as it was. Plain ASCII is sorted out first, without the two
        // calls.
        if (*unit >= 0x80 && (rt_is_halfwidth_katakana(unit) || rt_is_dbcs_lead_char(unit)))
            continue;
        (begins_word ? rt_wcs_upper_n : rt_wcs_lower_n)(unit, 1);
        // Only a space starts a new word: "o'neil-smith JONES" becomes "O'neil-smith Jones".
        begins_word = *unit == u' ';
    }
    return text;
}

// The change works in place, so it gets a copy and the argument stays as it is. It must return the
// start of that same buffer, since the pointer it returns becomes the new text. If the copy fails,
// the result has a null text.
static uint32_t change_case(COB_THIS* ctx, char16_t* (*change)(char16_t*)) {
    return fn_call(ctx, [&](const char16_t* text) {
        char16_t* copy = ob_dup_string(ctx, text);
        return FnNewText{copy ? change(copy) : nullptr};
    });
}

uint32_t fnUpper(COB_THIS* ctx, uint32_t) {
    return change_case(ctx, rt_wcs_upper);
}

uint32_t fnLower(COB_THIS* ctx, uint32_t) {
    return change_case(ctx, rt_wcs_lower);
}

uint32_t fnWordCap(COB_THIS* ctx, uint32_t) {
    return change_case(ctx, capitalize_words);
}

// --- The short road ----------------------------------------------------------------------------------------

// What String makes of a text, such as one that an ANY holds.
template <bool MAY_BORROW>
static bool same_text(COB_THIS* ctx, const OB_VALUE_SLOT* arguments, uint32_t count, OB_VALUE_SLOT* result) {
    const OBDATA& text = arguments->node;
    if (count != 1 || !rt_holds_text(&text))
        return false;
    // A text that the argument owns is handed on as it is, without a copy; one that it doesn't own
    // is lent or copied, depending on MAY_BORROW.
    const bool is_own = rt_owns_data(&text);
    if (!MAY_BORROW && !is_own)
        return fn_give(ctx, result, FnText(text.text, ot_text_length(ctx, text.text)));
    const auto flags = static_cast<uint16_t>(OB_NEW_POINTER | (is_own ? 0 : OB_BORROWED));
    sf_set(result, text.text, flags, OB_STRING);
    return true;
}

// Functions that aren't in the table, such as fnLen or fnReplace, give null and go the long way.
KX_SHORT_FUNCTION fn_short_on_texts(KX_BUILTIN_FUNCTION function, bool is_used_at_once) {
    if (function == fnString)
        return is_used_at_once ? same_text<true> : same_text<false>;
    struct Entry {
        KX_BUILTIN_FUNCTION function, second_name;
        KX_SHORT_FUNCTION road;
    };
    static const Entry ENTRIES[] = {
        {fnLeft, fnLeftW, fn_short<decltype(left_part)>},
        {fnRight, fnRightW, fn_short<decltype(right_part)>},
        {fnMid, fnMidW, fn_short<decltype(middle_part)>},
        {fnLeftTrim, fnLeftTrimW, fn_short<decltype(trimmed<shr_str_trim_left>)>},
        {fnRightTrim, fnRightTrimW, fn_short<decltype(trimmed<shr_str_trim_right>)>},
        {fnTrim, fnTrimW, fn_short<decltype(trimmed<shr_str_trim>)>},
        {fnPos, fnPosW, fn_short<decltype(position_of)>},
        {fnLastPos, fnLastPosW, fn_short<decltype(last_position_of)>},
    };
    // Both names are compared, so the lookup doesn't depend on the aliases having the same
    // address.
    const auto entry = std::ranges::find_if(ENTRIES, [=](const Entry& each) {
        return each.function == function || each.second_name == function;
    });
    return entry == std::end(ENTRIES) ? nullptr : entry->road;
}

// --- Second names ------------------------------------------------------------------------------------------

[[gnu::alias("fnFill")]] uint32_t fnFillW(COB_THIS*, uint32_t);
// The alias attribute goes by symbol name: the target must be defined in this file, under a name
// that C++ hasn't mangled.
[[gnu::alias("fnLastPos")]] uint32_t fnLastPosW(COB_THIS*, uint32_t);
[[gnu::alias("fnLeft")]] uint32_t fnLeftW(COB_THIS*, uint32_t);
[[gnu::alias("fnLeftTrim")]] uint32_t fnLeftTrimW(COB_THIS*, uint32_t);
[[gnu::alias("fnLen")]] uint32_t fnLenW(COB_THIS*, uint32_t);
[[gnu::alias("fnMatch")]] uint32_t fnMatchW(COB_THIS*, uint32_t);
[[gnu::alias("fnMid")]] uint32_t fnMidW(COB_THIS*, uint32_t);
[[gnu::alias("fnPos")]] uint32_t fnPosW(COB_THIS*, uint32_t);
[[gnu::alias("fnReplace")]] uint32_t fnReplaceW(COB_THIS*, uint32_t);
[[gnu::alias("fnRight")]] uint32_t fnRightW(COB_THIS*, uint32_t);
[[gnu::alias("fnRightTrim")]] uint32_t fnRightTrimW(COB_THIS*, uint32_t);
[[gnu::alias("fnTrim")]] uint32_t fnTrimW(COB_THIS*, uint32_t);
