/*
 * Puts marshaled values on the stream in the form that their declared types ask for. writeValue is
 * the entry: it converts a value that doesn't fit, or hands it to the writer for arrays, classes
 * or simple types, and those for arrays and structures come back to it through writePart. Nulls of
 * simple types travel as ordinary values, so writePart gathers null flags in nested_nulls_, and
 * writeNullIndicators has to come after the values to send them. Failures are left with fail(),
 * and writeValue does nothing once is_sound() says no.
 */
#include "appserver/marshaling/zepencoding.h"

#include "appserver/marshaling/zepresultset.h"
#include "classes/queries/obclassinfo.h"
#include "core/arrays/obarray.h"
#include "engine/calls/fncall.h"
#include "numbers/classes.h"
#include "numbers/fields.h"
#include "shr/values/shr_interchange.h"

namespace {

constexpr char16_t BYTE_ORDER_MARK = 0xFEFF;

ShrDateTime moment_of(const OB_MARSHALED& value) {
    // A date or time without data goes out as midnight on 1 January 1900.
    return value.data.empty() ? shr_datetime_set(1900, 1, 1, 0, 0, 0, 0) : value.dataAs<ShrDateTime>();
}

} // namespace

// --- Any value ---------------------------------------------------------------------------------------------

void ZEP_VALUE_WRITER::writeValue(const OB_MARSHALED& value, const ZEP_TYPE& declared) {
    const bool is_array = value.form == OB_MARSHALED::ARRAY;
    if (!is_sound())
        return;
    const ZEP_TYPE type = type_on_stream(value, declared);
    // A class type accepts whatever isn't an array here and leaves the rest to writeComplexValue,
    // while a simple type needs the same code: an OB_INT where OB_LONG is to be sent gets
    // converted. Nulls skip the conversion and go straight to the branch of their type.
    const bool fits =
        type.is_array ? is_array : !is_array && (ob_is_class_type(type.code()) || value.type == type.code());
    if (!fits && !value.isNull())
        writeConverted(value, type);
    else if (type.is_array)
        writeArray(value, type);
    else if (ob_is_class_type(type.code()))
        writeComplexValue(value, type.key);
    else
        writeSimpleValue(value, type.code());
}

void ZEP_VALUE_WRITER::writeConverted(const OB_MARSHALED& value, const ZEP_TYPE& type) {
    const OB_BORDER border = call_.border(ctx_);
    ArrivedValue live(border);
    OB_MARSHALED converted;
    if (!live.receive(value, {type.key, type.is_array}) ||
        !ob_marshal(border, live.cell, live.group, &converted))
        return fail(SMI_INTERNAL);
    // The value goes back into writeValue, which would send it here again if the conversion had
    // changed nothing. Equal type and form therefore end it as a failure.
    if (converted.type == value.type && converted.form == value.form)
        return fail(SMI_INTERNAL);
    writeValue(converted, type);
}

void ZEP_VALUE_WRITER::writeReference(const OB_MARSHALED& value, const ZEP_ARG_DESC& parameter, bool skip) {
    dump(u"Write Reference:\r\n");
    const Level level(*this);
    if (!skip)
        writeValue(value, parameter.type);
}

void ZEP_VALUE_WRITER::writePart(const OB_MARSHALED& whole, const OB_MARSHALED& part, const ZEP_TYPE& type) {
    writeValue(part, type);
    // The value is written first, so the flags of a part's own parts come before its own.
    if (has_indicator(whole, part))
        nested_nulls_.push_back(part.flags & OB_NULL);
}

void ZEP_VALUE_WRITER::writeNullIndicators(bool of_result, std::span<const OB_MARSHALED_ARGUMENT> arguments) {
    // Two arguments and three nested flags give a count of 6: one for the result, even if there is
    // none, then two, then three. Arguments passed by value have their flag as well, though
    // writeReply doesn't send their values.
    zep_write(stream_, static_cast<uint32_t>(1 + arguments.size() + nested_nulls_.size()));
    zep_write(stream_, of_result);
    for (const OB_MARSHALED_ARGUMENT& argument : arguments)
        zep_write(stream_, (argument.value.flags & OB_NULL) != 0);
    for (const bool is_null : nested_nulls_)
        zep_write(stream_, is_null);
}

