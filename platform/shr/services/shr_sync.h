// What stands behind a synchronisation object: its settings, their place in the settings store, and the
// client program that does the work. docs/services.md tells the client's side.
#pragma once

#include "ws/ws_message.h"

#include <memory>
#include <optional>
#include <string>

// What is empty here is not set.
struct SyncSettings {
    using Text = std::optional<std::u16string>;
    using Number = std::optional<int32_t>;

    Text user, host, port, publication, log_file, log_options, additional_options, extended_options;
    Text db_user, data_source;
    Number server_version, use_window, use_log_file, process_option, object_revision;

    // Secrets reach neither the store nor a command line: the client gets them through its channel.
    Text password, authentication, db_password, encryption_key, new_password;
};

// --- The client --------------------------------------------------------------------------------------------

// It has the address of a SyncNotification as its lparam.
constexpr uint32_t WM_COPYDATA = 74;

struct SyncNotification {
    uint32_t code;
    std::string data;
};

// One run of the program. Each of its notifications is sent to the window, and the program waits meanwhile.
// When it has ended and all of them are handled, a WM_NULL is posted there.
class SyncClient {
public:
    SyncClient() = default;
    ~SyncClient(); // A program that still runs is asked to close, and nobody waits for that.
    SyncClient(const SyncClient&) = delete;
    SyncClient& operator=(const SyncClient&) = delete;

    [[nodiscard]] bool start(std::u16string_view program, std::u16string_view command_line,
                             const SyncSettings& settings, WsWindow window);

    // Null unless the parameter is that of a notification of this client: anybody can send a message.
    const SyncNotification* notification(intptr_t lparam) const;

    enum class Wish : uint32_t { Close = 16, Cancel = 102 };
    void ask(Wish wish);

    bool has_ended() const;
    std::optional<int32_t> exit_code() const; // once it has ended, unless a signal did that

private:
    struct Process;
    std::shared_ptr<Process> process_;
};

// --- The engine --------------------------------------------------------------------------------------------

struct SyncEngine {
    // They work on the key below the root "Synchronisation". Reading replaces all settings. A failure leaves
    // its reason in `error_text`.
    [[nodiscard]] bool ReadRegistry(std::u16string_view key);
    [[nodiscard]] bool WriteRegistry(std::u16string_view key);
    static std::optional<int32_t> ReadObjectRevision(std::u16string_view key);

    // The client's arguments. With a new password among the settings, they have it change that and no more.
    std::u16string BuildCommandLine() const;

    // "dbtwsync" beside the engine, else on the search path; empty when there is none.
    static std::u16string GetClientPath();

    SyncSettings settings;
    std::u16string error_text;
    bool restart = false;
    SyncClient* client = nullptr; // while one runs
};
