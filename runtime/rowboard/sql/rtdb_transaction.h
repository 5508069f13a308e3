// Connected transactions, for the parts of the engine and the modules that work on a script's connection.
#pragma once

#include "core/context/obowned.h"
#include "db/dbi.h"

// The row engine's windows get this message, with the connection as its second parameter, before a
// connection goes.
constexpr uint32_t RTDB_DISCONNECT_NOTICE = 1350;

// What the driver has answered about itself.
struct RTDB_TRAITS {
    bool positioned_ok = false;
    bool cursor_connection_ok = false;
    bool late_binding = false;
    bool execute_on_open = false;
    DBI_BIND_STYLE bind_style = DBI_LITERALS;
};

// The text of a statement as the database got it, which `dberror` is given.
using RTDB_SYNTAX = std::shared_ptr<const std::u16string>;

// An open cursor or procedure.
struct RTDB_STMT {
    enum Kind { Cursor, Procedure };

    Kind kind;
    std::u16string name;
    uint64_t identity;
    RTDB_SYNTAX syntax;
    DbiConnectionPtr own;
    bool has_columns = false; // There are none before late binding, and after the last set of rows.
    size_t column_count = 0;  // There were last so many.
    bool takes_descriptions = false;
    std::vector<DBI_TYPE> types; // The columns were last described as these, if it takes descriptions.
    bool is_open = true;
};

// Scripts that run in the middle of a statement may disconnect and close. So these records are shared: they
// leave their lists at once, and end, with their connections, when the last statement that uses them has.
struct RTDB_TRANS {
    WeakHolder object;
    std::shared_ptr<DBI_CONNECTION>
        connection; // Its end releases it, gives it back, or leaves it to its lender.
    std::vector<std::shared_ptr<RTDB_STMT>> statements;
    std::vector<std::shared_ptr<RTDB_STMT>> closed; // The last ones that were, to be opened again.
    RTDB_TRAITS traits;
    bool autocommit = false; // This is the mode in force, whatever the object's field says.
    bool borrowed = false;
    bool is_connected = true;
    size_t exceptions_before = 0; // These were on their way at the CONNECT, and don't concern it.
};

// Both give the object's record or null, which is good until a script runs. The second one tells the object,
// by its status and its `dberror`, that it isn't connected or, without `must_be_connected`, that it is.
KX_API RTDB_TRANS* rtdb_transaction_find(COB_THIS* ctx, OB_OBJECT* transaction);
KX_API RTDB_TRANS* rtdb_transaction_resolve(COB_THIS* ctx, OB_OBJECT* transaction, bool must_be_connected);
// The connection may also be one of the transaction's statement connections.
KX_API OB_OBJECT* rtdb_transaction_reverse_resolve(COB_THIS* ctx, const DBI_CONNECTION* connection);

// What the fields of a transaction object say, within the rights of the session.
DBI_LOGIN rtdb_login_of(COB_THIS* ctx, OB_OBJECT* transaction);

// Lends the object a connection that stays the caller's, or with null takes it back.
KX_API void rtdb_set_transaction(COB_THIS* ctx, OB_OBJECT* transaction, DBI_CONNECTION* connection,
                                 bool autocommit);
// When the commit that it needs fails, the mode and the object's field stay false.
KX_API void rtdb_reset_autocommit(COB_THIS* ctx, OB_OBJECT* transaction, bool autocommit);

// Brings the new value of a field to the object's connection. The answer is 0 after a run-time error.
KX_API int32_t FN_FieldUpdateTransaction(COB_THIS* ctx, OB_OBJECT* transaction, uint32_t field);