// --- Simple values -----------------------------------------------------------------------------------------

void ZEP_VALUE_WRITER::writeSimpleValue(const OB_MARSHALED& value, uint16_t code) {
    const bool is_null = value.isNull();
    if (is_null)
        dump(u"Write Simple: type(%d) NULL\r\n", code);
    // A null number held in the word is sent as 0, and a null OB_CHAR or OB_STRING as one space.
    // The caller can tell them from real values only by the indicators.
    const uint64_t word = is_null ? 0 : value.word;
    const auto put = [&](const char16_t* line, auto number) {
        dump(line, number);
        zep_write(stream_, number);
    };
    switch (code) {
    case OB_VOID: return dump(u"Write NO TYPE:\r\n");
    case OB_INT: return put(u"Write INT: value(%d)\r\n", static_cast<int16_t>(word));
    case OB_UINT: return put(u"Write UINT: value(%u)\r\n", static_cast<uint16_t>(word));
    case OB_BYTE: return put(u"Write BYTE: value(%u)\r\n", static_cast<uint8_t>(word));
    case OB_LONG: return put(u"Write LONG: value(%d)\r\n", static_cast<int32_t>(word));
    case OB_HANDLE: // It must come back the same from 32 bits with a sign.
        // 2147483648 is refused, because its low 32 bits read back with a sign are -2147483648. A
        // handle of -1 passes and goes out as 4294967295.
        if (static_cast<int64_t>(word) != static_cast<int32_t>(word))
            return fail(SMI_INTERNAL);
        [[fallthrough]];
    case OB_ULONG: return put(u"Write ULONG: value(%u)\r\n", static_cast<uint32_t>(word));
    case OB_FLOAT: return put(u"Write FLOAT:\r\n", std::bit_cast<float>(static_cast<uint32_t>(word)));
    case OB_DOUBLE: return put(u"Write DOUBLE:\r\n", value.dataAs<double>());
    case OB_LONGLONG: return put(u"Write LONGLONG:\r\n", value.dataAs<int64_t>());
    case OB_BOOL: {
        // Just the low 16 bits count, so bits above them don't make a false value true.
        const bool truth = static_cast<uint16_t>(word);
        dump(u"Write BOOL: value(%s)\r\n", truth ? u"TRUE" : u"FALSE");
        return zep_write(stream_, truth);
    }
    case OB_STRING: {
        const char16_t* text = is_null ? u" " : value.text();
        dump(u"Write STRING: value(%.30s)\r\n", value.text());
        // A leading byte order mark is stepped over and not sent.
        return zep_write(stream_, zep_to_bytes(text + (*text == BYTE_ORDER_MARK)).c_str());
    }
    case OB_CHAR: {
        const auto unit = is_null ? u' ' : static_cast<char16_t>(word);
        dump(u"Write CHAR: value(%c), ordinal(%d)\r\n", unit, unit);
        const std::string bytes = zep_to_bytes({&unit, 1});
        return stream_->ops->write_char(stream_, bytes.data(), static_cast<uint32_t>(bytes.size()));
    }
    case OB_BINARY: {
        const auto length = static_cast<uint32_t>(value.blobBytes().size());
        dump(u"Write BLOB: length(%ld)\r\n", length);
        return stream_->ops->write_octets(stream_, value.blobBytes().data(), length);
    }
    case OB_DEC: {
        const std::vector<uint8_t> bytes = shr_dec_to_bytes(value.dataAs<ShrDecimal>());
        return stream_->ops->write_octets(stream_, bytes.data(), static_cast<uint32_t>(bytes.size()));
    }
    case OB_DATE: return zep_write(stream_, shr_date_to_ole(moment_of(value)));
    case OB_TIME: return zep_write(stream_, shr_time_to_ole(moment_of(value)));
    case OB_DATETIME:
        return zep_write(
            stream_, MJD::Timestamp{shr_date_to_ole(moment_of(value)), shr_time_to_ole(moment_of(value))});
    default: return fail(SMI_INTERNAL);
    }
}

