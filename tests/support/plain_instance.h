// An instance whose fields are plain cells, for tests of what lies below classes. It ends itself when it is
// destroyed, as instances do.
#pragma once

#include "core/values/otassign.h"
#include "core/values/otcells.h"
#include "kx_object.h"

#include <functional>
#include <initializer_list>
#include <vector>

// Keeps one cell for each given type and serves them by index, from 0, through the engine's object
// interface. `getProperty` and `setProperty` pass values, while the address calls hand out the
// cells themselves, so that writes through them change the instance. `destroy` deletes the object,
// so it must be made with new, and `alive` tells a test how many are left.
class PlainInstance : public OB_OBJECT {
public:
    static inline int alive = 0;

    // May stay null; `getClassRef` then fails.
    OB_RUNTIME_CLASS* type = nullptr;
    std::vector<OBDATA> fields;
    std::function<void()> on_destroy; // the destructor event

    // The vector gets its full size here and this class never changes it, so addresses of cells
    // stay valid until the end.
    PlainInstance(COB_THIS* ctx, std::initializer_list<uint16_t> field_types)
        : fields(field_types.size()), ctx_(ctx) {
        size_t field = 0;
        for (const uint16_t type : field_types) {
            const uint16_t flags = ob_names_class(type) // of which no table tells anything
                                       ? ob_with_storage(0, OB_KIND_POINTER)
                                       : ot_type_node_flags(ctx, ob_class_key(OB_NO_GROUP, type));
            ot_init_data_node(ctx, &fields[field++], type, flags);
        }
        ++alive;
    }
    ~PlainInstance() override { --alive; }

    // The event comes first, while the cells still hold their values. The deletion comes last, as
    // no member may be touched after it.
    int32_t destroy(bool, bool) override {
        if (on_destroy)
            on_destroy();
        releaseHolders();
        for (OBDATA& field : fields)
            ot_free_out_node(ctx_, &field);
        delete this;
        return KX_OK;
    }
    int32_t getClassRef(OB_RUNTIME_CLASS** out) override {
        *out = type;
        return type ? KX_OK : KX_FAIL;
    }
    int32_t getFieldCount(uint32_t* out) override {
        *out = static_cast<uint32_t>(fields.size());
        return KX_OK;
    }
    int32_t getProperty(uint32_t index, OBDATA* out) override {
        if (index >= fields.size())
            return OB_OBJECT::getProperty(index, out);
        *out = fields[index];
        return KX_OK;
    }
    int32_t getFieldAddress(uint32_t index, OBDATA** out) override {
        *out = &fields[index];
        return KX_OK;
    }
    int32_t getFieldLvalue(uint32_t index, OBDATA** out) override {
        *out = index < fields.size() ? &fields[index] : nullptr;
        // Gives 1 or 0, not KX_OK or KX_FAIL; an index past the end also sets the pointer to null.
        return *out != nullptr;
    }
    int32_t setProperty(uint32_t index, OBDATA* value) override {
        if (index >= fields.size())
            return KX_FAIL;
        return ot_set_lvalue(ctx_, OB_NO_GROUP, &fields[index], value, false) ? KX_OK : KX_FAIL;
    }

private:
    COB_THIS* ctx_;
};
