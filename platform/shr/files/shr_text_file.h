// An open file with the encoding of its text. Nothing is read ahead or held back: between calls the position
// is the system's, and what is written is there for others. Streams get no byte-order mark, and their lines
// end with LF alone.
#pragma once

#include "os/os_file.h"
#include "shr/text/shr_encoding.h"

class ShrTextFile {
public:
    ShrTextFile(OsFile file, ShrEncoding encoding) : file_(std::move(file)), encoding_(encoding) {}

    OsFile& file() { return file_; }
    ShrEncoding encoding() const { return encoding_; }

    enum class Outcome { Read, End, Failed };
    struct Piece {
        Outcome outcome;
        std::string bytes;
    };
    // Without its line end, and the first one without the mark. The rest of a longer line is the next line.
    Piece read_line(size_t most_units);
    Piece read_characters(size_t most_bytes); // whole ones
    Piece read_bytes(size_t most, bool skips_mark);

    enum Extras : uint32_t { PLAIN = 0, MARK_AT_START = 1, LINE_END = 2 };
    [[nodiscard]] bool write(std::string_view bytes, uint32_t extras);

    // While it appends, each write goes to what is then the end of the file, whoever else has written there.
    // Of a stream that is true anyway.
    void set_appending(bool appends);

private:
    bool is_at_start();

    OsFile file_;
    ShrEncoding encoding_;
    bool appends_ = false;
};
