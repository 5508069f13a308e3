/*
 * Runs the synchronisation client as a child process and carries its settings between the store, a
 * command line and the child's channel. SyncEngine fills its settings from the store, writes them
 * back and turns them into arguments; SyncClient::start launches the program, sends it the secrets
 * and then BEGIN, and leaves the rest to a detached thread in Process::serve. That thread reads
 * one notification at a time, hands it to the window and answers it before it reads the next. Both
 * directions use the same frame: a code and a length, four bytes each with the lowest first, then
 * the data.
 */
#include "shr/services/shr_sync.h"

#include "kx_settings.h"
#include "os/os_child.h"
#include "os/os_module.h"
#include "os/os_process.h"
#include "shr/files/shr_library.h"
#include "shr/files/shr_settings.h"
#include "shr/text/shr_text.h"
#include "shr/text/shr_texts.h"
#include "ws/ws_byte_reader.h"

#include <sstream>
#include <thread>
#include <unistd.h>

namespace {

// --- Settings ----------------------------------------------------------------------------------------------

struct TextSetting {
    SyncSettings::Text SyncSettings::*member;
    std::u16string_view name; // in the store
    std::string_view option;  // It is empty for those that don't simply become one option.
};

// ReadRegistry, WriteRegistry and BuildCommandLine all walk this table, so a row added here is
// stored and passed on without further code. The order of the rows is the order of the options.
// The last three have no option because BuildCommandLine treats them separately.
constexpr TextSetting TEXTS[] = {
    {&SyncSettings::data_source, u"DataSource", "--data-source="},
    {&SyncSettings::db_user, u"DbUser", "--db-user="},
    {&SyncSettings::user, u"User", "--user="},
    {&SyncSettings::host, u"Host", "--host="},
    {&SyncSettings::port, u"Port", "--port="},
    {&SyncSettings::publication, u"Publication", "--publication="},
    {&SyncSettings::extended_options, u"ExtendedOpts", "--extended="},
    {&SyncSettings::log_file, u"LogFileName", ""},
    {&SyncSettings::log_options, u"LogOpts", ""},
    {&SyncSettings::additional_options, u"AdditionalOpts", ""},
};

constexpr std::u16string_view REVISION = u"ObjectRevision";
constexpr std::pair<SyncSettings::Number SyncSettings::*, std::u16string_view> NUMBERS[] = {
    {&SyncSettings::server_version, u"ServerVersion"}, {&SyncSettings::use_window, u"UseWindow"},
    {&SyncSettings::use_log_file, u"UseLogFile"},      {&SyncSettings::process_option, u"ProcessOption"},
    {&SyncSettings::object_revision, REVISION},
};

constexpr size_t WORD = sizeof(uint32_t);

std::u16string stored_key(std::u16string_view key) {
    return u"Synchronisation\\" + std::u16string(key);
}

SyncSettings::Number stored_number(ShrSettingsKey key, std::u16string_view name) {
    const std::optional<ShrSetting> setting = shr_settings_get(key, name);
    // A value stored with another type counts as not set; it isn't converted.
    if (!setting || setting->type != ShrSettingType::Number)
        return std::nullopt;
    return WsByteReader(setting->bytes).little_endian(WORD);
}

// --- The channel -------------------------------------------------------------------------------------------

constexpr uint32_t BEGIN = 0;
constexpr uint32_t LONGEST_NOTIFICATION = 1 << 20;
constexpr uint32_t PATIENCE_MS = 10'000; // with a client that doesn't read

// Their codes count from 1.
constexpr SyncSettings::Text SyncSettings::*SECRETS[] = {
    &SyncSettings::password,       &SyncSettings::authentication, &SyncSettings::db_password,
    &SyncSettings::encryption_key, &SyncSettings::new_password,
};

} // namespace

