#include "ws/ws_atom.h"

#include "shr/text/shr_text.h"
#include "ws/core/ws_state.h"

#include <algorithm>

namespace {

constexpr uint32_t FIRST = 0xC000;
constexpr uint32_t END = 0x10000;
constexpr size_t LONGEST_NAME = 255;

struct Atom {
    std::u16string name;
    uint32_t uses = 0;
};

std::vector<Atom>& atoms() {
    static auto& all = *new std::vector<Atom>; // threads may outlive the process's statics
    return all;
}

Atom* find_atom(WsAtom atom) {
    const uint32_t index = atom - FIRST;
    return index < atoms().size() && atoms()[index].uses ? &atoms()[index] : nullptr;
}

} // namespace

WsAtom ws_add_atom(std::u16string_view name) {
    if (name.empty() || name.size() > LONGEST_NAME)
        return 0;
    const auto lock = ws_lock();
    std::vector<Atom>& all = atoms();
    auto atom =
        std::ranges::find_if(all, [=](const Atom& known) { return shr_names_equal(known.name, name); });
    if (atom == all.end())
        atom = std::ranges::find(all, 0u, &Atom::uses);
    if (atom == all.end()) {
        if (FIRST + all.size() == END)
            return 0;
        atom = all.emplace(all.end());
    }
    if (atom->uses++ == 0)
        atom->name = name;
    return static_cast<WsAtom>(FIRST + (atom - all.begin()));
}

void ws_delete_atom(WsAtom atom) {
    const auto lock = ws_lock();
    if (Atom* found = find_atom(atom))
        --found->uses;
}

std::u16string ws_atom_name(WsAtom atom) {
    const auto lock = ws_lock();
    const Atom* found = find_atom(atom);
    return found ? found->name : u"";
}
