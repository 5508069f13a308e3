// The one place in which values that have travelled become live ones.
#include "classes/calls/obcallarg.h"
#include "classes/instances/obcreate.h"
#include "classes/queries/obclassinfo.h"
#include "classes/routines/obslots.h"
#include "classes/types/obancest.h"
#include "classes/types/obclass.h"
#include "classes/types/obdigest.h"
#include "core/arrays/obarray.h"
#include "core/arrays/otarray.h"
#include "core/values/otassign.h"
#include "core/values/otnesting.h"
#include "distrib/obmarshal.h"
#include "distrib/obproxy.h"
#include "distrib/state/smierr.h"
#include "engine/calls/rtargs.h"
#include "groups/loading/obgrptab.h"
#include "groups/loading/obversions.h"
#include "numbers/classes.h"

#include <algorithm>
#include <cstring>

namespace {

// Builds a live value in a caller's cell from its marshaled form, together with the group that
// goes with the cell's type. One Arrival serves one value: make() starts the cell afresh, fills it
// by the form in which the value came, and for values from outside then fits it to the declared
// type. Arrays and structures recurse, array items through ob_unmarshal and fields through an
// ArrivedValue, so the border and its fault are shared by all levels. A false result means that
// the cell may be half filled and is still the caller's to free.
bool is_class(OB_CLASS_KEY key) {
    return ob_names_class(ob_key_type(key));
}

// The form in which values of the class travel.
OB_MARSHALED::Form form_of(COB_THIS* ctx, OB_CLASS_KEY type) {
    // The enumeration test comes first; whatever is neither an enumeration nor made automatically
    // counts as an object. find() compares this with the form that a peer has claimed.
    return ob_is_class_enum(ctx, type)           ? OB_MARSHALED::WORD
           : obIsClassAutoinstantiate(ctx, type) ? OB_MARSHALED::STRUCTURE
                                                 : OB_MARSHALED::OBJECT;
}

// The making of one value in one cell.
class Arrival {
public:
    Arrival(OB_BORDER border, const OB_MARSHALED& value, OB_DECLARED declared, OBDATA* cell, uint16_t* group,
            OB_HOLDER_KIND holder)
        : border_(border), ctx_(border.ctx), value_(value), declared_(declared), cell_(cell), group_(group),
          holder_(holder) {}

    // Whatever the cell held before is overwritten without being freed, so it must own nothing on
    // entry. Only values from outside are fitted to the declaration, and not even those when a
    // plain any is declared, since that takes them as they are. An array of any still goes through
    // convert(), as the value has to be an array then.
    bool make() {
        *cell_ = ob_node(uint64_t{0}, value_.flags, value_.type);
        cell_->declared = value_.declared;
        *group_ = OB_NO_GROUP;
        if (!border_.isOutside() || (ob_key_type(declared_.type) == OB_ANY && !declared_.array))
            return make_as_it_came();
        // A word of type void counts as nothing too, and so becomes the null of the declared type
        // instead of going through a conversion.
        const bool is_nothing =
            value_.isNull() || (value_.form == OB_MARSHALED::WORD && value_.type == OB_VOID);
        return is_nothing ? make_declared_null() : make_as_it_came() && convert();
    }

private:
    template <class... Values>
    bool refuse(int32_t why, Values... values) {
        // The first error stays. When a field deep in a structure fails, each enclosing level
        // refuses as well, but the fault goes on telling the innermost reason. It may also be
        // absent, and then only the false result tells of the failure.
        if (border_.fault && border_.fault->getErrorCode() >= 0)
            border_.fault->setErrorV(why, values...);
        return false;
    }

    void set_type(OB_CLASS_KEY type) {
        cell_->type = ob_key_type(type);
        *group_ = ob_key_group(type);
    }

    // Code can have kept its version of a class though a patch brings another (groups/loading/obversions.h).
    OB_CLASS_KEY find(const OB_FOREIGN_CLASS& wanted) const {
        // From outside, a counterpart of the declared type is enough. Inside, a class of the same
        // name is taken for the declared one only while the context's clear_new_data is
        // OB_SEVERAL_FILES. In both cases the declared key itself is returned, so the value gets
        // the version that the receiving code was built with; otherwise the name is looked up.
        const bool is_declared = border_.isOutside() ? wanted.isCounterpartOf(ctx_, declared_.type)
                                                     : ctx_->clear_new_data == OB_SEVERAL_FILES &&
                                                           wanted.isNamedLike(ctx_, declared_.type);
        return is_declared ? declared_.type : wanted.find(ctx_);
    }

