#include "engine/external/rtlayout.h"

#include "classes/instances/obcreate.h"
#include "classes/instances/obobjloc.h"
#include "core/arrays/otarray.h"
#include "core/context/objapi.h"
#include "core/context/obmemory.h"
#include "core/values/otassign.h"
#include "core/values/otcells.h"
#include "core/values/otconstants.h"
#include "core/values/otconvert.h"
#include "engine/instructions/sfhandler.h"
#include "groups/loading/obgrptab.h"

#include <algorithm>
#include <cstring>
#include <utility>

void* rt_native_data(COB_THIS* ctx, const OBDATA& value, uint16_t type) {
    const auto is_moment = [](uint16_t of) {
        return of >= OB_DATE && of <= OB_DATETIME;
    };
    if (value.is_null() || value.is_array() ||
        (value.type != type && !(is_moment(type) && is_moment(value.type))))
        return nullptr;
    void* data = const_cast<void*>(ot_node_data(ctx, &value));
    return data && type == OB_BINARY ? static_cast<OB_BLOB*>(data)->bytes() : data;
}

void rt_detach_from_pool(COB_THIS* ctx, OBDATA* cell, uint16_t group) {
    if (cell->storage() == OB_KIND_CONSTANT)
        ot_resolve_const_node(ctx, ob_group_data(ctx, group), cell);
    else if (cell->flags & OB_BORROWED && !cell->is_array())
        ot_dup_node_data(ctx, cell);
}

namespace {

// --- Sizes -------------------------------------------------------------------------------------------------

size_t size_of(uint16_t type, bool ansi) {
    switch (type) {
    case OB_BYTE: return 1;
    case OB_CHAR: return ansi ? 1 : 2;
    case OB_INT:
    case OB_UINT:
    case OB_BOOL: return 2;
    case OB_LONG:
    case OB_ULONG:
    case OB_FLOAT: return 4;
    case OB_DOUBLE:
    case OB_DEC:
    case OB_LONGLONG: return 8;
    case OB_HANDLE:
    case OB_STRING:
    case OB_BINARY:
    case OB_DATE:
    case OB_TIME:
    case OB_DATETIME: return sizeof(void*);
    default: return 0;
    }
}

constexpr size_t DEFAULT_ALIGNMENT = 4;

size_t alignment_of(uint16_t type, bool ansi) {
    const size_t size = size_of(type, ansi);
    return size ? size : DEFAULT_ALIGNMENT;
}

bool is_embedded_blob(const OBDATA& field) {
    return field.type == OB_BINARY && !field.is_array() && ob_subkind(field.flags) == OB_BINARY_FIXED;
}

OB_BLOB* blob_of(const OBDATA& field) {
    return field.storage() == OB_KIND_POINTER && !field.is_null() ? field.blob : nullptr;
}

class Elements {
public:
    Elements(COB_THIS* ctx, const OBDATA& value)
        : ctx_(ctx), array_(value.is_null() || value.storage() != OB_KIND_POINTER ? nullptr : value.array) {}

    bool exist() const { return array_; }
    uint32_t count() const { return ot_array_num_items(ctx_, array_); }
    OBDATA* operator[](uint32_t index) const { return ot_array_index(ctx_, array_, index); }
    uint16_t group() const { return ob_key_group(array_->element_type); }
    bool are_structures() const { return count() && rt_is_structure(*(*this)[0]); }

private:
    COB_THIS* ctx_;
    OB_NARRAY* array_;
};

// The fields of a structure; for a null one those of a new instance, which tell its size.
class Fields {
public:
    Fields(COB_THIS* ctx, const OBDATA& structure, uint16_t group)
        : are_blank(!structure.instance), ctx_(ctx),
          instance_(are_blank ? ob_create_obinst(ctx, ob_class_key(group, structure.type))
                              : structure.instance) {
        if (instance_)
            ob_insert_instance_ref(ctx, instance_, &instance_);
    }
    ~Fields() {
        if (are_blank)
            ob_clear_instance_ref(ctx_, &instance_);
        else
            ob_clear_instance_ref_no_del(ctx_, &instance_);
    }
    Fields(const Fields&) = delete;
    Fields& operator=(const Fields&) = delete;

    const bool are_blank;

    template <class Visit>
    void for_each(Visit visit) const { // with the cell, and the group in which it is read
        OB_GROUP* group = nullptr;
        if (instance_)
            ob_get_obinst_class(ctx_, instance_, &group);
        OBDATA* field;
        for (uint32_t i = 0; group && instance_ && instance_->getFieldLvalue(i, &field) == 1; ++i)
            visit(field, group->id);
    }

private:
    COB_THIS* ctx_;
    OB_OBJECT* instance_;
};

// --- The walk ----------------------------------------------------------------------------------------------

// Tells the visitor where each part of a value lies.
template <class Visitor>
class Walk {
public:
    Walk(COB_THIS* ctx, bool ansi, Visitor visitor) : ctx_(ctx), ansi_(ansi), visitor_(visitor) {}

