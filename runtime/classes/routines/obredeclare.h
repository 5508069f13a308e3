// The declaration that a prototype was made from, told in the terms of another group. The names and bounds of
// its arguments are added to that group's pool.
#pragma once

#include "classes/routines/obproto.h"

#include <functional>
#include <vector>

class Redeclaration {
public:
    using Translation = std::function<uint16_t(uint16_t type)>;

    // `to` gets references to the classes that the prototype names.
    Redeclaration(COB_THIS* ctx, OB_GROUP* from, const OB_PROTOTYPE& prototype, OB_GROUP* to);
    // The caller says what each type is called in `to`.
    Redeclaration(COB_THIS* ctx, OB_GROUP* from, const OB_PROTOTYPE& prototype, OB_GROUP* to,
                  const Translation& translate);
    Redeclaration(const Redeclaration&) = delete;
    Redeclaration& operator=(const Redeclaration&) = delete;

    OB_PROTO_DECLARATION& declaration() { return declaration_; }
    bool is_complete() const { return complete_; } // no class or name got lost on the way

private:
    uint16_t referred_to(uint16_t type);
    void carry_over(OB_ARGUMENT* argument);

    COB_THIS* ctx_;
    OB_GROUP* from_;
    OB_GROUP* to_;
    std::vector<OB_ARGUMENT> arguments_;
    std::vector<uint16_t> throws_;
    OB_PROTO_DECLARATION declaration_;
    bool complete_ = true;
};
