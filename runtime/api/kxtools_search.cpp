// What a name denotes in the scripts of a class: a variable, or a function that can be called without an
// object.
#include "api/kxtools.h"

#include "classes/calls/obsearch.h"
#include "classes/types/obancest.h"
#include "classes/types/obclass.h"
#include "classes/types/obfield.h"
#include "classes/types/obtype.h"
#include "core/context/obcurent.h"
#include "core/context/obmemory.h"
#include "groups/loading/obgrptab.h"
#include "numbers/classes.h"
#include "shr/text/shr_text.h"

#include <algorithm>
#include <string>
#include <string_view>
#include <vector>

// --- Variables ---------------------------------------------------------------------------------------------

namespace {

constexpr uint32_t GLOBAL = 1;
constexpr uint32_t SHARED = 2;
constexpr uint32_t INSTANCE = 3;
constexpr uint32_t OUTER_INSTANCE = 4;

constexpr uint32_t MAX_NESTING = 100; // of classes; a damaged library may nest one in itself

bool is_declared(COB_THIS* ctx, const char16_t* name) {
    uint16_t group;
    return ob_global_decl_search(ctx, name, &group) != OB_NO_ID;
}

// The full name, with its namespace, under which the group's own object is declared. Empty for all other
// names.
std::u16string qualified_own_name(const OB_GROUP* group, std::u16string_view name) {
    const std::u16string_view entry = group->entry_name ? group->entry_name : u"";
    const size_t colon = entry.rfind(u':');
    if (colon == std::u16string_view::npos)
        return {};
    const std::u16string_view full = entry.substr(0, entry.rfind(u'.'));
    return full.size() > colon && shr_names_equal(full.substr(colon + 1), name) ? std::u16string(full)
                                                                                : std::u16string();
}

uint32_t find_named_variable(COB_THIS* ctx, OB_GROUP* group, bool in_namespace, const char16_t* name,
                             char16_t** qualified_name) {
    OB_VARIABLE variable;
    if (!group)
        return 0;
    if (ob_shared_var_reference(ctx, group, name, &variable) != OB_NO_ID)
        return SHARED;
    const std::u16string own = in_namespace ? qualified_own_name(group, name) : std::u16string();
    if (own.empty())
        return is_declared(ctx, name) ? GLOBAL : 0;
    if (!is_declared(ctx, own.c_str()))
        return 0;
    *qualified_name = ob_dup_string_in_subpool(ctx, own.c_str(), ctx->session_subpool);
    return GLOBAL;
}

// The declaration word of the field in the class or its nearest ancestor that has it.
struct FoundField {
    bool found = false;
    uint16_t declaration = 0;
};
FoundField find_field(COB_THIS* ctx, AncestorWalk walk, const char16_t* name) {
    do {
        const OB_CLASS_REF& type = walk.at();
        uint16_t value_type;
        uint32_t index;
        const uint32_t id = ob_type_field_search(ctx, type.group, type.handle, name, &value_type, &index);
        if (id != OB_NO_ID) {
            const OB_TYPE_DESCRIPT* descriptor = ob_declared_descriptor(type.group, type.handle);
            return {true, descriptor->fields.lookup->entries[id].declaration};
        }
    } while (walk.up());
    return {};
}

} // namespace

uint32_t ob_symbol_search_extended(COB_THIS* ctx, OB_CLASS_KEY key, bool in_namespace, const char16_t* name,
                                   bool skip_variables, bool start_at_ancestor, OB_SYMBOL_FOUND* out) {
    *out = {};
    OB_GROUP* group = ob_group_data(ctx, ob_key_group(key));
    if (!skip_variables)
        out->kind = find_named_variable(ctx, group, in_namespace, name, &out->qualified_name);
    if (out->kind)
        return 1;

    const OB_CLASS_REF type = ob_resolve_class(ctx, group, ob_key_type(key));
    const OB_TYPE_DESCRIPT* descriptor = ob_declared_descriptor(type.group, type.handle);
    if (!descriptor || !descriptor->class_decl)
        return 0;
    const auto find_in = [&](const AncestorWalk& walk, uint32_t kind) {
        const FoundField field = find_field(ctx, walk, name);
        if (!field.found)
            return false;
        out->kind = kind;
        out->field_flag = (field.declaration & OB_FIELD_CONSTANT) != 0;
        out->restricted_write = kind == INSTANCE && ob_field_write_access(field.declaration) == 1;
        return true;
    };
    AncestorWalk own(ctx, type);
    if ((!start_at_ancestor || own.up()) && find_in(own, INSTANCE))
        return 1;
    OB_CLASS_REF outer = type;
    for (uint32_t depth = 0; depth < MAX_NESTING; ++depth) {
        outer = ob_resolve_class(ctx, outer.group, descriptor->class_decl->enclosing);
        descriptor = ob_declared_descriptor(outer.group, outer.handle);
        if (!descriptor || !descriptor->class_decl)
            return 0;
        if (find_in(AncestorWalk(ctx, outer), OUTER_INSTANCE))
            return 1;
    }
    return 0;
}

