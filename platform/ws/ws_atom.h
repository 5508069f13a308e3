// Atoms: 16-bit numbers that stand for names, so that a message can carry one. They are the process's, and
// any thread may use them. Names compare without ASCII case.
#pragma once

#include <cstdint>
#include <string>

using WsAtom = uint16_t; // 0: none

// Each addition is ended by a deletion. 0 for a name that is empty or has more than 255 units, and when all
// numbers are taken.
WsAtom ws_add_atom(std::u16string_view name);
void ws_delete_atom(WsAtom atom);

std::u16string ws_atom_name(WsAtom atom); // as it was first spelled; empty for what is no atom
