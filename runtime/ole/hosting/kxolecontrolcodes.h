// The codes of OLE controls, beside those of floor/kxroicodes.h.
#pragma once

#include "ole/floor/kxroicodes.h"

namespace roi {

// clang-format off
constexpr int32_t
    // no failures:
    cancelled                = 1,
    drag_cancelled           = 4001,
    dropped_as_move          = 4002,

    no_snapshot              = -1,
    converter_not_started    = -4001,
    no_control               = -4008,
    converter_failed         = -4011,
    no_control_window        = -4019,
    nothing_to_paste         = -4033,
    not_a_compound_file      = -4057,
    ole1_not_converted       = -4058,
    no_parent_storage        = -4071,
    source_not_found         = -4094,
    item_not_found           = -4095,
    unknown_class_name       = -4101,
    no_object                = -4105,
    verb_refused             = -4106,
    invalid_verb             = -4107,
    no_verbs                 = -4108,
    verb_not_implemented     = -4109,
    verb_failed              = -4110,
    ole1_not_opened          = -4126,
    ole1_has_no_automation   = -4135,
    cannot_deactivate        = -4149,
    class_has_no_library     = -4150,
    library_not_loaded       = -4151,
    package_not_written      = -4187,

    control_not_loaded       = -6010,
    no_package               = -6027,
    member_not_opened        = -6031,
    bad_activation_kind      = -6055,
    clipboard_not_set        = -6059,
    target_member_not_made   = -6065,
    target_member_not_filled = -6066,
    target_file_not_made     = -6069,
    target_file_not_written  = -6071,
    file_not_opened          = -6073,
    object_not_created       = -6077,
    no_drop_window           = -6081,
    no_host_names            = -6083,
    ole1_not_replaced        = -6088,
    not_created_from_data    = -6116,
    help_not_shown           = -6119,
    no_user_type             = -6123,
    data_not_a_storage       = -6130,
    data_not_made            = -6133,
    no_interface             = -6141,
    no_class_information     = -6152,
    object_not_loaded        = -6165,
    member_not_made          = -6166,
    temporary_not_made       = -6167,
    takes_no_data            = -6185,
    data_not_set             = -6188,
    gives_no_data            = -6193,
    data_not_given           = -6194,
    control_not_created      = -6197,
    control_not_running      = -6200,
    object_not_dispatchable  = -6204,
    no_inner_storage         = -6208,
    object_not_saved         = -6213,
    extent_refused           = -6215,
    control_destroyed        = -6281;
// clang-format on

} // namespace roi
