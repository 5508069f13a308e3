// The codes of the OLE layer. Inner operations answer 0 or a code. The KXROI_ functions answer 0, or a code
// packed with the category that a script gets. The text of a code is the message of the number that
// KXROI_TextOfCode gives.
#pragma once

#include <cstdint>
#include <initializer_list>

namespace roi {

// clang-format off
constexpr int32_t
    // The thread's application.
    no_storage             = -4010,
    initialisation_failed  = -4012,
    no_flag                = -4015,
    no_document_window     = -4158,
    runtime_not_created    = -4160,
    bad_code_kind          = -4161,

    // Streams.
    no_stream              = -4035,
    stream_closed          = -4036,
    read_failed            = -4037,
    write_failed           = -4038,
    seek_failed            = -4039,
    stream_info_failed     = -4040,
    bad_stream_access      = -4043,
    bad_stream_sharing     = -4044,
    stream_open_failed     = -4046,
    stream_not_open        = -4048,
    bad_stream_name        = -4049,
    stream_denied          = -4050,
    stream_exists          = -4051,
    stream_not_found       = -4052,
    stream_already_open    = -4053,
    bad_origin             = -4055,
    stream_parent_not_open = -4103,

    // Storages.
    bad_storage_sharing    = -4041,
    bad_storage_access     = -4042,
    storage_not_open       = -4059,
    member_not_found       = -4060,
    member_exists          = -4061,
    storage_resources      = -4062,
    storage_denied         = -4063,
    storage_reverted       = -4064,
    bad_member_name        = -4065,
    member_failed          = -4066,
    not_a_storage          = -4070,
    parent_not_open        = -4089,
    target_parent_not_open = -4099,
    bad_target_name        = -4100,
    target_exists          = -4112,
    target_out_of_memory   = -4113,
    target_too_many_files  = -4114,
    target_denied          = -4115,
    storage_open_failed    = -4136,

    // Automation.
    no_dispatcher          = -4072,
    no_list_box            = -4075,
    not_connected          = -4076,
    no_method_name         = -4077,
    method_not_found       = -4078,
    call_failed            = -4079,
    argument_not_passable  = -4080,
    no_put_name            = -4081,
    put_not_found          = -4082,
    put_failed             = -4083,
    no_get_name            = -4085,
    get_not_found          = -4086,
    get_failed             = -4087,
    attached_to_control    = -4102,
    new_class_not_found    = -4116,
    new_not_created        = -4117,
    new_not_dispatchable   = -4118,
    open_class_not_found   = -4119,
    open_not_created       = -4120,
    open_not_dispatchable  = -4121,
    not_running            = -4122,
    bad_file_name          = -4123,
    cannot_bind            = -4124,
    no_file_support        = -4125,
    put_index_count        = -4129,
    put_type               = -4130,
    get_index_count        = -4131,
    argument_count         = -4132,
    argument_type          = -4133,

    // Remote objects and transactions. From here on the codes have no texts.
    no_remote_activation   = -4164,
    no_host                = -4169,
    interfaces_missing     = -4170,
    remote_denied          = -4171,
    host_unavailable       = -4180,
    other_not_connected    = -4181,
    other_not_an_object    = -4182,
    other_not_ole          = -4183,
    no_transaction_context = -4184,
    not_for_transactions   = -4185,

    // The implementations' own.
    not_listed             = -5999,
    storage_not_created    = -6018,
    no_application         = -6024,
    copy_failed            = -6050,
    target_commit_failed   = -6051,
    commit_failed          = -6052,
    bad_open_kind          = -6053,
    listing_failed         = -6090,
    enumeration_failed     = -6091,
    no_member_name         = -6092,
    no_member_flag         = -6093,
    no_memory              = -6096,
    nothing_to_list        = -6101,
    no_identity            = -6111,
    not_expressible        = -6113,
    load_failed            = -6122,
    other_dimensions       = -6219,
    script_array_not_made  = -6232,
    array_not_made         = -6236,
    not_coercible          = -6247;
// clang-format on

// Categories.
constexpr int16_t general_failure = -9, no_start = -99, uses_remain = 99;

} // namespace roi

// The code fills the upper 16 bits and the category the lower 16. For bad_code_kind and
// general_failure, -4161 becomes EFBF and -9 becomes FFF7, so the result is EFBFFFF7 in
// hexadecimal. A code must fit in 16 signed bits, from -32768 to 32767, or its upper part is lost.
constexpr int32_t KXROI_Pack(int32_t code, int16_t category) {
    // The category is cut to 16 unsigned bits before it is joined. A negative one would otherwise
    // be widened with ones and wipe out the code above it. The shift is unsigned for the sake of
    // negative codes.
    return static_cast<int32_t>(static_cast<uint32_t>(code) << 16 | static_cast<uint16_t>(category));
}
// The inverse of KXROI_Pack for the upper half. The shift keeps the sign, so EFBFFFF7 gives -4161
// again, and a result of 0 gives code 0.
constexpr int16_t KXROI_CodeOf(int32_t result) {
    return static_cast<int16_t>(result >> 16);
}
// The lower half is read as a signed number, so FFF7 gives -9. For the 131171 that KXROI_Term
// answers with two uses left, this gives 99, which is uses_remain, and KXROI_CodeOf gives 2.
constexpr int16_t KXROI_CategoryOf(int32_t result) {
    return static_cast<int16_t>(result);
}

// The result for what an operation has answered. The listed codes have the categories -1, -2 and so on.
constexpr int32_t KXROI_Result(int32_t code, std::initializer_list<int32_t> listed = {}) {
    int16_t category = 0;
    for (const int32_t each : listed) {
        // The step comes before the comparison, so the first listed code has category -1. With the
        // list no_stream, stream_closed, the code -4036 is met second and gets -2. The order of a
        // list is thus part of what a script sees, and a code listed twice keeps its first place.
        --category;
        if (each == code)
            return KXROI_Pack(code, category);
    }
    // A code that isn't listed gets -9. A ninth listed code would get that same category, so a
    // list can tell at most eight codes apart from a general failure. Success stays a plain 0 as
    // long as 0 itself isn't listed.
    return code ? KXROI_Pack(code, roi::general_failure) : 0;
}

// Negative codes count upwards from 6000 and positive ones from 8000: no_storage, -4010, gives
// 10010, a code of 5 gives 8005, and 0 gives 6000. A number comes out for every code, whether or
// not a message exists for it.
constexpr uint32_t KXROI_TextOfCode(int32_t code) {
    return code <= 0 ? 6000 - code : 8000 + code;
}
