// Addresses in messages. Scripts can send any number with any message, so a number counts as an address only
// while somebody lends what lies there, of the type and the size that the receiver asks for.
//
// A loan begins with ws_address and lasts to the end of the statement, which is what a send needs:
//
//     ws_send(list, LB_GETITEMRECT, 0, ws_address(&rect));
//
// It holds on the thread that lends, and for the messages that this thread sends to others meanwhile. So a
// receiver can send the parameter on as it came, and nothing that is posted or comes from outside the process
// has an address, except a text (ws_posted_text.h).
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <type_traits>
#include <typeinfo>

struct WsLent {
    const void* address;
    size_t count; // of such records or characters; 0 stands for a terminated text that is only to be read
    const std::type_info* type;
    const std::type_info* head; // what the record begins with, or its type once more
};

class [[nodiscard]] WsLoan {
public:
    explicit WsLoan(const WsLent& lent);
    ~WsLoan();
    WsLoan(const WsLoan&) = delete;
    WsLoan& operator=(const WsLoan&) = delete;

    operator intptr_t() const { return address_; }

private:
    const intptr_t address_;
    const size_t place_; // among the loans of the thread
};

// --- Lending -----------------------------------------------------------------------------------------------

template <class Record, size_t COUNT>
WsLoan ws_address(std::span<Record, COUNT> records) {
    if constexpr (requires { records[0].head; })
        return WsLoan({records.data(), records.size(), &typeid(Record), &typeid(records[0].head)});
    else
        return WsLoan({records.data(), records.size(), &typeid(Record), &typeid(Record)});
}
template <class Record>
WsLoan ws_address(Record* record) {
    return ws_address(std::span(record, 1));
}
inline WsLoan ws_address(const char16_t* text) {
    return WsLoan({text, 0, &typeid(char16_t), &typeid(char16_t)});
}
// To write into: there is room for its length and the terminator.
inline WsLoan ws_address(std::u16string& buffer) {
    return ws_address(std::span(buffer.data(), buffer.size() + 1));
}
WsLoan ws_address(char16_t* buffer) = delete; // Its size must be told.

// --- Receiving ---------------------------------------------------------------------------------------------
// All of these find nothing when the parameter is 0, or any number that isn't lent as what is asked for.

const WsLent* ws_find_lent(uintptr_t parameter, const std::type_info& type);

template <class Record>
std::span<Record> ws_records(uintptr_t parameter) {
    const WsLent* lent = ws_find_lent(parameter, typeid(Record));
    return lent ? std::span(reinterpret_cast<Record*>(parameter), lent->count) : std::span<Record>();
}

template <class Record>
Record* ws_record(uintptr_t parameter) {
    const std::span<Record> records = ws_records<Record>(parameter);
    return records.empty() ? nullptr : records.data();
}

// What `take` answers for the record, and `otherwise` without one.
template <class Record, class Take, class Answer = std::invoke_result_t<Take, Record&>>
Answer ws_take(uintptr_t parameter, Take take, std::type_identity_t<Answer> otherwise = {}) {
    Record* record = ws_record<Record>(parameter);
    return record ? take(*record) : otherwise;
}

// A buffer for text, with the room for the terminator.
inline std::span<char16_t> ws_buffer(uintptr_t parameter) {
    return ws_records<char16_t>(parameter);
}

// A text up to its terminator; its data is null when there is none.
std::u16string_view ws_text(uintptr_t parameter);