    // A peer could call any class an enumeration or a structure.
    OB_CLASS_KEY find(const OB_FOREIGN_CLASS& wanted, OB_MARSHALED::Form form) const {
        const OB_CLASS_KEY type = find(wanted);
        // A word from outside that names a structure finds STRUCTURE here instead of WORD, and the
        // class then counts as not found.
        const bool is_other = border_.isOutside() && is_class(type) && form_of(ctx_, type) != form;
        return is_other ? ob_class_key(OB_NO_GROUP, OB_NO_CLASS) : type;
    }

    bool make_as_it_came() {
        switch (value_.form) {
        case OB_MARSHALED::DATA: return make_data();
        case OB_MARSHALED::OBJECT: return make_object();
        case OB_MARSHALED::STRUCTURE: return make_structure();
        case OB_MARSHALED::ARRAY: return make_array();
        default: return make_word();
        }
    }

    // --- As it is declared ---

    bool make_declared_null() {
        set_type(declared_.type);
        // Nothing becomes an array without elements where an array is declared, not a null. The
        // result is false if that array can't be created.
        if (declared_.array) {
            cell_->flags = OB_NEW_ARRAY;
            cell_->array = ot_array_create_unbounded(ctx_, declared_.type, 0);
            return cell_->array;
        }
        cell_->flags = ot_type_node_flags(ctx_, declared_.type) | OB_DEFINED | OB_NULL;
        if (cell_->storage() == OB_KIND_CONSTANT)
            cell_->flags = ob_with_storage(cell_->flags, OB_KIND_POINTER);
        return true;
    }

    bool has_declared_type() const {
        // Being an array or not must agree first. Two classes are compared by what their keys
        // resolve to, because different groups can have different keys for one class; if either
        // side is no class, the bare type codes must be equal.
        const OB_VALUE_CLASS found = ob_get_value_class_info(ctx_, cell_, *group_);
        if (found.array != declared_.array)
            return false;
        if (!is_class(declared_.type) || !ob_names_class(found.type))
            return found.type == ob_key_type(declared_.type);
        return ob_resolve_class(ctx_, ob_class_key(found.group, found.type)) ==
               ob_resolve_class(ctx_, declared_.type);
    }

    bool convert() {
        // An invalid object has no class of its own to compare, so it takes the declared one
        // before the check.
        if (value_.isInvalidObject() && is_class(declared_.type) && !ob_is_class_enum(ctx_, declared_.type))
            set_type(declared_.type);
        if (has_declared_type())
            return true;
        // The conversion writes into the cell itself. This copy keeps the old contents reachable,
        // so that they can be freed once the conversion reports that it has replaced them.
        OBDATA before = *cell_;
        const OBDATA target =
            ob_node(uint64_t{0}, declared_.array ? OB_IS_ARRAY : 0, ob_key_type(declared_.type));
        bool replaced = false;
        const bool is_enumerated = value_.form == OB_MARSHALED::WORD && ob_is_class_type(value_.type);
        // Two kinds of value are refused without a try: a cell whose type is still any, and an
        // enumeration's value that isn't of the declared type already. So a string may be
        // converted for a declared long, but a value of an enumeration is not.
        const bool fits = (cell_->is_array() || cell_->type != OB_ANY) && !is_enumerated &&
                          ob_convert_argument(ctx_, cell_, &target, nullptr, &replaced, *group_,
                                              ob_key_group(declared_.type));
        if (replaced)
            rtDataFree(ctx_, &before);
        return fits || refuse(SMI_BAD_FORMAT, KX_FAIL, __LINE__);
    }

    // --- Plain values ---

    bool make_word() {
        cell_->value = value_.word;
        if (!ob_is_class_type(value_.type))
            return true;
        // The value's own class comes first; the class of the variable that it came from serves
        // only when there is none.
        const OB_FOREIGN_CLASS& named = value_.class_of ? value_.class_of : value_.as_class;
        if (const OB_CLASS_KEY type = find(named, OB_MARSHALED::WORD); is_class(type)) {
            set_type(type);
            ob_name_enum_class(cell_, *group_);
        } else if (value_.class_of) {
            // A value that names its enumeration fails if that isn't known here. Without such a
            // name it becomes an untyped null, and the word stored above is dropped.
            return refuse(SMI_NO_ENUMERATION, named.name(), __LINE__);
        } else { // a null that doesn't tell its enumeration
            *cell_ = ob_node(uint64_t{0}, OB_NEW_LONG | OB_NULL, OB_ANY);
        }
        return true;
    }

