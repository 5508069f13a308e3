// One statement in progress, on a connected transaction.
//
// It keeps its own text and values, and shares the records that it uses: the events that it runs may execute
// other statements, close, disconnect, and destroy the object. What answers false has told the script why,
// by the status fields or by a run-time error.
#pragma once

#include "numbers/enums.h"
#include "rowboard/sql/rtdb_session.h"
#include "rowboard/sql/rtdb_text.h"

class RTDB_RUN {
public:
    // There is none after a run-time error, or when the object isn't connected.
    static std::optional<RTDB_RUN> on_transaction(COB_THIS* ctx, OB_OBJECT* transaction);
    static std::optional<RTDB_RUN> on_staging_area(COB_THIS* ctx, OB_OBJECT* staging);
    // The source is the staging area of a dynamic declaration, and else the transaction.
    static std::optional<RTDB_RUN> on_source(COB_THIS* ctx, OB_OBJECT* source,
                                             const RTDB_DECLARATION& declaration);

    // For the FETCH that `into` remembers. It can go on if its cursor is still open on that transaction.
    RTDB_RUN(COB_THIS* ctx, const RTDB_INTO& into)
        : ctx_(ctx), trans_(into.trans.lock()), statement_(into.cursor.lock()) {}
    bool can_go_on(const OBDATA& transaction) const {
        return trans_ && trans_->is_connected && statement_ && statement_->is_open &&
               transaction.is_object() && trans_->object == transaction.instance;
    }

    DBI_CONNECTION* connection() const { return trans_->connection.get(); }
    const RTDB_TRAITS& traits() const { return trans_->traits; }

    // --- Telling the script ---

    void succeed();
    bool fail(uint32_t message);
    bool report(DBI_CONNECTION* from); // The answer is true for a success, and false at the end of the rows.
    bool report(const DBI_STATUS& status, int64_t rows = 0);
    // Makes the text the statement's, and offers it to `sqlpreview`.
    bool preview(enums::sqlfunction kind, RTDB_SYNTAX text);
    bool preview(enums::sqlfunction kind, std::u16string text) {
        return preview(kind, std::make_shared<const std::u16string>(std::move(text)));
    }

    // --- Statements that end at once ---

    void execute(RTDB_TEXT& source, DBI_PARAMS&& values);
    void select(RTDB_TEXT& source, DBI_PARAMS&& values, RTDB_INTO& into);

    // --- Cursors and procedures ---

    bool is_closed(const RTDB_DECLARATION& declaration, RTDB_STMT::Kind kind);
    void open(const RTDB_DECLARATION& declaration, RTDB_STMT::Kind kind, RTDB_TEXT& source,
              DBI_PARAMS&& values);
    bool can_fetch(RT_FETCH_DIRECTION direction) {
        return direction == RT_FETCH_NEXT || can_scroll(direction);
    }

    // The calls below this one work on what it has found. The message is that of its failure.
    bool find_open(const RTDB_DECLARATION& declaration, uint32_t message);
    RTDB_STMT& statement() const { return *statement_; }
    // So that the FETCH can be repeated without finding its variables and its cursor anew.
    void remember(RTDB_INTO& into) const;
    // Fills the row, whose types the caller has set.
    bool rtdb_fetch_row(RT_FETCH_DIRECTION direction, std::span<DBI_COLUMN> row);
    void fetch(RTDB_INTO& into);
    void execute_positioned(RTDB_TEXT& source, DBI_PARAMS&& values);
    void close();

    RTDB_SYNTAX syntax;

private:
    RTDB_RUN(COB_THIS* ctx, std::shared_ptr<RTDB_TRANS> trans) : ctx_(ctx), trans_(std::move(trans)) {}

    bool send(DBI_CONNECTION* to, RTDB_TEXT& source, DBI_PARAMS&& values, bool direct);
    bool rtdb_exec_text(DBI_CONNECTION* to, RTDB_TEXT& source, DBI_PARAMS&& values, bool direct);
    std::shared_ptr<RTDB_STMT> new_statement(const RTDB_DECLARATION& declaration, RTDB_STMT::Kind kind);
    std::u16string_view syntax_text() const { return syntax ? *syntax : std::u16string_view(); }
    bool is_procedure() const { return statement_ && statement_->kind == RTDB_STMT::Procedure; }
    bool can_scroll(RT_FETCH_DIRECTION direction);
    void rtdb_describe_and_bind();
    void end_statement();
    void take_spent_parameters(DBI_CONNECTION* from);

    COB_THIS* ctx_;
    std::shared_ptr<RTDB_TRANS> trans_;
    std::shared_ptr<RTDB_STMT> statement_; // It ends before the transaction, whose connection it uses.
};
