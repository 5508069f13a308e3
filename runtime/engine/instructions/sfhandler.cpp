/*
 * Builds the table of opcode handlers once, at program start: each entry begins as sf_refuse, then
 * the families enter theirs in turn, a later one replacing an earlier one.
 */
#include "engine/instructions/sfhandler.h"

static RT_HANDLERS all_handlers() {
    RT_HANDLERS table;
    table.fill(sf_refuse);
    for (const auto enter :
         {sf_enter_stack_handlers, sf_enter_push_handlers, sf_enter_try_handlers, sf_enter_call_handlers,
          sf_enter_arithmetic_handlers, sf_enter_compare_handlers, sf_enter_assign_handlers,
          sf_enter_convert_handlers, sf_enter_function_handlers, sf_enter_any_handlers,
          sf_enter_object_handlers, sf_enter_array_handlers, sf_enter_sql_handlers})
        enter(table);
    return table;
}

const RT_HANDLERS rt_semfun_table = all_handlers();
