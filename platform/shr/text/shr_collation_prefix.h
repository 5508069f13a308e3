// For sorting many texts: most of them are told apart by a number that is made once for each.
#pragma once

#include <cstdint>

// Stands for the first letters. Where the numbers of two texts differ, they have the order of shr_collate.
uint64_t shr_collation_prefix(const char16_t* text);
