#include "com/com_dispatch.h"

#include "os/os_assert.h"
#include "shr/text/shr_text.h"

#include <algorithm>
#include <vector>

void com_exception_clear(ComException* exception) {
    for (const ComText text : {exception->source, exception->description, exception->help_file})
        com_text_free(text);
    *exception = {};
}

void com_exception_fill(ComException* exception, IErrorInfo& error) {
    for (ComText* text : {&exception->source, &exception->description, &exception->help_file})
        com_text_free(std::exchange(*text, nullptr));
    error.GetSource(&exception->source);
    error.GetDescription(&exception->description);
    error.GetHelpFile(&exception->help_file);
    error.GetHelpContext(&exception->help_context);
}

int32_t com_raise(ComError error) {
    com_set_error(com_make_error(std::move(error)).get());
    return DISP_E_EXCEPTION;
}

// --- Calling -----------------------------------------------------------------------------------------------

int32_t com_default_value(IDispatch* object, ComVariant* result) {
    ComCall call;
    ComException exception;
    const int32_t status = com_guarded([&] {
        return object->Invoke(DISPID_VALUE, IID_NULL, COM_SYSTEM_LOCALE, DISPATCH_PROPERTYGET, &call, result,
                              &exception, nullptr);
    });
    com_exception_clear(&exception);
    return status;
}

int32_t com_call(IDispatch* object, const char16_t* name, uint16_t flags,
                 std::initializer_list<ComVariant> arguments, ComVariant* result, ComException* exception) {
    std::vector<ComVariant> reversed(std::rbegin(arguments), std::rend(arguments));
    int32_t put = DISPID_PROPERTYPUT;
    const bool is_put = flags & (DISPATCH_PROPERTYPUT | DISPATCH_PROPERTYPUTREF);
    ComCall call = {reversed.data(), &put, static_cast<uint32_t>(reversed.size()), is_put};
    return com_guarded([&] {
        int32_t id = DISPID_UNKNOWN;
        const int32_t found = object->GetIDsOfNames(IID_NULL, &name, 1, COM_SYSTEM_LOCALE, &id);
        if (found < 0)
            return found;
        return object->Invoke(id, IID_NULL, COM_SYSTEM_LOCALE, flags, &call, result, exception, nullptr);
    });
}

// --- Serving -----------------------------------------------------------------------------------------------

int32_t com_find_names(ComMembers members, const char16_t* const* names, uint32_t count, int32_t* ids) {
    std::fill_n(ids, count, DISPID_UNKNOWN);
    const auto member = std::ranges::find_if(
        members, [&](const ComMember& each) { return count && shr_names_equal(each.name, names[0]); });
    if (member == members.end())
        return DISP_E_UNKNOWNNAME;
    ids[0] = member->id;
    return count == 1 ? S_OK : DISP_E_UNKNOWNNAME; // Parameters aren't taken by name.
}

namespace {

// The arguments as a member wants them. One of the right type is passed on as it is; the others are changed
// copies.
class Arguments {
public:
    explicit Arguments(const ComCall& call) : call_(call) {}
    Arguments(const Arguments&) = delete;
    ~Arguments() {
        for (ComVariant& copy : std::span(copies_).first(copied_))
            com_variant_clear(&copy);
    }

    ComVariant* in_order() { return passed_.data(); }

    int32_t take(size_t position, const ComParameter& parameter) {
        ComVariant& passed = passed_[position];
        const ComVariant missing = {.type = VT_ERROR, .i4 = DISP_E_PARAMNOTFOUND};
        const ComVariant& argument = position < call_.count ? given(position) : missing;
        if (argument.type == VT_ERROR && argument.i4 == DISP_E_PARAMNOTFOUND) {
            passed = missing;
            return parameter.optional ? S_OK : DISP_E_PARAMNOTOPTIONAL;
        }
        const bool is_reference = parameter.type & VT_BYREF;
        passed = is_reference ? argument : com_variant_value(argument);
        if (passed.type == parameter.type || parameter.type == VT_VARIANT)
            return S_OK;

        const uint16_t type = parameter.type & ~VT_BYREF;
        ComVariant& copy = copies_[position];
        copied_ = position + 1;
        if (const int32_t result = com_variant_change(&copy, argument, type); result < 0)
            return result;
        void* place = com_type_size(type) == sizeof copy ? static_cast<void*>(&copy) : &copy.ui8;
        passed = is_reference ? com_variant_reference(type, place) : copy;
        return S_OK;
    }

    // A variable that can't hold its new value keeps the old one.
    void copy_back() {
        for (size_t position = 0; position < copied_; ++position) {
            const ComVariant& passed = passed_[position];
            if (passed.type & VT_BYREF && passed.type != given(position).type)
                std::ignore = com_variant_store(given(position), passed);
        }
    }

private:
    const ComVariant& given(size_t position) const { return call_.args[call_.count - 1 - position]; }

    const ComCall& call_;
    std::array<ComVariant, COM_MOST_PARAMETERS> passed_;
    std::array<ComVariant, COM_MOST_PARAMETERS> copies_;
    size_t copied_ = 0; // No later argument has a copy.
};

} // namespace

int32_t com_dispatch(ComMembers members, void* self, int32_t id, uint16_t flags, const ComCall& call,
                     ComVariant* result, uint32_t* bad_argument) {
    const auto member = std::ranges::find_if(
        members, [&](const ComMember& each) { return each.id == id && each.invoke & flags; });
    if (member == members.end())
        return DISP_E_MEMBERNOTFOUND;
    if (call.named_count > 1 || (call.named_count && call.named[0] != DISPID_PROPERTYPUT))
        return DISP_E_NONAMEDARGS;
    const std::span parameters = member->parameters;
    KX_ASSERT(parameters.size() <= COM_MOST_PARAMETERS);
    if (call.count > parameters.size() ||
        (call.count < parameters.size() && !parameters[call.count].optional))
        return DISP_E_BADPARAMCOUNT;

    Arguments arguments(call);
    for (uint32_t position = 0; position < parameters.size(); ++position) {
        if (const int32_t taken = arguments.take(position, parameters[position]); taken < 0) {
            if (bad_argument)
                *bad_argument = call.count - 1 - position;
            return taken == DISP_E_BADVARTYPE ? DISP_E_TYPEMISMATCH : taken;
        }
    }
    ComValue value;
    const int32_t status = member->call(self, arguments.in_order(), &value);
    if (status >= 0)
        arguments.copy_back();
    if (result)
        *result = status >= 0 ? value.release() : ComVariant();
    return status;
}
