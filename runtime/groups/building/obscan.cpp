/*
 * Cuts source text into blocks and reads the heads of routine declarations. For the blocks, the
 * scanner pulls characters through a reader that shares a thread-local view, and answers with line
 * ranges; ob_split_source_blocks then turns these into offsets and texts in one forward pass.
 * Apart from that, prototypes and name checks work on a routine's text once its leading comments
 * are skipped. The name scanners move a position that the caller holds, and stop at the end of the
 * text.
 */
#include "groups/building/obscan.h"

#include "classes/instances/obcreate.h"
#include "classes/sources/obscript.h"
#include "kx_log.h"
#include "shr/text/shr_names.h"

#include <algorithm>

namespace {

// What the scanner has yet to read. Its reader takes no arguments, so each thread has one of these.
thread_local std::u16string_view unscanned;

uint32_t ob_source_getch() {
    if (unscanned.empty())
        return 0;
    const char16_t character = unscanned.front();
    unscanned.remove_prefix(1);
    return character;
}

// Past the end this gives 0, which is what stops the scanning loops.
char16_t at(std::u16string_view text, size_t position) {
    return position < text.size() ? text[position] : u'\0';
}

// The position behind the next `mark`, or the end.
size_t behind(std::u16string_view text, std::u16string_view mark, size_t position) {
    // In "a)b" the mark ")" is found at 1, so the answer is 2. Without a mark it is the size, so
    // an unclosed comment takes all the rest.
    const size_t found = text.find(mark, position);
    return found == text.npos ? text.size() : found + mark.size();
}

// A routine's text without the comments before it.
std::u16string_view from_declaration(std::u16string_view text) {
    for (;;) {
        text.remove_prefix(std::min(text.find_first_not_of(u" \t\r\n"), text.size()));
        if (text.starts_with(u"//"))
            text.remove_prefix(behind(text, u"\n", 2));
        else if (text.starts_with(u"/*"))
            text.remove_prefix(behind(text, u"*/", 2));
        else
            return text;
    }
}

// Through the arguments and what the function throws.
std::u16string_view function_declaration(std::u16string_view routine) {
    constexpr std::u16string_view THROWS = u"THROWS";
    const std::u16string_view text = from_declaration(routine);
    size_t position = behind(text, u")", 0);
    // Line ends aren't blanks here, so THROWS is only recognised on the line where the arguments
    // close.
    ob_skip_blanks(text, &position);
    if (shr_names_equal(text.substr(position, THROWS.size()), THROWS)) {
        position += THROWS.size();
        ob_scan_qualified_name(text, &position);
        // ob_scan_qualified_name also skips the blanks behind a name, so a comma is seen here even
        // in "throws e1 , e2".
        while (at(text, position) == u',') {
            ++position;
            ob_scan_qualified_name(text, &position);
        }
    }
    return text.substr(0, position);
}

} // namespace

// --- Blocks ------------------------------------------------------------------------------------------------

OB_SCANNED_SOURCE ob_scan_source_blocks(COB_THIS* ctx, std::u16string_view text) {
    // Zeros at the end are cut off. If there is nothing else, find_last_not_of gives npos, and
    // npos + 1 wraps to 0, which leaves an empty text.
    text = text.substr(0, text.find_last_not_of(u'\0') + 1);
    // The scanner would take a zero for the end, and the next save would lose all behind it.
    OB_SCANNER* scanner = text.find(u'\0') == text.npos ? ob_cm_scn_init(ctx) : nullptr;
    unscanned = text;
    const bool scanned = scanner && ob_cm_scn_source(ctx, scanner, ob_source_getch) == 1;
    // The view points into the caller's text and must not outlast this call.
    unscanned = {};
    if (!scanned) {
        kx_log(ctx, OB_LOG_ERRORS, u"Error scanning object source\n");
        return {};
    }
    OB_SCANNED_SOURCE source = {scanner->blocks, {}};
    source.texts = ob_split_source_blocks(source.blocks, text);
    // If the lines don't fit the text, the blocks are dropped too, so a result has as many texts
    // as blocks.
    return source.texts.empty() ? OB_SCANNED_SOURCE() : source;
}

std::vector<std::u16string> ob_split_source_blocks(std::span<OB_SOURCE_BLOCK> blocks,
                                                   std::u16string_view text) {
    // Position and line only move forward, so blocks must come in ascending order without overlap.
    // With "a\nb\nc" and the blocks 1-2 and 3-3, the first starts at 0 and ends at 4, the second
    // is "c" from 4 to 5.
    size_t position = 0;
    uint64_t line = 1; // that begins there
    const auto go_to = [&](uint64_t wanted) {
        for (; line < wanted && position < text.size(); ++line)
            position = behind(text, u"\n", position);
        return line == wanted;
    };
    std::vector<std::u16string> texts;
    for (OB_SOURCE_BLOCK& block : blocks) {
        if (block.last_line < block.first_line || !go_to(block.first_line))
            return {};
        block.start = static_cast<uint32_t>(position);
        // The result is ignored: a last line beyond the text takes what there is. Widening before
        // the addition keeps the sum from wrapping.
        go_to(uint64_t{block.last_line} + 1);
        if (position == block.start)
            return {};
        texts.emplace_back(text.substr(block.start, position - block.start));
    }
    return texts;
}

// --- Declarations ------------------------------------------------------------------------------------------

bool ob_build_prototype_section(COB_THIS* ctx, OB_GROUP* group, OB_TYPE_DESCRIPT* type) {
    std::u16string section;
    for (const OB_NAMED_ROUTINE& named : ob_named_routines(type)) {
        const std::u16string_view text = ob_text_of(named.routine);
        if (!named.prototype->is_event() && !text.empty())
            section.append(function_declaration(text)).append(u"\r\n");
    }
    if (!section.empty())
        section = u"forward prototypes\r\n" + section + u"end prototypes\r\n";
    // An empty section is kept as well, so that it replaces the prototypes of a class that no
    // longer has script functions.
    return ob_keep_class_text(ctx, group, type, OB_CLASS_TEXT::ForwardPrototypes, section);
}

bool ob_text_declares(std::u16string_view routine, std::u16string_view name) {
    std::u16string_view head = from_declaration(routine);
    head = head.substr(0, head.find_first_of(u"(;\n"));
    // Whole words are compared: in "function integer of_sum (" the name of_sum matches, but sum
    // does not. The increment steps over the character that ended the word.
    for (size_t position = 0; position < head.size(); ++position) {
        const size_t begin = position;
        ob_scan_identifier(head, &position);
        if (shr_names_equal(head.substr(begin, position - begin), name))
            return true;
    }
    return false;
}

// --- Names -------------------------------------------------------------------------------------------------

char16_t ob_skip_blanks(std::u16string_view text, size_t* position) {
    *position = std::min(text.find_first_not_of(u" \t", *position), text.size());
    return at(text, *position);
}

bool ob_is_ident_char(char16_t character) {
    // A dash belongs to the name, so "a-b" is scanned as one identifier.
    return shr_is_script_name_unit(character) || character == u'-';
}

void ob_scan_identifier(std::u16string_view text, size_t* position) {
    while (ob_is_ident_char(at(text, *position)))
        ++*position;
}

void ob_scan_qualified_name(std::u16string_view text, size_t* position) {
    ob_skip_blanks(text, position);
    ob_scan_identifier(text, position);
    // The mark has to follow the outer name directly; in "a `b" the scan stops before it.
    if (at(text, *position) == u'`') {
        ++*position;
        ob_scan_identifier(text, position);
    }
    ob_skip_blanks(text, position);
}
