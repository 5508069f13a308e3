// Options, and the objects that texts stand for.
#include "orb/zp_orb.h"

#include "orb/security/zp_provider.h"
#include "orb/zp_stream.h"

#include <atomic>
#include <charconv>
#include <cstring>

using namespace zp;

namespace {

constexpr std::string_view HOSTING_SERVER = "iiop://0:0";
constexpr std::string_view MANAGER_KEY = "SessionManager", MANAGER_TYPE = "IDL:SessionManager/Manager:1.0";
constexpr std::string_view NAMING_KEY = "NameService",
                           NAMING_TYPE = "IDL:omg.org/CosNaming/NamingContext:1.0";
constexpr std::string_view NAME_NOT_FOUND = "IDL:omg.org/CosNaming/NamingContext/NotFound:1.0";

std::atomic<ZepORB*> chosen_default;

// --- Options -----------------------------------------------------------------------------------------------

uint32_t number_of(std::string_view text) {
    uint32_t number = 0;
    const char* end = text.data() + text.size();
    const auto read = std::from_chars(text.data(), end, number);
    if (read.ec != std::errc() || read.ptr != end)
        throw Failure{ZEP_BAD_PARAM};
    return number;
}

// Whether it is the first of the two words that are allowed.
bool is_first(std::string_view text, std::string_view first, std::string_view second) {
    if (!same_word(text, first) && !same_word(text, second))
        throw Failure{ZEP_BAD_PARAM};
    return same_word(text, first);
}

// Options that we don't know are those of other brokers, and are passed over.
void set_option(Options& options, std::string_view name, const std::string& value) {
    if (same_word(name, "-ORBNameServiceURL"))
        options.name_service = value;
    else if (same_word(name, "-ORBAllowPlain"))
        options.allow_plain = is_first(value, "1", "0");
    else if (same_word(name, "-ORBReplyTimeout"))
        options.reply_limit_ms = number_of(value) ? number_of(value) : OS_FOREVER;
    else if (same_word(name, "-ORBMaxMessageSize"))
        options.message_limit = number_of(value);
    else if (same_word(name, "-ORBByteOrder"))
        options.order = is_first(value, "big", "little") ? ByteOrder::Big : ByteOrder::Little;
    else if (same_word(name, "-ORBLogFile"))
        set_log_file(value);
}

Options parse_options(int32_t count, const char* const* words) {
    Options options;
    for (int32_t i = 0; i < count && words[i]; ++i) {
        const std::string word = words[i];
        if (const size_t blank = word.find(' '); blank != word.npos)
            set_option(options, word.substr(0, blank), word.substr(blank + 1));
        else if (word.starts_with('-') && i + 1 < count && words[i + 1])
            set_option(options, word, words[++i]);
    }
    return options;
}

ZepORB* orb_with(const Options& options) {
    static std::mutex orbs_lock;
    static auto& orbs = *new std::map<Options, ZepORB>;
    const std::scoped_lock lock(orbs_lock);
    return &orbs.try_emplace(options, options).first->second;
}

// --- Texts -------------------------------------------------------------------------------------------------

// The type and key are those of the object that is meant when the text only says where a server is.
Object locate(ZepORB* orb, std::string_view text, std::string_view type_id, std::string_view key) {
    if (is_reference_text(text))
        return reference_from_text(text, orb);
    if (!same_word(text, HOSTING_SERVER))
        return remote_object(orb, type_id, parse_location(text), key);
    if (!thread_role().hosting_server)
        throw Failure{ZEP_COMM_FAILURE};
    return remote_object(orb, type_id, {*thread_role().hosting_server}, key);
}

Object resolve_name(ZepORB* orb, std::string_view name) {
    if (name == "SSLServiceProvider")
        return ssl_service_provider();
    const std::string& given = orb->options.name_service;
    const Object naming = locate(orb, given.empty() ? HOSTING_SERVER : given, NAMING_TYPE, NAMING_KEY);
    if (name == NAMING_KEY)
        return naming;

    const StreamPtr request = new_request(naming, "resolve");
    const std::vector<std::string> parts = split(name, '/');
    request->out.put_count(parts.size());
    for (const std::string& part : parts) {
        request->out.put_string(part);
        request->out.put_string(""); // This is the part's kind.
    }
    if (request->call())
        return request->get_object();
    if (request->in.get_string() != NAME_NOT_FOUND)
        throw Failure{ZEP_BAD_PARAM};
    return nullptr;
}

} // namespace

ZepORB* zp::default_orb() {
    static ZepORB* const without_options = orb_with({});
    ZepORB* chosen = chosen_default;
    return chosen ? chosen : without_options;
}

ThreadRole& zp::thread_role() {
    thread_local ThreadRole role;
    return role;
}

std::shared_ptr<Pool> ZepORB::pool_for(const Address& address) {
    const std::scoped_lock lock(lock_);
    std::shared_ptr<Pool> pool = pools_[address].lock();
    if (pool)
        return pool;
    pool = std::make_shared<Pool>(address, options.allow_plain);
    pools_[address] = pool;
    if (pools_.size() >= sweep_at_) {
        std::erase_if(pools_, [](const auto& entry) { return entry.second.expired(); });
        sweep_at_ = 2 * pools_.size();
    }
    return pool;
}

ZepORB* new_ZepORB(int32_t* code, const int32_t* count, const char* const* options) {
    return guarded(code, [&] {
        Options given = parse_options(count && options ? *count : 0, options);
        given.identity = ssl_identity();
        return orb_with(given);
    });
}

void ZepORB_init(int32_t* code, const int32_t* count, const char* const* options) {
    if (ZepORB* orb = new_ZepORB(code, count, options))
        chosen_default = orb;
}

ZepORB* default_ZepORB(int32_t* code) {
    return guarded(code, default_orb);
}

ZepObjectRef* ZepORB_string_to_object(int32_t* code, ZepORB* orb, const char* text) {
    return guarded(code, [&] {
        if (!orb || !text || !*text)
            throw Failure{ZEP_BAD_PARAM};
        const bool is_name = !is_reference_text(text) && !std::strstr(text, "://");
        return new_handle(is_name ? resolve_name(orb, text) : locate(orb, text, MANAGER_TYPE, MANAGER_KEY));
    });
}