    bool make_data() {
        // Without leading data nothing is allocated, and the cell keeps the zero that make() gave
        // it.
        if (value_.data.empty())
            return true;
        // Both parts go into one block, one right after the other: 8 bytes of data and 12 of bytes
        // make a block of 20, with the second part at offset 8.
        const size_t size = value_.data.size() + value_.bytes.size();
        cell_->data = obReallocDebug(ctx_, nullptr, size, ctx_->lvalue_subpool);
        if (!cell_->data)
            return false;
        std::memcpy(cell_->data, value_.data.data(), value_.data.size());
        std::copy_n(value_.bytes.data(), value_.bytes.size(),
                    static_cast<uint8_t*>(cell_->data) + value_.data.size());
        return true;
    }

    // --- Arrays ---

    // The variable's own group must know the type, since items that are added later have it too.
    OB_CLASS_KEY find_element_type() const {
        if (!ob_is_class_type(value_.type))
            return ob_class_key(OB_NO_GROUP, value_.type);
        OB_CLASS_KEY type = find(value_.class_of);
        // The class of the elements may be unknown here while the one that the variable was
        // declared with is known, which is then good enough.
        if (!is_class(type))
            type = value_.as_class.find(ctx_);
        const bool is_declared = declared_.array && is_class(declared_.type) && is_class(type) &&
                                 ob_resolve_class(ctx_, type) == ob_resolve_class(ctx_, declared_.type);
        return is_declared ? declared_.type : type;
    }

    // Of a peer's flags only the places of decimals count.
    uint16_t element_flags(OB_CLASS_KEY type) const {
        const auto told = static_cast<uint16_t>(value_.word);
        // Inside, the flags are taken whole from the low 16 bits of the word. From outside, they
        // are worked out anew from the type found here.
        if (!border_.isOutside())
            return told;
        const uint16_t flags = ot_type_node_flags(ctx_, type);
        return ob_key_type(type) == OB_DEC ? ob_with_subkind(flags, ob_subkind(told)) : flags;
    }

    bool make_packed(const OB_MARSHALED::Packed& packed, OBDATA* element) {
        *element = packed.cell;
        // In a packed cell with pointer storage, the value is the size of its data and no address.
        // It is read from the packed cell, and the copy in the element must be overwritten in any
        // case: a failed allocation puts null there, so that freeing the element never takes the
        // size for a pointer.
        const size_t size = packed.cell.storage() == OB_KIND_POINTER ? packed.cell.value : 0;
        if (!size)
            return true;
        element->data = obReallocDebug(ctx_, nullptr, size, ctx_->lvalue_subpool);
        if (element->data)
            std::memcpy(element->data, packed.data.data(), size);
        return element->data;
    }

    bool make_array() {
        // Arrays and structures can be nested in each other, and each one takes a further level of
        // recursion here. The level is counted for as long as this object lives, and too deep a
        // value is refused before anything is created.
        const NestingLevel level;
        if (ot_refuses(ctx_, level))
            return false;
        const OB_CLASS_KEY type = find_element_type();
        if (ob_key_type(type) == OB_NO_CLASS)
            return refuse(SMI_NO_CLASS, (value_.as_class ? value_.as_class : value_.class_of).name(),
                          __LINE__);
        // Elements come either packed or as full values. A packed count of 0 means that the items
        // are used, and if there are none of these either, the array is empty.
        const uint32_t packed = value_.packedCount();
        const uint32_t count = packed ? packed : static_cast<uint32_t>(value_.items.size());
        // Without bounds no shape is passed on, and the count alone tells the size.
        const OT_SHAPE shape = {count, static_cast<uint32_t>(value_.bounds.size()), value_.bounds.data()};
        cell_->array = ot_array_create_cells(ctx_, type, element_flags(type),
                                             shape.dimensions ? &shape : nullptr, count);
        set_type(type);
        // What is stored through a variable of the array is rounded to the places in the variable's flags.
        if (cell_->array && cell_->type == OB_DEC)
            cell_->flags = ob_with_subkind(cell_->flags, ob_subkind(cell_->array->flags));
        for (uint32_t i = 0; cell_->array && i < count; ++i) {
            OBDATA* element = ob_narray_cell(cell_->array, i);
            if (uint16_t group;
                packed ? !make_packed(value_.packed(i), element)
                       : !ob_unmarshal(border_, value_.items[i], {type}, element, &group, OB_HOLDER_TRACED)) {
                // The failed element is freed by its own type and zeroed at once, because the
                // array would later free it as one of its element type. The elements before it are
                // complete and stay with the array in the cell.
                ot_free_out_node(ctx_, element); // it may be of any type
                *element = {};
                return false;
            }
            // In an array of any, each element keeps the type that it came with and is only marked
            // as declared any. Otherwise the array's type replaces the element's.
            if (cell_->type == OB_ANY)
                element->declared = OB_DECLARED_ANY;
            else
                element->type = cell_->type;
            // The places of decimals follow the array, whatever the single element has told.
            if (cell_->type == OB_DEC)
                element->flags = ob_with_subkind(element->flags, ob_subkind(cell_->array->flags));
        }
        return cell_->array;
    }

