// The call of a function that a script has declared.
#include "engine/external/rtexternal.h"
#include "core/context/obroutine.h"
#include "kx_settings.h"

#include "classes/routines/obproto.h"
#include "core/arrays/obarray.h"
#include "core/context/obmemory.h"
#include "core/values/otassign.h"
#include "core/values/otconvert.h"
#include "engine/calls/rtargs.h"
#include "engine/errors/rterror.h"
#include "engine/external/rtlayout.h"
#include "groups/loading/obversions.h"
#include "numbers/errors.h"
#include "os/os_call.h"
#include "shr/text/shr_text.h"

#include <algorithm>
#include <cstdlib>
#include <ranges>
#include <utility>

namespace {

// --- The declaration ---------------------------------------------------------------------------------------

// An alias reads "name;qualifier;qualifier".
bool is_ansi(const char16_t* alias) {
    auto qualifiers =
        std::u16string_view(alias ? alias : u"") | std::views::split(u';') | std::views::drop(1);
    return std::ranges::any_of(qualifiers, [](const auto& qualifier) {
        return shr_names_equal({qualifier.begin(), qualifier.end()}, u"ansi");
    });
}

std::optional<OsCell::Kind> result_kind(uint16_t type) {
    if (type == OB_ANY || (type >= OB_CURSOR && type <= OB_BASIC) || type >= OB_VALUE_TYPES)
        return std::nullopt;
    if (type == OB_FLOAT)
        return OsCell::SINGLE;
    return type == OB_DOUBLE || type == OB_DEC ? OsCell::DOUBLE : OsCell::INTEGER;
}

class Parameters {
public:
    Parameters(const OB_GROUP* group, const OB_PROTOTYPE* prototype)
        : fixed_(ob_proto_arguments(group, prototype), prototype->argument_count()) {
        if (!fixed_.empty() && fixed_.back().passing() == OB_VARIABLE_LIST)
            fixed_ = fixed_.first(fixed_.size() - 1);
    }

    size_t fixed_count() const { return fixed_.size(); }
    bool is_read_only(uint32_t index, const OBDATA& argument) const {
        return index < fixed_.size() ? fixed_[index].passing() == OB_READ_ONLY
                                     : (argument.flags & OB_REFERENCE) == OB_REF_READONLY;
    }
    uint16_t type(uint32_t index, const OBDATA& value) const {
        if (index < fixed_.size() && (fixed_[index].is_array() || !value.is_array()))
            return fixed_[index].type;
        return value.type == OB_FLOAT && !value.is_array() ? uint16_t{OB_DOUBLE} : value.type;
    }

private:
    std::span<const OB_ARGUMENT> fixed_;
};

bool replaces_bad_bytes() {
    const char* setting = std::getenv(settings::replace_bad_bytes);
    return setting && (*setting == 't' || *setting == 'T');
}

// --- The call ----------------------------------------------------------------------------------------------

class ExternalCall {
public:
    ExternalCall(COB_THIS* ctx, const char16_t* name, const Parameters& parameters, bool ansi)
        : ctx_(ctx), name_(name), parameters_(parameters), texts_(ctx, ansi) {}

    bool run(void* function, std::span<OBDATA> arguments, uint16_t result_type) {
        cells_.reserve(arguments.size());
        bool ok = true;
        for (uint32_t i = 0; ok && i < arguments.size(); ++i)
            ok = arguments[i].is_packet() ? pass_variable(i, &arguments[i]) : pass_value(i, &arguments[i]);
        ok = ok && invoke(function, result_type);

        for (const Variable& variable : variables_)
            settle(variable);
        for (uint32_t i = 0; i < arguments.size(); ++i) {
            if (parameters_.is_read_only(i, arguments[i]) && !arguments[i].is_packet())
                texts_.take_back(text_of(arguments[i]));
        }
        if (ok)
            copy_back();
        return ok;
    }

private:
    // An argument passed by reference.
    struct Variable {
        const OBDATA* argument;
        NativeBlock* block = nullptr;
        uint64_t stand_in[2] = {}; // for what the function must not overwrite, or what isn't there
    };

    bool fail(uint32_t error) {
        _rt_formatted_error(ctx_, error, name_);
        return false;
    }

