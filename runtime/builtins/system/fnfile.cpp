// Files that scripts open and then name by a number. Those of the standard streams, "/dev/stdout" and its
// kin, are how an application without windows talks: their text is UTF-8 unless it says otherwise.
#include "builtins/system/fnfile.h"

#include "engine/calls/fncall.h"
#include "host/descriptors/fntask.h"
#include "numbers/enums.h"
#include "numbers/errors.h"
#include "shr/files/shr_file.h"
#include "shr/files/shr_text_file.h"
#include "shr/text/shr_text.h"

#include <algorithm>
#include <filesystem>

namespace {

using Mode = enums::filemode;
using Access = enums::fileaccess;
using Lock = enums::filelock;
using WriteMode = enums::writemode;

constexpr int16_t FAILED = -1;
constexpr int16_t END_OF_FILE = -100;
constexpr size_t SHORT_LIMIT = 32765; // of FileRead and FileWrite, whose results have 16 bits

struct File : ShrTextFile {
    Mode mode;
    Access access;
};

} // namespace

struct FN_FILE_TABLE {
    std::vector<std::optional<File>> files; // by number, from 1
};

namespace {

// --- Numbers -----------------------------------------------------------------------------------------------

std::optional<File>* find_place(COB_THIS* ctx, int32_t number) {
    FN_FILE_TABLE* table = ctx->taskinfo ? ctx->taskinfo->files.get() : nullptr;
    return table && number > 0 && number <= std::ssize(table->files) ? &table->files[number - 1] : nullptr;
}

File* find_file(COB_THIS* ctx, int32_t number) {
    std::optional<File>* place = find_place(ctx, number);
    return place && *place ? &**place : nullptr;
}

File* find_file(COB_THIS* ctx, int32_t number, Access access) {
    File* file = find_file(ctx, number);
    return file && file->access == access ? file : nullptr;
}

// The lowest one; it has its place afterwards.
int16_t free_number(COB_THIS* ctx) {
    if (!ctx->taskinfo)
        return FAILED;
    if (!ctx->taskinfo->files)
        ctx->taskinfo->files = std::make_shared<FN_FILE_TABLE>();
    auto& files = ctx->taskinfo->files->files;
    const auto index = std::ranges::find(files, false, &std::optional<File>::has_value) - files.begin();
    if (index == INT16_MAX)
        return FAILED;
    if (index == std::ssize(files))
        files.emplace_back();
    return static_cast<int16_t>(index + 1);
}

// --- Opening -----------------------------------------------------------------------------------------------

ShrEncoding encoding_of(const std::string& path) {
    return os_is_stream(path) ? ShrEncoding::UTF8
                              : ShrEncoding::marked_in(os_file_head(path, ShrEncoding::LONGEST_MARK));
}

int16_t open_file(COB_THIS* ctx, FnText name, std::optional<Mode> given_mode,
                  std::optional<Access> given_access, std::optional<Lock> given_lock,
                  std::optional<WriteMode> write_mode, std::optional<ShrEncoding::Kind> given_encoding) {
    constexpr OsAccess DENIED[] = {OS_READ_WRITE, OS_READ, OS_WRITE, OS_NO_ACCESS}; // by lock
    const Mode mode = given_mode.value_or(Mode::linemode);
    const Access access = given_access.value_or(Access::read);
    const Lock lock = given_lock.value_or(Lock::lockreadwrite);
    const int16_t number = free_number(ctx);
    const ShrOpened resolved = shr_open_file(name, SHR_OPEN_RESOLVE);
    if (mode > Mode::textmode || access > Access::write || lock > Lock::shared ||
        write_mode > WriteMode::replace || number == FAILED || !resolved)
        return FAILED;

    const ShrEncoding present = encoding_of(resolved.path);
    const ShrEncoding encoding = given_encoding.value_or(present.kind());
    if (std::error_code error; encoding.kind() != present.kind() && !os_is_stream(resolved.path) &&
                               std::filesystem::exists(resolved.path, error))
        return FAILED;

    const bool writes = access == Access::write;
    const bool replaces = writes && write_mode == WriteMode::replace;
    const OsCreation creation = replaces ? OsCreation::Anew
                                : writes ? OsCreation::IfMissing
                                         : OsCreation::Never;
    File file = {{OsFile(), encoding}, mode, access};
    if (file.file().open(resolved.path, writes ? OS_WRITE : OS_READ, DENIED[static_cast<size_t>(lock)],
                         creation) != OsError::None)
        return FAILED;
    if (writes)
        file.file().seek(0, OsOrigin::End);
    file.set_appending(writes && !replaces);
    if (replaces && mode != Mode::streammode && !file.write("", File::MARK_AT_START))
        return FAILED;
    find_place(ctx, number)->emplace(std::move(file));
    return number;
}

// --- Reading -----------------------------------------------------------------------------------------------

constexpr char16_t NO_MEMORY[] = u"メモリが足りません。";
constexpr char16_t NO_MEMORY_FOR_BLOB[] = u",Memory is not enough!";
constexpr char16_t NOT_UTF8[] = u"UTF8 から UTF16LE への変換が失敗しました。";

int16_t fail_with(COB_THIS* ctx, const char16_t* reason) {
    _rt_formatted_error(ctx, errors::system_function_failed, reason);
    return FAILED;
}

bool takes_text(const FnRef& variable) {
    return variable.value().type() == OB_STRING;
}

// The count of its bytes, END_OF_FILE or FAILED.
int32_t store(COB_THIS* ctx, const File::Piece& piece, ShrEncoding encoding, const FnRef& variable) {
    if (piece.outcome != File::Outcome::Read)
        return piece.outcome == File::Outcome::End ? END_OF_FILE : FAILED;
    const auto count = static_cast<int32_t>(piece.bytes.size());
    if (!takes_text(variable)) {
        const FnNewBlob blob = fn_new_blob(ctx, piece.bytes);
        return !blob.blob ? fail_with(ctx, NO_MEMORY_FOR_BLOB) : variable.set(blob) ? count : FAILED;
    }
    const FnBytes bytes = encoding.without_mark(piece.bytes);
    const std::optional<std::u16string> decoded =
        encoding.kind() == ShrEncoding::UTF8 ? shr_bytes_to_wide(bytes, SHR_UTF8) : encoding.decode(bytes);
    if (!decoded)
        return fail_with(ctx, NOT_UTF8);
    const FnNewText text = fn_join(ctx, {decoded->c_str()});
    return !text.text ? fail_with(ctx, NO_MEMORY) : variable.set(text) ? count : FAILED;
}

int16_t read_short(COB_THIS* ctx, int16_t number, FnRef variable) {
    File* file = find_file(ctx, number, Access::read);
    const bool is_text = takes_text(variable);
    if (!file || file->mode == Mode::textmode || (file->mode == Mode::linemode && !is_text))
        return FAILED;
    File::Piece piece = file->mode == Mode::linemode ? file->read_line(SHORT_LIMIT)
                        : is_text                    ? file->read_characters(SHORT_LIMIT)
                                                     : file->read_bytes(SHORT_LIMIT, false);
    const ShrEncoding encoding = file->encoding();
    if (is_text && encoding.kind() == ShrEncoding::UTF8) // that of UTF-16 is counted
        piece.bytes = std::string(encoding.without_mark(piece.bytes));
    return static_cast<int16_t>(std::min<int32_t>(store(ctx, piece, encoding, variable), SHORT_LIMIT));
}

int32_t read_long(COB_THIS* ctx, int16_t number, FnRef variable, std::optional<uint32_t> most) try {
    File* file = find_file(ctx, number, Access::read);
    if (!file || most > uint32_t{INT32_MAX} ||
        file->mode == (takes_text(variable) ? Mode::streammode : Mode::linemode))
        return FAILED;
    const File::Piece piece = file->mode == Mode::linemode
                                  ? file->read_line(INT32_MAX)
                                  : file->read_bytes(most.value_or(INT32_MAX), file->mode == Mode::textmode);
    if (file->mode == Mode::linemode && piece.outcome == File::Outcome::End)
        variable.set(FnText());
    return store(ctx, piece, file->encoding(), variable);
} catch (const std::bad_alloc&) {
    return fail_with(ctx, NO_MEMORY);
}

// --- Writing -----------------------------------------------------------------------------------------------

// The count of the data's own bytes.
int32_t write_data(File& file, FnValue data, size_t most, uint32_t extras) {
    const auto write = [&](FnBytes bytes) {
        return file.write(bytes, extras) ? static_cast<int32_t>(bytes.size()) : FAILED;
    };
    if (data.type() != OB_STRING)
        return file.mode == Mode::linemode ? FAILED : write(data.as<FnBytes>().substr(0, most));
    if (file.mode == Mode::linemode)
        extras |= File::LINE_END;
    const ShrEncoding encoding = file.encoding();
    return encoding.is_known() ? write(encoding.prefix(encoding.encode(data.as<FnText>()), most)) : FAILED;
}

int16_t write_short(COB_THIS* ctx, int16_t number, FnValue data) {
    File* file = find_file(ctx, number, Access::write);
    if (!file || file->mode == Mode::textmode)
        return FAILED;
    return static_cast<int16_t>(
        write_data(*file, data, SHORT_LIMIT, data.type() == OB_STRING ? File::MARK_AT_START : File::PLAIN));
}

int32_t write_long(COB_THIS* ctx, int16_t number, FnValue data, std::optional<uint32_t> most) {
    File* file = find_file(ctx, number, Access::write);
    if (!file || most > uint32_t{INT32_MAX} || (file->mode == Mode::streammode && data.type() == OB_STRING))
        return FAILED;
    return write_data(*file, data, most.value_or(INT32_MAX),
                      file->mode == Mode::streammode ? File::PLAIN : File::MARK_AT_START);
}

// --- Positions ---------------------------------------------------------------------------------------------

// In text they count from the end of the byte-order mark.
template <class Position>
Position seek(COB_THIS* ctx, int16_t number, Position distance, std::optional<OsOrigin> given_origin) {
    File* file = find_file(ctx, number);
    if (!file)
        return FAILED;
    const OsOrigin origin = given_origin.value_or(OsOrigin::Beginning);
    const int64_t start = file->mode == Mode::streammode ? 0 : std::ssize(file->encoding().mark());
    int64_t offset;
    if (__builtin_add_overflow(distance, origin == OsOrigin::Beginning ? start : 0, &offset))
        return FAILED;
    if (distance != 0 || origin != OsOrigin::Current) // Else the script only asks where it is.
        file->set_appending(file->access == Access::write && distance == 0 && origin == OsOrigin::End);
    const int64_t position = file->file().seek(offset, origin);
    return position >= 0 && std::in_range<Position>(position - start)
               ? static_cast<Position>(position - start)
               : FAILED;
}

} // namespace

