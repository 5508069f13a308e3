/*
 * Describes whether a variable is a scalar, a bounded or an unbounded array, and hands out its
 * bounds. KXShape reads these from the array declaration, and kx_new_cardinality turns a shape
 * into a definition that keeps one bounds object for each pair. The bounds are copied on the way,
 * so no answer goes back to the declaration. Questions by dimension count from 1, those by index
 * from 0.
 */
#include "native/reflection/kxcardinality.h"

#include "native/reflection/kxdefinition.h"
#include "native/values/kxiruntime.h"

namespace {

// The setters change only the copy in this object. A cardinality definition shares its bounds
// objects with its callers, so after SetLowerBound(5) on one of them its own GetLowerBound answers
// 5 for that dimension too.
class KXArrayBoundsLocal final : public KXDefinition<KXIArrayBounds> {
public:
    KXArrayBoundsLocal(KXSessionRef session, const OB_BOUNDS& bounds)
        : KXDefinition(std::move(session), OB_NO_GROUP), bounds_(bounds) {}

    const char16_t* className() const override { return u"ArrayBounds"; }
    KXRESULT GetLowerBound(int32_t* out) override { return kxi_put(out, bounds_.lower); }
    KXRESULT SetLowerBound(int32_t bound) override { return kxi_put(&bounds_.lower, bound); }
    KXRESULT GetUpperBound(int32_t* out) override { return kxi_put(out, bounds_.upper); }
    KXRESULT SetUpperBound(int32_t bound) override { return kxi_put(&bounds_.upper, bound); }

private:
    OB_BOUNDS bounds_;
};

class KXVariableCardinalityDefLocal final : public KXDefinition<KXIVariableCardinalityDef> {
public:
    KXVariableCardinalityDefLocal(const KXSessionRef& session, uint16_t group, const KXShape& shape)
        : KXDefinition(session, group), cardinality_(shape.cardinality) {
        for (const OB_BOUNDS& bounds : shape.bounds)
            bounds_.push_back(kx_cache<KXIArrayBounds>(new KXArrayBoundsLocal(session, bounds)));
    }

    const char16_t* className() const override { return u"VariableCardinalityDefinition"; }
    KXRESULT GetCardinality(KXICardinality* out) override { return kxi_put(out, cardinality_); }
    KXRESULT GetLowerBound(uint32_t dimension, int32_t* out) override {
        return has(dimension) ? bounds_[dimension - 1]->GetLowerBound(out)
                              : kxi_refuse(out, KXRESULT_NOT_FOUND);
    }
    KXRESULT GetUpperBound(uint32_t dimension, int32_t* out) override {
        return has(dimension) ? bounds_[dimension - 1]->GetUpperBound(out)
                              : kxi_refuse(out, KXRESULT_NOT_FOUND);
    }
    // A scalar answers -1, an unbounded array 1 for its single pair, and a bounded array its
    // number of dimensions.
    KXRESULT GetBoundCount(int32_t* out) override {
        return kxi_put(out,
                       cardinality_ == KXICardinality::Scalar ? -1 : static_cast<int32_t>(bounds_.size()));
    }

    KXRESULT GetArrayDefn(uint32_t index, KXIArrayBounds** out) {
        return kx_give_at(out, bounds_,
                          cardinality_ == KXICardinality::UnboundedArray && index == 1 ? 0 : index);
    }

private:
    // Dimension 0 wraps round to 4294967295 in the unsigned subtraction and so fails the same test
    // as one that is too high. With two pairs, 1 and 2 pass and 3 does not.
    bool has(uint32_t dimension) const { return dimension - 1 < bounds_.size(); }

    const KXICardinality cardinality_;
    KXCachedList<KXIArrayBounds> bounds_;
};

} // namespace

KXShape::KXShape(bool is_array, const OB_ARRAYDEF* declaration) {
    if (is_array && declaration && declaration->is_bounded()) {
        cardinality = KXICardinality::BoundedArray;
        bounds.assign(declaration->bounds(), declaration->bounds() + declaration->dimensions());
    } else if (is_array) {
        cardinality = KXICardinality::UnboundedArray;
        bounds = {{0, 0}};
    }
}

KXIVariableCardinalityDef* kx_new_cardinality(const KXSessionRef& session, uint16_t group,
                                              const KXShape& shape) {
    return new KXVariableCardinalityDefLocal(session, group, shape);
}

// The cast isn't checked, so the definition must be one from kx_new_cardinality.
KXRESULT kx_cardinality_bounds(KXIVariableCardinalityDef* cardinality, uint32_t index, KXIArrayBounds** out) {
    return static_cast<KXVariableCardinalityDefLocal*>(cardinality)->GetArrayDefn(index, out);
}

KXRESULT CreateKXIArrayBounds(int32_t lower, int32_t upper, KXISession* session, KXIArrayBounds** out) {
    if (!session || !out)
        return KXRESULT_OK;
    COB_THIS* ctx = KXIRuntimeLink(session).context();
    return ctx ? kxi_create<KXArrayBoundsLocal>(out, ob_get_typeinfo_session(ctx), OB_BOUNDS{lower, upper})
               : kxi_refuse(out);
}
