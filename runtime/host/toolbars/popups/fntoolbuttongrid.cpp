// The grids whose cells are buttons: a drop-down's own items, a list of commands, or the host's palette.
#include "host/toolbars/popups/fntoolgrid.h"
#include "kx_counted.h"
#include "shr/files/shr_resource.h"
#include "shr/text/shr_text.h"
#include "ws/ws_menu.h"

#include <charconv>

namespace {

constexpr FN_GRIDCLASSES BUTTON_CLASSES = {FN_BUTTON_GRID_CLASS, KXButtonDDProc, u"KXButtonDDChild110",
                                           KXButtonDDChildProc};
constexpr FN_GRIDCLASSES PALETTE_CLASSES = {FN_PALETTE_CLASS, KXCPaletteProc, u"KXCPaletteChild110",
                                            KXCPaletteChildProc};

constexpr int32_t MARGIN = 2;

// All that stands before the mark is taken off the text, and so is the mark. Without one all is.
std::u16string_view take_until(std::u16string_view& text, char16_t mark) {
    const std::u16string_view taken = text.substr(0, text.find(mark));
    text.remove_prefix(std::min(taken.size() + 1, text.size()));
    return taken;
}

class CommandGrid : public FN_TOOLGRID {
protected:
    // The button is the grid's own, and belongs to no group.
    void add_command(uint16_t command, std::u16string_view text) {
        const auto button = std::make_shared<fn_toolitem>();
        button->id = command;
        button->text = text;
        FN_ToolItemLoad(*toolbar, *button, command);
        buttons.push_back(button);
    }

    [[nodiscard]] bool show(const char16_t* popup_class, int32_t columns) {
        std::vector<std::u16string> tips;
        for (const FN_TOOLITEMREF& button : buttons)
            tips.push_back(FN_ToolItemTextPart(button->text, FN_TOOLTEXT::Tip));
        return open(popup_class, {columns, FN_ToolItemGetExtents(*toolbar), MARGIN}, tips);
    }

    FN_TOOLITEMLIST buttons;
    bool shows_items = false; // The buttons are the drop-down's choices.

private:
    bool is_enabled(size_t cell) const override {
        const fn_toolitem& button = *buttons[cell];
        const int32_t in_menu = ws_menu_item_flags(ws_window_menu(toolbar->frame), ws_by_command(button.id));
        const uint16_t state =
            shows_items ? button.state : FN_ToolItemGetState(*toolbar, toolbar->frame, button.id).value_or(0);
        return !(state & FN_TOOL_DISABLED) && (in_menu == -1 || !(in_menu & (MF_GRAYED | MF_DISABLED)));
    }

    void paint_cell(const WsPainter& painter, size_t cell, const WsRect& rect, WsLook look) const override {
        fn_toolitem face = *buttons[cell];
        face.rect = rect;
        face.state |= (look.selected ? FN_TOOL_DOWN : 0) | (look.disabled ? FN_TOOL_DISABLED : 0);
        face.state = FN_ToolStateWith(face.state, FN_TOOL_HOT, look.hot);
        FN_ToolBarPaintItem(*toolbar, face, painter.dc(), {.rect = rect, .flat = true});
    }

    void on_press(size_t cell) override {
        ws_send(source.owner, WM_MENUSELECT, ws_pack(buttons[cell]->id, MF_MOUSESELECT));
    }

