/*
 * Cuts the text of a source entry into blocks, judging each line by its first four tokens and the
 * word after its last "end". next_line reduces a line to these; kind_begun_by tells what it would
 * open, is_closed_by whether it ends the open block, and interrupts and begins_script whether it
 * starts a new block although the open one lacks its end. find_blocks drives them in one pass and
 * keeps two vectors in step, the blocks and their lengths in lines of code. Syntax isn't checked
 * here.
 */
#include "compiler/syntax/cm_blocks.h"

#include "compiler/syntax/cm_scanner.h"

#include <algorithm>
#include <array>
#include <optional>

namespace cm {
namespace {

// What tells one line from another, as far as blocks go.
struct Line {
    std::array<Token, 4> first;
    Text closes; // the word after the line's last "end"
    uint32_t last_line = 0;
};

// Blank lines yield nothing, so a Line has at least one token; those past the fourth are still
// read for the sake of closes.
std::optional<Line> next_line(Scanner& scanner) {
    Line line;
    size_t count = 0;
    bool after_end = false;
    for (;;) {
        Token token = scanner.next();
        if (count && (token.kind == Token::End || token.kind == Token::LineEnd)) {
            line.last_line = token.at.line;
            return line;
        }
        if (token.kind == Token::End)
            return std::nullopt;
        if (token.kind == Token::LineEnd)
            continue;
        if (after_end && token.kind == Token::Word)
            line.closes = token.text;
        after_end = token.is(u"end");
        if (count < line.first.size())
            line.first[count++] = std::move(token);
    }
}

std::optional<OB_BLOCK_KIND> kind_begun_by(const Line& line) {
    const auto& [a, b, c, d] = line.first;
    if (a.is(u"forward"))
        return b.is(u"prototypes") ? OB_BLOCK_FORWARD_PROTOTYPES : OB_BLOCK_FORWARD;
    if (a.is(u"namespace") && (b.kind == Token::Word || b.kind == Token::End))
        return OB_BLOCK_NAMESPACE;
    if (a.is_any({u"global", u"shared"}) && b.is(u"variables"))
        return OB_BLOCK_VARIABLES;
    // Must come before the test for a class, which any line that starts with "type" passes.
    if (a.is(u"type") && b.is_any({u"variables", u"prototypes"}))
        return b.is(u"variables") ? OB_BLOCK_INSTANCE_VARIABLES : OB_BLOCK_PROTOTYPES;
    if (a.is(u"type") || (a.is(u"global") && b.is(u"type")))
        return OB_BLOCK_CLASS;
    if (a.is_any({u"event", u"on"}))
        return OB_BLOCK_EVENT;
    const Token& routine = a.is_any({u"global", u"public", u"protected", u"private"}) ? b : a;
    if (routine.is_any({u"function", u"subroutine"}))
        return OB_BLOCK_FUNCTION;
    return std::nullopt;
}

// A script is closed by any of four words; script_block then insists on the right one. Nothing
// closes a continuation.
bool is_closed_by(OB_BLOCK_KIND kind, TextView word) {
    switch (kind) {
    case OB_BLOCK_FORWARD: return word == u"forward";
    case OB_BLOCK_NAMESPACE: return word == u"namespace";
    case OB_BLOCK_CLASS: return word == u"type";
    case OB_BLOCK_VARIABLES:
    case OB_BLOCK_INSTANCE_VARIABLES: return word == u"variables";
    case OB_BLOCK_PROTOTYPES:
    case OB_BLOCK_FORWARD_PROTOTYPES: return word == u"prototypes";
    case OB_BLOCK_EVENT:
    case OB_BLOCK_FUNCTION:
        return word == u"function" || word == u"subroutine" || word == u"event" || word == u"on";
    default: return false;
    }
}

// Whether the line can only be the first of another block, so that the open one lacks its end.
bool interrupts(const Line& line, OB_BLOCK_KIND open) {
    const std::optional<OB_BLOCK_KIND> kind = kind_begun_by(line);
    const auto& [a, b, c, d] = line.first;
    if (!kind || open == OB_BLOCK_CONTINUATION)
        return kind.has_value();
    const bool in_script = open == OB_BLOCK_EVENT || open == OB_BLOCK_FUNCTION;
    switch (*kind) {
    case OB_BLOCK_CLASS: return open != OB_BLOCK_FORWARD;
    case OB_BLOCK_NAMESPACE: return false;
    case OB_BLOCK_EVENT: // a script may call one, and a class declares them
        // "on button.clicked" has the dot as its third token and begins a script wherever it
        // stands; "event clicked()" within a script is a call.
        return (a.is(u"on") && c.is(u".")) ||
               (open != OB_BLOCK_CLASS && (!in_script || b.is(u"type") || c.is_any({u";", u"::"})));
    case OB_BLOCK_FUNCTION:
        // In a script "function f(" is a call, as the third token is the bracket; in "function
        // long f(" that is the name, so a new routine begins.
        return open != OB_BLOCK_PROTOTYPES && open != OB_BLOCK_FORWARD_PROTOTYPES && open != OB_BLOCK_CLASS &&
               !(in_script && a.is(u"function") &&
                 (c.is(u"(") || b.is_any({u"post", u"dynamic", u"static"})));
    default: return true;
    }
}

// A class declares its events in its block. But where a script ends before the class does, the class lacks
// its end, and the last such line before that begins the script.
bool begins_script(const Line& line, Scanner below) {
    const auto begins_routine = [](const Line& tested) {
        const std::optional<OB_BLOCK_KIND> kind = kind_begun_by(tested);
        return kind == OB_BLOCK_EVENT || kind == OB_BLOCK_FUNCTION;
    };
    if (!begins_routine(line))
        return false;
    // The scanner is a copy, so the caller's place stays. With "event a", "event b", "x = 1", "end
    // event" and no "end type" between, the first line meets another routine line and gives false;
    // the second reaches "end event" and gives true.
    std::optional<Line> next = line;
    while (next && !is_closed_by(OB_BLOCK_CLASS, next->closes) &&
           !is_closed_by(OB_BLOCK_EVENT, next->closes)) {
        next = next_line(below);
        if (next && begins_routine(*next))
            return false;
    }
    return next && is_closed_by(OB_BLOCK_EVENT, next->closes);
}

// The numbers of the lines that have more than blanks.
std::vector<uint32_t> written_lines(TextView source) {
    std::vector<uint32_t> lines;
    uint32_t line = 1;
    for (const char16_t unit : source) {
        if (unit == u'\n')
            ++line;
        else if (unit > u' ' && (lines.empty() || lines.back() != line))
            lines.push_back(line);
    }
    return lines;
}

// Routines of one line each before "end prototypes" are prototypes that lack their first line.
void join_prototypes(std::vector<OB_SOURCE_BLOCK>& blocks, std::vector<uint32_t>& lengths) {
    // Three prototypes on lines of their own, with "end prototypes" below, are blocks of 1, 1 and
    // 2 lines: two are dropped, and the first, which keeps its first_line, stands for all.
    while (blocks.size() > 1 && blocks[blocks.size() - 2].kind == OB_BLOCK_FUNCTION &&
           lengths[blocks.size() - 2] == 1) {
        blocks.pop_back();
        lengths.pop_back();
    }
    blocks.back().kind = OB_BLOCK_FORWARD_PROTOTYPES;
}

} // namespace

std::vector<OB_SOURCE_BLOCK> find_blocks(TextView source) {
    const std::vector<uint32_t> written = written_lines(source);
    std::vector<OB_SOURCE_BLOCK> blocks;
    std::vector<uint32_t> lengths; // in lines of code
    Scanner scanner(source, {1, 1});
    bool open = false;
    while (const std::optional<Line> line = next_line(scanner)) {
        if (!open || interrupts(*line, blocks.back().kind) ||
            (blocks.back().kind == OB_BLOCK_CLASS && begins_script(*line, scanner))) {
            const auto first = std::upper_bound(written.begin(), written.end(),
                                                blocks.empty() ? 0 : blocks.back().last_line);
            const uint32_t own = line->first[0].at.line;
            blocks.push_back({kind_begun_by(*line).value_or(OB_BLOCK_CONTINUATION),
                              first == written.end() ? own : std::min(*first, own), 0, 0});
            lengths.push_back(0);
        }
        ++lengths.back();
        // Done before last_line and open are set, so that both go by the block that is left after
        // the joining.
        if (line->closes == u"prototypes" && blocks.back().kind == OB_BLOCK_FUNCTION && lengths.back() == 2)
            join_prototypes(blocks, lengths);
        blocks.back().last_line = line->last_line;
        open = !is_closed_by(blocks.back().kind, line->closes);
    }
    // What is written below the last line of code goes with the last block.
    if (!blocks.empty() && !written.empty())
        blocks.back().last_line = std::max(written.back(), blocks.back().first_line);
    return blocks;
}

} // namespace cm
