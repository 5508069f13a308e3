// What embedded SQL keeps for a session, and how it tells scripts what has happened.
#pragma once

#include "rowboard/sql/rtdb_transaction.h"

#include <unordered_map>

class RTDB_TRANS_POOL;
class RTDB_TEXT;
struct RTDB_INTO;
using RTDB_TEXT_PTR = std::shared_ptr<RTDB_TEXT>;

// The texts of the statements that have run, by their records. They are good for one generation of the code.
class RTDB_TEXTS {
public:
    struct Key {
        const OB_CONPOOL* pool;
        uint32_t text, positions, inputs;

        bool operator==(const Key&) const = default;
    };

    // Gives the place of that text, which is null until somebody has read it.
    RTDB_TEXT_PTR& at(const Key& key);

private:
    struct Hash {
        size_t operator()(const Key& key) const {
            constexpr size_t FACTOR = 0x9E3779B97F4A7C15;
            return (reinterpret_cast<size_t>(key.pool) ^ key.text) * FACTOR;
        }
    };

    std::unordered_map<Key, RTDB_TEXT_PTR, Hash> texts_;
    uint64_t generation_ = 0;
};

// The last texts that scripts have made when they ran.
class RTDB_MADE_TEXTS {
public:
    // Gives that text with its markers, and keeps it unless it is long.
    RTDB_TEXT_PTR find(std::u16string_view text);

private:
    std::vector<RTDB_TEXT_PTR> texts_; // The one used last is at the end.
};

// The declaration of a cursor or procedure. Its name is good until a script runs.
struct RTDB_DECLARATION {
    std::u16string_view name;
    uint64_t identity;
    bool dynamic;
    bool only_read; // No statement works at the cursor's row.
};

// The declaration that an instruction has used, good for one generation of the code.
struct RTDB_KNOWN_DECLARATION {
    uint64_t generation = 0;
    OB_STATEMENT record = {};
    std::optional<RTDB_DECLARATION> read = {};
    RTDB_TEXT_PTR text = nullptr;

    // The record is that of this constant, if it is one's.
    const uint16_t* site = nullptr;
    uint64_t constant = 0;
    uint16_t flags = 0;
    uint16_t group = OB_NO_GROUP;
};

// A failure of which `dberror` is just being told.
struct RTDB_TOLD_FAILURE {
    const OB_OBJECT* transaction;
    int32_t code;
    std::u16string_view text;

    bool operator==(const RTDB_TOLD_FAILURE&) const = default;
};

struct RTDB_SESSION {
    std::vector<std::shared_ptr<RTDB_TRANS>> transactions; // They stand in the order of their CONNECT.
    std::shared_ptr<RTDB_TRANS_POOL> pool;                 // Child runtimes read it under the session lock.
    uint64_t statuses_written = 0;
    std::vector<RTDB_TOLD_FAILURE> told_failures; // The last one is that of the innermost script.
    RTDB_TEXTS texts;
    RTDB_MADE_TEXTS made_texts;
    DBI_PARAMS spent_parameters; // The next statement uses their room.

    // Instructions that share a place here take turns.
    std::unique_ptr<RTDB_INTO>& spare_into(const uint16_t* site) { return spare_intos_[place_of(site)]; }
    RTDB_KNOWN_DECLARATION& declaration(const uint16_t* site) { return declarations_[place_of(site)]; }

    // The class that was last asked for its `sqlpreview`, and the slot of that event.
    struct {
        uint64_t generation;
        OB_CLASS_KEY type;
        uint32_t slot;
    } preview = {};

private:
    static constexpr size_t PLACES = 16;
    static size_t place_of(const uint16_t* site) {
        constexpr size_t BYTES_OF_CODE = 32; // A statement has about as many.
        return reinterpret_cast<uintptr_t>(site) / BYTES_OF_CODE % PLACES;
    }

    std::array<std::unique_ptr<RTDB_INTO>, PLACES> spare_intos_;
    std::array<RTDB_KNOWN_DECLARATION, PLACES> declarations_;
};

RTDB_SESSION& rtdb_begin_session(COB_THIS* ctx);
inline RTDB_SESSION& rtdb_session(COB_THIS* ctx) {
    return ctx->sql ? *ctx->sql : rtdb_begin_session(ctx);
}
std::shared_ptr<RTDB_TRANS_POOL> rtdb_root_pool(COB_THIS* ctx);

std::shared_ptr<RTDB_TRANS> rtdb_find_shared(COB_THIS* ctx, OB_OBJECT* transaction);
// Gives null after it has raised 20502 for a null object, or told the object that it isn't connected.
std::shared_ptr<RTDB_TRANS> rtdb_resolve_shared(COB_THIS* ctx, OB_OBJECT* transaction);

void rtdb_stmt_close(RTDB_TRANS& trans, RTDB_STMT& statement);
void rtdb_close_all_statements(RTDB_TRANS& trans);

// Is what every statement answers its opcode.
inline uint32_t rtdb_result(const COB_THIS* ctx) {
    return !ctx->pending_exception && !ctx->stop;
}

// --- Status and events -------------------------------------------------------------------------------------
// A report does nothing for a null object, and runs `dberror` for a failure. That stays in the status fields
// whatever statements that script runs.

// Reports what a connection says.
void rtdb_report(COB_THIS* ctx, OB_OBJECT* transaction, const DBI_STATUS& status, int64_t rows = 0,
                 std::u16string_view syntax = {});
// Reports what the run time has found itself, with the text of a message.
void rtdb_set_status(COB_THIS* ctx, OB_OBJECT* transaction, int32_t sql_code, uint32_t message,
                     std::u16string_view syntax = {});
constexpr uint32_t RTDB_NO_MESSAGE = 0;

// Is the callback of every connection that CONNECT has made: it runs the events of its transaction object.
int32_t rtdb_db_callback(DBI_CONNECTION* connection, const DBI_EVENT_ARGUMENTS& arguments, DBI_EVENT event);

// The texts' own operator compares unit by unit, this as memory.
inline bool rtdb_are_same(std::u16string_view a, std::u16string_view b) {
    return std::ranges::equal(a, b);
}

// A null field reads as the empty text.
std::u16string_view rtdb_text_field(COB_THIS* ctx, OB_OBJECT* object, uint32_t field);
void rtdb_set_text_field(COB_THIS* ctx, OB_OBJECT* object, uint32_t field, std::u16string_view text);
