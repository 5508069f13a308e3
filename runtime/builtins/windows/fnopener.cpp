#include "builtins/windows/fnopener.h"

#include "builtins/values/fnformat.h"
#include "core/values/otassign.h"
#include "host/descriptors/fnfields.h"
#include "host/descriptors/fntask.h"
#include "host/windows/fnwindow.h"
#include "numbers/fields.h"

FN_PARAMETER::FN_PARAMETER(COB_THIS* ctx, const FnValue& value)
    : null_(value.is_null()), object_(value.as<OB_OBJECT*>()) {
    if (value.type() == OB_STRING) {
        text_ = value.as<FnText>();
    } else if (value.is_number()) {
        number_ = value.as<double>();
    } else if (!null_ && !object_) {
        char16_t formatted[64];
        FN_FormatData(ctx, &value.cell(), formatted, std::size(formatted));
        text_ = formatted;
    }
}

FN_PARAMETER FN_PARAMETER::in_message(COB_THIS* ctx) {
    const FN_FIELDS message = {ctx, ctx->taskinfo ? ctx->taskinfo->message : nullptr};
    FN_PARAMETER held;
    if (!message.instance)
        return held;
    held.null_ = !ob_get_ptr_field(ctx, message.instance, fields::message::stringparm);
    held.text_ = message.text(fields::message::stringparm);
    held.number_ = message.real(fields::message::doubleparm);
    held.object_ = message.object(fields::message::korvobjectparm);
    return held;
}

void FN_PARAMETER::put_into_message(COB_THIS* ctx) const {
    OB_OBJECT* message = ctx->taskinfo ? ctx->taskinfo->message : nullptr;
    if (!message)
        return;
    double* number = null_ ? nullptr : ob_alloc_double(ctx);
    if (number)
        *number = number_;
    ob_set_ptr_field(ctx, message, fields::message::doubleparm, number);
    ob_set_ptr_field(ctx, message, fields::message::stringparm,
                     null_ ? nullptr : ob_dup_string(ctx, text_.c_str()));
    ob_set_obinst_field(ctx, message, fields::message::korvobjectparm, object_.get());
}

void FN_PARAMETER::release(COB_THIS* ctx) {
    const uint32_t outer = std::exchange(ctx->release_skip, ctx->args.count);
    object_.release(ctx);
    ctx->release_skip = outer;
}

void FN_MessageClearParms(COB_THIS* ctx) {
    FN_PARAMETER().put_into_message(ctx);
}

FN_OPENER::FN_OPENER(COB_THIS* context, FN_WITH with)
    : arguments(context), ctx(context), variable_(ot_arg_packet(ot_get_next_lvalue_arg(ctx))) {
    const FnValue held = FnRef(ctx, variable_).value();
    variable_is_null_ = held.is_null();
    held_ = held.as<OB_OBJECT*>();
    if (with == FN_WITH::Parameter)
        parameter_ = FN_PARAMETER(ctx, arguments.next<FnNullable<FnValue>>().value);
    if (arguments.has_more() && arguments.peek().type() == OB_STRING)
        class_name_ = arguments.next<FnText>();
}

OB_OBJECT* FN_OPENER::create(OB_OBJECT* parent) const {
    return class_name_ ? ot_create_obinst_with_name(ctx, variable_, class_name_->c_str(), parent)
                       : ot_create_obinst_at_lval(ctx, variable_, parent);
}
