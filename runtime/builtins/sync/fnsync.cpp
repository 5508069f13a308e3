// The synchronisation objects: twsync, which runs the client program; flsync, which only keeps settings; and
// their ancestor, which does nothing.
#include "builtins/sync/fnsyncrun.h"
#include "engine/calls/fncall.h"
#include "host/descriptors/fnfields.h"
#include "kx_errors.h"
#include "numbers/fields.h"
#include "numbers/texts.h"

#include <thread>

namespace {

using property = fields::twsync;

constexpr int16_t DONE = 1;
constexpr int16_t SYNC_FAILED = -1;
constexpr int16_t NOT_SUPPORTED = -100;

enum class Kind { Embedded, Client }; // flsync and twsync

constexpr struct TextProperty {
    uint32_t field;
    SyncSettings::Text SyncSettings::*setting;
    Kind least_kind = Kind::Embedded;
} TEXTS[] = {
    {property::twuser, &SyncSettings::user},
    {property::twpass, &SyncSettings::password},
    {property::publication, &SyncSettings::publication},
    {property::authenticateparms, &SyncSettings::authentication},
    {property::host, &SyncSettings::host},
    {property::port, &SyncSettings::port},
    {property::logfilename, &SyncSettings::log_file},
    {property::logopts, &SyncSettings::log_options},
    {property::additionalopts, &SyncSettings::additional_options},
    {property::extendedopts, &SyncSettings::extended_options},
    {property::datasource, &SyncSettings::data_source, Kind::Client},
    {property::dbuser, &SyncSettings::db_user, Kind::Client},
    {property::dbpass, &SyncSettings::db_password, Kind::Client},
    {property::encryptionkey, &SyncSettings::encryption_key, Kind::Client},
};

constexpr struct Credential {
    uint32_t from; // in the structure
    uint32_t to;
    Kind least_kind = Kind::Embedded;
} CREDENTIALS[] = {
    {fields::syncparm::dbuser, property::dbuser, Kind::Client},
    {fields::syncparm::dbpass, property::dbpass, Kind::Client},
    {fields::syncparm::encryptionkey, property::encryptionkey, Kind::Client},
    {fields::syncparm::authenticateparms, property::authenticateparms},
    {fields::syncparm::twuser, property::twuser},
    {fields::syncparm::twpass, property::twpass},
};

// An instance has its share of the engine in a field, and each running function has another.
using Engine = std::shared_ptr<SyncEngine>;

Engine* share_of(COB_THIS* ctx, OB_OBJECT* instance) {
    return instance ? reinterpret_cast<Engine*>(ob_get_longptr_field(ctx, instance, property::ptrdata))
                    : nullptr;
}

SyncSettings::Text text_or_none(COB_THIS* ctx, OB_OBJECT* instance, uint32_t field) {
    return ob_get_field_data(ctx, instance, field)->is_null() ? SyncSettings::Text()
                                                              : FN_FIELDS{ctx, instance}.text(field);
}

// A code that the script's integer can't hold would look like another one, such as success.
int16_t result_of(std::optional<int32_t> exit_code) {
    if (exit_code == 0)
        return DONE;
    const bool is_told = exit_code && exit_code != 1 && std::in_range<int16_t>(*exit_code);
    return is_told ? *exit_code : SYNC_FAILED;
}

void pause() {
    std::this_thread::sleep_for(std::chrono::seconds(1));
}

// The object of one call of a function.
class Synchroniser {
public:
    Synchroniser(COB_THIS* ctx, Kind kind) : ctx_(ctx), kind_(kind), instance_(ctx->curr_instance) {
        if (const Engine* share = share_of(ctx, instance_.get()))
            engine_ = *share;
    }

    explicit operator bool() const { return engine_ != nullptr; }

    // The error text is cleared before the work, and reaches the property afterwards. Events call functions
    // while the client runs: what it has reported is told at the end of its run all the same.
    template <class Result, class... Arguments>
    Result reporting(Result (Synchroniser::*work)(Arguments...), std::type_identity_t<Result> otherwise,
                     std::type_identity_t<Arguments>... arguments) {
        if (!engine_)
            return otherwise;
        const std::optional<std::u16string> of_run =
            engine_->client ? std::optional(engine_->error_text) : std::nullopt;
        engine_->error_text.clear();
        const Result result = (this->*work)(arguments...);
        properties().set_text(property::errortext, engine_->error_text);
        engine_->error_text = of_run.value_or(engine_->error_text);
        return result;
    }

    int16_t set_credentials(OB_OBJECT* structure) {
        if (!engine_ || !structure)
            return SYNC_FAILED;
        for (const auto& [from, to, least_kind] : CREDENTIALS) {
            if (const SyncSettings::Text text = text_or_none(ctx_, structure, from);
                text && kind_ >= least_kind)
                properties().set_text(to, *text);
        }
        return DONE;
    }