    // --- Instances ---

    void hold(OB_OBJECT* object) {
        // The type is that of the object's actual class; a null gets the system class korvobject,
        // so that the cell has a class in either case. make_object() may replace it by the
        // variable's class afterwards.
        set_type(object ? ob_get_obinst_class_hndl(ctx_, object)
                        : ob_class_key(ctx_->sys_group_id, classes::korvobject));
        cell_->instance = object;
        // The object is told the address of this very cell, so the cell must stay where it is for
        // as long as it holds the object.
        if (object)
            object->insertReference(&cell_->instance, holder_);
    }

    // The elements of a peer's array of structures don't tell their class.
    bool make_structure() {
        const NestingLevel level;
        if (ot_refuses(ctx_, level))
            return false;
        const OB_CLASS_KEY type =
            value_.class_of ? find(value_.class_of, OB_MARSHALED::STRUCTURE) : declared_.type;
        const OB_FOREIGN_CLASS named = value_.class_of ? value_.class_of : OB_FOREIGN_CLASS(ctx_, type);
        // Without a named class the declared type steps in, but only if it is one that is made
        // automatically; a declared ordinary class is refused as unknown.
        const bool is_known = is_class(type) && (value_.class_of || obIsClassAutoinstantiate(ctx_, type));
        // The cell holds the instance before any field is filled, so fill_field() can notice
        // through the cell when it goes.
        hold(is_known ? ob_create_obinst(ctx_, type) : nullptr);
        if (!cell_->instance)
            return refuse(is_known ? SMI_NOT_CREATED : SMI_NO_CLASS, named.name(), __LINE__);
        cell_->flags |= ot_type_node_flags(ctx_, type); // by which a copy of the cell gets its own structure
        const uint32_t count = ob_get_no_fields(ctx_, cell_->instance);
        const std::vector<uint32_t> numbers = field_numbers(type);
        // Without numbers the items are matched by position, so 3 items for a structure of 4
        // fields are refused. With numbers the counts may differ, and fields that no item names
        // keep what their creation gave them.
        if (numbers.empty() && count != value_.items.size())
            return refuse(SMI_FIELD_COUNT, named.name(), static_cast<uint32_t>(value_.items.size()), count,
                          __LINE__);
        for (uint32_t i = 0; i < value_.items.size(); ++i) {
            if (!fill_field(numbers.empty() ? i : numbers[i], value_.items[i]))
                return refuse(SMI_FIELD_NOT_ASSIGNED, i, named.name(), __LINE__);
        }
        return true;
    }

    // Of the items, where the class may be another version than that of the session from which they come. A
    // field that this one lacks gets a number that no field has. None: all are as they were.
    std::vector<uint32_t> field_numbers(OB_CLASS_KEY structure) const {
        // For a structure, the data is a row of 32-bit field numbers, one for each item. If their
        // count differs from that of the items, they are ignored and positions count.
        std::vector<uint32_t> given(value_.data.size() / sizeof(uint32_t));
        if (given.empty() || given.size() != value_.items.size())
            return {};
        std::memcpy(given.data(), value_.data.data(), given.size() * sizeof(uint32_t));
        const std::vector<uint32_t> own = ob_named_fields(ctx_, structure);
        if (given == own)
            return {};
        // Each number becomes its position among the fields of this version. With own fields 11,
        // 12, 14, the given 12, 13 become 1, 3: 12 is at position 1, and 13 isn't found, which
        // yields the size of the list.
        for (uint32_t& field : given)
            field = static_cast<uint32_t>(std::ranges::find(own, field) - own.begin());
        return given;
    }

