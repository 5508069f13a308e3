// The pipe driver joins processes of one computer. A pipe is a local socket, named after the application, in
// a folder that only the server's user can write.
#include "distrib/drivers/smidrivers.h"

#include "distrib/drivers/smistream.h"
#include "os/os_path.h"
#include "shr/text/shr_text.h"

#include <cerrno>
#include <cstdio>
#include <filesystem>
#include <sstream>
#include <sys/stat.h>

namespace {

// The text of a code is the message with this number more.
constexpr uint32_t TEXT_BASE = 20000;
// Codes of this driver. getErrorText adds TEXT_BASE, so NOT_FOUND, 1006, has the text of message
// 21006.
enum PipeError : uint32_t {
    NOT_CREATED = 1001,
    READ_FAILED = 1002,
    WRITE_FAILED = 1003,
    ACCEPT_FAILED = 1005,
    NOT_FOUND = 1006,
    NO_BUFFER = 1008,
    SETTINGS_MISSING = 1009,
};

// Numbers tell the places of failure apart in the texts.
constexpr int32_t LISTEN_WITHOUT_NAME = 1208;
constexpr int32_t ENTRY_WITHOUT_OWNER = 1455;

// The path of a socket has room for about a hundred bytes.
constexpr size_t LONGEST_FILE_NAME = 48;
constexpr size_t HASH_DIGITS = 16;

bool has_name(const SMI_CONNECT_INFO& info) {
    return info.application && *info.application;
}

// An absent or empty location also means this computer. Its own name counts in full or up to the
// first dot, so build7.lan answers to build7 too.
bool is_this_computer(const char16_t* location) {
    const std::u16string_view name = location ? location : u"";
    const std::u16string own = shr_from_utf8(os_computer_name());
    return name.empty() || name == u"." || name == u"127.0.0.1" || shr_names_equal(name, u"localhost") ||
           shr_names_equal(name, own) || shr_names_equal(name, own.substr(0, own.find(u'.')));
}

// The 64-bit FNV-1a hash, which is the same in every process.
uint64_t hash_of(std::string_view bytes) {
    uint64_t hash = 0xCBF29CE484222325;
    // The cast keeps a byte above 127 from being sign-extended where char is signed, which would
    // change the hash.
    for (const char byte : bytes)
        hash = (hash ^ static_cast<uint8_t>(byte)) * 0x100000001B3;
    return hash;
}

// Case doesn't count, and no name can lead out of the folder. The end of a long name gives way to a hash.
std::string file_name_of(std::u16string_view application) {
    std::u16string name;
    for (const char16_t written : application) {
        const char16_t unit = shr_lower_unit(written);
        // "Sales DB" becomes sales%0020db. Dots, slashes and the percent sign are escaped as well,
        // so no .. can arise, and a percent sign in a name can't pass for an escape.
        if ((unit >= u'a' && unit <= u'z') || (unit >= u'0' && unit <= u'9') || unit == u'_' || unit == u'-')
            name += unit;
        else
            name += shr_format(u"%%%04X", unit);
    }
    if (name.size() > LONGEST_FILE_NAME) {
        const uint64_t hash = hash_of(shr_to_utf8(name));
        // Keeps 48 - 16 - 1 = 31 units, then a tilde and 16 digits, 48 in all. The hash covers the
        // whole escaped name, so long names with the same beginning get different files unless
        // their hashes collide. A tilde in a name is escaped, so no short name looks like a
        // shortened one.
        name = name.substr(0, LONGEST_FILE_NAME - HASH_DIGITS - 1) + shr_format(u"~%016I64x", hash);
    }
    return shr_to_utf8(name);
}

// Client and server each work out the path from their own PipeFolder property, or from their user
// without one, so these must agree for them to meet. The application name must not be null; both
// callers check it first.
struct Place {
    Place(SMI_ICONTEXT& owner, const SMI_CONNECT_INFO& info) {
        const std::u16string chosen = owner.getProperty(u"PipeFolder").value_or(u"");
        is_chosen = !chosen.empty();
        folder =
            is_chosen ? os_full_path(shr_to_utf8(chosen)) : "/tmp/kxpipes-" + std::to_string(os_own_user());
        path = folder + '/' + file_name_of(info.application);
    }

    bool is_chosen;
    std::string folder;
    std::string path;
};

class DKX_NPDRIV_CONNECTION final : public SMI_STREAM_CONNECTION {
public:
    explicit DKX_NPDRIV_CONNECTION(SMI_ICONTEXT* owner) : SMI_STREAM_CONNECTION(owner) {}

