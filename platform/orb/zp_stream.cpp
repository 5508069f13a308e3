// The operations of streams, and the end of a served call.
#include "orb/zp_stream.h"

#include <cstring>

namespace zp {

namespace {

Stream& own(ZepStream* stream) {
    return *static_cast<Stream*>(stream);
}

// This is what makes the code sticky.
void operate(ZepStream* stream, const auto& work) {
    // A failure in the work becomes the stream's code. After a two-byte `write_char`, for
    // instance, the code is DATA_CONVERSION, and later operations that pass through here do
    // nothing.
    if (stream->code == ZEP_OK)
        guarded(&stream->code, [&] { work(own(stream)); });
}

template <class T>
void read_plain(ZepStream* stream, T* out) {
    // `get` throws before the assignment, so a failed read leaves the target as it was.
    operate(stream, [&](Stream& self) { *out = self.in.get<T>(); });
}

template <class T>
void write_plain(ZepStream* stream, T value) {
    operate(stream, [&](Stream& self) { self.out.put(value); });
}

void write_char(ZepStream* stream, const char* bytes, uint32_t length) {
    operate(stream, [&](Stream& self) {
        // Length 0 is written as a zero byte and length 1 as the byte itself, while 2 or more
        // fails before anything is written.
        if (length > 1)
            throw Failure{ZEP_DATA_CONVERSION};
        self.out.put(length ? *bytes : '\0');
    });
}

void read_string(ZepStream* stream, char** out, uint32_t* length) {
    operate(stream, [&](Stream& self) {
        // After a system exception the caller may reset the code and ask for an exception id.
        // There is none, so the text and the code are left alone.
        if (self.stage == Stream::Stage::Failed)
            return;
        const std::string_view text = self.in.get_string();
        *out = new_text(text);
        if (length)
            *length = static_cast<uint32_t>(text.size());
    });
}

void write_string(ZepStream* stream, const char* text) {
    operate(stream, [&](Stream& self) { self.out.put_string(text ? text : ""); });
}

void read_octets(ZepStream* stream, uint8_t** out, uint32_t* length) {
    operate(stream, [&](Stream& self) {
        const std::string_view bytes = self.in.get_octets();
        *out = new_bytes(bytes);
        *length = static_cast<uint32_t>(bytes.size());
    });
}

void write_octets(ZepStream* stream, const uint8_t* bytes, uint32_t length) {
    operate(stream, [&](Stream& self) {
        self.out.put_octets({reinterpret_cast<const char*>(bytes), length});
    });
}

void read_object(ZepStream* stream, ZepObjectRef** out) {
    operate(stream, [&](Stream& self) { *out = new_handle(self.get_object()); });
}

void write_object(ZepStream* stream, const ZepObjectRef* handle) {
    operate(stream, [&](Stream& self) { self.put_object(object_of(handle)); });
}

void read_count(ZepStream* stream, uint32_t* out) {
    operate(stream, [&](Stream& self) { *out = self.in.get_count(); });
}

void write_beside(ZepStream* stream, uint32_t number) {
    operate(stream, [&](Stream& self) { self.beside_out.push_back(number); });
}

// Running out is no failure, so this bypasses `operate` and leaves the code alone. The position
// moves on only when a number was given.
bool read_beside(ZepStream* stream, uint32_t* out) {
    Stream& self = own(stream);
    const bool is_there = self.code == ZEP_OK && self.next_beside < self.beside_in.size();
    if (is_there)
        *out = self.beside_in[self.next_beside++];
    return is_there;
}

void end_arguments(ZepStream* stream) {
    own(stream).in = {};
}

void announce_results(ZepStream* stream) {
    // After a failure nothing is announced. Without a diversion the function is empty, and this
    // does nothing.
    operate(stream, [](Stream& self) {
        if (self.announce_results)
            self.announce_results();
    });
}

// It bypasses `operate` because it must work after a failure too. Cutting back to `reply_at` keeps
// the reply's header and drops the results, and the flag makes `run` report a user exception if
// the code is 0.
void begin_exception(ZepStream* stream) {
    Stream& self = own(stream);
    self.out.bytes.resize(self.reply_at);
    self.beside_out.clear();
    self.is_exceptional = true;
}

// The entries are matched by position, so their order must be that of the members of ZepStreamOps.
// The macro gives a reader and a writer for each plain type.
constexpr ZepStreamOps operations(uint32_t values_on_stream) {
    // clang-format off
    return {values_on_stream,
#define X(name, Type) read_plain<Type>, write_plain<Type>,
            ZEP_PLAIN_TYPES(X)
#undef X
            read_plain<char>, write_char, read_string, write_string, read_octets, write_octets,
            read_object, write_object, read_count, write_beside, read_beside, end_arguments, announce_results,
            begin_exception};
    // clang-format on
}
constexpr ZepStreamOps USUAL_OPERATIONS = operations(1), DIVERTED_OPERATIONS = operations(0);

} // namespace

Stream::Stream(ZepORB* its_orb, bool local) noexcept
    : ZepStream{&USUAL_OPERATIONS, [](ZepStream* self) { self->code = ZEP_BAD_INV_ORDER; }, [](ZepStream*) {},
                ZEP_OK, 0},
      orb(its_orb), is_local(local) {}

// What was sent may be a password.
Stream::~Stream() {
    // An ordinary memset just before the buffer is freed could be optimized away.
    explicit_bzero(out.bytes.data(), out.bytes.size());
}

Object Stream::get_object() {
    if (!is_local)
        return read_reference(in, orb);
    const auto place = in.get<uint32_t>();
    // The place comes from the bytes and is checked before use: with two objects, 0 and 1 are good
    // and 2 fails.
    if (place >= objects_in.size())
        throw Failure{ZEP_MARSHAL};
    return objects_in[place];
}

void Stream::put_object(const Object& object) {
    if (!is_local)
        return write_reference(out, object);
    // The count before the push is the new object's place, so the first gets 0 and the second 1.
    // Swapping the two lines would put every place off by one.
    out.put_count(objects_out.size());
    objects_out.push_back(object);
}

ZepCode Stream::run(const std::function<void()>& servant) {
    // Everything before this point is the header, which `begin_exception` and the server keep when
    // they discard results.
    reply_at = out.bytes.size();
    int32_t thrown;
    guarded(&thrown, [&] {
        // This catch lies inside `guarded`, so a user exception becomes the content of the reply
        // and not a failure code.
        try {
            servant();
        } catch (const UserException& exception) {
            begin_exception(this);
            out.put_string(exception.id);
            for (const std::string& member : exception.members)
                out.put_string(member);
        }
    });
    // What was thrown goes before the stream's code. A code that was set earlier still outranks a
    // user exception, which counts only when the outcome is 0.
    const int32_t outcome = thrown ? thrown : code;
    if (outcome == ZEP_OK)
        return is_exceptional ? ZEP_USER_EXCEPTION : ZEP_OK;
    if (outcome == ZEP_NO_SUCH_METHOD)
        return ZEP_BAD_OPERATION;
    // Codes from 1 to 30 pass unchanged, so 25 stays OBJECT_NOT_EXIST, while -1 or 31 becomes
    // UNKNOWN.
    return outcome > 0 && outcome <= ZEP_UNKNOWN ? static_cast<ZepCode>(outcome) : ZEP_UNKNOWN;
}

void Stream::divert_result_sets(std::function<void()> announce) {
    // The other table differs only in `values_on_stream`, which is now 0, so a servant that looks
    // there knows where its result sets go.
    ops = &DIVERTED_OPERATIONS;
    announce_results = std::move(announce);
}

void StreamReleaser::operator()(Stream* stream) const {
    // The stream was built inside a block of the library's memory, so `delete` would be wrong. The
    // destructor has to run before the block is freed, and the blocks tied to it go as well.
    stream->~Stream();
    ZepMemory__free(stream, 1);
}

StreamPtr new_stream(ZepORB* orb, bool local) {
    // The constructor is noexcept, so the block can't be lost before the StreamPtr owns it.
    return StreamPtr(new (new_block("stream", sizeof(Stream))) Stream(orb, local));
}

} // namespace zp