    // Looked up each time: the function may call scripts, and they may end it.
    OBDATA* cell_of(const Variable& variable) const {
        const OB_REFPAK* packet = variable.argument->packet;
        return packet && packet->cell ? ot_packet_cell(ctx_, packet) : nullptr;
    }

    char16_t* text_of(const OBDATA& value) const {
        return static_cast<char16_t*>(rt_native_data(ctx_, value, OB_STRING));
    }

    static bool is_there(const OBDATA& wide_number) { return wide_number.data && !wide_number.is_null(); }

    // --- Arguments ---

    bool pass(OsCell cell) {
        cells_.push_back(cell);
        return true;
    }
    bool pass_integer(int64_t value) { return pass(OsCell::of_integer(value)); }
    bool pass_address(const void* address) { return pass(OsCell::of_address(address)); }

    bool pass_block(uint32_t index, OBDATA* value, NativeBlock** block) {
        if (value->is_null() || !value->data)
            return value->is_array() ? pass_address(nullptr) : fail(errors::null_passed_to_dll);
        const uint16_t declared = parameters_.type(index, *value);
        *block = &blocks_.emplace_back(ctx_, texts_, value, declared == OB_ANY ? value->type : declared);
        return pass_address((*block)->data());
    }

    bool pass_value(uint32_t index, OBDATA* value) {
        NativeBlock* block;
        if (value->is_array() || rt_is_structure(*value))
            return pass_block(index, value, &block);
        switch (const uint16_t type = parameters_.type(index, *value)) {
        case OB_INT: return pass_integer(static_cast<int16_t>(ot_get_int_value(ctx_, value)));
        case OB_UINT: return pass_integer(static_cast<uint16_t>(ot_get_uint_value(ctx_, value)));
        case OB_BYTE: return pass_integer(static_cast<uint8_t>(ot_get_byte_value(ctx_, value)));
        case OB_BOOL: return pass_integer(static_cast<int16_t>(value->value));
        case OB_LONG: return pass_integer(ot_get_long_value(ctx_, value));
        case OB_ULONG: return pass_integer(ot_get_ulong_value(ctx_, value));
        case OB_HANDLE: return pass_integer(ot_get_longptr_value(ctx_, value));
        case OB_LONGLONG: return pass_integer(ot_get_longlong_value(ctx_, value));
        case OB_FLOAT: return pass(OsCell::of_single(ot_get_float_value(ctx_, value)));
        case OB_DOUBLE:
        case OB_DEC: return pass(OsCell::of_double(ot_get_double_value(ctx_, value)));
        case OB_CHAR: return pass_character(static_cast<char16_t>(value->value));
        case OB_STRING: return pass_text(index, *value);
        case OB_BINARY:
        case OB_DATE:
        case OB_TIME:
        case OB_DATETIME: return pass_address(rt_native_data(ctx_, *value, type));
        default: return fail(errors::dll_unsupported_type);
        }
    }

    bool pass_character(char16_t character) {
        return pass_integer(texts_.ansi ? static_cast<int8_t>(rt_char_to_bytes(character)[0])
                                        : static_cast<int16_t>(character));
    }

    // Other borrowed texts may lie among a group's constants, which no function must get to write.
    bool is_text_of_variable(const char16_t* text) const {
        const OB_LOOKUP* locals = ctx_->curr_routine ? ctx_->curr_routine->variables.lookup : nullptr;
        return locals && std::any_of(locals->entries, locals->entries + locals->used,
                                     [&](const OB_LOOKUP_ENTRY& local) {
                                         return local.node.data == text &&
                                                (local.node.flags & OB_REFERENCE) == OB_REF_PLAIN &&
                                                local.node.type == OB_STRING &&
                                                ot_owns_data(ctx_, &local.node);
                                     });
    }

    bool pass_text(uint32_t index, const OBDATA& value) {
        char16_t* text = text_of(value);
        // This function takes a list of settings, each ended by a zero, which no script can write.
        const bool is_list = index == 3 && shr_names_equal(name_, u"sqlconfigdatasource");
        if (!text || (!is_list && (ot_owns_data(ctx_, &value) || is_text_of_variable(text))))
            return pass_address(texts_.lend(text));
        std::u16string copy = text;
        if (is_list)
            std::ranges::replace(copy += u'\0', u';', u'\0');
        return pass_address(texts_.lend_copy(std::move(copy)));
    }