// --- Arrays and structures ---------------------------------------------------------------------------------

// A bounded parameter takes as many elements as it declares, whatever it is given.
void ZEP_VALUE_WRITER::writeArray(const OB_MARSHALED& array, const ZEP_TYPE& type) {
    const bool is_bounded = !type.bounds.empty();
    const auto given = static_cast<uint32_t>(array.items.size());
    const uint32_t count =
        is_bounded ? ob_count_elements(static_cast<uint32_t>(type.bounds.size()), type.bounds.data()) : given;
    if (array.class_of)
        dump(u"Write Array: type(%s), asType(%s), ", array.class_of.name(), class_name(type.key));
    else
        dump(u"Write Array: type(%d), ", type.code());
    dump(u"%s, numItems(%u)\r\n", is_bounded ? u"Bounded" : u"Unbounded", count);

    const Level level(*this);
    const ZEP_TYPE element = type.element();
    // A reader without a stream makes an empty element, and only when the array is too short for
    // its bounds.
    const OB_MARSHALED filler =
        given < count ? ZEP_VALUE_READER(call_, nullptr).readValue(element) : OB_MARSHALED{};
    // The count is sent for unbounded arrays alone, as the other side knows a bounded one from its
    // declaration.
    if (!is_bounded)
        zep_write(stream_, count);
    for (uint32_t i = 0; i < count && is_sound(); ++i) {
        // The elements are missing in memory order, so on the stream they needn't be the last.
        // With bounds of 2 by 3 and four elements given, stream places 2 and 5 fall on memory
        // places 4 and 5 and get the filler, while stream place 3 is memory place 1 and is sent.
        const uint32_t place = zep_place_in_memory(type.bounds, i);
        writePart(array, place < given ? array.items[place] : filler, element);
    }
}

void ZEP_VALUE_WRITER::writeStructure(const OB_MARSHALED& structure, OB_CLASS_KEY key, uint32_t first_field) {
    const std::vector<OB_FIELD_INFO>& fields = fields_of(key);
    dump(u"Write Structure: name(%s), numFields(%u)\r\n", class_name(key),
         static_cast<uint32_t>(fields.size()));
    const Level level(*this);
    // Items are matched to fields by position, so too few is a failure. Surplus items aren't sent.
    if (structure.items.size() < fields.size())
        return fail(SMI_INTERNAL);
    for (size_t i = first_field; i < fields.size(); ++i)
        writePart(structure, structure.items[i], ZEP_TYPE::of(ctx_, fields[i]));
}

// --- Values of classes -------------------------------------------------------------------------------------

void ZEP_VALUE_WRITER::writeComplexValue(const OB_MARSHALED& value, OB_CLASS_KEY declared) {
    const ZEP_FORM form = zep_form_of(ctx_, declared);
    if (form == ZEP_FORM::Enumeration) {
        dump(u"Write Enum: name(%s), value(%d)\r\n", class_name(declared), static_cast<int16_t>(value.word));
        return stream_->ops->write_beside(stream_, value.isNull() ? NULL_ENUMERATED
                                                                  : static_cast<uint16_t>(value.word));
    }
    // Where the declaration is a structure, its fields decide what is sent. For other declarations
    // the value's own class does.
    if (value.form == OB_MARSHALED::STRUCTURE)
        return writeStructure(value, form == ZEP_FORM::Structure ? declared : own_type(value).key);
    // A null structure is sent in full, with empty fields, since the other side reads the declared
    // fields one after another.
    if (form == ZEP_FORM::Structure && value.isNull())
        return writeStructure(ZEP_VALUE_READER(call_, nullptr).readStructure(declared), declared);
    if (form == ZEP_FORM::Structure || (value.form != OB_MARSHALED::OBJECT && !value.isNull()))
        return fail(SMI_INTERNAL);
    if (!value.lent)
        return writeNoObject(value.isNull(), form);

    // The object's own class decides from here on, not the declared one, which may be an ancestor.
    const OB_CLASS_KEY actual = ob_get_obinst_class_hndl(ctx_, value.lent.get());
    switch (ob_key_type(actual)) {
    case classes::resultset:
    case classes::adoresultset: return writeResultSet(value.lent.get());
    case classes::resultsets: return writeResultSets(value.lent.get());
    default:
        return zep_form_of(ctx_, actual) == ZEP_FORM::Union ? writeUnion(value.lent)
                                                            : writeObjectReference(value.lent.get());
    }
}

