// Objects as their callers know them, and the interoperable references by which they travel.
#pragma once

#include "orb/wire/zp_pool.h"

namespace zp {

struct Stream;

// An object that lives in this process. It can't be handed to another.
class Servant {
public:
    virtual ~Servant() = default;
    // Reads the arguments and writes the reply. It may throw a Failure or a UserException.
    virtual void serve(Stream& call) = 0;
    virtual bool has_base(std::string_view /*type_id*/) const { return false; }
};

struct UserException {
    std::string id;
    std::vector<std::string> members;
};

struct Profile {
    uint32_t tag;
    std::string bytes;
};

struct ObjectData {
    ZepORB* orb;
    std::string type_id;
    std::shared_ptr<Servant> servant; // A local object has this, and a remote one the rest.
    std::vector<Profile> profiles;    // They are kept as they came, also those that we can't use.
    std::string key;
    std::vector<std::shared_ptr<Pool>> pools; // They are tried in turn.
};
using Object = std::shared_ptr<const ObjectData>; // Null is the nil reference.

Object local_object(std::string_view type_id, std::shared_ptr<Servant> servant);
Object remote_object(ZepORB* orb, std::string_view type_id, const std::vector<Address>& addresses,
                     std::string_view key);

Object read_reference(CdrReader& in, ZepORB* orb);
void write_reference(CdrWriter& out, const Object& object);
bool is_reference_text(std::string_view text);
Object reference_from_text(std::string_view text, ZepORB* orb);

// The library's callers hold an object by a handle.
ZepObjectRef* new_handle(Object object);
Object object_of(const ZepObjectRef* handle);

} // namespace zp
