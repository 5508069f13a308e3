// A class with routines of its own, declared as the compiler does it. Their code is a single word that nobody
// runs: tests open the routines, and do themselves what the scripts would.
#pragma once

#include "classes/routines/obroutlist.h"
#include "core/context/obcurent.h"
#include "support/type_library.h"

#include <vector>

// Declares a class in a group and keeps what tests need to open its routines: the group, the
// handle and the type descriptor. The constructor starts the declaration, each declare call adds a
// routine, and complete closes it, so the calls go in that order. The group and the context are
// only pointed to, so both must outlive the object.
class ScriptClass {
public:
    struct Variable {
        const char16_t* name;
        uint16_t type;
        uint16_t flags = 0; // OB_REF_PACKET for an argument by reference
    };

    // Members are initialised in the order of their declaration: handle must stand before type,
    // which is looked up by it. The session is read through the parameter, since ctx_ is set last.
    ScriptClass(TypeLibrary& session, OB_GROUP* group, const char16_t* name, uint16_t ancestor)
        : group(group), handle(session.declare_class(group, name, ancestor)),
          type(ob_declared_descriptor(group, handle)), ctx_(session.ctx) {
        ob_type_init_process(ctx_, group, handle, false);
    }

    // The routine's id in the class's table of routine names.
    uint32_t declare(const char16_t* name, const std::vector<Variable>& arguments,
                     const std::vector<Variable>& locals = {}, bool event = false) {
        std::vector<OB_ARGUMENT> types;
        for (const Variable& argument : arguments) {
            // The whole flags word is compared, not one bit of it. The passing mode is stored one
            // bit up, hence the shift below.
            const OB_PASSING passing = argument.flags == OB_REF_PACKET ? OB_BY_REFERENCE : OB_BY_VALUE;
            types.push_back({OB_NO_CONST, 0, argument.type, static_cast<uint16_t>(passing << 1)});
        }
        OB_PROTO_DECLARATION prototype;
        prototype.name = name;
        prototype.event = event;
        prototype.return_type = OB_LONG;
        prototype.arguments = types.data();
        prototype.argument_count = static_cast<uint32_t>(types.size());
        OB_ROUTINE_ENTRY* entry;
        const uint32_t id = declare(prototype, &entry);
        entry->pcode->code = shr_new_record<uint16_t>(ctx_->heap, group->subpool);
        entry->pcode->code_size = sizeof(uint16_t);
        // ob_local_var_declare gets no routine, so curr_routine has to name this one meanwhile.
        // Arguments are declared before locals.
        ctx_->curr_routine = entry;
        for (const std::vector<Variable>* variables : {&arguments, &locals}) {
            for (const Variable& variable : *variables) {
                const uint16_t flags = ot_type_node_flags(ctx_, ob_class_key(group->id, variable.type));
                ob_local_var_declare(ctx_, group, variable.name, flags | variable.flags, 0, variable.type,
                                     nullptr);
            }
        }
        ctx_->curr_routine = nullptr;
        return id;
    }

    // The same for a routine without variables and code.
    uint32_t declare(const OB_PROTO_DECLARATION& prototype, OB_ROUTINE_ENTRY** entry) {
        uint32_t status;
        // The prototype comes first because the routine's declaration carries its index. The ids
        // that the routine then gets are written back into the prototype, which is how set_script
        // finds the entry.
        const uint32_t index = ob_type_proto_decl(ctx_, group, handle, &prototype, &status);

        OB_ROUTINE_DECLARATION routine = {};
        routine.name = prototype.name;
        routine.kind = routine.list_flag = prototype.event;
        routine.prototype = static_cast<uint16_t>(index);
        uint16_t list_index;
        const uint32_t id = ob_rout_declare(ctx_, group, type, &routine, &list_index, &status);
        ob_update_proto_mod_id(ctx_, index, static_cast<uint16_t>(id));
        ob_update_proto_rout_id(ctx_, index, list_index);
        *entry = ob_fetch_routine(type, list_index, nullptr);
        return id;
    }

    void complete() { ob_type_decl_process(ctx_, group, handle); }

    OB_GROUP* const group;
    const uint16_t handle;
    OB_TYPE_DESCRIPT* const type;

private:
    COB_THIS* ctx_;
};