    int16_t read_registry() {
        if (key().empty())
            return fail(texts::sync_key_missing);
        if (!engine_->ReadRegistry(key()))
            return SYNC_FAILED;
        copy_back();
        return DONE;
    }

    int16_t write_registry() {
        push();
        if (key().empty())
            return fail(texts::sync_key_required);
        return engine_->WriteRegistry(key()) ? DONE : SYNC_FAILED;
    }

    int16_t read_revision() {
        return key().empty() ? fail(texts::sync_key_missing)
                             : SyncEngine::ReadObjectRevision(key()).value_or(SYNC_FAILED);
    }

    std::u16string command_line() {
        push();
        return engine_->BuildCommandLine();
    }

    int16_t synchronize(std::optional<FnNullable<FnText>> given) {
        if (given && given->null)
            return fail(texts::sync_command_missing);
        if (engine_->client)
            return SYNC_FAILED;
        push();
        std::u16string line = given ? std::u16string(given->value) : engine_->BuildCommandLine();
        for (;;) {
            engine_->restart = false;
            FN_SyncPreview(ctx_, instance_.get(), line);
            if (is_interrupted())
                return SYNC_FAILED;
            const std::optional<int32_t> exit_code = FN_SyncRun(ctx_, instance_.get(), *engine_, line);
            if (!exit_code || !engine_->restart || is_interrupted())
                return result_of(exit_code);
            engine_->error_text.clear();
            if (FN_SyncServerIsOld(*engine_))
                pause();
        }
    }

    int16_t change_password(std::u16string password) {
        if (password.empty())
            return fail(texts::sync_password_missing);
        if (engine_->client)
            return SYNC_FAILED;
        push();
        engine_->settings.new_password = password;
        const int16_t result =
            result_of(FN_SyncRun(ctx_, instance_.get(), *engine_, engine_->BuildCommandLine()));
        engine_->settings.new_password.reset();
        if (result != DONE)
            return result;
        if (!engine_->error_text.empty())
            return SYNC_FAILED;
        properties().set_text(property::twpass, password);
        return DONE;
    }

    int16_t cancel() {
        if (!engine_ || !engine_->client)
            return SYNC_FAILED;
        const bool is_old = FN_SyncServerIsOld(*engine_);
        engine_->client->ask(is_old ? SyncClient::Wish::Close : SyncClient::Wish::Cancel);
        if (!is_old)
            pause();
        return DONE;
    }

private:
    FN_FIELDS properties() const { return {ctx_, instance_.get()}; }
    std::u16string key() const { return properties().text(property::syncregistrykey); }
    bool is_interrupted() const { return !instance_ || ctx_->stop || ctx_->pending_exception; }

    int16_t fail(uint32_t message) {
        engine_->error_text = kx_message(message);
        return SYNC_FAILED;
    }

    void push() {
        SyncSettings& settings = engine_->settings;
        for (const auto& [field, setting, least_kind] : TEXTS) {
            if (kind_ >= least_kind)
                settings.*setting = text_or_none(ctx_, instance_.get(), field);
        }
        const auto number = [&](uint32_t field, int16_t for_null = 0) {
            const OBDATA* cell = ob_get_field_data(ctx_, instance_.get(), field);
            return cell->is_null() ? for_null : static_cast<int16_t>(cell->value);
        };
        settings.use_window = number(property::usewindow);
        settings.use_log_file = number(property::uselogfile);
        settings.process_option = number(property::processoption);
        settings.object_revision = number(property::objectrevision, 1);
        settings.server_version = number(property::twserverversion);
    }

    // The store holds no secrets, so those stay as they are.
    void copy_back() {
        const SyncSettings& settings = engine_->settings;
        for (const auto& [field, setting, least_kind] : TEXTS) {
            if (kind_ >= least_kind && settings.*setting)
                properties().set_text(field, *(settings.*setting));
        }
        if (settings.server_version.value_or(0))
            properties().set_long(property::twserverversion, *settings.server_version);
        if (settings.object_revision.value_or(0))
            properties().set_long(property::objectrevision, *settings.object_revision);
        if (settings.use_window)
            properties().set_flag(property::usewindow, *settings.use_window);
        if (settings.use_log_file)
            properties().set_flag(property::uselogfile, *settings.use_log_file);
        if (settings.process_option)
            properties().set_integer(property::processoption, *settings.process_option);
    }

    COB_THIS* const ctx_;
    const Kind kind_;
    const WeakHolder instance_;
    Engine engine_;
};

uint32_t create_engine(COB_THIS* ctx) {
    if (ctx->curr_instance && !share_of(ctx, ctx->curr_instance))
        ob_set_longptr_field(ctx, ctx->curr_instance, property::ptrdata,
                             reinterpret_cast<uintptr_t>(new Engine(std::make_shared<SyncEngine>())));
    return fn_return(ctx, DONE);
}

uint32_t destroy_engine(COB_THIS* ctx) {
    return fn_call(ctx, [=](FnThis self) {
        if (const Engine* share = share_of(ctx, self.instance)) {
            ob_set_longptr_field(ctx, self.instance, property::ptrdata, 0);
            delete share;
        }
    });
}

uint32_t set_credentials(COB_THIS* ctx, Kind kind) {
    return fn_call(ctx, [=](FnNullable<OB_OBJECT*> structure) {
        return Synchroniser(ctx, kind).set_credentials(structure.value);
    });
}

uint32_t call(COB_THIS* ctx, Kind kind, int16_t (Synchroniser::*work)()) {
    return fn_return(ctx, Synchroniser(ctx, kind).reporting(work, SYNC_FAILED));
}

} // namespace

