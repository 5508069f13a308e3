/*
 * Reads a table file into cases, sources and databases. The first characters of a line decide what
 * it opens or ends, and other lines are added to the text opened last. Two things carry over from
 * line to line: state_, which tells whether a case still waits for its outcome, and text_, the
 * string that plain lines go to. A line out of place throws with the file and the line's number.
 */
#include "table.h"

#include <filesystem>
#include <fstream>
#include <sstream>

namespace {

class Reader {
public:
    explicit Reader(Table& table) : table_(table) {}

    void read() {
        std::ifstream in(table_.file);
        if (!in)
            fail("can't be read");
        for (std::string line; std::getline(in, line);) {
            ++line_;
            take(line);
        }
        // The last case has no successor to notice that its outcome is missing.
        require_outside_case();
    }

private:
    enum class State { Outside, InCase, AfterOutcome };

    // Marks are tested before plain text, so a script line can't begin with one, except "@ ",
    // which counts only while no text is open. A "#" line within a text becomes an empty line,
    // which keeps the line numbers of compiler messages right.
    void take(const std::string& line) {
        if (line.starts_with("? "))
            short_case(line.substr(2));
        else if (line.starts_with("== "))
            begin_case(line.substr(3));
        else if (line.starts_with("-- "))
            begin_source(line.substr(3));
        else if (line.starts_with("=> "))
            outcome(line.substr(3));
        else if (line.starts_with("@ ") && !text_)
            table_.databases.push_back(line.substr(2));
        else if (text_)
            *text_ += (line.starts_with('#') ? "" : line) + '\n';
        else if (!line.empty() && !line.starts_with('#'))
            fail("belongs to no case and no source");
    }

    void short_case(const std::string& line) {
        constexpr std::string_view ARROW = " => ";
        // The last arrow counts, so the script may contain one. "? 1 + 1 => 2" becomes the body
        // "return 1 + 1" with the outcome "2".
        const size_t arrow = line.rfind(ARROW);
        if (arrow == line.npos)
            fail("has no outcome");
        const std::string script = line.substr(0, arrow);
        begin_case(script);
        Source& body = table_.cases.back().body;
        body.text = (script.find("return ") != script.npos ? "" : "return ") + script + '\n';
        // begin_case has assumed a body on the next line, but here it shares the line of the mark.
        body.line = line_;
        outcome(line.substr(arrow + ARROW.size()));
    }

    void begin_case(const std::string& name) {
        require_outside_case();
        // text_ points into a vector's element, which may move when the vector grows. That does no
        // harm because each addition sets text_ anew.
        text_ = &table_.cases.emplace_back(Case{name, line_, {"", "", line_ + 1}, {}, {}}).body.text;
        state_ = State::InCase;
    }

    void begin_source(const std::string& entry) {
        // A source after an outcome belongs to the table, not to the case just ended.
        if (state_ == State::AfterOutcome)
            state_ = State::Outside;
        std::vector<Source>& sources = state_ == State::InCase ? table_.cases.back().sources : table_.sources;
        // "-- a.srd < b.srd" fills the entry a.srd from the file b.srd next to the table. Plain
        // lines that follow are added to its text.
        const size_t arrow = entry.find(" < ");
        text_ = &sources.emplace_back(Source{entry.substr(0, arrow), "", line_ + 1}).text;
        if (arrow == entry.npos)
            return;
        const std::ifstream file(
            std::filesystem::path(table_.file).replace_filename(entry.substr(arrow + 3)));
        if (!file)
            fail("names a file that can't be read");
        *text_ = (std::stringstream() << file.rdbuf()).str();
    }

    void outcome(const std::string& text) {
        // More outcomes may follow the first, as a case with several compiler messages needs.
        if (state_ == State::Outside)
            fail("is the outcome of no case");
        // Blanks at the end are cut off. If there is nothing else, npos + 1 is 0 and the outcome
        // is empty.
        table_.cases.back().expected.push_back(text.substr(0, text.find_last_not_of(' ') + 1));
        text_ = nullptr;
        state_ = State::AfterOutcome;
    }

    void require_outside_case() const {
        if (state_ == State::InCase)
            fail("the case before has no outcome");
    }

    [[noreturn]] void fail(const char* what) const {
        throw std::runtime_error(table_.file + ':' + std::to_string(line_) + ": " + what);
    }

    Table& table_;
    uint32_t line_ = 0;
    State state_ = State::Outside;
    std::string* text_ = nullptr; // that plain lines go to
};

} // namespace

Table::Table(const std::string& path) : file(path) {
    // The reader opens the path in file, which is set by then.
    Reader(*this).read();
}
