/*
 * Reads script values from a stream into trees of OB_MARSHALED, led by the declared types alone.
 * readValue sends each type to the reader for arrays, classes or simple values, and those for
 * arrays, structures and unions come back to it for their parts. The first failure makes readValue
 * return empty values, so the recursion unwinds without reading on. parts_ adds up over all that
 * one reader reads, and is_untold_ tells of the last enumerated value only, so it must be looked
 * at right after that value. Null indicators are read after the values and change the trees
 * already built.
 */
#include "appserver/marshaling/zepencoding.h"

#include "appserver/marshaling/zepresultset.h"
#include "classes/instances/obcreate.h"
#include "core/arrays/obarray.h"
#include "core/values/otcells.h"
#include "numbers/classes.h"
#include "numbers/fields.h"
#include "shr/text/shr_text.h"
#include "shr/values/shr_interchange.h"

namespace {

// A part takes some hundred bytes while it is read, though it may have taken one on the stream. An enumerated
// element that the peer doesn't tell has taken none, so it counts as many.
constexpr uint32_t MOST_PARTS = 1 << 22, UNTOLD_ELEMENT = 64;

// The bytes of data are taken as they lie in memory, so its type must be the very one that belongs
// to the code, such as a double for OB_DOUBLE.
OB_MARSHALED data_value(uint16_t code, const auto& data) {
    return dkx_data_value(code, &data, sizeof data);
}

// A structure is never null, and an array that is has no elements unless it is bounded.
void make_null(OB_MARSHALED& value) {
    if (value.form == OB_MARSHALED::STRUCTURE)
        return;
    value.flags |= OB_NULL;
    // An array's word has the flags of its type, which readArray put there, so it outlives the
    // null.
    value.word = value.form == OB_MARSHALED::ARRAY ? value.word : 0;
    value.data.clear();
    value.lent.reset();
    // A bounded array keeps its elements, as their number belongs to its type.
    if (value.bounds.empty())
        value.items.clear();
}

} // namespace

// --- Any value ---------------------------------------------------------------------------------------------

OB_MARSHALED ZEP_VALUE_READER::readValue(const ZEP_TYPE& type) {
    if (!is_sound())
        return {};
    return type.is_array                   ? readArray(type)
           : ob_is_class_type(type.code()) ? readComplexValue(type.key)
                                           : readSimpleValue(type.code());
}

OB_MARSHALED ZEP_VALUE_READER::readReference(const ZEP_TYPE& type) {
    dump(u"Read Reference:\r\n");
    const Level level(*this);
    return readValue(type);
}

bool ZEP_VALUE_READER::has_room(uint32_t parts) {
    // The sum is never reset. If nothing else was read, 65536 untold enumerated elements at 64
    // each make exactly 4194304, which still passes, and one more part fails.
    parts_ += parts;
    if (parts_ > MOST_PARTS)
        fail(SMI_OUT_OF_MEMORY);
    return is_sound();
}

// --- Null indicators ---------------------------------------------------------------------------------------

// The indicator of a part follows those of its own parts.
void ZEP_VALUE_READER::list_parts(OB_MARSHALED& whole, std::vector<OB_MARSHALED*>& list) {
    for (uint32_t i = 0; i < whole.items.size(); ++i) {
        // Indicators come in the order of the stream, while the items of an array with several
        // dimensions lie in the order of memory. For an array of two structures with the fields a
        // and b the list is a, b, a, b, without the structures themselves.
        OB_MARSHALED& part = whole.items[zep_place_in_memory(whole.bounds, i)];
        list_parts(part, list);
        if (has_indicator(whole, part))
            list.push_back(&part);
    }
}

// A peer may leave out the indicators of the parts, or all of them.
void ZEP_VALUE_READER::readNullIndicators(uint32_t count, std::span<OB_MARSHALED* const> values) {
    if (!is_sound())
        return;
    std::vector<OB_MARSHALED*> parts;
    for (OB_MARSHALED* value : values) {
        if (value)
            list_parts(*value, parts);
    }
    // With 3 values that have 4 parts, a count of 7 gives 3 outer indicators and then those of the
    // parts. A count of 3 gives the outer ones alone, and 0 gives none.
    const size_t outer = count == values.size() ? count : count - std::min<size_t>(count, parts.size());
    if (count != values.size() + parts.size())
        parts.clear();

    // Outer nulls are kept until the parts are done. Making an unbounded array null clears its
    // items, and the pointers in parts would then lead nowhere.
    std::vector<OB_MARSHALED*> nulls;
    for (OB_MARSHALED* value : values.first(std::min(outer, values.size()))) {
        // The indicator is read before the pointer is tested, since it takes its place on the
        // stream even when the value wasn't read from there.
        if (read<bool>() && value)
            nulls.push_back(value);
    }
    // A part comes after its own parts in this list, so clearing it can't spoil a pointer that is
    // still to be used.
    for (OB_MARSHALED* part : parts) {
        if (read<bool>())
            make_null(*part);
    }
    for (OB_MARSHALED* value : nulls)
        make_null(*value);
}