    bool pass_variable(uint32_t index, const OBDATA* argument) {
        Variable& variable = variables_.emplace_back(argument);
        OBDATA* cell = cell_of(variable);
        if (!cell)
            return fail(errors::null_passed_to_dll);
        if (cell->is_array() || rt_is_structure(*cell))
            return pass_block(index, cell, &variable.block);
        rt_detach_from_pool(ctx_, cell, argument->packet->group);
        switch (cell->type) {
        case OB_STRING: return pass_address(texts_.lend(text_of(*cell)));
        case OB_BINARY: return pass_address(rt_native_data(ctx_, *cell, OB_BINARY));
        case OB_DOUBLE:
        case OB_LONGLONG: return pass_address(is_there(*cell) ? cell->data : variable.stand_in);
        case OB_DEC:
            variable.stand_in[0] = std::bit_cast<uint64_t>(ot_get_double_value(ctx_, cell));
            return pass_address(variable.stand_in);
        case OB_CHAR:
            if (texts_.ansi)
                rt_char_to_bytes(static_cast<char16_t>(std::exchange(cell->value, 0)))
                    .copy(reinterpret_cast<char*>(&cell->value), sizeof cell->value);
            [[fallthrough]];
        default:
            variable.stand_in[0] = cell->value;
            return pass_address(cell->storage() == OB_KIND_POINTER ? variable.stand_in : &cell->value);
        }
    }

    // --- The function and its result ---

    bool invoke(void* function, uint16_t result_type) {
        const std::optional<OsCell::Kind> kind = result_kind(result_type);
        if (!kind)
            return fail(errors::dll_unsupported_type);
        OsCell result = {*kind, {}};
        const std::optional<OsFault> fault = os_call(function, cells_, parameters_.fixed_count(), &result);
        if (!fault)
            return store_result(result, result_type);
        shr_log_select(ctx_->log);
        shr_report_exception(*fault, u"ot_run_dllfunccall");
        return fail(errors::dll_call_failed);
    }

    bool store_result(const OsCell& result, uint16_t type) {
        const auto bits = static_cast<uint64_t>(result.integer);
        switch (type) {
        case OB_VOID: return true;
        case OB_INT:
        case OB_UINT: return store(ob_node(bits & 0xFFFF, OB_NEW_WORD, type));
        case OB_BOOL: // C says yes by any number but 0, and a script by 1 alone.
            return store(ob_node((bits & 0xFFFF) != 0, OB_NEW_WORD, type));
        case OB_BYTE: return store(ob_node(bits & 0xFF, OB_NEW_WORD, type));
        case OB_CHAR: return store(ob_node(character_in(bits, 1), OB_NEW_WORD, type));
        case OB_LONG:
        case OB_ULONG: return store(ob_node(bits & 0xFFFFFFFF, OB_NEW_LONG, type));
        case OB_FLOAT: return store(ob_node(bits & 0xFFFFFFFF, OB_NEW_REAL, type));
        case OB_HANDLE: return store(ob_node(bits, OB_NEW_HANDLE, type));
        case OB_DOUBLE: ot_set_return_double(ctx_, &result.number, 0); return true;
        case OB_LONGLONG: ot_set_return_longlong(ctx_, &result.integer, 0); return true;
        case OB_DEC: return store_decimal(shr_dec_from_double(result.number));
        case OB_STRING: return store_text(result.address);
        case OB_DATE:
        case OB_TIME:
        case OB_DATETIME: return store_moment(result.address, type);
        default: return fail(errors::dll_unsupported_type);
        }
    }

    bool store(OBDATA value) {
        ot_set_return_val(ctx_, &value);
        return true;
    }
    bool store_block(const void* block, uint16_t type) {
        return block ? store(ob_node(block, OB_NEW_POINTER, type)) : fail(errors::out_of_memory);
    }
    bool store_decimal(const ShrDecimal& value) { return store_block(ob_dup_dec(ctx_, &value), OB_DEC); }

    bool store_text(const void* address) {
        const std::optional<std::u16string> text = texts_.read(address);
        return text ? store_block(ob_dup_string(ctx_, text->c_str()), OB_STRING)
                    : fail(errors::dll_call_failed);
    }

    bool store_moment(const void* address, uint16_t type) {
        ShrDateTime moment = {};
        if (address && os_run_guarded([&] { __builtin_memcpy(&moment, address, sizeof moment); }))
            return fail(errors::dll_call_failed);
        return store_block(ob_dup_time(ctx_, &moment), type);
    }

