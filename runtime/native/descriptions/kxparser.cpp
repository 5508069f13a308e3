/*
 * Turns the text of a class description into a list of classes with their routines, or into a
 * message about the first fault. Parser::parse() cuts the text into lines and hands those that
 * aren't empty to command(), which picks a rule by the first word; `block_` tells which commands
 * may follow. The rules pull tokens through next(), which leaves the last one in `token_` for the
 * messages, and they look ahead on a copy of `line_`. Routines go to the entry behind `current_`,
 * so a class line or global function must set it first. The import dialect makes further checks.
 */
#include "h/obhost.h"
#include "native/descriptions/kxdescription.h"
#include "shr/text/shr_format.h"
#include "shr/text/shr_text.h"
#include "shr/values/shr_scan.h"

#include <set>

namespace {

using TextView = std::u16string_view;

// --- Tokens ------------------------------------------------------------------------------------------------

// Keywords, signs and the line's end are of the fixed kind, and known by their text.
struct Token {
    // Other is a word that fits no other kind, such as a name of more than 40 characters or one
    // that begins with a digit. No rule takes it, so it ends in a message.
    enum Kind { Other, Identifier, Number, Fixed };

    Kind kind;
    std::u16string text; // as messages show it

    bool is(TextView fixed) const { return kind == Fixed && text == fixed; }
};

constexpr char16_t END_OF_LINE[] = u"<EOL>";

// The word must be in lower case and not empty, as Line::next() makes it.
Token::Kind kind_of(TextView word) {
    constexpr TextView KEYWORDS[] = {u"class",   u"function", u"subroutine", u"event", u"end",
                                     u"ref",     u"readonly", u"to",         u"from",  u"globalfunctions",
                                     u"forward", u"type"};
    constexpr size_t LONGEST_NAME = 40;
    constexpr TextView DIGITS = u"0123456789";
    constexpr TextView IN_NAMES = u"_abcdefghijklmnopqrstuvwxyz0123456789-$#%";
    // Digits and the signs after them may stand in a name but not begin it: `a-1` is a name, `1a`
    // and `-a` are not.
    constexpr TextView FIRST_IN_NAMES = IN_NAMES.substr(0, IN_NAMES.find(u'0'));
    // Keywords are tried first, so `type` or `from` can't name a class or a routine.
    if (std::ranges::count(KEYWORDS, word))
        return Token::Fixed;
    if (word.find_first_not_of(DIGITS) == word.npos)
        return Token::Number;
    const bool is_name = word.size() <= LONGEST_NAME && FIRST_IN_NAMES.find(word[0]) != word.npos &&
                         word.find_first_not_of(IN_NAMES) == word.npos;
    return is_name ? Token::Identifier : Token::Other;
}

// A copy of it looks ahead.
struct Line {
    TextView rest;

    Token next() {
        rest.remove_prefix(std::min(rest.find_first_not_of(u" \t"), rest.size()));
        if (rest.empty())
            return {Token::Fixed, END_OF_LINE};
        // A separator at the very start gives length 0; that one character is then the whole word.
        // `a[3]` yields `a`, `<[>`, `3`, `<]>`, and `<EOL>` at each further call.
        const size_t length = std::min(rest.find_first_of(u" \t()[],"), rest.size());
        std::u16string word(rest.substr(0, std::max<size_t>(length, 1)));
        rest.remove_prefix(word.size());
        if (!length)
            return {Token::Fixed, u"<" + word + u">"};
        std::ranges::transform(word, word.begin(), shr_lower_ascii);
        return {kind_of(word), word};
    }
};

// --- The grammar -------------------------------------------------------------------------------------------

// Each rule answers false at the first fault.
class Parser {
public:
    explicit Parser(ObVexaDialect dialect) : imports_(dialect == ObVexaDialect::Import) {}

    // A Parser serves for one text, since the result is moved out at the end. After a fault the
    // classes read so far are still in it.
    ObVexaDllDT parse(TextView text) {
        result_.is_valid = true;
        while (!text.empty() && result_.is_valid) {
            TextView line = text.substr(0, text.find(u'\n'));
            // The last line may lack its line break; without std::min the prefix would then be
            // longer than the text.
            text.remove_prefix(std::min(line.size() + 1, text.size()));
            if (line.ends_with(u'\r'))
                line.remove_suffix(1);
            // Empty lines count too, so that the number in a message fits the text.
            ++line_number_;
            line_ = {line};
            result_.is_valid = line.empty() || command();
        }
        return std::move(result_);
    }

private:
    enum class Block { None, Forward, Class, Functions };