// --- Simple values -----------------------------------------------------------------------------------------

OB_MARSHALED ZEP_VALUE_READER::readSimpleValue(uint16_t code) {
    // The cast keeps the width and drops the sign, so an INT of -1 is passed on as 0xFFFF and
    // doesn't fill the higher bits of a wider word.
    const auto word = [&](const char16_t* line, auto number) {
        dump(line, u"", number);
        return dkx_word_value(code, static_cast<std::make_unsigned_t<decltype(number)>>(number));
    };
    switch (code) {
    case OB_VOID: dump(u"Read NO_TYPE:\r\n"); return {};
    case OB_INT: return word(u"Read INT: %svalue(%d)\r\n", read<int16_t>());
    case OB_UINT: return word(u"Read UINT: %svalue(%u)\r\n", read<uint16_t>());
    case OB_BYTE: return word(u"Read UINT: %svalue(%u)\r\n", read<uint8_t>());
    case OB_LONG: return word(u"Read LONG: %svalue(%d)\r\n", read<int32_t>());
    case OB_ULONG: return word(u"Read ULONG: %svalue(%u)\r\n", read<uint32_t>());
    // Here the sign is meant to spread: 32 bits that read as -1 become 64 set bits.
    case OB_HANDLE: return word(u"Read ULONG: %svalue(%u)\r\n", int64_t{read<int32_t>()});
    // The word takes the bits of the float and not its number, so 1.0 gives 0x3F800000.
    case OB_FLOAT: return word(u"Read FLOAT: %s\r\n", std::bit_cast<uint32_t>(read<float>()));
    case OB_DOUBLE: dump(u"Read DOUBLE: \r\n"); return data_value(code, read<double>());
    case OB_LONGLONG: dump(u"Read LONGLONG: \r\n"); return data_value(code, read<int64_t>());
    case OB_BOOL: {
        const bool truth = read<bool>();
        dump(u"Read BOOL: value(%s)\r\n", truth ? u"TRUE" : u"FALSE");
        return dkx_word_value(code, truth);
    }
    case OB_CHAR: {
        char byte = 0;
        if (stream_)
            stream_->ops->read_char(stream_, &byte);
        return word(u"Read CHAR: %svalue(%d)\r\n", uint16_t{shr_to_wide({&byte, 1}, shr_code_page())[0]});
    }
    case OB_STRING: {
        const std::u16string text = read<ZepString>().wide();
        dump(u"Read STRING: value(%.30s)\r\n", text.c_str());
        return dkx_text_value(text);
    }
    case OB_BINARY: {
        const auto bytes = read<OctetSeq>();
        dump(u"Read BLOB: length(%ld)\r\n", bytes.length());
        // The data of a blob begins with an OB_BLOB that has the length, and the octets follow it.
        OB_MARSHALED blob = data_value(code, OB_BLOB{bytes.length()});
        blob.data.append(bytes.begin(), bytes.end());
        return blob;
    }
    case OB_DEC: return readDecimal();
    case OB_DATE:
    case OB_TIME:
    case OB_DATETIME: return readMoment(code);
    // ANY has no form of its own on the stream. The type must have been replaced by a real one
    // before it comes here.
    default: fail(code == OB_ANY ? KX_FAIL : SMI_INTERNAL); return {};
    }
}

OB_MARSHALED ZEP_VALUE_READER::readDecimal() {
    const auto bytes = read<OctetSeq>();
    // Without a stream the number is a default ShrDecimal. Octets that make no decimal fail with
    // SMI_BAD_FORMAT, and the same default stands in for the value.
    const std::optional<ShrDecimal> number =
        stream_ ? shr_dec_from_bytes({bytes.begin(), bytes.end()}) : ShrDecimal{};
    if (!number)
        fail(SMI_BAD_FORMAT);
    else if (call_.is_dumped())
        dump(u"Read DECIMAL: value(%s)\r\n", shr_dec_to_text(*number).c_str());
    return data_value(OB_DEC, number.value_or(ShrDecimal{}));
}

