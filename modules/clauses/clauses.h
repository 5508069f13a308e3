// The form that the definitions of Rowboards and pipelines have in common: lines of words, numbers and quoted
// texts. This is no module of its own. It keeps no state, and is compiled into both engines, so that a
// Mistake is never thrown across a border.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <vector>

namespace clauses {

using Text = std::u16string;
using TextView = std::u16string_view;

Text number_text(int64_t number);
Text lowered(TextView text); // ASCII letters only
TextView trimmed(TextView text);
Text in_quotes(TextView text);

// Whatever reads or changes a definition throws this.
struct Mistake {
    Text text;
    uint32_t line = 0;

    Text told() const { return line ? u"line " + number_text(line) + u": " + text : text; }
};

// Takes the pieces of a line from its front. Whatever doesn't find what it asks for throws a Mistake.
class Clauses {
public:
    explicit Clauses(TextView line) : rest_(line) {}

    bool at_end();
    bool skip(TextView word_or_sign);
    void expect(TextView word_or_sign);
    void expect_end();
    bool at_word();

    Text word(); // in lower case
    Text name(); // a word that can stand in an expression
    Text quoted();
    Text word_or_quoted();
    int32_t number(int32_t least, int32_t most);
    TextView up_to(char16_t sign); // The sign is left; one in quotes doesn't count.

private:
    TextView next_piece();

    TextView rest_;
};

// The choice is the word's place in the list.
template <class Choice>
Choice read_choice(Clauses& clauses, std::span<const TextView> words) {
    const Text word = clauses.word();
    for (size_t index = 0; index < words.size(); ++index) {
        if (words[index] == word)
            return static_cast<Choice>(index);
    }
    throw Mistake{u"unknown word '" + word + u"'"};
}

// It goes on as long as a text in it does.
struct SourceLine {
    uint32_t number;
    Text text;
};

// Gives the lines after the first, which must be that word and the version 1. Comments and empty lines are
// left out.
std::vector<SourceLine> lines_after(TextView heading, TextView text);

// A Mistake of `read` gets the line's number.
template <class Read>
void read_line(const SourceLine& line, Read read) {
    try {
        Clauses in(line.text);
        read(in);
    } catch (Mistake& mistake) {
        mistake.line = line.number;
        throw;
    }
}

} // namespace clauses