// Its threads share it, and so it lasts as long as the program runs.
struct SyncClient::Process {
    // A failure means nothing: what the program has sent before its end is still to be delivered.
    void send(uint32_t code, std::string_view data = {}) {
        // The window's thread sends wishes while the serving thread sends answers, so a frame goes
        // out whole under the lock. Code 1 with "abc" becomes 01 00 00 00, 03 00 00 00, 61 62 63.
        const std::lock_guard lock(sending);
        const std::string frame =
            ws_little_endian(code, WORD) + ws_little_endian(data.size(), WORD) + std::string(data);
        // Part of the frame may be out by now, and whatever followed would be misread. Shutting
        // the channel down also makes receive() fail, which ends the loop in serve().
        if (child.channel().send_all(frame, PATIENCE_MS).error == OsSocketError::TimedOut)
            child.channel().shut_down();
    }

    bool receive() {
        std::string head;
        if (!child.channel().receive_all(head, 2 * WORD))
            return false;
        WsByteReader reader(head);
        current.code = reader.little_endian(WORD);
        const uint32_t length = reader.little_endian(WORD);
        // A longer notification is not read at all: false ends the loop in serve() just as a
        // closed channel does. A length of 0 is valid and leaves the data empty.
        return length <= LONGEST_NOTIFICATION && child.channel().receive_all(current.data, length);
    }

    void serve(WsWindow window) {
        // Programs that the client has started may keep the channel open when it has ended.
        std::thread waiter([this] {
            exit_code = child.wait();
            child.channel().shut_down();
        });
        while (receive()) {
            // The window is lent the address of `current`, so this must return before receive()
            // fills it again. The answer in the next line is what the program waits for.
            ws_send(window, WM_COPYDATA, 0, ws_address(&current));
            send(WM_COPYDATA);
        }
        child.channel().shut_down();
        waiter.join();
        // The order matters: joining the waiter makes sure that the exit code is written, and only
        // then does the flag let exit_code() read it from another thread. The message is posted
        // last, so that a window that gets it finds has_ended() true.
        ended = true;
        ws_post(window, WM_NULL);
    }

    OsChild child;
    std::mutex sending;
    SyncNotification current = {};
    std::optional<int32_t> exit_code;
    std::atomic<bool> ended = false;
};

SyncClient::~SyncClient() {
    if (process_ && !has_ended())
        ask(Wish::Close);
}

bool SyncClient::start(std::u16string_view program, std::u16string_view command_line,
                       const SyncSettings& settings, WsWindow window) {
    std::vector<std::string> arguments = os_split_command_line(shr_to_utf8(command_line));
    arguments.insert(arguments.begin(), shr_to_utf8(program));
    const auto process = std::make_shared<Process>();
    if (!process->child.start(arguments, "KX_SYNC_CHANNEL"))
        return false;
    for (uint32_t code = 1; const auto secret : SECRETS) {
        if (const std::u16string text = (settings.*secret).value_or(u""); !text.empty())
            process->send(code, shr_to_utf8(text));
        // Unset and empty secrets are not sent but still use up their number, so that codes stay
        // fixed: if only db_password is set, it goes out with code 3.
        ++code;
    }
    process->send(BEGIN);
    // Set only after a successful start; a failed one leaves the client as it was.
    process_ = process;
    // The thread holds its own share of the process, so the channel and `current` outlive a
    // SyncClient that is destroyed while the program runs.
    std::thread(&Process::serve, process, window).detach();
    return true;
}

const SyncNotification* SyncClient::notification(intptr_t lparam) const {
    // Only the address is compared here; a foreign one is turned down without looking at what it
    // points to.
    const auto* lent = ws_record<const SyncNotification>(lparam);
    return process_ && lent == &process_->current ? lent : nullptr;
}

void SyncClient::ask(Wish wish) {
    // Needs a start that succeeded, as has_ended() and exit_code() do, since there is no process
    // before.
    process_->send(static_cast<uint32_t>(wish));
}

bool SyncClient::has_ended() const {
    return process_->ended;
}

std::optional<int32_t> SyncClient::exit_code() const {
    return has_ended() ? process_->exit_code : std::nullopt;
}

// --- The engine --------------------------------------------------------------------------------------------

bool SyncEngine::ReadRegistry(std::u16string_view key) {
    const std::u16string place = stored_key(key);
    // Tested before anything is changed: when the key is missing, the settings stay as they were.
    if (!shr_settings_values(place)) {
        error_text = shr_text(ShrText::SyncNoKey, {key});
        return false;
    }
    // This clears the secrets too, and the store has none to put in their place.
    settings = {};
    for (const TextSetting& text : TEXTS)
        settings.*text.member = shr_settings_text(place, text.name);
    for (const auto& [member, name] : NUMBERS)
        settings.*member = stored_number(place, name);
    return true;
}

