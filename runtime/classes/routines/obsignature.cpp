// Prototypes found by their declared signature: the same name and the same parameters.
#include "classes/calls/obsearch.h"
#include "classes/routines/obproto.h"
#include "classes/routines/obprotoquery.h"
#include "classes/routines/obslots.h"
#include "classes/types/obtype.h"
#include "core/symbols/obsymtab.h"
#include "core/values/otconvert.h"
#include "kx_log.h"
#include "shr/text/shr_text.h"

#include <span>
#include <string_view>

namespace {

// Differences that still count as a match; ob_proto_overload_search returns them to its caller.
// When both occur, the return type is the one reported.
enum : uint32_t { PASSING_DIFFERS = 1, RETURN_TYPE_DIFFERS = 2 };

// Older declarations tell an array by its name alone.
bool is_array(const OB_GROUP* group, const OB_ARGUMENT& argument) {
    if (argument.is_array() || argument.name == OB_NO_CONST)
        return argument.is_array();
    // An argument named "a[]" is an array even when is_array() says no.
    return std::u16string_view(ob_pool_text(group->types->pool, argument.name)).find(u'[') !=
           std::u16string_view::npos;
}

// A difference in passing is noted and the comparison goes on, so a false result may leave
// `mismatch` set; ob_prototype_search clears it when nothing matches.
bool have_same_types(COB_THIS* ctx, OB_GROUP* group, std::span<const OB_ARGUMENT> declared, OB_GROUP* types,
                     std::span<const OB_ARGUMENT> wanted, uint32_t* mismatch) {
    if (declared.size() != wanted.size())
        return false;
    for (size_t i = 0; i < declared.size(); ++i) {
        // Type handles count only within their group, so both groups go into the comparison.
        if (is_array(group, declared[i]) != is_array(types, wanted[i]) ||
            !ot_class_ref_eq(ctx, group, declared[i].type, types, wanted[i].type))
            return false;
        if (declared[i].passing() == wanted[i].passing())
            continue;
        // A declared variable list matches only a wanted one; here it is no mere difference in
        // passing.
        if (declared[i].passing() == OB_VARIABLE_LIST)
            return false;
        *mismatch = PASSING_DIFFERS;
    }
    return true;
}

std::span<const OB_ARGUMENT> parameters_of(const OB_GROUP* group, const OB_PROTOTYPE& prototype) {
    return {ob_proto_arguments(group, &prototype), prototype.argument_count()};
}

} // namespace

bool ob_prototype_matches(COB_THIS* ctx, OB_GROUP* group, const OB_PROTOTYPE* prototype,
                          const OB_SIGNATURE* signature, uint32_t* mismatch) {
    *mismatch = 0;
    const OB_SIGNATURE_KIND kind = prototype->is_event() ? OB_EVENTS : OB_FUNCTIONS;
    if ((signature->kind != OB_FUNCTIONS_AND_EVENTS && signature->kind != kind) ||
        !ob_proto_has_name(group, *prototype, signature->name))
        return false;
    if (signature->kind == OB_EVENTS)
        return true; // a class has one event of a name
    // A signature for functions and events alike gets here with events too, and their parameters
    // are then compared.
    if (!have_same_types(ctx, group, parameters_of(group, *prototype), signature->types,
                         {signature->arguments, signature->argument_count}, mismatch))
        return false;
    // OB_NO_ID asks for no comparison of return types; TableBuilder::find_overridden looks
    // routines up that way.
    if (signature->return_type != OB_NO_ID &&
        !ot_class_ref_eq(ctx, group, prototype->return_type, signature->types,
                         static_cast<uint16_t>(signature->return_type)))
        *mismatch = RETURN_TYPE_DIFFERS;
    return true;
}

uint32_t ob_prototype_search(COB_THIS* ctx, OB_GROUP* group, const OB_TYPE_DESCRIPT* descriptor,
                             const OB_SIGNATURE* signature, uint32_t* mismatch) {
    // A class without a declaration has no prototypes to look at.
    const uint32_t count = descriptor->class_decl ? descriptor->class_decl->prototypes : 0u;
    // The first match in the order of the prototypes wins, even one with a mismatch.
    for (uint32_t index = 0; index < count; ++index) {
        if (ob_prototype_matches(ctx, group, &descriptor->prototypes[index], signature, mismatch))
            return index;
    }
    *mismatch = 0;
    return OB_NO_ID;
}

uint32_t ob_proto_overload_search(COB_THIS* ctx, OB_GROUP* group, uint16_t handle,
                                  const OB_SIGNATURE* signature) {
    const LogScope log(ctx, OB_LOG_DECLARATIONS, "ob_proto_overload_search");
    if (signature->kind == OB_EVENTS)
        return 0; // these match by their names alone
    // The walk starts at the class but goes up before the first look, so the class's own
    // prototypes are left out.
    AncestorWalk walk(ctx, ob_resolve_class(ctx, group, handle));
    while (walk.up()) {
        const OB_TYPE_DESCRIPT* ancestor = ob_declared_descriptor(walk.at().group, walk.at().handle);
        uint32_t mismatch = 0;
        if (ancestor)
            ob_prototype_search(ctx, walk.at().group, ancestor, signature, &mismatch);
        // An exact match gives 0 just like no match, so the walk goes on to farther ancestors.
        if (mismatch)
            return mismatch;
    }
    return 0;
}
