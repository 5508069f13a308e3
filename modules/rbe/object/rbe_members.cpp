// The instances of `rbobject`, through which scripts reach items and their words by name. Each has one word,
// with its object's handle and its item's number, and so owns nothing.
#include "classes/instances/obcreate.h"
#include "core/arrays/otarray.h"
#include "engine/calls/fncall.h"
#include "numbers/classes.h"
#include "numbers/fields.h"
#include "rbe/object/rbe_items.h"

namespace rbe {
namespace {

// The handle takes the low 32 bits and the item's number stands above it. Item 3 of handle 5 is
// 0x300000005.
constexpr int ITEM_SHIFT = 32;
constexpr uint32_t WORD_FIELD = fields::rbobject::engineobject;

// The instance whose function is running, with its arguments.
class Access {
public:
    // The members are set in the order of their declaration: the word comes before the object and
    // item taken from it, and the name is the first argument. What a method reads by `next`
    // follows the name.
    explicit Access(COB_THIS* ctx)
        : ctx_(ctx), arguments_(ctx),
          word_(ctx->curr_instance ? ob_get_longptr_field(ctx, ctx->curr_instance, WORD_FIELD) : 0),
          object_(Object::of(static_cast<RbHandle>(word_))),
          item_(static_cast<RbColumn>(word_ >> ITEM_SHIFT)), name_(arguments_.next<FnText>()) {}

    uint32_t get_property() {
        if (!object_)
            return refuse();
        if (item_ == NO_ITEM)
            return lowered(name_) == u"name" ? fn_return(ctx_, u"rowboard") : refuse();
        // Only the whole object looks for an item of that name, and an item goes before a
        // property. So `dept` on the whole gives an `rbobject`, and `visible` on that one asks for
        // the path `dept.visible`.
        if (const RbColumn item = item_ ? 0 : object_->definition().number_of(name_))
            return fn_return(ctx_, FnObject<classes::rbobject>{object_->member(item)});
        const std::optional<Text> told = describe_path(object_->definition(), path());
        return told ? fn_return(ctx_, *told) : refuse();
    }

    uint32_t set_property() {
        const FnValue given = arguments_.next<FnValue>();
        const std::optional<Value> value = value_of(given);
        if (!object_ || !value || item_ == NO_ITEM)
            return refuse();
        // A definition writes truth values as yes and no, so a boolean doesn't go through
        // `db_to_text`.
        const Text text = given.type() == OB_BOOL ? given.as<bool>() ? u"yes" : u"no" : db_to_text(*value);
        // `change_definition` gives a mistake or nothing, hence the negation. After a mistake the
        // old definition still stands.
        return finish(
            !object_->change_definition([&](Definition& changed) { modify_path(changed, path(), text); }));
    }

    uint32_t get_item() {
        const std::optional<Cell> cell = named_cell();
        return cell ? give(item_value(*object_, cell->row, cell->column), type_at(*cell)) : refuse();
    }

    uint32_t set_item() {
        const std::optional<Cell> cell = named_cell();
        // Reading works for any item with a type, but only a field has a place in the rows to
        // write to.
        if (!cell || !object_->definition().has_field(cell->column))
            return refuse();
        // This comes after `named_cell`, which takes the two arguments before the value. A value
        // that can't be read and one that can't be converted end in the same error.
        std::optional<Value> value = value_of(arguments_.next<FnValue>());
        if (value)
            value = convert(std::move(*value), type_at(*cell));
        if (!value)
            return refuse(errors::column_type_mismatch);
        object_->rows().set(cell->row, cell->column, *value);
        // An edit left in this cell would hide the new value and overwrite it when accepted.
        if (object_->cursor() == cell)
            object_->set_edit(std::nullopt);
        return finish(true);
    }

    uint32_t refuse(uint32_t error = errors::bad_row_or_column) {
        // Without an object the given error makes no sense to the script, so another one replaces
        // it. The result is a null integer.
        rt_error(ctx_, object_ ? error : uint32_t{errors::no_nested_rowboard});
        return fn_return(ctx_, int32_t{0}, true);
    }

private:
    Text path() const { return (item_ ? object_->definition().item(item_).name + u"." : u"") + Text(name_); }
    RbType type_at(Cell cell) const { return object_->definition().item(cell.column).type; }