OB_MARSHALED ZEP_VALUE_READER::readMoment(uint16_t code) {
    constexpr double FIRST_OF_1900 = 2;
    // A date has one double on the stream, the days; a time has one, the fraction of a day; a
    // DATETIME has both, the days first. OLE counts days from 30 December 1899, so 2 and 0.25 are
    // 6 o'clock on 1 January 1900. Without a stream the result is the start of that day.
    const double days = code == OB_TIME || !stream_ ? FIRST_OF_1900 : read<double>();
    const double fraction = code == OB_DATE ? 0 : read<double>();
    const std::optional<ShrDateTime> moment = code == OB_DATE   ? shr_date_from_ole(days)
                                              : code == OB_TIME ? shr_time_from_ole(fraction)
                                                                : shr_datetime_from_ole(days, fraction);
    if (!moment)
        fail(SMI_BAD_FORMAT);
    else if (code == OB_DATETIME)
        dump(u"Read DATETIME: value(%d/%d/%04.4d %d:%d:%d.%04.4d)\r\n", moment->month(), moment->day,
             moment->year(), moment->hour, moment->minute, moment->second, moment->microsecond);
    return data_value(code, moment.value_or(ShrDateTime{}));
}

// --- Arrays and structures ---------------------------------------------------------------------------------

// Room is made only for the elements that really come.
OB_MARSHALED ZEP_VALUE_READER::readArray(const ZEP_TYPE& type) {
    OB_MARSHALED array;
    array.form = OB_MARSHALED::ARRAY;
    array.flags = OB_NEW_ARRAY;
    array.type = type.code();
    array.class_of = {ctx_, type.key};
    array.word = ot_type_node_flags(ctx_, type.key);
    array.bounds = type.bounds;
    const auto dimensions = static_cast<uint32_t>(type.bounds.size());
    // A bounded array has no count on the stream, since both sides know it from the type.
    const uint32_t count = dimensions ? ob_count_elements(dimensions, type.bounds.data()) : read<uint32_t>();
    dump(u"NumItems(%u)\r\n", count);

    const Level level(*this);
    const ZEP_TYPE element = type.element();
    // In a bounded array the number of untold elements is set by the declared type. In an
    // unbounded one the peer's count sets it at no cost in octets, so only there they are charged
    // more.
    const bool may_be_untold = !dimensions && zep_form_of(ctx_, element.key) == ZEP_FORM::Enumeration;
    // The size is compared first, so no room is charged for an element beyond the last.
    while (array.items.size() < count && has_room()) {
        array.items.push_back(readValue(element));
        if (may_be_untold && is_untold_)
            has_room(UNTOLD_ELEMENT - 1);
    }
    // The elements came in stream order and are moved to their places in memory; with one
    // dimension nothing needs to move. After a failure as_read may be shorter than count, so the
    // loop must not run then.
    if (dimensions > 1 && is_sound()) {
        std::vector<OB_MARSHALED> as_read = std::exchange(array.items, std::vector<OB_MARSHALED>(count));
        for (uint32_t i = 0; i < count; ++i)
            array.items[zep_place_in_memory(type.bounds, i)] = std::move(as_read[i]);
    }
    return array;
}

OB_MARSHALED ZEP_VALUE_READER::readStructure(OB_CLASS_KEY key, uint32_t first_field) {
    const std::vector<OB_FIELD_INFO>& fields = fields_of(key);
    OB_MARSHALED structure = zep_object_value(nullptr);
    structure.form = OB_MARSHALED::STRUCTURE;
    structure.class_of = {ctx_, key};
    // Every field gets its place at once, so positions stay right when reading starts at a later
    // field or stops early.
    structure.items.resize(fields.size());
    dump(u"Read Structure: name(%s), numFields(%u)\r\n", class_name(key),
         static_cast<uint32_t>(fields.size()));

    const Level level(*this);
    for (size_t i = first_field; i < fields.size() && has_room(); ++i) {
        OB_MARSHALED& field = structure.items[i] = readValue(ZEP_TYPE::of(ctx_, fields[i]));
        // is_untold_ may still be that of an earlier field, so it counts only if this field is an
        // enumerated value itself, which is a word with a class. The field then takes its declared
        // initial value instead of null.
        if (field.form == OB_MARSHALED::WORD && field.class_of && is_untold_) {
            field.word = fields[i].value.value;
            field.flags &= ~OB_NULL;
        }
    }
    return structure;
}

// --- Values of classes -------------------------------------------------------------------------------------

