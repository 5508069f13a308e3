// Instance images: the cells that the fields of a new instance start with.
#include "classes/calls/obframe.h"
#include "classes/instances/obrtclass.h"
#include "classes/routines/obgeneration.h"
#include "classes/types/obancest.h"
#include "classes/types/obclass.h"
#include "classes/types/obenum.h"
#include "classes/types/obfield.h"
#include "classes/types/obstatus.h"
#include "classes/types/obtype.h"
#include "core/arrays/obarray.h"
#include "core/arrays/otarray.h"
#include "core/values/otcells.h"
#include "core/values/otconstants.h"
#include "groups/loading/obgrptab.h"
#include "kx_log.h"

#include <cstring>
#include <ctime>
#include <utility>

namespace {

constexpr uint32_t LOG_IMAGES = 300;
constexpr uint32_t LOG_FIELDS = 301;

// Constants go to the pool of the current group, unless a routine is open.
class ConstantsOf {
public:
    // The open routine is set aside before the group is pushed, and the destructor undoes both in
    // reverse order.
    ConstantsOf(COB_THIS* ctx, OB_GROUP* group)
        : ctx_(ctx), routine_(std::exchange(ctx->curr_routine, nullptr)) {
        ob_push_current_group(ctx, group);
    }
    ~ConstantsOf() {
        ob_pop_current_group(ctx_);
        ctx_->curr_routine = routine_;
    }
    // A copy would pop the current group a second time.
    ConstantsOf(const ConstantsOf&) = delete;
    ConstantsOf& operator=(const ConstantsOf&) = delete;

private:
    COB_THIS* ctx_;
    OB_ROUTINE_ENTRY* routine_;
};

// Makes the cells from what is declared. The class's group is the current one.
class ImageBuilder {
public:
    // old is the image being replaced. It is only read here, and has to stay allocated until the
    // builder is done.
    ImageBuilder(COB_THIS* ctx, OB_GROUP* group, std::span<const OBDATA> old)
        : ctx_(ctx), group_(group), old_(old) {}

    // A cell is appended only once it is complete, so while it is being made cells_.size() is its
    // own index. old_constant() depends on that.
    bool add(const OB_FIELD_INFO& field) {
        OBDATA cell = field.value;
        OB_GROUP* owner = ob_group_data(ctx_, field.group);
        const bool made = cell.is_array() ? make_array(field, owner, &cell) : make_value(owner, &cell);
        if (made)
            cells_.push_back(cell);
        return made;
    }

    const std::vector<OBDATA>& cells() const { return cells_; }

private:
    bool make_value(OB_GROUP* owner, OBDATA* cell) {
        // An image holds no objects: a pointer is cleared, and other storage is kept as declared.
        if (ob_is_class_type(cell->type)) {
            if (cell->storage() == OB_KIND_POINTER)
                cell->value = 0;
            return true;
        }
        if (cell->storage() == OB_KIND_CONSTANT) {
            // The constant already lies in this group's pool, so its value holds as it is. It is
            // also left alone when its owner can't be found.
            if (owner == group_ || !owner)
                return true;
            if (cell->type == OB_CURSOR || cell->type == OB_PROC)
                return refer_to_statement(owner, cell);
            // The value refers to the owner's pool and would mean nothing in this group. It is
            // fetched here, and store() puts it into this group's pool.
            ot_deref_const_node(ctx_, owner, cell);
        }
        return store(cell);
    }

    // Constants are never taken out of a pool: a value that the image had before keeps its own.
    const OBDATA* old_constant(const OBDATA& cell) const {
        // Old and new cells are matched by position. With three old cells, the fourth new one has
        // no counterpart.
        if (cells_.size() >= old_.size())
            return nullptr;
        const OBDATA& old = old_[cells_.size()];
        return old.storage() == OB_KIND_CONSTANT && old.type == cell.type && !old.is_array() ? &old : nullptr;
    }

    bool store(OBDATA* cell) {
        if (cell->storage() != OB_KIND_POINTER || !cell->value)
            return true;
        // Building an image again with unchanged values therefore doesn't make the pool grow.
        if (const OBDATA* old = old_constant(*cell); old && has_same_data(*old, *cell)) {
            cell->value = old->value;
            cell->flags = ob_with_storage(cell->flags & ~OB_BORROWED, OB_KIND_CONSTANT);
            return true;
        }
        uint32_t ok;
        ot_image_node_to_const(ctx_, cell, &ok);
        return ok;
    }

