// Exception instances from inside: how records are written into them and read back, and what a context keeps
// for raising.
#pragma once

#include "engine/errors/rterror.h"
#include "kx_object.h"
#include "numbers/fields.h"

// Where the objects of one class have the parts of a record.
struct RT_ERROR_FIELDS {
    uint32_t text;
    uint32_t number;
    uint32_t line;
    uint32_t object_name;
    uint32_t class_name;
    uint32_t routine_name;
};
template <class Class>
constexpr RT_ERROR_FIELDS RT_ERROR_FIELDS_OF = {Class::text,       Class::number,    Class::line,
                                                Class::objectname, Class::classname, Class::routinename};
constexpr RT_ERROR_FIELDS RT_EXCEPTION_FIELDS = RT_ERROR_FIELDS_OF<fields::runtimeerror>;
constexpr RT_ERROR_FIELDS RT_GLOBAL_ERROR_FIELDS = RT_ERROR_FIELDS_OF<fields::error>;

// Fields that the object doesn't have, or has with another type, are passed over.
void rt_write_error(COB_THIS* ctx, OB_OBJECT* object, const RT_ERROR_FIELDS& at,
                    const RT_ERROR_STRUCT& record);
RT_ERROR_STRUCT rt_read_error(COB_THIS* ctx, OB_OBJECT* object, const RT_ERROR_FIELDS& at);
OB_OBJECT* rt_global_error_object(COB_THIS* ctx); // null when there is none

// The place of the instruction just executed, whose `text` puts it into words. That takes as long as all the
// rest of raising and catching, and so is done anew only for another instruction than the last one.
const std::shared_ptr<const RT_ERROR_STRUCT>& rt_current_place(COB_THIS* ctx);
RT_ERROR_STRUCT rt_describe_place(COB_THIS* ctx); // always anew
// The record of an error there, which is put together anew only for another error or place than the last one.
std::shared_ptr<const RT_ERROR_STRUCT> rt_current_error(COB_THIS* ctx, const char16_t* text, uint32_t id);

// The pending error's text for people: of what a script has thrown it also tells the class and the place.
std::u16string rt_describe_pending_error(COB_THIS* ctx);

// How many exceptions are on their way through the scripts that run now. Destructors, which run meanwhile,
// can let others begin and end; and what runs while a script waits has nothing to do with those of that
// script.
size_t rt_exceptions_on_way(const COB_THIS* ctx);

// The exception for a record: a new instance, or else the spare one.
OB_OBJECT* rt_exception_for(COB_THIS* ctx, const RT_ERROR_STRUCT& record, const char16_t* class_name);
bool rt_is_making_exception(const COB_THIS* ctx);
void rt_provide_spare_exception(COB_THIS* ctx); // ahead of the time when memory has run out
