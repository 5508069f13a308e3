// The client library's global SSL properties, as the class `sslserviceprovider` gives them to scripts. No
// exception leaves these functions.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

struct COB_THIS;

// Scripts see these numbers.
enum class SslResult : int32_t {
    Done = 0,
    UnknownProperty = -1, // When reading, any property that the library refuses counts as unknown.
    RefusedProperty = -2,
    BadValue = -3, // When reading, it means that the property has no value.
    NoProvider = -10,
    NullArgument = -11,
};

// The context is needed only for "callbackimpl", whose value names a script class.
SslResult ssl_set_global_property(COB_THIS* ctx, std::u16string_view name, std::u16string_view value);
SslResult ssl_get_global_property(std::u16string_view name, std::vector<std::u16string>* values);
