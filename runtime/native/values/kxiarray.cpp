// Array objects, which carry a script array across the native interface.
#include "classes/types/obancest.h"
#include "classes/types/obclass.h"
#include "core/arrays/obarray.h"
#include "core/arrays/otarray.h"
#include "core/values/otassign.h"
#include "core/values/otconvert.h"
#include "groups/loading/obgrptab.h"
#include "native/values/kxiruntime.h"

#include <vector>

namespace {

using Bounds = std::vector<OB_BOUNDS>;
enum class Extent { Bounded, Unbounded };

std::optional<Bounds> read_bounds(KXIArrayBoundsList* list) {
    uint32_t count;
    if (!list || list->GetCount(&count) < 0)
        return std::nullopt;
    Bounds bounds(count);
    for (uint32_t i = 0; i < count; ++i) {
        Counted<KXIArrayBounds> pair;
        if ((i ? list->Next(pair.receive()) : list->First(pair.receive())) < 0 ||
            pair->GetLowerBound(&bounds[i].lower) < 0 || pair->GetUpperBound(&bounds[i].upper) < 0)
            return std::nullopt;
    }
    return bounds;
}

// An unbounded array reaches from 1 to its length, and a cell without an array is like an empty one.
Bounds bounds_of(const OB_NARRAY* array) {
    if (array && array->kind == OB_NARRAY_STATIC)
        return {array->bounds(), array->bounds() + array->dimensions};
    return {{1, array ? static_cast<int32_t>(array->used()) : 0}};
}

// The result is 0 for more elements than an array can have. A dimension whose bounds are crossed doesn't
// count.
uint32_t count_elements(Bounds bounds) {
    std::erase_if(bounds, [](const OB_BOUNDS& pair) { return pair.upper < pair.lower; });
    return ob_count_elements(static_cast<uint32_t>(bounds.size()), bounds.data());
}

bool lies_within(std::span<const int32_t> subscripts, const Bounds& bounds) {
    return std::ranges::equal(subscripts, bounds, [](int32_t subscript, const OB_BOUNDS& pair) {
        return subscript >= pair.lower && subscript <= pair.upper;
    });
}

// No compiler has checked the value's type. Whether an instance has the element's class is seen by the store.
bool may_be_item(COB_THIS* ctx, const OBDATA& value, OB_CLASS_KEY element) {
    const OB_VALUE_CLASS given = ob_get_value_class_info(ctx, &value, value.slot.group);
    uint32_t relation;
    return value.is_null() ||
           ot_check_types(ctx, ob_group_data(ctx, ob_key_group(element)), ob_key_type(element), false,
                          ob_group_data(ctx, given.group), given.type, given.array, &relation) == OT_FITS;
}

OB_NARRAY* make_array(COB_THIS* ctx, OB_CLASS_KEY type, const Bounds& bounds, Extent extent) {
    const auto dimensions = static_cast<uint32_t>(bounds.size());
    if (extent == Extent::Bounded) {
        const uint32_t count = ob_count_elements(dimensions, bounds.data());
        return count ? ot_array_create_bounded(ctx, count, type, OB_DEFINED, dimensions, bounds.data())
                     : nullptr;
    }
    const uint32_t count = count_elements(bounds);
    OB_NARRAY* array = count ? ot_array_create_unbounded(ctx, type, OB_DEFINED) : nullptr;
    if (array && !ob_dynarray_grow(ctx, array->dynamic, count, true))
        ob_free_array_nodes(ctx, std::exchange(array, nullptr));
    return array;
}

class KXIArrayImpl final : public KXIObject<KXIArray, KXIArrayRuntime> {
public:
    explicit KXIArrayImpl(const KXIRuntimeLink& link)
        : cell_(link, ob_node(uint64_t{0}, OB_NEW_ARRAY | OB_NULL, OB_ANY)) {}

    // `find_type` gives the key of the element type in the session's runtime.
    static KXRESULT create(KXIArrayBoundsList* list, Extent extent, KXISession* session, KXIArray** out,
                           const auto& find_type) {
        const Counted object(new KXIArrayImpl(KXIRuntimeLink(session)));
        const std::optional<Bounds> bounds = read_bounds(list);
        COB_THIS* ctx = object->context();
        if (!ctx || !bounds)
            return kxi_refuse(out);
        KXICall::run(ctx, [&] {
            const OB_CLASS_KEY key = find_type(ctx);
            const uint16_t type = ob_key_type(key);
            if (type == OB_VOID || type == OB_NO_CLASS)
                return;
            // A script that gets the cell as its variable rounds decimals to the cell's places.
            const uint16_t flags = ob_with_subkind(OB_NEW_ARRAY, type == OB_DEC ? OB_DEC_NO_SCALE : 0);
            if (OB_NARRAY* array = make_array(ctx, key, *bounds, extent))
                object->cell_.adopt(ob_node(array, flags, type));
        });
        object->list_ = list;
        return kxi_give(out, object->array() ? object.get() : nullptr);
    }

    template <class Interface>
    static KXRESULT copy(const OBDATA* source, const KXIRuntimeLink& link, Interface** out) {
        const Counted object(new KXIArrayImpl(link));
        const bool made = source && object->cell_.assign(*source) && object->cell_.get()->is_array() &&
                          object->list_own_bounds();
        return kxi_give(out, made ? object.get() : nullptr);
    }

    KXRESULT GetItem(const int32_t* subscripts, uint32_t count, KXIValue** out) override {
        KXRESULT result = kxi_refuse(out);
        use_item(subscripts, count, [&](OBDATA& item) {
            result = kxi_give_value(out, item, ob_key_group(array()->element_type), cell_.link());
        });
        return result;
    }