    bool has_same_data(const OBDATA& a, const OBDATA& b) const {
        // A size of 0 never counts as equal, so such a value is stored anew.
        const uint32_t size = ot_node_data_size(ctx_, &a, group_);
        return size && size == ot_node_data_size(ctx_, &b, group_) &&
               std::memcmp(ot_node_data(ctx_, &a), ot_node_data(ctx_, &b), size) == 0;
    }

    // The names in a statement lie in its own group's pool, so it stays there.
    bool refer_to_statement(OB_GROUP* owner, OBDATA* cell) {
        const OBDATA* old = old_constant(*cell);
        // Equal addresses mean that the old cell already refers to this very statement. Its flags
        // are taken over whole, as they go with its value.
        if (old && ot_get_valptr(ctx_, old) == ot_get_valptr_in_group(ctx_, cell, owner)) {
            cell->value = old->value;
            cell->flags = old->flags;
            return true;
        }
        uint32_t ok;
        ot_image_make_indirect_const(ctx_, cell, owner->id, &ok);
        return ok;
    }

    bool make_array(const OB_FIELD_INFO& field, OB_GROUP* owner, OBDATA* cell) {
        if (cell->storage() == OB_KIND_CONSTANT && owner == group_)
            return true;
        const bool of_objects = ob_names_class(cell->type) && !ob_is_type_enum(ctx_, group_, cell->type);
        // An array of objects, or one without initial values, starts from its definition alone.
        // Without a definition the array stays null, and the build is refused below.
        if (of_objects || !cell->value) {
            // Its elements are made with the instance.
            cell->array = field.array ? ob_init_array(ctx_, field.array, group_, cell->type, false) : nullptr;
        } else if (cell->storage() == OB_KIND_CONSTANT) {
            if (!ob_array_from_const(ctx_, cell, field.group, true))
                return false;
            set_element_type(cell->array, cell->type);
        } else {
            // The declaration keeps its own array. This copy is converted, or freed if that fails.
            cell->array = ot_copy_array(ctx_, cell->array);
        }
        if (!cell->array)
            return false;
        // The cell may have come in as a constant, but now holds an array pointer, and its storage
        // has to say so before the conversion.
        cell->flags = ob_with_storage(cell->flags, OB_KIND_POINTER);
        if (ob_convert_array_to_const(ctx_, group_, cell))
            return true;
        ob_free_array_nodes(ctx_, cell->array);
        return false;
    }

    // The elements of an ancestor's array have the type as its group knows it.
    void set_element_type(OB_NARRAY* array, uint16_t type) {
        if (!ob_names_class(type))
            return;
        // The key combines group and type, so it has to be made with this group's id; the cells
        // themselves carry only the handle.
        array->element_type = ob_class_key(group_->id, type);
        for (uint32_t i = 0; i < array->used(); ++i)
            ob_narray_cell(array, i)->type = type;
    }