void ZEP_VALUE_WRITER::writeNoObject(bool is_null, ZEP_FORM form) {
    const char16_t* label = is_null ? u"NULL" : u"UNDEFINED";
    // Result sets have an empty form and references a nil object, but a union without an object
    // has nothing to send in its place and fails.
    switch (form) {
    case ZEP_FORM::ResultSet:
        dump(is_null ? u"Write ResultSet: NULL\r\n" : u"Write ResutlSet: UNDEFINED\r\n");
        return writeResultSet(nullptr);
    case ZEP_FORM::ResultSets: dump(u"Write ResultSets: %s\r\n", label); return writeResultSets(nullptr);
    case ZEP_FORM::Union: dump(u"Write CorbaUnion: %s\r\n", label); return fail(KX_FAIL);
    default:
        dump(u"Write Object Reference: %s\r\n", label);
        zep_write(stream_, CORBA_Object());
        return dump(u"Write Object Reference: IOR(%u)\r\n", 0);
    }
}

void ZEP_VALUE_WRITER::writeObjectReference(OB_OBJECT* object) {
    const ZEP_TARGET* target = ZEP_TARGET::of(object);
    if (!target) {
        dump(u"Write Object Reference: Object type error\r\n");
        return fail(KX_FAIL);
    }
    zep_write(stream_, target->object);
    if (stream_->code == ZEP_OK)
        dump(u"Write Object Reference: IOR(%u)\r\n", target->id);
    else
        dump(u"Write Object Reference: failed with error code(%u)\r\n", stream_->code);
}

// A union without a member has a long in its place.
void ZEP_VALUE_WRITER::writeUnion(const RootHolder& object) {
    const Level level(*this);
    const ZEP_TYPE discriminator = discriminator_type(object);
    writeValue(ask(object, u"_d"), discriminator);
    // The last branch writes to the stream directly, past the check in writeValue, so it asks
    // is_sound() itself.
    if (const ZEP_TYPE member = member_type(object); member.code() != OB_VOID)
        writeValue(ask(object, u"GetValue"), member);
    else if (is_sound())
        zep_write(stream_, int32_t{0});
}

void ZEP_VALUE_WRITER::writeResultSet(OB_OBJECT* object) {
    IKX_ResultSet* table = kx_get_result_set(ctx_, object);
    // An object without a table is sent as an empty result set, and writeNoObject relies on this
    // when it passes null.
    if (!table)
        return zep_write(stream_, TabularResults::ResultSet());
    dump(u"Write ResultSet:\r\n");
    fail(obZepResultSetWrite(*table, stream_));
}

void ZEP_VALUE_WRITER::writeResultSets(OB_OBJECT* object) {
    dump(u"Write ResultSet:\r\n");
    const Level level(*this);
    uint32_t count = 0;
    // Without an object the count stays 0, so the stream gets the count alone and the list isn't
    // touched.
    OB_NARRAY* list =
        object ? ob_get_array_field(ctx_, object, fields::resultsets::resultsets_, &count) : nullptr;
    zep_write(stream_, count);
    for (uint32_t i = 0; i < count && is_sound(); ++i)
        writeResultSet(FnValue(ctx_, ob_narray_cell(list, i)).as<OB_OBJECT*>());
}
