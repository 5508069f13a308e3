// What the functions share that open windows, user objects and pages. A parameter travels into such an
// object, and an answer out of a window, through three fields of the global message object.
#pragma once

#include "core/context/obowned.h"
#include "engine/calls/fncall.h"

// A text, a number or an object. Whatever else an `any` may hold travels as its text. It is a copy, since the
// argument may be one of the message object's fields.
class FN_PARAMETER {
public:
    FN_PARAMETER() = default;
    FN_PARAMETER(COB_THIS* ctx, const FnValue& value);
    static FN_PARAMETER in_message(COB_THIS* ctx); // what the fields hold now

    bool is_null() const { return null_; }
    void put_into_message(COB_THIS* ctx) const;

    // An object that nothing holds any more but the arguments of the running function ends now.
    void release(COB_THIS* ctx);

private:
    bool null_ = false;
    std::u16string text_;
    double number_ = 0;
    RootHolder object_;
};

enum class FN_WITH { Nothing, Parameter };

// One call of an opener, which begins: variable {, parameter} {, class name}. The caller reads the rest.
class FN_OPENER {
public:
    FN_OPENER(COB_THIS* context, FN_WITH with);

    FnArguments arguments;

    bool met_null() const { return variable_is_null_ || arguments.met_null(); } // The parameter may be null.
    const FN_PARAMETER& parameter() const { return parameter_; }                // Without one it is empty.
    OB_OBJECT* held() const { return held_.get(); } // by the variable, when the call began

    // Puts a new instance into the variable: of the class that was named, or else of the variable's.
    OB_OBJECT* create(OB_OBJECT* parent) const;

    void finish() { parameter_.release(ctx); }

protected:
    COB_THIS* const ctx;
    WeakHolder held_;

private:
    OB_REFPAK* const variable_;
    bool variable_is_null_;
    FN_PARAMETER parameter_;
    std::optional<std::u16string> class_name_;
};
