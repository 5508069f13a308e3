/*
 * Lets a script decide what follows a failure, by running the routine in the error slot of the
 * owner's class. The constructor settles the slot once, isScripted asks whether a script fills it,
 * and fire builds the arguments, runs the routine and turns what it left behind into an action.
 * The last two arguments are references to locals of fire, through which the script hands back its
 * choice and a substitute value.
 */
#include "distrib/connections/oberrorevent.h"

#include "classes/queries/obclassinfo.h"
#include "core/context/obroutine.h"
#include "engine/calls/rthost.h"
#include "numbers/classes.h"
#include "numbers/slots.h"

using Action = enums::exceptionaction;

OB_ERROR_EVENT::OB_ERROR_EVENT(COB_THIS* ctx, OB_OBJECT* owner)
    : ctx_(ctx), owner_(owner),
      is_of_connection_(!owner || ob_get_obinst_system_class(ctx, owner) != classes::zephraorb),
      slot_(is_of_connection_ ? uint32_t{slots::connection::on_error} : uint32_t{slots::orb::on_error}) {}

bool OB_ERROR_EVENT::isScripted() const {
    return owner_ && ob_is_event_scripted(ctx_, ob_get_obinst_class_hndl(ctx_, owner_), slot_);
}

// The place of the error isn't known, so its names and its line are null.
std::optional<Action> OB_ERROR_EVENT::fire(int32_t number, const std::u16string& text, OB_BORDER border,
                                           OB_MARSHALED* result) const {
    OBDATA action = ob_node(uint64_t{0}, OB_NEW_ENUM, type_id(Action{}));
    ArrivedValue substitute(ctx_);
    substitute.cell = ob_node(uint64_t{0}, OB_NEW_LONG | OB_NULL, OB_ANY);
    substitute.cell.declared = OB_DECLARED_ANY;

    // The script sees the low 16 bits of the number: 0x800A0005 arrives as 5.
    std::vector arguments = {ob_node(uint64_t{static_cast<uint16_t>(number)}, OB_NEW_WORD, OB_UINT),
                             ob_node(ob_dup_string(ctx_, text.c_str()), OB_NEW_POINTER, OB_STRING)};
    // With two names a connection's script gets seven arguments, and with three an ORB's gets
    // eight.
    const size_t names = is_of_connection_ ? 2 : 3;
    arguments.insert(arguments.end(), names, ob_node(uint64_t{0}, OB_NEW_POINTER | OB_NULL, OB_STRING));
    arguments.insert(arguments.end(), {ob_node(uint64_t{0}, OB_NEW_WORD | OB_NULL, OB_UINT), {}, {}});
    // These references are taken after the last insertion, since growth of the vector would leave
    // them dangling.
    OBDATA& action_argument = arguments.end()[-2];
    OBDATA& substitute_argument = arguments.back();
    rtReferenceArgCreate(ctx_, &action_argument, &action, ctx_->sys_group_id);
    rtReferenceArgCreate(ctx_, &substitute_argument, &substitute.cell);
    const RT_CALL call = {0, owner_};
    const auto count = static_cast<uint32_t>(arguments.size());
    const bool ran = rtRoutineExec(ctx_, &call, arguments.data(), count, slot_, true, false) == RT_RAN;
    rtReferenceArgFree(ctx_, &action_argument);
    rtReferenceArgFree(ctx_, &substitute_argument);
    if (!ran || ctx_->pending_exception || ctx_->stop)
        return std::nullopt;

    // A script that leaves the action null has chosen failure.
    const Action chosen = action.is_null() ? Action::exceptionfail : static_cast<Action>(action.value);
    if (result && chosen == Action::exceptionignore)
        *result = {};
    if (result && chosen == Action::exceptionsubstitutereturnvalue &&
        !ob_marshal(border, substitute.cell, OB_NO_GROUP, result))
        return Action::exceptionfail;
    return chosen;
}
