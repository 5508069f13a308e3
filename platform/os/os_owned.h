// Owns what a C library has made, and ends it with that library's function.
#pragma once

#include <memory>

template <auto end>
struct EndedBy {
    void operator()(auto* object) const { end(object); }
};
template <class T, auto end>
using Owned = std::unique_ptr<T, EndedBy<end>>;
