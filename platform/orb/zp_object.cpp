#include "orb/zp_object.h"

#include "orb/zp_orb.h"
#include "orb/zp_stream.h"

#include <charconv>

struct ZepObjectRef {
    zp::Object object;
};

namespace zp {

namespace {

constexpr std::string_view TEXT_PREFIX = "IOR:";
constexpr std::string_view ANY_OBJECT = "IDL:omg.org/CORBA/Object:1.0";
constexpr uint32_t INTERNET_PROFILE = 0;
constexpr uint32_t TLS_COMPONENT = 20;
constexpr uint16_t INTEGRITY_AND_SECRECY = 0x6;
constexpr uint32_t MOST_PROFILES = 100;

// A plain address makes a profile of IIOP 1.0. A secure one needs a component, and so 1.1; its plain port is
// 0.
Profile make_profile(const Address& address, std::string_view key, ByteOrder order) {
    CdrWriter out = CdrWriter::encapsulation(order);
    out.put<uint8_t>(1);
    out.put<uint8_t>(address.secure ? 1 : 0);
    out.put_string(address.host);
    out.put<uint16_t>(address.secure ? 0 : address.port);
    out.put_octets(key);
    if (address.secure) {
        CdrWriter component = CdrWriter::encapsulation(order);
        component.put(INTEGRITY_AND_SECRECY); // what the server supports
        component.put(INTEGRITY_AND_SECRECY); // what it requires
        component.put(address.port);
        out.put_count(1);
        out.put(TLS_COMPONENT);
        out.put_octets(component.bytes);
    }
    return {INTERNET_PROFILE, std::move(out.bytes)};
}

// A request is written for one key, so a profile with another key than the first is passed over.
void use_profile(ObjectData& object, const Profile& profile) {
    if (profile.tag != INTERNET_PROFILE)
        return;
    CdrReader in = CdrReader::encapsulation(profile.bytes);
    if (in.get<uint8_t>() != 1)
        return;
    const bool has_components = in.get<uint8_t>() > 0;
    Address address{std::string(in.get_string()), in.get<uint16_t>()};
    const std::string_view key = in.get_octets();
    for (uint32_t left = has_components ? in.get_count() : 0; left; --left) {
        const auto tag = in.get<uint32_t>();
        const std::string_view bytes = in.get_octets();
        if (tag == TLS_COMPONENT) {
            CdrReader component = CdrReader::encapsulation(bytes);
            component.get<uint16_t>();
            component.get<uint16_t>();
            address.port = component.get<uint16_t>();
            address.secure = true;
        }
    }
    if (address.host.empty() || address.host.find('\0') != address.host.npos)
        throw Failure{ZEP_MARSHAL};
    if (object.pools.empty())
        object.key = key;
    if (object.key == key)
        object.pools.push_back(object.orb->pool_for(address));
}

Object from_profiles(ZepORB* orb, std::string_view type_id, std::vector<Profile> profiles) {
    auto object =
        std::make_shared<ObjectData>(ObjectData{orb, std::string(type_id), {}, std::move(profiles), {}, {}});
    for (const Profile& profile : object->profiles)
        use_profile(*object, profile);
    return object;
}

char* new_reference_text(const Object& object, ByteOrder order) {
    CdrWriter out = CdrWriter::encapsulation(order);
    write_reference(out, object);
    return new_text(std::string(TEXT_PREFIX) + to_hex(out.bytes));
}

bool is_a(const Object& object, const char* type_id) {
    if (!type_id)
        throw Failure{ZEP_BAD_PARAM};
    if (!object)
        return false;
    if (type_id == object->type_id || type_id == ANY_OBJECT)
        return true;
    if (object->servant)
        return object->servant->has_base(type_id);
    const StreamPtr request = new_request(object, "_is_a");
    request->out.put_string(type_id);
    if (!request->call())
        throw Failure{ZEP_UNKNOWN};
    return request->in.get<bool>();
}

} // namespace

Object local_object(std::string_view type_id, std::shared_ptr<Servant> servant) {
    return std::make_shared<ObjectData>(
        ObjectData{default_orb(), std::string(type_id), std::move(servant), {}, {}, {}});
}

Object remote_object(ZepORB* orb, std::string_view type_id, const std::vector<Address>& addresses,
                     std::string_view key) {
    std::vector<Profile> profiles;
    for (const Address& address : addresses)
        profiles.push_back(make_profile(address, key, orb->options.order));
    return from_profiles(orb, type_id, std::move(profiles));
}

Object read_reference(CdrReader& in, ZepORB* orb) {
    const std::string_view type_id = in.get_string();
    const uint32_t count = in.get_count();
    if (count > MOST_PROFILES)
        throw Failure{ZEP_IMP_LIMIT};
    std::vector<Profile> profiles(count);
    for (Profile& profile : profiles)
        profile = {in.get<uint32_t>(), std::string(in.get_octets())};
    return profiles.empty() ? nullptr : from_profiles(orb, type_id, std::move(profiles));
}

void write_reference(CdrWriter& out, const Object& object) {
    if (!object) {
        out.put_string("");
        out.put_count(0);
        return;
    }
    if (object->servant)
        throw Failure{ZEP_MARSHAL};
    out.put_string(object->type_id);
    out.put_count(object->profiles.size());
    for (const Profile& profile : object->profiles) {
        out.put(profile.tag);
        out.put_octets(profile.bytes);
    }
}

bool is_reference_text(std::string_view text) {
    return same_word(text.substr(0, TEXT_PREFIX.size()), TEXT_PREFIX);
}

Object reference_from_text(std::string_view text, ZepORB* orb) {
    text = text.substr(0, text.find_last_not_of(" \r\n") + 1).substr(TEXT_PREFIX.size());
    if (text.size() % 2)
        throw Failure{ZEP_BAD_PARAM};
    std::string bytes;
    for (const char* pair = text.data(); pair != text.data() + text.size(); pair += 2) {
        uint8_t byte = 0;
        if (std::from_chars(pair, pair + 2, byte, 16).ptr != pair + 2)
            throw Failure{ZEP_BAD_PARAM};
        bytes += static_cast<char>(byte);
    }
    CdrReader in = CdrReader::encapsulation(bytes);
    return read_reference(in, orb);
}

ZepObjectRef* new_handle(Object object) {
    return object ? new (new_block("reference", sizeof(ZepObjectRef))) ZepObjectRef{std::move(object)}
                  : nullptr;
}

Object object_of(const ZepObjectRef* handle) {
    return handle ? handle->object : nullptr;
}

} // namespace zp

