/*
 * Retells a prototype of one group as a declaration that can be made in another. The constructor
 * fills the declaration field by field, passes the types through a translation and, when the
 * groups differ, the arguments through carry_over. referred_to is the translation used when the
 * caller gives none. A class, name or bounds that these two can't bring over clears complete_
 * while the work goes on, so is_complete has to be asked before the declaration is used.
 */
#include "classes/routines/obredeclare.h"

#include "classes/types/obclass.h"
#include "core/symbols/obconst.h"

#include <span>

// The lambda runs only in the body of the other constructor, when from_ and to_ are already set.
Redeclaration::Redeclaration(COB_THIS* ctx, OB_GROUP* from, const OB_PROTOTYPE& prototype, OB_GROUP* to)
    : Redeclaration(ctx, from, prototype, to, [this](uint16_t type) { return referred_to(type); }) {}

Redeclaration::Redeclaration(COB_THIS* ctx, OB_GROUP* from, const OB_PROTOTYPE& prototype, OB_GROUP* to,
                             const Translation& translate)
    : ctx_(ctx), from_(from), to_(to), declaration_{ob_proto_name(from, &prototype)} {
    declaration_.event = prototype.is_event();
    declaration_.return_type = translate(prototype.return_type);
    declaration_.module = prototype.module;
    for (OB_ARGUMENT argument : std::span(ob_proto_arguments(from, &prototype), prototype.argument_count())) {
        argument.type = translate(argument.type);
        if (from != to)
            carry_over(&argument);
        arguments_.push_back(argument);
    }
    // Taken only after the loop, since push_back may move the array. The declaration points into
    // this object and mustn't outlive it.
    declaration_.arguments = arguments_.data();
    declaration_.argument_count = prototype.argument_count();
    declaration_.kind = prototype.kind();
    declaration_.library = ob_proto_library(from, &prototype);
    declaration_.alias = ob_proto_alias(from, &prototype);
    declaration_.system_function = prototype.system_function;
    declaration_.origin = prototype.origin();
    declaration_.access = prototype.access();
    declaration_.obsolete = prototype.is_obsolete();
    declaration_.local = prototype.is_local();
    declaration_.event_id = prototype.event_id;
    declaration_.external = prototype.is_external();
    for (uint32_t i = 0; i < prototype.throws_count(); ++i) {
        const uint8_t* list = ob_pool_data(from->types->pool, prototype.throws);
        throws_.push_back(translate(reinterpret_cast<const uint16_t*>(list)[i]));
    }
    declaration_.throws = throws_.data();
    declaration_.throws_count = prototype.throws_count();
}

uint16_t Redeclaration::referred_to(uint16_t type) {
    if (from_ == to_ || ob_handle_kind(type) != OB_HANDLE_GROUP)
        return type;
    // ob_class_indirect gets these by address, while the reference below is declared from the
    // original type.
    OB_GROUP* owner = from_;
    uint16_t handle = type;
    uint32_t status;
    // A class that turns out to live in `to_` gets its own handle there, not a reference.
    if (ob_class_indirect(ctx_, &owner, &handle) != 1)
        handle = OB_NO_CLASS;
    else if (owner != to_)
        handle = ob_declare_class_ref_in_group(ctx_, from_->id, type, to_, &status);
    complete_ &= handle != OB_NO_CLASS;
    return handle;
}

void Redeclaration::carry_over(OB_ARGUMENT* argument) {
    OB_CONPOOL* pool = to_->types->pool;
    if (argument->name != OB_NO_CONST) {
        argument->name = ob_add_const_text(ctx_, pool, ob_pool_text(from_->types->pool, argument->name));
        complete_ &= argument->name != OB_NO_CONST;
    }
    if (argument->arraydef) {
        const auto* array =
            reinterpret_cast<const OB_ARRAYDEF*>(ob_pool_data(from_->types->pool, argument->arraydef));
        // The bounds follow the header, so two dimensions give the header plus two OB_BOUNDS.
        const uint32_t size = sizeof *array + array->dimensions() * sizeof(OB_BOUNDS);
        argument->arraydef = ob_add_const_data(ctx_, pool, array, OB_CONST_ARRAYDEF, 1, size);
        complete_ &= argument->arraydef != OB_NO_CONST;
    }
}
