// P-code written as text.
//
// Instructions end at a line end or a semicolon, and are named as in the opcode table, without SM_. `name:`
// is a label, `line 12` begins a source line, and `#` a remark. An operand is
//     a number, one word; with an L behind it two, the low one first
//     a label, a variable, a built-in type by its keyword, or one of the `symbols`
//     "text", which goes into the routine's pool: the two words of its reference.
// The literal of a PUSH_CONST instruction is written as one operand whatever its type: PUSH_CONST_DEC 2.50,
// PUSH_CONST_LONG -70000, PUSH_CONST_DOUBLE 1e300.
#pragma once

#include "core/symbols/obconst.h"
#include "core/symbols/obsymtab.h"
#include "engine/calls/rtargs.h"
#include "engine/instructions/rtopcodes.h"
#include "kx_group.h"
#include "shr/text/shr_text.h"

#include <algorithm>
#include <map>
#include <stdexcept>
#include <string>
#include <utility>
#include <vector>

using Words = std::vector<uint16_t>;
using Symbols = std::map<std::string, Words>;

// The low word comes first: -70000 is 0xFFFEEE90 and gives 0xEE90, 0xFFFE.
inline Words two_words(uint32_t value) {
    return {static_cast<uint16_t>(value), static_cast<uint16_t>(value >> 16)};
}

// Turns the text into `code` and `lines` within the constructor, in two passes over the same
// statements. The first adds up instruction sizes to place labels and source lines, the second
// emits words, so that a jump can name a label further down. Labels go into a copy of the caller's
// symbols and replace one of the same name. Constants are added to the routine's pool on the way,
// and text that can't be assembled throws std::invalid_argument or what the number conversion
// throws.
class Assembler {
public:
    Words code;
    std::vector<OB_PCODE_LINE> lines;

    Assembler(COB_THIS* ctx, OB_GROUP* group, OB_ROUTINE_ENTRY* routine, const Symbols& symbols,
              const std::string& text)
        : ctx_(ctx), group_(group), routine_(routine), symbols_(symbols) {
        const std::vector<Statement> statements = split(text);
        // Counts bytes, while `code` is indexed by words: after one instruction without operands
        // and one with two operand words, the next label stands at 2 + 6 = 8.
        uint16_t pc = 0;
        for (const Statement& words : statements) {
            if (words[0].back() == ':')
                symbols_[words[0].substr(0, words[0].size() - 1)] = {pc};
            else if (words[0] == "line")
                lines.push_back({static_cast<uint16_t>(std::stoi(words.at(1))), pc});
            else
                pc += static_cast<uint16_t>(2 + 2 * rt_semfun_args_index(opcode_of(words[0])));
        }
        for (const Statement& words : statements) {
            if (words[0].back() != ':' && words[0] != "line")
                add_instruction(words);
        }
    }

private:
    using Statement = std::vector<std::string>;

    // A label is a statement of its own.
    static std::vector<Statement> split(const std::string& text) {
        std::vector<Statement> statements;
        Statement words;
        std::string word;
        bool quoted = false;
        bool remark = false;
        // The added line end closes the last statement. "top: RETURN # done" gives the statements
        // {"top:"} and {"RETURN"}.
        for (const char c : text + '\n') {
            remark = c != '\n' && (remark || (c == '#' && !quoted));
            if (remark)
                continue;
            // The closing quote has already switched `quoted` off when it is reached below, but it
            // is no separator and so is kept like the opening one. Spaces, semicolons and #
            // between the quotes belong to the word.
            quoted ^= c == '"';
            if (quoted || (c != ' ' && c != '\n' && c != ';'))
                word += c;
            if (quoted || std::string_view(" \n;:").find(c) == std::string_view::npos)
                continue;
            if (!word.empty())
                words.push_back(std::exchange(word, {}));
            if (c != ' ' && !words.empty())
                statements.push_back(std::exchange(words, {}));
        }
        return statements;
    }