uint32_t ob_symbol_search(COB_THIS* ctx, OB_CLASS_KEY key, bool in_namespace, const char16_t* name,
                          bool skip_variables, bool start_at_ancestor, uint32_t* kind, uint32_t* field_flag) {
    OB_SYMBOL_FOUND found;
    const uint32_t known =
        ob_symbol_search_extended(ctx, key, in_namespace, name, skip_variables, start_at_ancestor, &found);
    ob_free_memory(ctx, found.qualified_name);
    *kind = found.kind;
    *field_flag = found.field_flag;
    return known;
}

// --- Functions ---------------------------------------------------------------------------------------------

namespace {

constexpr uint32_t SYSTEM_FUNCTION = 0;
constexpr uint32_t EXTERNAL_FUNCTION = 1;
constexpr uint32_t GLOBAL_FUNCTION = 2;

class FunctionSearch {
public:
    FunctionSearch(COB_THIS* ctx, const char16_t* name, const std::vector<OB_ACTUAL>& arguments)
        : ctx_(ctx), name_(name), arguments_(arguments) {}

    // Declared in the application class, external functions are known everywhere. Then come the global ones.
    bool run() {
        OB_CLASS_REF type;
        type.group = ob_get_appl_info(ctx_, &type.handle);
        status_ = type.group ? find_in(type) : OB_FOUND;
        if (type.group && status_ == OB_FOUND && result_.kind == OB_ROUTINE_DLL)
            return found(EXTERNAL_FUNCTION);

        uint16_t group;
        ctx_->last_error = OB_ERROR_NONE;
        const uint32_t id = ob_global_func_decl_search(ctx_, name_, &group, &type.handle);
        if (ctx_->last_error == OB_ERROR_VERSION) {
            status_ = OB_OLD_GROUP;
            return false;
        }
        if (id == OB_NO_ID)
            status_ = OB_NAME_UNKNOWN;
        else if (find_or_upgrade({ob_group_data(ctx_, group), type.handle}))
            return found(GLOBAL_FUNCTION);
        return find_or_upgrade({ctx_->sys_group, classes::systemfunctions}) && found(SYSTEM_FUNCTION);
    }

    uint32_t status() const { return status_; }
    uint32_t origin() const { return origin_; }
    const OB_SEARCH_RESULT& result() const { return result_; }
    const OB_CLASS_REF& owner() const { return owner_; }

private:
    uint32_t find_in(const OB_CLASS_REF& type) {
        owner_ = type;
        ob_type_proto_ref(ctx_, &owner_.group, &owner_.handle, name_, false, OB_UNRESTRICTED,
                          arguments_.data(), static_cast<uint32_t>(arguments_.size()), true, &result_);
        return result_.status;
    }
    bool find_or_upgrade(const OB_CLASS_REF& type) {
        const uint32_t status = find_in(type);
        status_ = status == OB_FOUND ? status : ob_proto_error_upgrade(ctx_, status_, status);
        return status == OB_FOUND;
    }
    bool found(uint32_t origin) {
        origin_ = origin;
        return true;
    }

    COB_THIS* ctx_;
    const char16_t* name_;
    const std::vector<OB_ACTUAL>& arguments_;
    uint32_t status_ = OB_FOUND;
    uint32_t origin_ = SYSTEM_FUNCTION;
    OB_SEARCH_RESULT result_ = {};
    OB_CLASS_REF owner_ = OB_NO_CLASS_REF;
};

OB_FUNCCALL_INFO* make_info(COB_THIS* ctx, const char16_t* name, const uint16_t* types, uint32_t count,
                            const FunctionSearch& search) {
    const ShrSubpool subpool = ctx->info_subpool;
    auto* info = shr_new_record<OB_FUNCCALL_INFO>(ctx->heap, subpool);
    if (!info)
        return nullptr;
    const OB_SEARCH_RESULT& result = search.result();
    info->name = ob_dup_string_in_subpool(ctx, name, subpool);
    info->argument_types = count ? shr_alloc_array<uint16_t>(ctx->heap, count, subpool) : nullptr;
    info->argument_count = count;
    info->return_type = result.return_type;
    info->routine = result.module;
    info->origin = search.origin();
    if (info->origin == EXTERNAL_FUNCTION && result.library)
        info->library = ob_dup_string_in_subpool(ctx, result.library, subpool);
    info->group = search.owner().group->id;
    info->handle = search.owner().handle;
    if (info->name && (info->argument_types || !count)) {
        std::copy_n(types, count, info->argument_types);
        return info;
    }
    ob_del_funccall_info(ctx, info);
    return nullptr;
}

} // namespace

OB_FUNCCALL_INFO* ob_func_search(COB_THIS* ctx, const char16_t* name, const uint16_t* types, uint32_t count,
                                 uint16_t* return_type, uint32_t* status) {
    std::vector<OB_ACTUAL> arguments(count);
    for (uint32_t i = 0; i < count; ++i)
        arguments[i] = {types[i], OB_NO_GROUP, false, false, 0, nullptr};
    FunctionSearch search(ctx, name, arguments);
    const bool found = search.run();
    *status = search.status();
    *return_type = found ? search.result().return_type : uint16_t{OB_VOID};
    return found ? make_info(ctx, name, types, count, search) : nullptr;
}

void ob_del_funccall_info(COB_THIS* ctx, OB_FUNCCALL_INFO* info) {
    if (!info)
        return;
    for (void* part : {static_cast<void*>(info->name), static_cast<void*>(info->argument_types),
                       static_cast<void*>(info->library), static_cast<void*>(info)})
        ob_free_memory(ctx, part);
}
