// The journal of the distributed objects: lines under categories that an options text switches on, written to
// a file in UTF-16LE and, on request, to standard error. It has nothing to do with the session's log.
//
// Any thread may write, and a line or a dump is never torn apart. Every writer tests its category itself.
// Lines bring their own ends, and name objects by their ids.
#pragma once

#include "distrib/state/smierr.h"
#include "kx_counted.h"
#include "os/os_file.h"

#include <optional>

enum SMI_JOURNAL_CATEGORY : uint32_t {
    SMI_JOURNAL_MEMORY = 0x2,
    SMI_JOURNAL_CONNECTION = 0x4,
    SMI_JOURNAL_OBJECT_LIFE = 0x8,
    SMI_JOURNAL_OBJECT_CALLS = 0x10,
    SMI_JOURNAL_REF_COUNT = 0x20,
    SMI_JOURNAL_CALLS = 0x40, // of the service manager
    SMI_JOURNAL_PROPERTIES = 0x80,
    SMI_JOURNAL_DUMP_ARGUMENTS = 0x100,
    SMI_JOURNAL_SEND_COUNT = 0x400,
    SMI_JOURNAL_RECEIVE_COUNT = 0x800,
    SMI_JOURNAL_SEND_DATA = 0x1000,
    SMI_JOURNAL_RECEIVE_DATA = 0x2000,
    SMI_JOURNAL_DRIVER_ERRORS = 0x4000,
    SMI_JOURNAL_EXTENDED_ERRORS = 0x8000,
    SMI_JOURNAL_CONSOLE = 0x10000,
    SMI_JOURNAL_WEB = 0x80000,
    SMI_JOURNAL_ANY = 0xFFFFFFFF, // is on whenever some option is
};

// Many lines end with an outcome and a result. The one written before the operation has SMI_BEGUN and 0.
constexpr const char16_t* SMI_BEGUN = u"...";
constexpr const char16_t* smi_outcome(int32_t result) {
    return result < 0 ? u"FAILED" : u"SUCCEEDED";
}

class SMI_JOURNAL : public KX_COUNTED<> {
public:
    SMI_JOURNAL();

    uint32_t AddRef() final;
    uint32_t Release() final;

    // Replaces all options, and creates the files that they name anew. A badly formed text gives KX_FAIL, but
    // the settings before the fault apply. A file that can't be created is no failure.
    int32_t open(const char16_t* options);
    std::optional<std::u16string> getOptions() const; // as last given

    bool isOn(uint32_t categories) const { return (categories_ & categories) != 0; }

    template <class... Values>
    void print(uint32_t categories, const char16_t* format, Values... values) {
        if (isOn(categories))
            writeFormatted(format, std::array<ShrValue, sizeof...(values)>{values...});
    }
    template <class... Values>
    void printMessage(uint32_t categories, uint32_t number, Values... values) { // one of numbers/texts.h
        if (isOn(categories))
            writeMessage(number, std::array<ShrValue, sizeof...(values)>{values...});
    }
    virtual void hexDump(uint32_t categories, std::span<const uint8_t> bytes);

    void indent(uint32_t categories) { depth_ += isOn(categories); }
    void outdent(uint32_t categories) { depth_ -= isOn(categories); }

private:
    ~SMI_JOURNAL() override = default;

    // The writers are virtual so that a driver in another module reaches them.
    virtual void writeFormatted(const char16_t* format, SMI_ARGUMENTS arguments);
    virtual void writeMessage(uint32_t number, SMI_ARGUMENTS arguments);
    std::u16string indentation() const;
    void write(std::u16string_view text);

    const uint32_t id_;
    std::atomic<uint32_t> categories_ = 0;
    std::atomic<int32_t> depth_ = 0;

    mutable std::mutex lock_; // for what follows
    std::optional<std::u16string> options_;
    OsFile log_;
    OsFile activity_log_; // is created and held, but nothing is written to it
};
