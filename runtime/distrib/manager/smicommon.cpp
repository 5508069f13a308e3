#include "distrib/manager/smicommon.h"

static const char16_t* text_or(const std::optional<std::u16string>& text, const char16_t* absent) {
    return text ? text->c_str() : absent;
}

SMI_ADDRESS::SMI_ADDRESS(SMI_ICONTEXT& context)
    : driver(context.getProperty(SMI_DRIVER_NAME)), location(context.getProperty(SMI_LOCATION)),
      application(context.getProperty(SMI_APPLICATION_NAME)) {}

SMI_CONNECT_INFO SMI_ADDRESS::info() const {
    return {.location = text_or(location, nullptr), .application = text_or(application, nullptr)};
}

void SMI_ADDRESS::journal(SMI_ICOMMON& owner, uint32_t message, const char16_t* outcome,
                          int32_t result) const {
    owner.getJournal().printMessage(SMI_JOURNAL_CALLS, message, owner.getId(), text_or(location, u""),
                                    text_or(application, u""), text_or(driver, u""), outcome, result);
}

SMI_ERROR smi_driver_error(SMI_IDRIVER_OBJECT& driver, uint32_t kind, SMI_ARGUMENTS arguments) {
    constexpr int32_t CODES[SMI_DRIVER_NUMBERS] = {KX_OK, SMI_SERVER_BUSY, SMI_SERVER_NOT_FOUND,
                                                   SMI_SERVER_REFUSES, SMI_MESSAGE_INCOMPLETE};
    SMI_ERROR error;
    if (kind < SMI_DRIVER_NUMBERS) {
        error.setError(CODES[kind], arguments);
    } else if (kind == SMI_DRIVER_NUMBERS && arguments.size() == 1 &&
               static_cast<int32_t>(arguments[0].number) < 0) {
        error.setError(static_cast<int32_t>(arguments[0].number), arguments);
    } else {
        const char16_t* format =
            kind == SMI_DRIVER_NUMBERS ? u"(%08X) (%08X)" : driver.getErrorText(static_cast<uint16_t>(kind));
        error.setErrorV(SMI_COMMUNICATION, shr_format_values(format ? format : u"", arguments).c_str());
    }
    return error;
}
