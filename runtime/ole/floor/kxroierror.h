// The road of a failed call. The object's script gets two chances, in the events externalexception and error,
// before the failure becomes an OLERuntimeError. An event can destroy its instance.
#pragma once

#include "com/com_dispatch.h"
#include "engine/errors/rterror.h"
#include "numbers/enums.h"

constexpr uint32_t KXROI_NO_EVENT = 0xFFFF;
constexpr int32_t KXROI_NO_EXCEPTION_EVENT = 6003, KXROI_NO_ERROR_EVENT = 6004;

// Finds the two events. One without a script, or with other types of arguments, counts as none. A null
// instance changes nothing.
void KXRO_SetUpErrorNotificationEvents(COB_THIS* ctx, OB_OBJECT* instance, uint32_t* error_event,
                                       uint32_t* exception_event);

// The two variables that an event gets by reference. It holds an instance, so it stays where it is.
class KXROI_ANSWER {
public:
    explicit KXROI_ANSWER(COB_THIS* ctx);
    KXROI_ANSWER(const KXROI_ANSWER&) = delete;
    ~KXROI_ANSWER();

    enums::exceptionaction action() const { return enums::exceptionaction(action_.value); }
    const OBDATA& value() const { return value_; }
    bool has_failed() const { return has_failed_; } // The event has thrown or halted; the action is to fail.
    void return_value();                            // It becomes the result of the running built-in function.

    // Runs the event with these arguments before the two; it takes their data.
    void ask(OB_OBJECT* instance, uint32_t event, const std::array<OBDATA, 6>& arguments);

private:
    COB_THIS* ctx_;
    OBDATA action_;
    OBDATA value_;
    bool has_failed_ = false;
};

struct KXROI_EXTERNAL_EXCEPTION {
    uint32_t result_code;
    uint32_t exception_code;
    const char16_t* source; // The texts may be null.
    const char16_t* description;
    const char16_t* help_file;
    uint32_t help_context;
};

// They give 0, or their code for an event that isn't there.
int32_t KXROI_FireKXExternalExceptionEvent(COB_THIS* ctx, OB_OBJECT* instance, uint32_t event,
                                           const KXROI_EXTERNAL_EXCEPTION& exception, KXROI_ANSWER* answer);
int32_t KXROI_FireKXErrorEvent(COB_THIS* ctx, OB_OBJECT* instance, uint32_t event,
                               const RT_ERROR_STRUCT& error, KXROI_ANSWER* answer);

// When it is handled and a result is wanted, that is stored. The instance may be null. Only an error that no
// event has seen gets the server's source, description and help.
enum KXROI_HANDLING : uint32_t { KXROI_HANDLED, KXROI_RAISED, KXROI_RETRY };
KXROI_HANDLING KXROI_HandleOLEError(COB_THIS* ctx, OB_OBJECT* instance, uint32_t error_event, uint32_t error,
                                    const char16_t* member, const ComException& exception,
                                    bool result_wanted);

// --- Failures of our own objects ---------------------------------------------------------------------------

enum class KXOLE_SERVER_ERROR : uint16_t {
    NoMemory = 1,
    NotInLibraries,
    NotCreated,
    OtherCodeKind,
    NotAnArray,
    ScriptFailed,
    NoMethod,
    VariantType,
};
// What the record held isn't freed. Both pointers may be null.
void KXOLE_FillExcepInfo(ComException* exception, const char16_t* source, KXOLE_SERVER_ERROR code);
