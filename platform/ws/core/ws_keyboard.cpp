// The state of the keys, and the characters that they type.
#include "shr/text/shr_text.h"
#include "ws/core/ws_core.h"

namespace {

// Zero for a key that types no control character.
char16_t control_character(uint32_t key, WsModifiers modifiers) {
    // Ctrl with a letter gives 1 to 26: Ctrl+C is 'C' - 'A' + 1 = 3. With Alt held too, a letter
    // gives zero.
    if (modifiers.control && !modifiers.alt && key >= 'A' && key <= 'Z')
        return static_cast<char16_t>(key - 'A' + 1);
    if (key == VK_RETURN)
        return modifiers.control ? u'\n' : u'\r';
    // The codes of these keys equal the characters they type: 27, 9 and 8. Ctrl+Backspace is left
    // out and gives zero.
    const bool own_number = key == VK_ESCAPE || key == VK_TAB || (key == VK_BACK && !modifiers.control);
    return own_number ? static_cast<char16_t>(key) : 0;
}

} // namespace

std::u16string ws_american_text(uint32_t key, WsModifiers modifiers) {
    static constexpr struct {
        uint32_t first_key;
        std::u16string_view plain, shifted;
    } ROWS[] = {
        {VK_SPACE, u" ", u" "},
        {'0', u"0123456789", u")!@#$%^&*("},
        {'A', u"abcdefghijklmnopqrstuvwxyz", u"ABCDEFGHIJKLMNOPQRSTUVWXYZ"},
        {VK_NUMPAD0, u"0123456789*+,-./", u"0123456789*+,-./"},
        {VK_SEMICOLON, u";=,-./`", u":+<_>?~"},
        {VK_LEFTBRACKET, u"[\\]'", u"{|}\""},
    };
    for (const auto& row : ROWS) {
        // The subtraction is unsigned, so a key below the row's first wraps to a huge number and
        // fails the same test. 'C' in the row of 'A' gives index 2, which is "c".
        if (!modifiers.control && key - row.first_key < row.plain.size())
            return {(modifiers.shift ? row.shifted : row.plain)[key - row.first_key]};
    }
    return {};
}

bool ws_translate(const WsMessage& message) {
    if (message.number != WM_KEYDOWN && message.number != WM_SYSKEYDOWN)
        return false;
    WsQueue& queue = ws_own_queue();
    // The exchange below clears `typing_key` whether or not it matches, so stored text isn't left
    // for a later key.
    const auto key = static_cast<uint32_t>(message.wparam);
    // A key that was posted has no text of its own.
    std::u16string text =
        std::exchange(queue.typing_key, 0) == key ? queue.typed : ws_american_text(key, ws_modifiers());
    if (const char16_t control = control_character(key, ws_modifiers()))
        text = control;

    // Only the last unit is remembered, with its key, for `ws_latin_letter` to compare against.
    queue.translated = text.empty() ? char16_t{0} : text.back();
    queue.translated_key = key;

    WsMessage character = message;
    character.number = message.number == WM_KEYDOWN ? WM_CHAR : WM_SYSCHAR;
    const auto lock = ws_lock();
    // Going backwards with `push_front` keeps the order: for "ab", b goes in first and a lands
    // before it.
    for (auto unit = text.rbegin(); unit != text.rend(); ++unit) {
        character.wparam = *unit;
        queue.posted.push_front(character);
    }
    return !text.empty();
}

// They were queued before all else.
void ws_take_back_typed() {
    WsQueue& queue = ws_own_queue();
    const auto lock = ws_lock();
    // Stops at the first message of another kind, so characters further back stay.
    while (!queue.posted.empty() &&
           (queue.posted.front().number == WM_CHAR || queue.posted.front().number == WM_SYSCHAR))
        queue.posted.pop_front();
}

char16_t ws_latin_letter(char16_t typed) {
    constexpr char16_t FIRST_FOREIGN = 0x80;
    const WsQueue& queue = ws_own_queue();
    const uint32_t key = queue.translated_key;
    // If the A key typed U+0444, the result is "a". ASCII characters give zero, as does a
    // character other than the last one translated.
    const bool is_letter = typed >= FIRST_FOREIGN && typed == queue.translated && key >= 'A' && key <= 'Z';
    return is_letter ? shr_lower_ascii(static_cast<char16_t>(key)) : char16_t{0};
}

bool ws_key_is_down(uint32_t key) {
    // This is the calling thread's own table, so it needs no lock, unlike the shared one in
    // `ws_key_is_down_now`.
    return key < WS_KEY_COUNT && ws_own_queue().keys[key];
}

void ws_set_key_down(uint32_t key, bool down) {
    if (key < WS_KEY_COUNT)
        ws_own_queue().keys[key] = down;
}

WsModifiers ws_modifiers() {
    return {ws_key_is_down(VK_SHIFT), ws_key_is_down(VK_CONTROL), ws_key_is_down(VK_MENU)};
}

bool ws_key_is_down_now(uint32_t key) {
    const auto lock = ws_lock();
    return key < WS_KEY_COUNT && ws_shared().keys[key];
}