    const Token& next() { return token_ = line_.next(); }

    bool fail(const char16_t* format, const std::u16string& subject) {
        result_.message = shr_format(format, subject.c_str(), line_number_);
        return false;
    }
    bool unexpected(const char16_t* expected) {
        result_.message = shr_format(u"Command syntax error at line %d. Found '%s', expected '%s'\n",
                                     line_number_, token_.text.c_str(), expected);
        return false;
    }
    // `expected` is the wording for the message where it differs from the token itself.
    bool expect(const char16_t* fixed, const char16_t* expected = nullptr) {
        return next().is(fixed) || unexpected(expected ? expected : fixed);
    }
    bool expect_name(std::u16string* name, const char16_t* expected = u"<word>") {
        *name = next().text;
        return token_.kind == Token::Identifier || unexpected(expected);
    }

    bool command() {
        const Token first = next();
        // These three words may stand outside a block, and their rules judge for themselves which
        // block is open. The commands further down need an open one.
        if (first.is(u"class"))
            return class_line();
        if (first.is(u"globalfunctions"))
            return open_block(Block::Functions, u"globalfunctons");
        if (first.is(u"forward"))
            return open_block(Block::Forward, u"forward");
        if (block_ == Block::None)
            return unexpected(u"<class or globalfunctions or forward>");
        if (first.is(u"function") || first.is(u"subroutine") || first.is(u"event"))
            return routine_line(first);
        return first.is(u"end") ? end_line() : unexpected(u"<start of command>");
    }

    bool open_block(Block block, const char16_t* expected) {
        // The new block is set even if another was open. That has no effect, because parse() stops
        // at the first false.
        if (std::exchange(block_, block) != Block::None)
            return unexpected(expected);
        return expect(END_OF_LINE, u"EOL");
    }

    bool end_line() {
        const Token word = next();
        if (!word.is(u"class") && !word.is(u"forward") && !word.is(u"globalfunctions"))
            return unexpected(u"forward or class or globalfunctions");
        // command() lets no `end` through while no block is open, so what is neither Class nor
        // Forward here is Functions. `end class` in a forward block fails, with `forward` as the
        // expected word.
        const Block block = std::exchange(block_, Block::None);
        const char16_t* open = block == Block::Class     ? u"class"
                               : block == Block::Forward ? u"forward"
                                                         : u"globalfunctions";
        return word.is(open) ? expect(END_OF_LINE, u"<new line>") : unexpected(open);
    }

    // What has the same library entry is the same class.
    ObVexaClassDT* find_class(const ObVexaClassDT& wanted) {
        const auto found = std::ranges::find_if(result_.classes, [&](const ObVexaClassDT& type) {
            return type.name == wanted.name && type.isFunction() == wanted.isFunction();
        });
        return found == result_.classes.end() ? nullptr : &*found;
    }

    void declare(ObVexaClassDT type) {
        // An earlier entry is overwritten in place: it keeps its position in the list but loses
        // its routines. Entries are added nowhere else, and `current_` is set anew here, so it
        // isn't left at an old place when the list grows.
        ObVexaClassDT* earlier = find_class(type);
        current_ = earlier ? &(*earlier = std::move(type)) : &result_.classes.emplace_back(std::move(type));
    }

    bool class_line() {
        if (block_ == Block::Class || block_ == Block::Functions)
            return unexpected(u"class");
        const bool is_forward = block_ == Block::Forward;
        ObVexaClassDT type;
        if (!expect_name(&type.name) || !expect(u"from", u"<from>") ||
            !expect_name(&type.ancestor, u"<super class>") ||
            !expect(END_OF_LINE, is_forward ? u"<newLine>" : END_OF_LINE))
            return false;
        // Only classes with a block of their own are recorded here, because a forward line for the
        // same class is no duplicate.
        if (!is_forward && !described_.insert(type.name).second)
            return fail(u"Duplicate class:%s in line:%d\n", type.name);
        // A forward line for a known class changes nothing; it would otherwise wipe the routines
        // that an earlier block gave it.
        if (!is_forward || !find_class(type))
            declare(std::move(type));
        if (!is_forward)
            block_ = Block::Class;
        return true;
    }