    // It takes the subscript count and the array from the arguments, even if it then refuses them.
    // Exactly one subscript is allowed, the row, and only on the `rbobject` of the whole.
    std::optional<Cell> named_cell() {
        const auto count = arguments_.next<uint16_t>();
        auto* subscripts = arguments_.next<OB_NARRAY*>();
        if (!object_ || item_ || count != 1 || !subscripts)
            return std::nullopt;
        const Cell cell = {FnValue(ctx_, ot_array_index(ctx_, subscripts, 0)).as<int32_t>(),
                           object_->definition().number_of(name_)};
        // The column is tested first, because `type_at` needs an item that exists.
        const bool exists = cell.column && type_at(cell) != RbType::None && object_->rows().has(cell.row);
        return exists ? std::optional(cell) : std::nullopt;
    }

    uint32_t finish(bool succeeded) {
        if (!succeeded)
            return refuse();
        ot_no_return_val(ctx_);
        return 1;
    }

    // A null has the item's type too.
    uint32_t give(const Value& value, RbType type) {
        // A null, or a value of another kind, gives the fallback. `answer` marks the result as
        // null by the value itself, so a null Long goes out as 0 with that mark.
        const auto held = [&]<class T>(T otherwise) {
            const T* found = std::get_if<T>(&value);
            return found ? *found : otherwise;
        };
        const auto answer = [&](const auto& result) {
            return fn_return(ctx_, result, is_null(value));
        };
        const ShrDateTime moment = unmarked(held(ShrDateTime{}));
        switch (type) {
        case RbType::Long: return answer(static_cast<int32_t>(held(int64_t{})));
        // Both integer types are kept in 64 bits. 3000000000 fits here, but would turn negative as
        // an `int32_t`.
        case RbType::ULong: return answer(static_cast<uint32_t>(held(int64_t{})));
        case RbType::Number: return answer(held(0.0));
        case RbType::Real: return answer(held(0.0f));
        case RbType::Decimal: return answer(held(SHR_DEC_NULL));
        case RbType::Date: return answer(FnDate{moment});
        case RbType::Time: return answer(FnTime{moment});
        case RbType::DateTime: return answer(FnDateTime{moment});
        default: return answer(held(Text()));
        }
    }

    COB_THIS* ctx_;
    FnArguments arguments_;
    uintptr_t word_;
    Hold object_;
    RbColumn item_;
    FnText name_;
};

} // namespace

uintptr_t Object::member_word(RbColumn item) const {
    // The cast keeps `NO_ITEM` to 0xFFFF in bits 32 to 47; a plain -1 would fill the whole upper
    // half.
    return uintptr_t{static_cast<uint16_t>(item)} << ITEM_SHIFT | handle();
}

OB_OBJECT* Object::member(RbColumn item) {
    if (!alive())
        return nullptr;
    WeakHolder& known = members_[item];
    // An `rbobject` that still exists is given again. A new one gets its word before anyone sees
    // it, since with a word of 0 it would find no object.
    if (OB_OBJECT* made = nullptr; !known && ob_instantiate_system_object(ctx, classes::rbobject, &made)) {
        ob_set_longptr_field(ctx, made, WORD_FIELD, member_word(item));
        known = made;
    }
    return known.get();
}

} // namespace rbe

KX_API uint32_t rbGetProperty(COB_THIS* ctx, uint32_t) {
    return rbe::Access(ctx).get_property();
}

KX_API uint32_t rbSetProperty(COB_THIS* ctx, uint32_t) {
    return rbe::Access(ctx).set_property();
}

KX_API uint32_t rbGetPropertyItem(COB_THIS* ctx, uint32_t) {
    return rbe::Access(ctx).get_item();
}

KX_API uint32_t rbSetPropertyItem(COB_THIS* ctx, uint32_t) {
    return rbe::Access(ctx).set_item();
}

KX_API uint32_t rbInvokeMethod(COB_THIS* ctx, uint32_t) {
    // There are no methods to be called by name, so each such call is refused.
    return rbe::Access(ctx).refuse();
}

KX_API uint32_t rbDestroyObjectStorage(COB_THIS* ctx, uint32_t) {
    // Just the link is cut. The engine object lives on, and its handle stays open.
    return fn_call(ctx, [&](FnThis self) { ob_set_longptr_field(ctx, self.instance, rbe::WORD_FIELD, 0); });
}
