// Gives a session's `sqlca` a login, so that its scripts need only say "connect;".
#pragma once

#include "core/context/obcurent.h"
#include "numbers/fields.h"
#include "rowboard/sql/rtdb_session.h"

// Looks up the session's global `sqlca` and gives the object behind it, into which the six login
// texts then go, each by its field number. A script that connects without naming a login needs
// them set beforehand.
inline OB_OBJECT* default_transaction(COB_THIS* ctx) {
    return ob_get_global_var_data(ctx, u"sqlca")->instance;
}

inline void set_default_login(COB_THIS* ctx, const DBI_LOGIN& login) {
    using field = fields::transaction;
    const std::pair<uint32_t, std::u16string_view> texts[] = {
        {field::dbms, login.dbms},         {field::servername, login.servername},
        {field::database, login.database}, {field::userid, login.userid},
        {field::dbpass, login.dbpass},     {field::dbparm, login.dbparm}};
    for (const auto& [number, text] : texts)
        rtdb_set_text_field(ctx, default_transaction(ctx), number, text);
}