    // The engine keeps native addresses in the fields of system classes, which a peer has no say in.
    bool fill_field(uint32_t index, const OB_MARSHALED& value) {
        OB_OBJECT* const& structure = cell_->instance; // scripts may destroy it meanwhile
        OBDATA field;
        // The present value is read for its type, from which the declaration for the incoming one
        // is made.
        if (!structure || structure->getProperty(index, &field) < 0)
            return false;
        // Such a field is skipped and reported as filled, so that the rest of the structure still
        // arrives and the handle made here stays.
        if (border_.isOutside() && field.type == OB_HANDLE &&
            index < ob_get_first_user_field(ctx_, structure))
            return true;
        // It owns the received value until the end of this method and frees it on every way out,
        // also when the property can't be set. The structure is tested again after receiving,
        // since that can run scripts.
        ArrivedValue arrived(border_);
        return arrived.receive(value, ob_declared_field(ctx_, structure, field)) && structure &&
               structure->setProperty(index, &arrived.cell) >= 0;
    }

    bool make_object() {
        OB_OBJECT* object = nullptr;
        const bool is_found = find_object(&object);
        // This comes before the result is looked at, so that even a refused cell is left as a
        // proper null object.
        hold(object);
        if (!is_found)
            return refuse(SMI_NO_CLASS, value_.class_of.name(), __LINE__);

        const OB_CLASS_KEY variable = value_.as_class.find(ctx_);
        // A variable's class that isn't known here is no obstacle for a value from outside, which
        // convert() still checks. Inside it is a failure, unless no such class was named at all.
        if (!is_class(variable))
            return border_.isOutside() || !value_.as_class;
        if (!border_.isOutside() || may_hold(variable))
            set_type(variable);
        return true;
    }

    bool may_hold(OB_CLASS_KEY variable) const {
        // A null fits a variable of any class except an enumeration. An object fits only if the
        // variable's class is among the ancestors of its own, which hold() has put into the cell.
        if (!cell_->instance)
            return !ob_is_class_enum(ctx_, variable);
        return ob_is_an_ancestor(ctx_, ob_group_data(ctx_, *group_), cell_->type,
                                 ob_group_data(ctx_, ob_key_group(variable)), ob_key_type(variable), nullptr);
    }

    bool find_object(OB_OBJECT** out) const {
        if (value_.session) {
            // If the class of the sender's variable isn't known here but a class is declared, the
            // proxy is made as the declared class instead.
            const bool has_other = is_class(value_.as_class.find(ctx_)) || !is_class(declared_.type);
            const OB_FOREIGN_CLASS as = has_other ? value_.as_class : OB_FOREIGN_CLASS(ctx_, declared_.type);
            return OB_OBJECT_REMOTE::create(ctx_, *value_.session, static_cast<uint32_t>(value_.word),
                                            value_.class_of.name(), as.name(), out) >= 0;
        }
        *out = value_.lent.get();
        // A lent object is used directly. Null counts as found here, so a null object arrives
        // without an error.
        if (!value_.reference)
            return true;
        // A reference into another session becomes a proxy. One that has come back to its own
        // session gives the object itself, or null if that has been destroyed meanwhile.
        if (value_.reference->session.get() != ob_find_local_session(ctx_))
            return OB_OBJECT_REMOTE::create(ctx_, *value_.reference, out) >= 0;
        *out = value_.reference->getObject();
        return true;
    }

    const OB_BORDER border_;
    COB_THIS* const ctx_;
    // Only referred to, so the value must outlive the Arrival; ob_unmarshal() uses it up within
    // one expression.
    const OB_MARSHALED& value_;
    const OB_DECLARED declared_;
    OBDATA* const cell_;
    uint16_t* const group_;
    const OB_HOLDER_KIND holder_;
};

} // namespace

bool ob_unmarshal(OB_BORDER border, const OB_MARSHALED& value, OB_DECLARED declared, OBDATA* cell,
                  uint16_t* group, OB_HOLDER_KIND holder) {
    return Arrival(border, value, declared, cell, group, holder).make();
}

OB_DECLARED ob_declared_field(COB_THIS* ctx, OB_OBJECT* object, const OBDATA& field) {
    if (ot_is_any(&field))
        return {};
    // An array that exists tells its element type with the right group. For other fields the type
    // code is only meaningful within the group of the object's class, from which the key is put
    // together.
    if (field.is_array() && field.storage() == OB_KIND_POINTER && field.array)
        return {field.array->element_type, true};
    return {ob_class_key(ob_key_group(ob_get_obinst_class_hndl(ctx, object)), field.type), field.is_array()};
}

ArrivedValue::~ArrivedValue() {
    // Runs after a failed receipt too, and so clears away what a half-made value has left in the
    // cell.
    rtDataFree(border_.ctx, &cell);
}
