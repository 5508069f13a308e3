// A dialog that is a column of labelled fields, with OK and Cancel below them.
#pragma once

#include "ws/dialogs/ws_choosers.h"

#include <span>

struct WsFormField {
    enum Kind {
        Text,
        Password,
        ReadOnly,
        Lines,
        OneOf,
        SomeOf, // Its value has the chosen ones, with line feeds between them.
    };

    Kind kind;
    std::u16string label;
    std::u16string value = {};
    std::vector<std::u16string> choices = {};
};

// The values change only when the user has pressed OK. It fails when no user is present.
WsChoice ws_ask_form(WsWindow owner, std::u16string_view caption, std::span<WsFormField> fields);
