// The error event of a Connection or an ORB object, in which a script says what is to come of a failure.
#pragma once

#include "distrib/obmarshal.h"
#include "numbers/enums.h"

#include <optional>

class OB_ERROR_EVENT {
public:
    OB_ERROR_EVENT(COB_THIS* ctx, OB_OBJECT* owner); // Without an owner there is no script.

    bool isScripted() const;

    // Gives the action, or nothing when the script didn't run to its end. Where there is a place for a
    // result, ignoring makes it null and substituting fills it; a substitute that can't cross the border is a
    // failure.
    std::optional<enums::exceptionaction> fire(int32_t number, const std::u16string& text, OB_BORDER border,
                                               OB_MARSHALED* result) const;

private:
    COB_THIS* const ctx_;
    OB_OBJECT* const owner_;
    const bool is_of_connection_;
    const uint32_t slot_;
};