bool SyncEngine::WriteRegistry(std::u16string_view key) {
    const std::u16string place = stored_key(key);
    bool written = shr_settings_create_key(place);
    for (const TextSetting& text : TEXTS) {
        // A setting that isn't set is passed over, so a value already stored under its name stays.
        // An empty text that is set does get written. After the first failure nothing more is
        // written, but earlier values remain.
        if (const SyncSettings::Text& value = settings.*text.member)
            written =
                written && shr_settings_set(place, text.name, {ShrSettingType::Text, shr_to_utf8(*value)});
    }
    for (const auto& [member, name] : NUMBERS) {
        if (const SyncSettings::Number value = settings.*member)
            written = written &&
                      shr_settings_set(place, name, {ShrSettingType::Number, ws_little_endian(*value, WORD)});
    }
    if (!written)
        error_text = shr_text(ShrText::SyncKeyNotWritten, {key});
    return written;
}

std::optional<int32_t> SyncEngine::ReadObjectRevision(std::u16string_view key) {
    return stored_number(stored_key(key), REVISION);
}

std::u16string SyncEngine::BuildCommandLine() const {
    enum ProcessOption { DOWNLOAD_ONLY = 1, UPLOAD_ONLY };
    std::vector<std::string> arguments;
    const auto add_option = [&](std::string_view option, const SyncSettings::Text& value) {
        if (!option.empty() && value && !value->empty())
            arguments.push_back(std::string(option) + shr_to_utf8(*value));
    };
    const auto add_as_they_are = [&](const SyncSettings::Text& options) {
        // Split into single arguments here, so that os_command_line below can join them with the
        // others under one set of rules.
        std::ranges::move(os_split_command_line(shr_to_utf8(options.value_or(u""))),
                          std::back_inserter(arguments));
    };

    // Only the request appears among the arguments; the password itself is left to start(), where
    // it has code 5.
    if (settings.new_password)
        arguments.push_back("--change-password");
    for (const TextSetting& text : TEXTS)
        add_option(text.option, settings.*text.member);
    if (settings.server_version.value_or(0))
        arguments.push_back("--server-version=" + std::to_string(*settings.server_version));
    // An unset option or any number but 1 and 2 adds nothing. With user "ann", server version 12
    // and process option 2 the arguments are --user=ann --server-version=12 --upload-only.
    if (settings.process_option == DOWNLOAD_ONLY || settings.process_option == UPLOAD_ONLY)
        arguments.push_back(settings.process_option == DOWNLOAD_ONLY ? "--download-only" : "--upload-only");
    if (settings.use_window.value_or(false))
        arguments.push_back("--progress");
    if (settings.use_log_file.value_or(false)) {
        add_option("--log=", settings.log_file);
        add_as_they_are(settings.log_options);
    }
    add_as_they_are(settings.additional_options);

    // These point into the strings of `arguments`, which must not change from here on.
    std::vector<const char*> pointers;
    for (const std::string& argument : arguments)
        pointers.push_back(argument.c_str());
    return shr_from_utf8(os_command_line(pointers));
}

// The working folder is left out, also when the search path names it: the client is given the passwords.
std::u16string SyncEngine::GetClientPath() {
    const std::string beside_engine = shr_to_utf8(shr_folder_of(shr_from_utf8(os_engine_library())));
    // The engine's own folder is put in front, so a client there wins over those on the search
    // path.
    std::istringstream folders(beside_engine + ':' + os_environment(settings::search_path).value_or(""));
    for (std::string folder; std::getline(folders, folder, ':');) {
        const std::string path = folder + (folder.ends_with('/') ? "" : "/") + "dbtwsync";
        // Relative folders are passed over, and so are empty ones, which a search path uses for
        // the working folder: of "/usr/bin::bin" only /usr/bin is tried.
        if (folder.starts_with('/') && access(path.c_str(), X_OK) == 0)
            return shr_from_utf8(path);
    }
    return {};
}