// --- What twsync and flsync share --------------------------------------------------------------------------

uint32_t fnTwSync_CreateObject(COB_THIS* ctx, uint32_t) {
    return create_engine(ctx);
}

uint32_t fnFlSync_CreateObject(COB_THIS* ctx, uint32_t) {
    return create_engine(ctx);
}

uint32_t fnTwSync_DestroyObject(COB_THIS* ctx, uint32_t) {
    return destroy_engine(ctx);
}

uint32_t fnFlSync_DestroyObject(COB_THIS* ctx, uint32_t) {
    return destroy_engine(ctx);
}

uint32_t fnTwSync_SetParm(COB_THIS* ctx, uint32_t) {
    return set_credentials(ctx, Kind::Client);
}

uint32_t fnFlSync_SetParm(COB_THIS* ctx, uint32_t) {
    return set_credentials(ctx, Kind::Embedded);
}

uint32_t fnTwSync_GetSyncReg(COB_THIS* ctx, uint32_t) {
    return call(ctx, Kind::Client, &Synchroniser::read_registry);
}

uint32_t fnFlSync_GetSyncReg(COB_THIS* ctx, uint32_t) {
    return call(ctx, Kind::Embedded, &Synchroniser::read_registry);
}

uint32_t fnTwSync_SetSyncReg(COB_THIS* ctx, uint32_t) {
    return call(ctx, Kind::Client, &Synchroniser::write_registry);
}

uint32_t fnFlSync_SetSyncReg(COB_THIS* ctx, uint32_t) {
    return call(ctx, Kind::Embedded, &Synchroniser::write_registry);
}

uint32_t fnTwSync_GetObjectRevisionFromRegistry(COB_THIS* ctx, uint32_t) {
    return call(ctx, Kind::Client, &Synchroniser::read_revision);
}

uint32_t fnFlSync_GetObjectRevisionFromRegistry(COB_THIS* ctx, uint32_t) {
    return call(ctx, Kind::Embedded, &Synchroniser::read_revision);
}

// --- twsync ------------------------------------------------------------------------------------------------

uint32_t fnTwSync_GetCmdString(COB_THIS* ctx, uint32_t) {
    const bool is_null = !ctx->curr_instance;
    return fn_return(ctx, Synchroniser(ctx, Kind::Client).reporting(&Synchroniser::command_line, u""),
                     is_null);
}

uint32_t fnTwSync_GetDbtwsyncPath(COB_THIS* ctx, uint32_t) {
    return fn_return(ctx, Synchroniser(ctx, Kind::Client) ? SyncEngine::GetClientPath() : u"");
}

uint32_t fnTwSync_Sync(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, [=](std::optional<FnNullable<FnText>> command_line) {
        return Synchroniser(ctx, Kind::Client)
            .reporting(&Synchroniser::synchronize, SYNC_FAILED, command_line);
    });
}

uint32_t fnTwSync_NewTwpass(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, [=](FnNullable<FnText> password) {
        return Synchroniser(ctx, Kind::Client)
            .reporting(&Synchroniser::change_password, SYNC_FAILED, std::u16string(password.value));
    });
}

uint32_t fnTwSync_Cancel(COB_THIS* ctx, uint32_t) {
    return fn_return(ctx, Synchroniser(ctx, Kind::Client).cancel());
}

// --- What the other two can't do ---------------------------------------------------------------------------

#define UNSUPPORTED(name)                                                                                    \
    uint32_t name(COB_THIS* ctx, uint32_t) {                                                                 \
        return fn_return(ctx, NOT_SUPPORTED);                                                                \
    }
UNSUPPORTED(fnFlSync_Sync)
UNSUPPORTED(fnFlSync_Cancel)
UNSUPPORTED(fnFlSync_NewTwpass)
UNSUPPORTED(fnSyncBase_CreateObject)
UNSUPPORTED(fnSyncBase_SetParm)
UNSUPPORTED(fnSyncBase_GetSyncReg)
UNSUPPORTED(fnSyncBase_SetSyncReg)
UNSUPPORTED(fnSyncBase_GetObjectRevisionFromRegistry)
UNSUPPORTED(fnSyncBase_Sync)
UNSUPPORTED(fnSyncBase_Cancel)
UNSUPPORTED(fnSyncBase_NewTwpass)

uint32_t fnSyncBase_DestroyObject(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, [] {});
}