    // As the function left it in a word: as bytes, it has at most `size` of them.
    uint64_t character_in(uint64_t word, size_t size) const {
        std::string_view bytes(reinterpret_cast<const char*>(&word), size);
        return texts_.ansi ? rt_take_char(bytes).value_or(0) : static_cast<char16_t>(word);
    }

    // --- Variables afterwards ---

    // What the function worked on in place becomes a sound value again, whatever became of the call.
    void settle(const Variable& variable) {
        OBDATA* cell = cell_of(variable);
        if (!cell || cell->is_array())
            return;
        if (cell->type == OB_STRING)
            texts_.take_back(text_of(*cell), texts_.ansi && replaces_bad_bytes());
        else if (cell->type == OB_CHAR)
            cell->value = character_in(cell->value, 3);
        else if (cell->type == OB_BOOL)
            cell->value = (cell->value & 0xFFFF) != 0;
        else if (cell->storage() == OB_KIND_WORD)
            cell->value &= cell->type == OB_BYTE ? 0xFF : 0xFFFF;
        else if (cell->storage() == OB_KIND_LONG || cell->storage() == OB_KIND_REAL)
            cell->value &= 0xFFFFFFFF;
    }

    // C knows no null numbers: one that was null has what the function left there.
    void take_number(const Variable& variable, OBDATA* cell) {
        const bool is_wide = cell->type == OB_DOUBLE || cell->type == OB_LONGLONG || cell->type == OB_DEC;
        const uint64_t word = variable.stand_in[0];
        const bool is_new_decimal =
            cell->type == OB_DEC && std::bit_cast<double>(word) != ot_get_double_value(ctx_, cell);
        if (!is_wide)
            cell->flags &= ~OB_NULL;
        else if (!is_there(*cell) || is_new_decimal)
            rt_store_wide_number(ctx_, cell, word, cell->type);
    }

    void copy_back() {
        for (const Variable& variable : variables_) {
            OBDATA* cell = cell_of(variable);
            if (cell && variable.block) {
                variable.block->read_back(cell);
            } else if (cell && cell->is_array() && !cell->is_null()) { // the function had none
                if (cell->array)
                    ob_remove_array_data(ctx_, cell->array, 1);
                cell->flags |= OB_NULL;
            } else if (cell && !cell->is_array() &&
                       (ot_type_attr(cell->type) == OT_ATTR_NUMBER || cell->storage() == OB_KIND_WORD)) {
                take_number(variable, cell);
            }
        }
        for (const Variable& variable : variables_) {
            if (const OB_REFPAK* packet = variable.argument->packet)
                ot_tell_update(ctx_, packet);
        }
    }

    COB_THIS* ctx_;
    const char16_t* name_;
    const Parameters& parameters_;
    NativeTexts texts_;
    std::vector<OsCell> cells_;
    std::list<NativeBlock> blocks_;
    std::list<Variable> variables_;
};

// A declaration that is being edited may name another function by now.
bool is_being_edited(const COB_THIS* ctx, const OB_GROUP* group) {
    const OB_GROUP_SLOT* slot = ob_group_slot(ctx, group->id);
    return ob_in_development(ctx) && slot && slot->lock_state == OB_LOCK_WRITE;
}

} // namespace

uint32_t ot_run_dllfunccall(COB_THIS* ctx, OB_GROUP* group, uint16_t, const char16_t* name, OBDATA* arguments,
                            uint32_t count, OB_PROTO_ENTRY* entry) {
    void* function = is_being_edited(ctx, group) ? nullptr : ot_bound_dll_function(ctx, entry);
    if (!function)
        function = ot_bind_dll_function(ctx, group, entry, name);
    const OB_PROTOTYPE* prototype = entry->prototype;
    const Parameters parameters(group, prototype);
    const bool ok = function && ExternalCall(ctx, name, parameters, is_ansi(ob_proto_alias(group, prototype)))
                                    .run(function, {arguments, count}, prototype->return_type);
    for (uint32_t i = 0; i < count; ++i) {
        if (!arguments[i].is_packet() && !parameters.is_read_only(i, arguments[i]))
            rtDataFree(ctx, &arguments[i]);
    }
    return ok;
}
