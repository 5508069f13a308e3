// Script values on a stream. Each travels as its declared type, and nothing tells that type:
//
//   numbers, booleans   as the stream has them; a handle as 32 bits
//   strings, characters in the current code page
//   blobs, decimals     as octets; dates and times as doubles (shr/values/shr_interchange.h)
//   enumerated values   beside the others (NULL_ENUMERATED)
//   arrays              the count unless they are bounded, and the elements
//   structures          the fields by their positions
//   unions              the discriminator and the member, which the class's own functions tell
//   result sets         as tables; a list of them with its count
//   other objects       as references, so only the proxies of the server's objects can be sent
//
// A null travels as its type's empty value. An operation may have a block of null indicators after its
// values.
//
// The first failure ends all writing or reading, since what follows would be out of step. Both may run
// scripts, and may throw what the client library's values throw.
#pragma once

#include "appserver/marshaling/zepmarsh.h"

#include <map>

class ZEP_ENCODING {
public:
    // The stream's own failure is in its code. This is one that lies in a value.
    int32_t failure() const { return failure_; }
    bool is_sound() const { return failure_ >= 0 && (!stream_ || stream_->code == ZEP_OK); }

    // Where the declared type is ANY, a value travels as what it is.
    ZEP_TYPE type_on_stream(const OB_MARSHALED& value, const ZEP_TYPE& declared) const;

protected:
    ZEP_ENCODING(ZEP_MARSHALING& call, ZepStream* stream) : call_(call), ctx_(call.ctx), stream_(stream) {}

    // It indents the dump, and fails the encoding when values lie too deep within each other.
    class Level {
    public:
        explicit Level(ZEP_ENCODING& encoding);
        ~Level() { --encoding_.depth_; }

    private:
        ZEP_ENCODING& encoding_;
        const DKX_DUMP_LEVEL indented_;
    };

    void fail(int32_t failure) { failure_ = is_sound() ? failure : failure_; }
    void dump(const char16_t* format, auto... values) const {
        if (stream_)
            call_.dump(format, values...);
    }
    const char16_t* class_name(OB_CLASS_KEY key) const;
    ZEP_TYPE own_type(const OB_MARSHALED& value) const;
    const std::vector<OB_FIELD_INFO>& fields_of(OB_CLASS_KEY key);
    static bool has_indicator(const OB_MARSHALED& whole, const OB_MARSHALED& part);

    // What a union says of itself. A value that was never set is null, and without a member its type is
    // OB_VOID.
    OB_MARSHALED ask(const RootHolder& object, const char16_t* routine,
                     const OB_MARSHALED* argument = nullptr);
    ZEP_TYPE discriminator_type(const RootHolder& object);
    ZEP_TYPE member_type(const RootHolder& object);

    ZEP_MARSHALING& call_;
    COB_THIS* const ctx_;
    ZepStream* const stream_;

private:
    int32_t failure_ = KX_OK;
    uint32_t depth_ = 0;
    std::map<OB_CLASS_KEY, std::vector<OB_FIELD_INFO>> fields_;
};

// The protocol has no form for enumerated values, so other components and callers expect nothing in their
// places. Ours find them among the numbers that go beside the values (zpclient.h), where this stands for
// null.
constexpr uint32_t NULL_ENUMERATED = 0xFFFFFFFF;

class ZEP_VALUE_WRITER final : public ZEP_ENCODING {
public:
    ZEP_VALUE_WRITER(ZEP_MARSHALING& call, ZepStream* stream) : ZEP_ENCODING(call, stream) {}

    // The value is converted to the type.
    void writeValue(const OB_MARSHALED& value, const ZEP_TYPE& declared);
    void writeReference(const OB_MARSHALED& value, const ZEP_ARG_DESC& parameter, bool skip);
    void writeStructure(const OB_MARSHALED& structure, OB_CLASS_KEY key, uint32_t first_field = 0);
    // Those of the result and the arguments are followed by those of all the parts that were written.
    void writeNullIndicators(bool of_result, std::span<const OB_MARSHALED_ARGUMENT> arguments);

private:
    void writeConverted(const OB_MARSHALED& value, const ZEP_TYPE& type);
    void writePart(const OB_MARSHALED& whole, const OB_MARSHALED& part, const ZEP_TYPE& type);
    void writeSimpleValue(const OB_MARSHALED& value, uint16_t code);
    void writeArray(const OB_MARSHALED& array, const ZEP_TYPE& type);
    void writeComplexValue(const OB_MARSHALED& value, OB_CLASS_KEY declared);
    void writeNoObject(bool is_null, ZEP_FORM form);
    void writeObjectReference(OB_OBJECT* object);
    void writeUnion(const RootHolder& object);
    void writeResultSet(OB_OBJECT* object);
    void writeResultSets(OB_OBJECT* object);

    std::vector<bool> nested_nulls_;
};

class ZEP_VALUE_READER final : public ZEP_ENCODING {
public:
    // Without a stream it gives the empty value of each type.
    ZEP_VALUE_READER(ZEP_MARSHALING& call, ZepStream* stream) : ZEP_ENCODING(call, stream) {}

    OB_MARSHALED readValue(const ZEP_TYPE& type);
    OB_MARSHALED readReference(const ZEP_TYPE& type);
    // The fields before the first one are null.
    OB_MARSHALED readStructure(OB_CLASS_KEY key, uint32_t first_field = 0);
    // The list has the result and then the arguments; it is null for each that wasn't read from this stream.
    void readNullIndicators(uint32_t count, std::span<OB_MARSHALED* const> values);

    // Whether an enumerated value wasn't told. It is null then, and in a structure what the field begins
    // with.
    bool lacks_values = false;

private:
    template <class T>
    T read() {
        return stream_ ? zep_read<T>(stream_) : T{};
    }
    bool has_room(uint32_t parts = 1);
    OB_MARSHALED readSimpleValue(uint16_t code);
    OB_MARSHALED readDecimal();
    OB_MARSHALED readMoment(uint16_t code);
    OB_MARSHALED readArray(const ZEP_TYPE& type);
    OB_MARSHALED readComplexValue(OB_CLASS_KEY key);
    RootHolder create(OB_CLASS_KEY key);
    RootHolder readObjectReference(OB_CLASS_KEY key);
    RootHolder readUnion(OB_CLASS_KEY key);
    RootHolder readResultSet(OB_CLASS_KEY key);
    RootHolder readResultSets(OB_CLASS_KEY key);
    static void list_parts(OB_MARSHALED& whole, std::vector<OB_MARSHALED*>& list);

    uint32_t parts_ = 0;
    bool is_untold_ = false; // the enumerated value read last
};

OB_MARSHALED zep_object_value(OB_OBJECT* object); // Without an object it is an invalid reference.