    size_t over(OBDATA* value, uint16_t type) {
        if (value->is_array())
            array(Elements(ctx_, *value), type);
        else if (rt_is_structure(*value) && value->instance)
            structure(*value, OB_NO_GROUP);
        return offset_;
    }

private:
    size_t alignment(const Fields& fields) const {
        size_t widest = 1;
        fields.for_each(
            [&](OBDATA* field, uint16_t group) { widest = std::max(widest, alignment(*field, group)); });
        return widest;
    }

    size_t alignment(const OBDATA& field, uint16_t group) const {
        if (rt_is_structure(field))
            return alignment(Fields(ctx_, field, group));
        if (!field.is_array())
            return is_embedded_blob(field) ? DEFAULT_ALIGNMENT : alignment_of(field.type, ansi_);
        const Elements elements(ctx_, field);
        if (!elements.exist())
            return 1;
        return elements.are_structures() ? alignment(*elements[0], elements.group())
                                         : alignment_of(field.type, ansi_);
    }

    // The next item's offset.
    size_t place(size_t size, size_t alignment) {
        const size_t step = std::max(alignment, std::exchange(pending_, 1));
        const size_t start = (offset_ + step - 1) / step * step;
        offset_ = start + size;
        return start;
    }

    void structure(const OBDATA& value, uint16_t group) {
        const Fields fields(ctx_, value, group);
        const size_t own_alignment = alignment(fields);
        pending_ = std::max(pending_, own_alignment);
        const bool visited = std::exchange(visits_, visits_ && !fields.are_blank);
        fields.for_each([&](OBDATA* cell, uint16_t of_cell) { field(cell, of_cell); });
        visits_ = visited;
        place(0, own_alignment);
    }

    void field(OBDATA* cell, uint16_t group) {
        if (cell->is_array())
            return array(Elements(ctx_, *cell), cell->type);
        if (rt_is_structure(*cell))
            return structure(*cell, group);
        rt_detach_from_pool(ctx_, cell, group);
        if (is_embedded_blob(*cell))
            return embedded_blob(*cell);
        const size_t start = place(size_of(cell->type, ansi_), alignment_of(cell->type, ansi_));
        if (visits_)
            visitor_.scalar(cell, cell->type, start);
    }

    void embedded_blob(const OBDATA& cell) {
        OB_BLOB* blob = blob_of(cell);
        const size_t size = blob ? blob->size : cell.declared;
        const size_t start = place(size, size);
        if (visits_ && blob)
            visitor_.blob(blob, start);
    }

    void array(const Elements& elements, uint16_t type) {
        if (!elements.exist())
            return;
        const uint32_t count = elements.count();
        if (elements.are_structures()) {
            for (uint32_t i = 0; i < count; ++i) {
                if (rt_is_structure(*elements[i]))
                    structure(*elements[i], elements.group());
            }
            return;
        }
        const size_t size = size_of(type, ansi_);
        const size_t start = place(count * size, alignment_of(type, ansi_));
        if (!visits_)
            return;
        if (type == OB_CHAR && ansi_)
            return visitor_.characters(elements, start);
        for (uint32_t i = 0; i < count; ++i) {
            rt_detach_from_pool(ctx_, elements[i], elements.group());
            visitor_.scalar(elements[i], type, start + i * size);
        }
    }

    COB_THIS* ctx_;
    bool ansi_;
    Visitor visitor_;
    size_t offset_ = 0;
    size_t pending_ = 1; // the alignment of the structures that begin with the next item
    bool visits_ = true; // not within a null structure, whose room stays zero
};

} // namespace

// --- Into the block ----------------------------------------------------------------------------------------

class NativeBlock::Writer {
public:
    explicit Writer(NativeBlock& block) : ctx_(block.ctx_), texts_(block.texts_), bytes_(block.bytes_) {}

    void scalar(const OBDATA* cell, uint16_t type, size_t offset) {
        const uint64_t word = native_word(cell, type);
        put(&word, size_of(type, texts_.ansi), offset);
    }

    void blob(const OB_BLOB* blob, size_t offset) { put(blob->bytes(), blob->size, offset); }

    // As many whole characters as fit into one byte for each element.
    void characters(const Elements& elements, size_t offset) {
        const size_t end = offset + elements.count();
        for (uint32_t i = 0; i < elements.count(); ++i) {
            const std::string form = rt_char_to_bytes(static_cast<char16_t>(elements[i]->value));
            if (offset + form.size() > end)
                break;
            put(form.data(), form.size(), offset);
            offset += form.size();
        }
    }

private:
    uint64_t native_word(const OBDATA* cell, uint16_t type) {
        switch (type) {
        case OB_BOOL: return cell->value;
        case OB_CHAR:
            return texts_.ansi ? static_cast<uint8_t>(rt_char_to_bytes(static_cast<char16_t>(cell->value))[0])
                               : cell->value;
        case OB_FLOAT: return std::bit_cast<uint32_t>(ot_get_float_value(ctx_, cell));
        case OB_DOUBLE:
        case OB_DEC: return std::bit_cast<uint64_t>(ot_get_double_value(ctx_, cell));
        case OB_STRING:
            return reinterpret_cast<uintptr_t>(
                texts_.lend(static_cast<char16_t*>(rt_native_data(ctx_, *cell, type))));
        case OB_BINARY:
        case OB_DATE:
        case OB_TIME:
        case OB_DATETIME: return reinterpret_cast<uintptr_t>(rt_native_data(ctx_, *cell, type));
        default: return static_cast<uint64_t>(ot_get_longlong_value(ctx_, cell));
        }
    }

