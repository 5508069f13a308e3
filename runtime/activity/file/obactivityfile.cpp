/*
 * Opens an activity file, checks it and hands out its records one at a time. open reads the header
 * and tables into locals and keeps them only when all were good, then leaves it to reset to go to
 * the first record. nextActivity gives nothing while no file is open.
 */
#include "activity/file/obactivityfile.h"

using enum ActivityResult;

ActivityResult ActivityFile::open(const std::u16string& name) {
    if (input_)
        return filealreadyopenerror;
    ActivityInput input(name);
    if (input.failed())
        return fileopenerror;
    ActivityFileHeader header = ob_read_activity_header(input);
    if (header.magic != OB_ACTIVITY_MAGIC || header.version != OB_ACTIVITY_VERSION || !header.group_count ||
        header.group_table < OB_ACTIVITY_HEADER_SIZE)
        return fileinvalidformaterror;
    ActivityTables tables = ob_read_activity_tables(input, header);
    if (input.failed())
        return fileinvalidformaterror;

    name_ = name;
    header_ = std::move(header);
    tables_ = std::move(tables);
    input_.emplace(std::move(input));
    return reset();
}

ActivityResult ActivityFile::close() {
    if (!input_)
        return filenotopenerror;
    input_.reset();
    return success;
}

ActivityResult ActivityFile::reset() {
    if (!input_)
        return filenotopenerror;
    input_->recover();
    input_->seek(OB_ACTIVITY_HEADER_SIZE, header_.group_table);
    return success;
}

std::optional<ActivityNode> ActivityFile::nextActivity() {
    while (input_) {
        std::optional<ActivityNode> node = ob_read_activity_record(*input_, header_);
        if (node && node->kind == OB_ACTIVITY_PCODE)
            continue;
        // Callers see three categories at most: a value of 7, say, becomes OB_ACTIVITY_PASSING.
        if (node && node->category != OB_ACTIVITY_ENTRY && node->category != OB_ACTIVITY_EXIT)
            node->category = OB_ACTIVITY_PASSING;
        return node;
    }
    return std::nullopt;
}