uint32_t fnFileOpen(COB_THIS* ctx, uint32_t) {
    return fn_call_outside(ctx, u"FileOpen", open_file);
}

uint32_t fnFileRead(COB_THIS* ctx, uint32_t) {
    return fn_call_outside(ctx, u"FileRead", read_short);
}

uint32_t fnFileReadEx(COB_THIS* ctx, uint32_t) {
    return fn_call_outside(ctx, u"FileRead", read_long);
}

uint32_t fnFileWrite(COB_THIS* ctx, uint32_t) {
    return fn_call_outside(ctx, u"FileWrite", write_short);
}

uint32_t fnFileWriteEx(COB_THIS* ctx, uint32_t) {
    return fn_call_outside(ctx, u"FileWrite", write_long);
}

uint32_t fnFileSeek(COB_THIS* ctx, uint32_t) {
    return fn_call_outside(ctx, u"FileSeek", seek<int32_t>);
}

uint32_t fnFileSeek64(COB_THIS* ctx, uint32_t) {
    return fn_call_outside(ctx, u"FileSeek", seek<int64_t>);
}

uint32_t fnFileClose(COB_THIS* ctx, uint32_t) {
    return fn_call_outside(ctx, u"FileClose", [&](int16_t number) -> int16_t {
        File* file = find_file(ctx, number);
        if (!file)
            return FAILED;
        const bool closed = file->file().close();
        find_place(ctx, number)->reset();
        return closed ? 1 : FAILED;
    });
}

uint32_t fnFileEncoding(COB_THIS* ctx, uint32_t) {
    return fn_call_outside(ctx, u"FileEncoding",
                           [](FnText name) -> FnNullable<FnEnum<type_id(enums::encoding{})>> {
                               const ShrOpened opened = shr_open_file(name, SHR_OPEN_READ);
                               return {{encoding_of(opened.path).kind()}, !opened};
                           });
}

int32_t FN_FileGetHandle(COB_THIS* ctx, int32_t number) {
    File* file = find_file(ctx, number);
    return file ? file->file().descriptor() : FAILED;
}

void FN_FileCloseAll(COB_THIS* ctx) {
    if (ctx->taskinfo)
        ctx->taskinfo->files.reset();
}
