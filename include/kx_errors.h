// Results and messages that all subsystems share.
//
// Results are tested by sign, so they are int32_t wherever they travel. The texts of the run-time errors
// stand in kx_messages.inc, under the numbers by which the engine raises them.
#pragma once

#include <cstdint>

constexpr int32_t KX_OK = 0;
constexpr int32_t KX_FAIL = static_cast<int32_t>(0x80004005);
constexpr int32_t KX_NO_INTERFACE = static_cast<int32_t>(0x80004002);
constexpr int32_t KX_BAD_POINTER = static_cast<int32_t>(0x80004003);
constexpr int32_t KX_OUT_OF_MEMORY = static_cast<int32_t>(0x8007000E);

// The object manager's own results, of instances and calls.
constexpr int32_t OB_NOT_SUPPORTED = static_cast<int32_t>(0x80040C40);
constexpr int32_t OB_NO_ROUTINE = static_cast<int32_t>(0x80040C41);
constexpr int32_t OB_SYSTEM_DEFINITION = static_cast<int32_t>(0x80040C42);
constexpr int32_t OB_WRONG_ARGUMENT_COUNT = static_cast<int32_t>(0x80040C43);
constexpr int32_t OB_NO_ACCESS = static_cast<int32_t>(0x80040C46);
constexpr int32_t OB_REFERENCE_ARGUMENT = static_cast<int32_t>(0x80040C47);
constexpr int32_t OB_AMBIGUOUS = static_cast<int32_t>(0x80040C48);
constexpr int32_t OB_UNKNOWN_NAME = static_cast<int32_t>(0x80040C4A);
constexpr int32_t OB_CLASS_IS_ENUM = static_cast<int32_t>(0x80040C4B);
constexpr int32_t OB_CLASS_IS_AUTOMATIC = static_cast<int32_t>(0x80040C4C);
constexpr int32_t OB_NOT_CREATED = static_cast<int32_t>(0x80040C4D);
constexpr int32_t OB_ENDED_BY_ERROR = static_cast<int32_t>(0x80040C61);
constexpr int32_t OB_ENDED_BY_STOP = static_cast<int32_t>(0x80040C62);

// What an optional call answers in place of a failure: the failure plus 0x80000010, which isn't negative.
constexpr int32_t ob_optional_result(int32_t failure) {
    return static_cast<int32_t>(static_cast<uint32_t>(failure) + 0x80000010u);
}
constexpr int32_t OB_NO_SCRIPT = ob_optional_result(OB_NO_ROUTINE); // 0x00040C51

// The text of a message, or null when there is none of that number.
const char16_t* kx_message(uint32_t id);
