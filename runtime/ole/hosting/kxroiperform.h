// How the KXROI_ functions call a control, which may be null.
#pragma once

#include "ole/hosting/kxolecontrol.h"
#include "ws/draw/ws_icon.h"
#include "ws/ws_input.h"

// The control is held meanwhile, since scripts may destroy it.
int32_t kxroi_perform(KXROICONTROL* control, const auto& operation, const auto&... arguments) {
    return control ? std::invoke(operation, *Counted(control), arguments...) : roi::no_control;
}

int32_t kxroi_perform_slowly(KXROICONTROL* control, const auto& operation, const auto&... arguments) {
    const WsCursor before = ws_set_cursor(ws_stock_cursor(IDC_WAIT));
    const int32_t code = kxroi_perform(control, operation, arguments...);
    ws_set_cursor(before);
    return code;
}

template <class Answer>
int32_t kxroi_ask(KXROICONTROL* control, const auto& question, Answer* out) {
    *out = control ? std::invoke(question, *Counted(control)) : Answer{};
    return control ? 0 : roi::no_control;
}

template <class Value>
int32_t kxroi_set(KXROICONTROL* control, Value KXOLECONTROL::*setting, Value value) {
    if (control)
        control->*setting = value;
    return control ? 0 : roi::no_control;
}