OB_MARSHALED ZEP_VALUE_READER::readComplexValue(OB_CLASS_KEY key) {
    const ZEP_FORM form = zep_form_of(ctx_, key);
    const auto object = [&](RootHolder (ZEP_VALUE_READER::*read_it)(OB_CLASS_KEY)) {
        // The holder that read_it returns lives until the end of this expression, which is long
        // enough for the value to take over the object. Without a stream no object is created and
        // the reference stays empty.
        return zep_object_value(stream_ ? (this->*read_it)(key).get() : nullptr);
    };
    switch (form) {
    case ZEP_FORM::Structure: return readStructure(key);
    case ZEP_FORM::ResultSet: return object(&ZEP_VALUE_READER::readResultSet);
    case ZEP_FORM::ResultSets: return object(&ZEP_VALUE_READER::readResultSets);
    case ZEP_FORM::Union: return object(&ZEP_VALUE_READER::readUnion);
    case ZEP_FORM::Reference: return object(&ZEP_VALUE_READER::readObjectReference);
    case ZEP_FORM::Enumeration: {
        // The number begins as null, so a value that the peer doesn't tell is null. Without a
        // stream it is 0, which isn't null, though it counts as untold too.
        uint32_t number = stream_ ? NULL_ENUMERATED : 0;
        is_untold_ = !stream_ || !stream_->ops->read_beside(stream_, &number);
        lacks_values |= is_untold_;
        dump(is_untold_ ? u"Read Enum: name(%s), not sent\r\n" : u"Read Enum: name(%s), value(%d)\r\n",
             class_name(key), static_cast<int16_t>(number));
        OB_MARSHALED value;
        // Null is tested on all 32 bits before the number is narrowed: 0xFFFFFFFF is null, while
        // 0x0000FFFF is the value -1.
        value.flags = OB_NEW_ENUM | (number == NULL_ENUMERATED ? OB_NULL : 0);
        value.word = static_cast<uint16_t>(number);
        value.type = ob_key_type(key);
        value.class_of = {ctx_, key};
        return value;
    }
    default: fail(SMI_INTERNAL); return {};
    }
}

RootHolder ZEP_VALUE_READER::create(OB_CLASS_KEY key) {
    RootHolder object = is_sound() ? ob_create_obinst(ctx_, key) : nullptr;
    if (!object)
        fail(KX_FAIL);
    return object;
}

// A nil reference gets a proxy too. Only an indicator makes a null of it.
RootHolder ZEP_VALUE_READER::readObjectReference(OB_CLASS_KEY key) {
    auto reference = read<CORBA_Object>();
    const std::u16string name = OB_FOREIGN_CLASS(ctx_, key).name();
    OB_OBJECT* proxy = nullptr;
    // The result is handed to fail even on success. A result that isn't negative leaves the
    // encoding sound.
    if (is_sound())
        fail(call_.remote->createProxy(std::move(reference), name, name, &proxy));
    else
        dump(u"Read Object Reference: Marshalling error\r\n");
    return proxy;
}

RootHolder ZEP_VALUE_READER::readUnion(OB_CLASS_KEY key) {
    dump(u"Read CORBAUnion:\r\n");
    const Level level(*this);
    RootHolder object = create(key);
    // The order matters: the discriminator must be set with _d before _v can tell which member
    // belongs to it, and only then is the member's type known for reading.
    const OB_MARSHALED discriminator = readValue(discriminator_type(object));
    ask(object, u"_d", &discriminator);
    const ZEP_TYPE type = member_type(object);
    // A union without a member still has a long on the stream. It is read to stay in step, and its
    // number is dropped.
    OB_MARSHALED member = readValue(type.code() == OB_VOID ? ZEP_TYPE::simple(OB_LONG) : type);
    if (type.code() == OB_VOID)
        member.word = 0;
    ask(object, u"SetValue", &member);
    return object;
}

RootHolder ZEP_VALUE_READER::readResultSet(OB_CLASS_KEY key) {
    // The table is read before the object is created, so a bad table ends in create, which makes
    // no instance after a failure.
    const Counted<IKX_ResultSet> table = obZepResultSetRead(stream_);
    RootHolder object = create(key);
    if (object)
        kx_set_result_set(ctx_, object.get(), table.get());
    return object;
}

RootHolder ZEP_VALUE_READER::readResultSets(OB_CLASS_KEY key) {
    dump(u"Read ResultSet:\r\n");
    // The type has no bounds, so readArray takes the number of tables from the stream.
    const ZEP_TYPE tables = {ob_class_key(ctx_->sys_group_id, classes::resultset), true};
    const OB_MARSHALED array = readArray(tables);
    RootHolder object = create(key);
    ArrivedValue list(call_.border(ctx_));
    if (object && (!list.receive(array, {tables.key, true}) ||
                   object->setProperty(fields::resultsets::resultsets_, &list.cell) < 0))
        fail(SMI_FIELD_NOT_ASSIGNED);
    return object;
}
