// The table of window classes. Each window shares its class's record, so a class is in use while anybody else
// holds that.
#include "shr/text/shr_text.h"
#include "ws/core/ws_core.h"
#include "ws/ws_control.h"

namespace {

constinit const WsBuiltinClass* last_builtin = nullptr;

std::vector<std::shared_ptr<WsClass>>& classes() {
    static auto& all = *new std::vector<std::shared_ptr<WsClass>>; // Threads may outlive the statics.
    return all;
}

// A built-in class enters the table when it is first named.
auto find_class(std::u16string_view name) {
    auto& all = classes();
    const auto found =
        std::ranges::find_if(all, [=](const auto& type) { return shr_names_equal(type->name, name); });
    if (found != all.end())
        return found;
    for (const WsBuiltinClass* builtin = last_builtin; builtin; builtin = builtin->next) {
        if (shr_names_equal(builtin->name, name)) {
            const WsClass type = {.name = std::u16string(builtin->name),
                                  .procedure = builtin->procedure,
                                  .style = builtin->style,
                                  .brush = builtin->brush};
            return all.insert(all.end(), std::make_shared<WsClass>(type));
        }
    }
    return all.end();
}

} // namespace

WsBuiltinClass::WsBuiltinClass(std::u16string_view class_name, WsWindowProc class_procedure,
                               uint32_t class_style, WsBrush class_brush)
    : name(class_name), procedure(class_procedure), style(class_style), brush(class_brush),
      next(std::exchange(last_builtin, this)) {}

std::shared_ptr<WsClass> ws_class_record(std::u16string_view name) {
    const auto found = find_class(name);
    return found == classes().end() ? nullptr : *found;
}

bool ws_register_class(const WsClass& window_class) {
    const auto lock = ws_lock();
    if (!window_class.procedure || ws_class_record(window_class.name))
        return false;
    classes().push_back(std::make_shared<WsClass>(window_class));
    return true;
}

bool ws_unregister_class(std::u16string_view name) {
    const auto lock = ws_lock();
    const auto found = find_class(name);
    if (found == classes().end() || found->use_count() > 1)
        return false;
    classes().erase(found);
    return true;
}

std::optional<WsClass> ws_find_class(std::u16string_view name) {
    const auto lock = ws_lock();
    const auto type = ws_class_record(name);
    return type ? std::optional(*type) : std::nullopt;
}

std::optional<WsClass> ws_window_class(WsWindow window) {
    return ws_with(window, [](const WsWindowRecord& record) { return std::optional(*record.type); });
}

std::u16string ws_class_name(WsWindow window) {
    return ws_with(window, [](const WsWindowRecord& record) { return record.type->name; });
}

bool ws_is_of_class(WsWindow window, std::u16string_view name) {
    return ws_with(window,
                   [=](const WsWindowRecord& record) { return shr_names_equal(record.type->name, name); });
}

bool ws_set_class_style(WsWindow window, uint32_t style) {
    return ws_with(window, [=](WsWindowRecord& record) {
        record.type->style = style;
        return true;
    });
}
