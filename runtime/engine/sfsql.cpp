// Embedded SQL.
#include "engine/sfhandler.h"
#include "kx_trace.h"

#include <string_view>

static uint32_t embedded_sql(COB_THIS* ctx, const uint16_t*, OB_VALUE_SLOT*) {
    return KX_NOT_BUILT(ctx, "embedded SQL"), 0;
}

// Goes by the names of the opcodes: those that start with SM_DB get the one handler above, other
// entries stay as they are.
void sf_enter_sql_handlers(RT_HANDLERS& table) {
    for (uint32_t opcode = 0; opcode < RT_OPCODES; ++opcode) {
        if (std::u16string_view(rt_pcode_name_index(opcode)).starts_with(u"SM_DB"))
            table[opcode] = embedded_sql;
    }
}