    static uint16_t opcode_of(const std::string& name) {
        static const auto opcodes = [] {
            std::map<std::string, uint16_t> all;
            // The 3 skips the "SM_" of the table's names. The map is built at the first call and
            // shared by all assemblers.
            for (uint16_t opcode = 0; opcode < RT_OPCODES; ++opcode)
                all[shr_to_utf8(rt_pcode_name_index(opcode) + 3)] = opcode;
            return all;
        }();
        if (!opcodes.contains(name))
            throw std::invalid_argument("no such opcode: " + name);
        return opcodes.at(name);
    }

    void add_instruction(const Statement& words) {
        const uint16_t opcode = opcode_of(words[0]);
        // The size that the first pass assumed for this instruction. Operands that give more or
        // fewer words would shift every label behind them, hence the exception below.
        const size_t end = code.size() + 1 + rt_semfun_args_index(opcode);
        code.push_back(opcode);
        for (size_t i = 1; i < words.size(); ++i) {
            // A symbol goes before a literal, so a PUSH_CONST instruction can also take its
            // operand words from `symbols`.
            const bool is_literal = words.size() == 2 && !symbols_.contains(words[i]);
            const Words more = is_literal ? literal(opcode, words[i]) : operand(words[i]);
            code.insert(code.end(), more.begin(), more.end());
        }
        if (code.size() != end)
            throw std::invalid_argument("wrong number of operand words: " + words[0]);
    }

    template <class T>
    Words pooled(const T& value, OB_CONST_KIND kind) {
        return two_words(ob_add_const_data(ctx_, routine_->pool, &value, kind, 1, sizeof value));
    }

    Words literal(uint16_t opcode, const std::string& word) {
        ShrDecimal decimal;
        switch (opcode) {
        case SM_PUSH_CONST_LONG:
        // Read as 64 bits, so that both -70000 and 4294967295 fit before the cast keeps the low
        // 32. Base 0 also takes 0x for hexadecimal and a leading 0 for octal.
        case SM_PUSH_CONST_ULONG: return two_words(static_cast<uint32_t>(std::stoll(word, nullptr, 0)));
        // The bits of the float stand in the code itself: 1.5 is 0x3FC00000 and gives the words 0,
        // 0x3FC0. Doubles, long longs and decimals go into the pool, and the code has their
        // reference.
        case SM_PUSH_CONST_FLOAT: return two_words(std::bit_cast<uint32_t>(std::stof(word)));
        case SM_PUSH_CONST_DOUBLE: return pooled(std::strtod(word.c_str(), nullptr), OB_CONST_DOUBLE);
        case SM_PUSH_CONST_LONGLONG: return pooled(std::stoll(word, nullptr, 0), OB_CONST_LONGLONG);
        case SM_PUSH_CONST_DEC:
            std::ignore = shr_dec_from_text(&decimal, shr_from_utf8(word).c_str());
            return pooled(decimal, OB_CONST_DECIMAL);
        default: return operand(word);
        }
    }

    Words operand(const std::string& word) {
        if (symbols_.contains(word))
            return symbols_.at(word);
        const std::u16string wide = shr_from_utf8(word);
        if (word[0] == '"')
            return two_words(
                ob_add_const_text(ctx_, routine_->pool, wide.substr(1, wide.size() - 2).c_str()));
        if (word[0] == '-' || std::isdigit(word[0])) {
            const auto number = static_cast<uint32_t>(std::stoll(word, nullptr, 0));
            // The conversion stops at the L by itself. -1 gives the one word 0xFFFF, -1L gives it
            // twice.
            return word.back() == 'L' ? two_words(number) : Words{static_cast<uint16_t>(number)};
        }
        // The first hit counts, so a variable of the routine hides a shared one of the group, and
        // both hide a type's keyword.
        for (const uint32_t id : {ob_looksym_reference(ctx_, &routine_->variables, wide.c_str()),
                                  ob_looksym_reference(ctx_, &group_->shared, wide.c_str()),
                                  uint32_t{ot_type_srch(wide.c_str())}}) {
            if (id != OB_NO_ID)
                return {static_cast<uint16_t>(id)};
        }
        throw std::invalid_argument("no such operand: " + word);
    }

    COB_THIS* ctx_;
    OB_GROUP* group_;
    OB_ROUTINE_ENTRY* routine_;
    Symbols symbols_;
};
