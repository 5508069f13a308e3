// The one kind of stream: a checked cursor over what has come, and a buffer for what is to go. It is a
// request to an object of this process, a request over a connection, or a call that is being served.
#pragma once

#include "orb/zp_object.h"

#include <functional>

namespace zp {

// It is a block of the library's memory that begins with its ZepStream, so it has no virtual function.
struct Stream : ZepStream {
    Stream(ZepORB* its_orb, bool local) noexcept;
    ~Stream();

    Object get_object();
    void put_object(const Object& object);

    // For a request: invokes it. False means a user exception, whose id comes next; other failures are
    // thrown.
    [[nodiscard]] bool call();

    // For a served call: runs the servant, and gives the code that the caller is to get.
    ZepCode run(const std::function<void()>& servant);
    void divert_result_sets(std::function<void()> announce);

    ZepORB* const orb;
    std::string operation;
    CdrReader in;
    CdrWriter out;

    // Within the process references travel beside the bytes, which hold their places in these lists.
    const bool is_local;
    std::vector<Object> objects_in, objects_out;

    std::vector<uint32_t> beside_in, beside_out; // numbers that go beside the values
    size_t next_beside = 0;

    // What a client's request needs:
    enum class Stage { Writing, Sent, Answered, Failed } stage = Stage::Writing;
    Object target;
    uint32_t request_id = 0;
    size_t client_id_at = 0;
    Pool* pool = nullptr;
    std::unique_ptr<Link> link; // The request has it from the sending to the reply.

    // What a served call needs:
    size_t reply_at = 0;
    bool is_exceptional = false;
    std::function<void()> announce_results;
};

struct StreamReleaser {
    void operator()(Stream* stream) const;
};
using StreamPtr = std::unique_ptr<Stream, StreamReleaser>;

// The stream of a served call is its server's: `invoke` fails on it, and `release` does nothing.
StreamPtr new_stream(ZepORB* orb, bool local);
StreamPtr new_request(const Object& target, std::string_view operation, bool one_way = false);

} // namespace zp
