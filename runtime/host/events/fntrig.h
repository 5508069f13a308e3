// Events that scripts raise themselves, at once or later: TriggerEvent and PostEvent.
#pragma once

#include "kx_context.h"
#include "kx_object.h"

#include <memory>
#include <optional>
#include <string>

// One event call. It holds its instance, and belongs to the session's thread.
class FN_POSTED_CALL {
public:
    // From the arguments of the built-in function that is running; null when one of them is null.
    static std::unique_ptr<FN_POSTED_CALL> from_arguments(COB_THIS* ctx, uint32_t count);
    ~FN_POSTED_CALL();
    FN_POSTED_CALL(const FN_POSTED_CALL&) = delete;
    FN_POSTED_CALL& operator=(const FN_POSTED_CALL&) = delete;

    bool resolve(); // false when the instance has no such event
    // As rtRoutineExec; 0 too when events are suspended or the instance is gone, and nothing ran.
    uint32_t execute();

private:
    struct Parameters {
        uintptr_t word = 0;
        uintptr_t value = 0;
        std::optional<std::u16string> text; // in place of the value: the script gets its address
    };

    FN_POSTED_CALL(COB_THIS* ctx, OB_OBJECT* instance);
    uint32_t run_with_null_arguments();

    COB_THIS* const ctx_;
    OB_OBJECT* instance_; // a root holder
    std::u16string name_;
    bool standard_ = false; // the name is a value of `trigevent`, which means the system class's event
    uint32_t vtable_id_ = OB_NO_ID;
    std::optional<Parameters> parameters_;
};

bool FN_PostedCallQueue(COB_THIS* ctx, std::unique_ptr<FN_POSTED_CALL> call);