    COB_THIS* ctx_;
    OB_GROUP* group_;
    const std::span<const OBDATA> old_;
    std::vector<OBDATA> cells_;
};

// Those that the system class brings along.
uint16_t count_base_fields(const OB_TYPE_DESCRIPT* type, const OB_CLASS_REF& ancestor) {
    // For a system class, or when the ancestor has no class declaration, the type's own count is
    // used, which install() has just set to all its cells. If a system class has 12 fields and its
    // heir adds 3, the heir has 15 image fields and 12 base fields, and an heir of that one again
    // gets 12.
    const OB_TYPE_DESCRIPT* base = ob_handle_kind(type->decl->handle) == OB_HANDLE_SYSTEM
                                       ? nullptr
                                       : ob_declared_descriptor(ancestor.group, ancestor.handle);
    return (base && base->class_decl ? base : type)->class_decl->base_image_fields;
}

bool install(COB_THIS* ctx, OB_GROUP* group, OB_TYPE_DESCRIPT* type, const std::vector<OBDATA>& cells) {
    OBDATA* image = nullptr;
    if (!cells.empty()) {
        // Allocated before anything is changed, so a failure leaves the old image and its counts
        // in place.
        image = shr_alloc_array<OBDATA>(ctx->heap, cells.size(), group->subpool);
        if (!image)
            return false;
        std::ranges::copy(cells, image);
    }
    OBDATA* old = std::exchange(type->image, image);
    // base_image_fields is provisional here; build() corrects it afterwards.
    type->class_decl->image_fields = type->class_decl->base_image_fields =
        static_cast<uint16_t>(cells.size());
    if (OB_RUNTIME_CLASS* runtime = type->runtime_class.load(std::memory_order_acquire)) {
        runtime->image = image;
        runtime->field_count = static_cast<uint32_t>(cells.size());
        runtime->image_time = std::time(nullptr);
        return true; // others may be making instances from the old image: it goes with the group
    }
    shr_subpool_free(ctx->heap, old);
    return true;
}

void log_field(COB_THIS* ctx, size_t index, const OB_FIELD_INFO& field) {
    // Spares looking up the class name when nothing is logged.
    if (shr_log_wanted(ctx->log)) [[unlikely]]
        kx_log(ctx, LOG_FIELDS, u"0x%x: %s, class: %s (0x%x)\n", static_cast<uint32_t>(index), field.name,
               ob_class_name(ctx, field.group, field.handle), field.handle);
}

uint32_t build(COB_THIS* ctx, OB_GROUP* group, OB_TYPE_DESCRIPT* type) {
    constexpr size_t MAX_FIELDS = 0xFFFF;
    const uint16_t handle = type->decl->handle;
    // Has to come before the fields are collected, because the builder takes constants of the
    // class's own group over unchanged.
    if (!ob_convert_fields_to_const(ctx, group, handle))
        return OB_TYPE_REFUSED;
    uint32_t status;
    const std::vector<OB_FIELD_INFO> fields = ob_declare_image_fields(ctx, {group, handle}, &status);
    if (status)
        return status;
    kx_log(ctx, LOG_IMAGES, u"In ob_build_instance_image, Group: %s (%d), Class: %s (0x%x)\n",
           group->name_text(), group->id, ob_declared_name(group, handle), handle);

    const uint32_t old_count = type->image ? type->class_decl->image_fields : 0;
    ImageBuilder builder(ctx, group, {type->image, old_count});
    for (const OB_FIELD_INFO& field : fields) {
        // The counts are 16 bits wide, so 65535 fields fit and one more refuses the class.
        if (builder.cells().size() == MAX_FIELDS || !builder.add(field))
            return OB_TYPE_REFUSED;
        log_field(ctx, builder.cells().size() - 1, field);
    }
    if (!install(ctx, group, type, builder.cells()))
        return OB_TYPE_REFUSED;

    const OB_CLASS_REF ancestor = ob_resolve_class(ctx, group, type->class_decl->ancestor);
    // Only after install(), which overwrites this count and supplies the value that a system class
    // falls back on.
    type->class_decl->base_image_fields = count_base_fields(type, ancestor);
    ob_next_code_generation(); // runtime classes remember that number
    kx_log(ctx, LOG_IMAGES, u"    #fields: %d, parentgroupId: 0x%x, parentClass: 0x%x \n",
           type->class_decl->image_fields, ancestor.group ? ancestor.group->id : OB_NO_GROUP,
           ancestor.handle);
    return 0;
}

} // namespace

uint32_t ob_build_instance_image(COB_THIS* ctx, OB_GROUP* group, uint16_t handle) {
    // The group goes in by address, so what follows uses the group that this call leaves there.
    OB_TYPE_DESCRIPT* type = ob_get_class_entry(ctx, &group, handle);
    if (!type || !type->class_decl)
        return OB_TYPE_NOT_FOUND;
    // Lives until the function returns, so the group and the open routine are restored when the
    // build fails as well.
    const ConstantsOf scope(ctx, group);
    return build(ctx, group, type);
}

// The type has to have a class declaration. The counts are cleared with the image, so that they
// never promise cells that are gone.
void ob_del_instance_image(COB_THIS* ctx, OB_TYPE_DESCRIPT* type) {
    shr_subpool_free(ctx->heap, std::exchange(type->image, nullptr));
    type->class_decl->image_fields = type->class_decl->base_image_fields = 0;
}