    const char16_t* getErrorText(uint16_t code) override { return kx_message(TEXT_BASE + code); }

private:
    int32_t open(SMI_ICONTEXT& owner, const SMI_CONNECT_INFO& info, std::optional<uint32_t> timeout_ms,
                 OsSocket* socket) override {
        if (!has_name(info))
            return report(owner, SETTINGS_MISSING);
        if (!is_this_computer(info.location))
            return report(owner, NOT_FOUND);

        // Somebody else who has made the usual folder first must not get the passwords meant for a server.
        const Place place(owner, info);
        const std::u16string shown = shr_from_utf8(place.path);
        // This form of the check doesn't throw; a folder that can't be examined counts as missing.
        if (std::error_code error; !std::filesystem::exists(place.folder, error))
            return report(owner, SMI_DRIVER_NOT_FOUND, shown.c_str());
        const std::optional<uint32_t> keeper = os_guarded_folder_owner(place.folder);
        // The usual folder must belong to this user. A chosen one may have another owner, so that
        // clients can reach a server run by someone else.
        if (!keeper || (!place.is_chosen && *keeper != os_own_user()))
            return report(owner, SMI_DRIVER_NUMBERS, uint32_t{NOT_CREATED}, EACCES);

        const OsSocketResult opened =
            socket->connect_local(place.path, timeout_ms.value_or(DEFAULT_TIMEOUT_MS));
        switch (opened.error) {
        case OsSocketError::None: return KX_OK;
        case OsSocketError::NotFound:
        case OsSocketError::Refused: // a server that has died leaves its file behind
            return report(owner, SMI_DRIVER_NOT_FOUND, shown.c_str());
        case OsSocketError::TimedOut: return report(owner, SMI_DRIVER_BUSY, shown.c_str());
        default: return report(owner, SMI_DRIVER_NUMBERS, uint32_t{NOT_CREATED}, opened.system_error);
        }
    }

    int32_t reportFailure(SMI_ICONTEXT& owner, Failure failure, int32_t system_error) override {
        if (failure == Failure::NoMemory)
            return report(owner, NO_BUFFER);
        return report(owner, failure == Failure::Reading ? READ_FAILED : WRITE_FAILED, system_error);
    }
};

class DKX_NPDRIV_LISTENER final : public SMI_STREAM_LISTENER {
public:
    explicit DKX_NPDRIV_LISTENER(SMI_ICONTEXT* owner) : SMI_STREAM_LISTENER(owner) {}

    const char16_t* getErrorText(uint16_t code) override { return kx_message(TEXT_BASE + code); }

    int32_t stopListening() override {
        std::error_code ignored;
        // An empty path, as after a failed open, or a file already gone does no harm here.
        std::filesystem::remove(path_, ignored);
        return SMI_STREAM_LISTENER::stopListening();
    }

private:
    int32_t open(SMI_ICONTEXT& owner, const SMI_CONNECT_INFO& info, OsSocket* socket) override {
        if (!has_name(info))
            return report(owner, SMI_DRIVER_NUMBERS, uint32_t{SETTINGS_MISSING}, LISTEN_WITHOUT_NAME);
        readAccounts(owner.getProperty(u"Accounts").value_or(u""));

        constexpr mode_t ONLY_OWNER_WRITES = 0755;
        const Place place(owner, info);
        // The result isn't looked at, because the folder may exist already; the check of its owner
        // below judges whichever folder is there.
        mkdir(place.folder.c_str(), ONLY_OWNER_WRITES);
        // An empty answer is unlike any user, so it fails as well, and the socket is made only in
        // a folder that passed.
        if (os_guarded_folder_owner(place.folder) != os_own_user() || !socket->listen_local(place.path))
            return report(owner, NOT_CREATED);
        // Kept only once the socket exists, so that stopping after a failure removes no file of
        // another server.
        path_ = place.path;
        return KX_OK;
    }

    // A name that the system doesn't know admits nobody.
    void readAccounts(const std::u16string& setting) {
        // Without a setting only the server's own user is admitted. With one, that user must be
        // named too, and a setting of blanks admits nobody.
        if (setting.empty())
            users_.push_back(os_own_user());
        std::istringstream names(shr_to_utf8(setting));
        for (std::string name; names >> name;) {
            if (name == "*")
                admits_all_ = true;
            else if (const std::optional<uint32_t> user = os_find_user(name))
                users_.push_back(*user);
        }
    }

    Counted<SMI_STREAM_CONNECTION> admit(const OsSocket& client) override {
        const std::optional<uint32_t> user = client.peer_user();
        // A client whose user can't be found out gets in only with the asterisk.
        const bool is_admitted = admits_all_ || (user && std::ranges::count(users_, *user));
        return is_admitted ? new DKX_NPDRIV_CONNECTION(nullptr) : nullptr;
    }

    void reportAcceptFailure(SMI_ICONTEXT& owner, int32_t system_error) override {
        report(owner, ACCEPT_FAILED, system_error);
    }

    std::string path_;
    std::vector<uint32_t> users_;
    bool admits_all_ = false;
};

} // namespace

SMI_IDRIVER_CONNECTION* GetConnection_NPdriv(SMI_ICONTEXT* owner) {
    if (!owner) {
        // Without a context there is nowhere to report to, so the line goes to the standard error
        // stream and ends in 5AF, which is 1455 in hexadecimal.
        std::fprintf(stderr, "NULL Context passed to GetConnection_NPdriv, %X\n", ENTRY_WITHOUT_OWNER);
        return nullptr;
    }
    return Counted(new DKX_NPDRIV_CONNECTION(owner)).detach();
}

SMI_IDRIVER_LISTENER* smi_pipe_get_listener(SMI_ICONTEXT* owner) {
    return Counted(new DKX_NPDRIV_LISTENER(owner)).detach();
}