using namespace zp;

ZepObjectRef* new_ZepObjectRef(int32_t* code, ZepORB* orb, const char* type_id, const char* location,
                               const char* key) {
    return guarded(code, [&] {
        if (!orb || !type_id || !location || !key)
            throw Failure{ZEP_BAD_PARAM};
        return new_handle(remote_object(orb, type_id, parse_location(location), key));
    });
}

void delete_ZepObjectRef(ZepObjectRef* handle) {
    if (handle)
        handle->~ZepObjectRef();
    ZepMemory__free(handle, 1);
}

ZepObjectRef* ZepObjectRef_dup(int32_t* code, const ZepObjectRef* handle) {
    return guarded(code, [&] { return new_handle(object_of(handle)); });
}

bool ZepObjectRef_isa(int32_t* code, const ZepObjectRef* handle, const char* type_id) {
    return guarded(code, [&] { return is_a(object_of(handle), type_id); });
}

ZepObjectRef* ZepObjectRef_narrow(int32_t* code, const ZepObjectRef* handle, const char* type_id) {
    return ZepObjectRef_isa(code, handle, type_id) ? ZepObjectRef_dup(code, handle) : nullptr;
}

char* ZepObjectRef_str(int32_t* code, const ZepObjectRef* handle) {
    return ZepORB_object_to_string(code, nullptr, handle);
}

char* ZepORB_object_to_string(int32_t* code, ZepORB* orb, const ZepObjectRef* handle) {
    return guarded(
        code, [&] { return new_reference_text(object_of(handle), orb ? orb->options.order : OWN_ORDER); });
}