    bool routine_line(const Token& keyword) {
        // A globalfunctions block takes functions alone; subroutines and events in it are refused.
        const bool is_global = block_ == Block::Functions && keyword.is(u"function");
        if (block_ != Block::Class && !is_global)
            return fail(u"Found %s in line:%d, Not in correct status", keyword.text);
        ObVexaRoutineDT routine;
        routine.is_event = keyword.is(u"event");
        // `event opened token` names a system event and has no return type. In `event long
        // opened()` a bracket follows the second name, so `long` is the type.
        Line ahead = line_;
        const bool is_bound = routine.is_event && ahead.next().kind == Token::Identifier &&
                              ahead.next().kind == Token::Identifier && ahead.next().is(END_OF_LINE);
        const bool has_type = !is_bound && !keyword.is(u"subroutine");
        if ((has_type && !expect_name(&routine.return_type)) || !expect_name(&routine.name))
            return false;
        // The text after the name is kept as written, in its own case, since the class source
        // repeats it.
        routine.rest = line_.rest;
        // `void` becomes an empty type, which the class source declares without one. Another
        // return type comes first in `types`, ahead of those of the parameters.
        if (routine.return_type == u"void")
            routine.return_type.clear();
        else if (has_type)
            routine.types.push_back(routine.return_type);

        // An event gets this far only in a class block, so `current_` is set. Functions of the
        // same name pass, as their parameters may differ.
        if (routine.is_event && std::ranges::count(current_->routines, routine.name, &ObVexaRoutineDT::name))
            return fail(u"Duplicate event:%s in line:%d\n", routine.name);
        const ObVexaClassDT function = {routine.name, u"function_object", {}};
        // Outside the import dialect a repeated global function replaces the earlier one in
        // declare().
        if (imports_ && is_global && find_class(function))
            return fail(u"Duplicate global function:%s in line:%d\n", routine.name);
        if (imports_ && !(is_bound ? system_event() : parameters(&routine)))
            return false;
        if (is_global)
            declare(function);
        current_->routines.push_back(std::move(routine));
        return true;
    }

    bool system_event() {
        return FN_SysEvtSrch(next().text.c_str()) != FN_NO_EVENT ||
               fail(u"Invalid event token name:%s in line:%d\n", token_.text);
    }

    bool parameters(ObVexaRoutineDT* routine) {
        if (!expect(u"<(>"))
            return false;
        // For `()` the closing sign is read here and the loop doesn't run. A comma needs a
        // parameter after it: in `(long a, )` parameter() finds `<)>` in place of a type name.
        if (Line(line_).next().is(u"<)>"))
            next();
        while (!token_.is(u"<)>")) {
            if (!parameter(routine))
                return false;
            if (!token_.is(u"<,>") && !token_.is(u"<)>"))
                return unexpected(u"<,or)>");
        }
        return expect(END_OF_LINE);
    }

    // A parameter and what is built of it end with the token that follows.
    bool parameter(ObVexaRoutineDT* routine) {
        // The word is skipped here but stays in the routine's `rest`.
        if (const Token passing = Line(line_).next(); passing.is(u"ref") || passing.is(u"readonly"))
            next();
        std::u16string name;
        if (!expect_name(&routine->types.emplace_back()) || !expect_name(&name))
            return false;
        if (!next().is(u"<[>"))
            return true;
        // `a[]` has no dimensions, while `a[3, 1 to 5]` goes through dimension() twice.
        if (Line(line_).next().is(u"<]>"))
            next();
        while (!token_.is(u"<]>")) {
            if (!dimension())
                return false;
            if (!token_.is(u"<,>") && !token_.is(u"<]>"))
                return unexpected(u"<]>");
        }
        next();
        return true;
    }

    bool dimension() {
        if (next().kind != Token::Number)
            return unexpected(u"<number>");
        // A lone number must be at least 1, so `[0]` fails. With `to` the second may equal the
        // first but not be less: `[3 to 3]` passes, `[5 to 3]` fails.
        const int64_t first = shr_text_to_longlong(token_.text);
        if (!Line(line_).next().is(u"to")) {
            if (first < 1)
                return unexpected(u"<greater number>");
        } else {
            next();
            if (next().kind != Token::Number)
                return unexpected(u"<number>");
            if (shr_text_to_longlong(token_.text) < first)
                return unexpected(u"<greater number>");
        }
        next();
        return true;
    }

    const bool imports_;
    ObVexaDllDT result_;
    // The entry that takes the routines; null until declare() has run.
    ObVexaClassDT* current_ = nullptr;
    std::set<std::u16string> described_; // the names of the classes that had a block of their own
    Block block_ = Block::None;
    uint32_t line_number_ = 0;
    Line line_;
    Token token_ = {};
};

} // namespace

ObVexaDllDT ob_parse_description(std::u16string_view text, ObVexaDialect dialect) {
    return Parser(dialect).parse(text);
}
