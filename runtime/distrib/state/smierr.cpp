#include "distrib/state/smierr.h"

#include "engine/errors/rterror.h"
#include "numbers/texts.h"

#include <algorithm>

namespace {

constexpr uint32_t ERROR_NUMBER_BASE = 20500;

struct Row {
    int32_t code;
    uint32_t error;
    uint32_t detail;
};

#define SMI_MAKE_ROW(name, result, error, detail) {name, errors::error, detail},
constexpr Row ROWS[] = {SMI_ERROR_TABLE(SMI_MAKE_ROW)};
#undef SMI_MAKE_ROW

// Every number in the table is a generated name, so each has its text.
std::u16string format(uint32_t message, SMI_ARGUMENTS arguments) {
    return shr_format_values(kx_message(message), arguments).substr(0, SMI_MAX_TEXT);
}

std::u16string text_of(const Row& row, SMI_ARGUMENTS arguments) {
    if (!row.detail)
        return format(row.error, arguments);
    const std::u16string detail = format(row.detail, arguments);
    return format(row.error, std::array{ShrValue(detail.c_str())});
}

} // namespace

SMI_ERROR& SMI_ERROR::operator=(const SMI_ERROR& other) {
    set(other.state());
    return *this;
}

int32_t SMI_ERROR::setError(int32_t code, SMI_ARGUMENTS arguments) {
    State state;
    state.code = code;
    if (code < 0) {
        const Row* row = std::ranges::find(ROWS, code, &Row::code);
        const ShrValue reason[] = {code};
        if (row == std::end(ROWS)) {
            row = std::ranges::find(ROWS, SMI_GENERAL, &Row::code);
            arguments = reason;
        }
        state.number = static_cast<int16_t>(row->error - ERROR_NUMBER_BASE);
        state.text = text_of(*row, arguments);
    }
    set(std::move(state));
    return code;
}

void SMI_ERROR::setRuntimeError(const RT_ERROR_STRUCT& record) {
    set({KX_FAIL, record.number, record.line, record.text, record.object_name, record.class_name,
         record.routine_name});
}

RT_ERROR_STRUCT SMI_ERROR::getRuntimeError() const {
    const State now = state();
    return {.text = now.text,
            .number = now.number,
            .line = now.line,
            .object_name = now.object_name,
            .class_name = now.class_name,
            .routine_name = now.routine_name};
}

SMI_ERROR::State SMI_ERROR::state() const {
    const std::lock_guard guard(lock_);
    return state_;
}

void SMI_ERROR::set(State state) {
    const std::lock_guard guard(lock_);
    state_ = std::move(state);
}
