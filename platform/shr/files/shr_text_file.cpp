/*
 * Reads and writes encoded text through an open file, and hands back at once whatever a read took
 * beyond its piece. A line read fetches blocks until it finds a line end, then cuts the line to
 * the caller's limit; a character read goes through the byte read and cuts its result. They share
 * the file's position, which also tells whether a byte-order mark can lie ahead.
 */
#include "shr/files/shr_text_file.h"

#include <algorithm>
#include <fcntl.h>

ShrTextFile::Piece ShrTextFile::read_line(size_t most_units) {
    constexpr size_t FIRST_READ = 512;
    std::string bytes;
    // may_grow starts as true so that the loop reads at least once.
    ShrEncoding::LineEnd end = {0, 0, true};
    // With more bytes than that the line is too long, whatever its characters.
    while (end.may_grow && end.offset / ShrEncoding::LONGEST_CHARACTER <= most_units) {
        const size_t had = bytes.size();
        // Asks for as much again as is held, so full reads bring 512, 1024 and then 2048 bytes in
        // all.
        if (!file_.read_some(bytes, std::max(had, FIRST_READ)))
            return {Outcome::Failed, {}};
        // Nothing more came, so what is held is the last line, even without a line end.
        if (bytes.size() == had)
            break;
        end = encoding_.find_line_end(bytes, end.offset);
    }

    const std::string_view mark = encoding_.mark();
    // The position is no further than these bytes are long, so they began at the file's start;
    // elsewhere the same bytes are text.
    const bool has_mark = !mark.empty() && bytes.starts_with(mark) && file_.position() <= std::ssize(bytes);
    const size_t start = has_mark ? mark.size() : 0;
    if (start == bytes.size())
        return {Outcome::End, {}};
    const std::string_view rest = std::string_view(bytes).substr(start);
    const std::string_view line = end.size ? rest.substr(0, end.offset - start) : rest;
    const std::string_view taken = encoding_.prefix(line, INT32_MAX, most_units);
    // A line that was cut leaves its line end for later: with a limit of 4, "abcdef" gives "abcd",
    // while "ef" and the line end go back.
    file_.unread(rest.substr(taken.size() + (taken.size() == line.size() ? end.size : 0)));
    return {Outcome::Read, std::string(taken)};
}

ShrTextFile::Piece ShrTextFile::read_characters(size_t most_bytes) {
    // Reads past the limit so that a character lying across it is seen whole; the cut then falls
    // before it.
    Piece piece = read_bytes(most_bytes + ShrEncoding::LONGEST_CHARACTER, false);
    const size_t size = encoding_.prefix(piece.bytes, most_bytes).size();
    file_.unread(std::string_view(piece.bytes).substr(size));
    piece.bytes.resize(size);
    return piece;
}

ShrTextFile::Piece ShrTextFile::read_bytes(size_t most, bool skips_mark) {
    const size_t start = skips_mark && file_.position() == 0 ? encoding_.mark().size() : 0;
    std::string bytes;
    if (!file_.read(bytes, std::max<size_t>(start + most, 1))) // to ask for none must still tell the end
        return {Outcome::Failed, {}};
    if (bytes.empty())
        return {Outcome::End, {}};
    bytes.erase(0, start);
    // When none were asked for, the one byte read as a test goes back, and Read without bytes says
    // that more is there.
    if (bytes.size() > most)
        file_.unread(std::exchange(bytes, {}));
    return {Outcome::Read, std::move(bytes)};
}

bool ShrTextFile::write(std::string_view bytes, uint32_t extras) {
    if (extras & MARK_AT_START && !encoding_.mark().empty() && is_at_start() &&
        !(appends_ ? file_.write_head(encoding_.mark()) : file_.write(encoding_.mark())))
        return false;
    if (!(extras & LINE_END))
        return file_.write(bytes);
    // In one piece, so that the lines of several writers don't mix.
    return file_.write(std::string(bytes) + encoding_.encode(file_.is_stream() ? u"\n" : u"\r\n"));
}

void ShrTextFile::set_appending(bool appends) {
    // For a stream appends_ stays false, so is_at_start doesn't ask for its size.
    if (file_.is_stream() || appends == appends_)
        return;
    const int flags = fcntl(file_.descriptor(), F_GETFL);
    fcntl(file_.descriptor(), F_SETFL, appends ? flags | O_APPEND : flags & ~O_APPEND);
    appends_ = appends;
}

bool ShrTextFile::is_at_start() {
    // Appended bytes land at the end wherever the position is, so only an empty file counts as its
    // start.
    return (appends_ ? file_.size() : file_.position()) == 0;
}