    KXRESULT SetItem(const int32_t* subscripts, uint32_t count, KXIValue* value) override {
        bool stored = false;
        use_item(subscripts, count, [&](OBDATA& item) {
            const OBDATA* source = kxi_cell_of(value, context());
            OBDATA copy;
            if (!source || !may_be_item(context(), *source, array()->element_type) ||
                !rtDataCopy(context(), &copy, source, true))
                return;
            stored = ot_set_lvalue(context(), ob_key_group(array()->element_type), &item, &copy, true);
            KXICell::makeRoots(item);
            rtDataFree(context(), &copy);
        });
        return stored ? KXRESULT_OK : KXRESULT_FAIL;
    }

    KXRESULT GetDimensionCount(uint32_t* out) override { return list_->GetCount(out); }
    KXRESULT GetBoundsList(KXIArrayBoundsList** out) override { return kxi_give(out, list_.get()); }
    KXRESULT GetSession(KXISession** out) override { return kxi_give(out, cell_.link().session()); }
    KXRESULT Copy(KXIArray** out) override { return copy(cell_.get(), cell_.link(), out); }
    KXRESULT IsNull(KXBOOL* out) override {
        return context() ? kxi_put(out, cell_.get()->is_null()) : kxi_refuse(out);
    }

    KXRESULT SetToNull() override {
        OBDATA* node = cell_.get();
        if (!node)
            return KXRESULT_FAIL;
        if (!node->is_null() && array()) {
            KXICall::run(context(), [&] {
                ob_remove_array_data(context(), array(), 1);
                KXICell::makeRoots(*node);
            });
        }
        node->flags |= OB_NULL;
        return KXRESULT_OK;
    }

    KXRESULT GetData(OBDATA** out) override {
        return context() ? kxi_put(out, cell_.get()) : kxi_refuse(out);
    }

private:
    COB_THIS* context() const { return cell_.link().context(); }
    OB_NARRAY* array() { return context() ? cell_.get()->array : nullptr; }

    bool list_own_bounds() {
        CreateKXIArrayBoundsList(list_.receive());
        return std::ranges::all_of(bounds_of(array()), [&](const OB_BOUNDS& bounds) {
            Counted<KXIArrayBounds> pair;
            CreateKXIArrayBounds(bounds.lower, bounds.upper, cell_.link().session(), pair.receive());
            return list_->Add(pair.get()) >= 0;
        });
    }

    // The caller may have changed the list of bounds: an unbounded array follows it, a bounded one can't.
    std::optional<uint32_t> index_of(std::span<const int32_t> subscripts) {
        const std::optional<Bounds> listed = read_bounds(list_.get());
        if (!array() || !listed || !lies_within(subscripts, *listed))
            return std::nullopt;
        const Bounds bounds = array()->kind == OB_NARRAY_STATIC ? bounds_of(array()) : *listed;
        if (!lies_within(subscripts, bounds) || !count_elements(bounds))
            return std::nullopt;
        return ob_array_calc_index(context(), static_cast<uint32_t>(bounds.size()), bounds.data(),
                                   subscripts.data());
    }

    void use_item(const int32_t* subscripts, uint32_t count, const auto& work) {
        const std::optional<uint32_t> index = subscripts ? index_of({subscripts, count}) : std::nullopt;
        if (!index)
            return;
        KXICall::run(context(), [&] {
            const uint32_t old_length = array()->used();
            OBDATA* item = ot_array_index(context(), array(), *index);
            for (uint32_t added = old_length; added < array()->used(); ++added)
                KXICell::makeRoots(*ob_narray_cell(array(), added));
            if (item)
                work(*item);
        });
    }

    KXICell cell_;
    Counted<KXIArrayBoundsList> list_;
};

KXRESULT create_typed(KXIArrayBoundsList* bounds, Extent extent, KXIValueKind kind, KXISession* session,
                      KXIArray** out) {
    return KXIArrayImpl::create(bounds, extent, session, out,
                                [&](COB_THIS*) { return ob_class_key(OB_NO_GROUP, kxi_scalar_type(kind)); });
}

KXRESULT create_of_class(KXIArrayBoundsList* bounds, Extent extent, KXIString* class_name,
                         KXISession* session, KXIArray** out) {
    const char16_t* name = kxi_text_of(class_name);
    if (!name)
        return kxi_refuse(out);
    return KXIArrayImpl::create(bounds, extent, session, out,
                                [&](COB_THIS* ctx) { return ob_class_by_name(ctx, name); });
}

} // namespace

KXRESULT CreateKXIArray(KXIArrayBoundsList* bounds, KXIValueKind kind, KXISession* session, KXIArray** out) {
    return create_typed(bounds, Extent::Bounded, kind, session, out);
}

KXRESULT CreateKXIUnboundedArray(KXIArrayBoundsList* bounds, KXIValueKind kind, KXISession* session,
                                 KXIArray** out) {
    return create_typed(bounds, Extent::Unbounded, kind, session, out);
}

KXRESULT CreateKXIArrayOfObject(KXIArrayBoundsList* bounds, KXIString* class_name, KXISession* session,
                                KXIArray** out) {
    return create_of_class(bounds, Extent::Bounded, class_name, session, out);
}

KXRESULT CreateKXIUnboundedArrayOfObject(KXIArrayBoundsList* bounds, KXIString* class_name,
                                         KXISession* session, KXIArray** out) {
    return create_of_class(bounds, Extent::Unbounded, class_name, session, out);
}

KXRESULT CreateKXIArrayRuntime(const OBDATA* cell, KXISession* session, KXIArrayRuntime** out) {
    return KXIArrayImpl::copy(cell, KXIRuntimeLink(session), out);
}