    void put(const void* data, size_t size, size_t offset) {
        bytes_.resize(std::max(bytes_.size(), MARGIN + offset + size));
        std::memcpy(bytes_.data() + MARGIN + offset, data, size);
    }

    COB_THIS* ctx_;
    NativeTexts& texts_;
    std::vector<uint8_t>& bytes_;
};

NativeBlock::NativeBlock(COB_THIS* ctx, NativeTexts& texts, OBDATA* value, uint16_t type)
    : ctx_(ctx), texts_(texts), type_(type) {
    const size_t size = Walk(ctx, texts.ansi, Writer(*this)).over(value, type);
    bytes_.resize(MARGIN + size + MARGIN);
}

// --- Out of it ---------------------------------------------------------------------------------------------

void rt_store_wide_number(COB_THIS* ctx, OBDATA* cell, uint64_t word, uint16_t type) {
    OB_VALUE_SLOT slot;
    if (type == OB_DEC)
        sf_set_in_room(&slot, shr_dec_from_double(std::bit_cast<double>(word)), false, type);
    else
        sf_set_in_room(&slot, word, false, type);
    ot_set_lvalue(ctx, OB_NO_GROUP, cell, &slot.node, false);
}

class NativeBlock::Reader {
public:
    explicit Reader(NativeBlock& block)
        : ctx_(block.ctx_), texts_(block.texts_),
          bytes_(static_cast<const char*>(block.data()), block.bytes_.size() - 2 * MARGIN) {}

    void scalar(OBDATA* cell, uint16_t type, size_t offset) {
        uint64_t word = 0;
        std::string_view bytes = part(offset, size_of(type, texts_.ansi));
        if (bytes.empty())
            return;
        bytes.copy(reinterpret_cast<char*>(&word), sizeof word);
        switch (type) {
        case OB_CHAR: return set_word(cell, texts_.ansi ? rt_take_char(bytes).value_or(0) : word, type);
        case OB_DOUBLE:
        case OB_LONGLONG:
        case OB_DEC: return rt_store_wide_number(ctx_, cell, word, type);
        case OB_BOOL: return set_word(cell, (word & 0xFFFF) != 0, type);
        case OB_STRING: return set_text(cell, reinterpret_cast<const void*>(word));
        case OB_BINARY:
        case OB_DATE:
        case OB_TIME:
        case OB_DATETIME: return;
        default: return set_word(cell, word, type);
        }
    }

    void blob(OB_BLOB* blob, size_t offset) { std::ranges::copy(part(offset, blob->size), blob->bytes()); }

    void characters(const Elements& elements, size_t offset) {
        std::string_view bytes = part(offset, elements.count());
        for (uint32_t i = 0; i < elements.count(); ++i)
            set_word(elements[i], bytes.empty() ? 0 : rt_take_char(bytes).value_or(0), OB_CHAR);
    }

private:
    // Empty unless all of it is there: a script that the function called may have made the value larger.
    std::string_view part(size_t offset, size_t size) const {
        return offset + size <= bytes_.size() ? bytes_.substr(offset, size) : std::string_view();
    }

    void set_word(OBDATA* cell, uint64_t word, uint16_t type) {
        OBDATA value = ob_node(word, ob_with_storage(OB_DEFINED, ob_type_info(type).storage), type);
        ot_set_lvalue(ctx_, OB_NO_GROUP, cell, &value, false);
    }

    void set_text(OBDATA* cell, const void* address) {
        auto* own = static_cast<char16_t*>(rt_native_data(ctx_, *cell, OB_STRING));
        if (texts_.is_lent_as(own, address))
            return texts_.take_back(own);
        const std::u16string text = texts_.read(address).value_or(u"");
        char16_t* copy = text.empty() ? nullptr : ob_dup_string(ctx_, text.c_str());
        OBDATA value = ob_node(copy, copy ? OB_NEW_POINTER : OB_NEW_POINTER | OB_NULL, OB_STRING);
        if (own)
            texts_.retire(cell);
        ot_set_lvalue(ctx_, OB_NO_GROUP, cell, &value, false);
        ot_free_val_ptr(ctx_, &value);
    }

    COB_THIS* ctx_;
    NativeTexts& texts_;
    std::string_view bytes_;
};

void NativeBlock::read_back(OBDATA* value) {
    Walk(ctx_, texts_.ansi, Reader(*this)).over(value, type_);
}