    // The owner's scripts may change the menu, which ends the grid and makes its commands meaningless.
    void on_release(std::optional<size_t> cell) override {
        ws_send(source.owner, WM_MENUSELECT, ws_pack(0, WS_MENU_CLOSED));
        if (!cell || !alive())
            return;
        const fn_toolitem& chosen = *buttons[*cell];
        if (shows_items) {
            FN_ToolItemSetItem(*toolbar, source.owner, source.dropdown_id, chosen.id);
        } else {
            FN_ToolItemSetItem(*toolbar, source.owner, source.dropdown_id, chosen.id, chosen.text);
            FN_ToolItemSetState(*toolbar, source.owner, source.dropdown_id, FN_TOOL_DOWN);
        }
        ws_post(source.owner, WM_COMMAND, chosen.id);
    }
};

// --- Buttons -----------------------------------------------------------------------------------------------

std::u16string text_of_command(const ButtonDDCreateInfo& info, uint16_t command) {
    constexpr uint16_t FIRST_OF_MODULE_B = 600;
    constexpr uint16_t LAST_OF_MODULE_B = 1256;
    OsModule* module =
        command >= FIRST_OF_MODULE_B && command <= LAST_OF_MODULE_B ? info.module_b : info.module_a;
    const auto resource = [=](uint32_t number) {
        return module ? shr_from_utf8(shr_resource_find(module, ShrResourceKind::Text, number).value_or(""))
                      : u"";
    };
    const std::u16string with_help = resource(command);
    std::u16string_view text = with_help;
    take_until(text, u'\n');
    return text.empty() ? resource(command + 1) : std::u16string(text);
}

class ButtonGrid : public CommandGrid {
    bool on_create(const WsCreation& creation) override {
        const auto* info = static_cast<const ButtonDDCreateInfo*>(creation.parameter);
        if (!info || !take_source(info->source))
            return false;
        shows_items = !info->items.empty();
        buttons.assign(info->items.begin(), info->items.end());
        for (const uint16_t command : info->ids.first(shows_items ? 0 : info->ids.size()))
            add_command(command, text_of_command(*info, command));
        return show(BUTTON_CLASSES.popup, info->columns);
    }
};

// --- The palette -------------------------------------------------------------------------------------------

Counted<ShrString> string_object(const std::u16string& text) {
    Counted<ShrString> object;
    shr_string_create(text.c_str(), object.receive());
    return object;
}

Counted<IKX_SettingsKey> palette_key(IKX_Services* context) {
    void* service = nullptr;
    if (!context || context->GetService(IKX_SettingsStore::IID, &service) < 0 || !service)
        return {};
    const auto store = Counted<IKX_SettingsStore>::adopt(static_cast<IKX_SettingsStore*>(service));
    IKX_SettingsKey* key = nullptr;
    const int32_t status =
        store->Open(string_object(u"Palettes\\Palette1").get(), IKX_SettingsStore::FOR_READING, &key);
    return Counted<IKX_SettingsKey>::adopt(status < 0 ? nullptr : key);
}

std::optional<std::u16string> read_entry(IKX_SettingsKey& key, int32_t number) {
    constexpr size_t DIGITS = 3;
    std::u16string name = shr_from_utf8(std::to_string(number));
    name.insert(0, DIGITS - name.size(), u'0');
    Counted<ShrString> value;
    const char16_t* text = nullptr;
    if (key.ReadValue(string_object(name).get(), value.receive()) < 0 || !value || value->getText(&text) < 0)
        return std::nullopt;
    return text;
}

uint16_t command_in(std::u16string_view field) {
    const std::string digits =
        shr_to_utf8(field.substr(std::min(field.find_first_not_of(u' '), field.size())));
    int32_t number = 0;
    std::from_chars(digits.data(), digits.data() + digits.size(), number);
    return number;
}

class Palette : public CommandGrid {
    bool on_create(const WsCreation& creation) override {
        constexpr int32_t COLUMNS = 4;
        const auto* info = static_cast<const CPaletteCreateInfo*>(creation.parameter);
        if (!info || !take_source(info->source))
            return false;
        if (const Counted<IKX_SettingsKey> key = palette_key(info->context))
            load(*key);
        selected = 0;
        return show(PALETTE_CLASSES.popup, COLUMNS);
    }

    // An entry of the kind 2 ends the list, and still has a cell.
    void load(IKX_SettingsKey& key) {
        constexpr int32_t MOST_ENTRIES = 1000;
        for (int32_t number = 0; number < MOST_ENTRIES; number++) {
            const std::optional<std::u16string> entry = read_entry(key, number);
            if (!entry)
                return;
            std::u16string_view rest = *entry;
            if (take_until(rest, u',') == u"2")
                return add_command(0, u"0");
            take_until(rest, u',');
            const uint16_t command = command_in(take_until(rest, u','));
            add_command(command, rest);
        }
    }
};

} // namespace

intptr_t KXButtonDDProc(WsWindow window, uint32_t number, uintptr_t wparam, intptr_t lparam) {
    return ws_control_proc<ButtonGrid>(window, number, wparam, lparam);
}

intptr_t KXCPaletteProc(WsWindow window, uint32_t number, uintptr_t wparam, intptr_t lparam) {
    return ws_control_proc<Palette>(window, number, wparam, lparam);
}

void FN_ButtonDDRegister() {
    BUTTON_CLASSES.add();
}

void FN_ButtonDDUnregister() {
    BUTTON_CLASSES.remove();
}

void FN_CPaletteRegister() {
    PALETTE_CLASSES.add();
}

void FN_CPaletteUnregister() {
    PALETTE_CLASSES.remove();
}
