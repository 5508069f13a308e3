/*
 * Checks a closed trace and then hands out its records in order. The optional input is the open
 * state: open() fills it last, close() empties it, and the other methods test it first. Name,
 * header and tables outlive it.
 */
#include "trace/file/obtracefile.h"

using enum TraceResult;

TraceResult TraceFile::open(const std::u16string& name) {
    if (input_)
        return filealreadyopenerror;
    TraceInput input(name);
    if (input.failed())
        return fileopenerror;
    TraceFileHeader header = ob_read_trace_header(input);
    // A group count of 0 marks a trace that was not closed, and a group table below 264 would lie
    // inside the header.
    if (header.magic != OB_TRACE_MAGIC || header.version != OB_TRACE_VERSION || !header.group_count ||
        header.group_table < OB_TRACE_HEADER_SIZE)
        return fileinvalidformaterror;
    TraceTables tables = ob_read_trace_tables(input, header);
    if (input.failed())
        return fileinvalidformaterror;

    name_ = name;
    header_ = std::move(header);
    tables_ = std::move(tables);
    input_.emplace(std::move(input));
    return reset();
}

TraceResult TraceFile::close() {
    if (!input_)
        return filenotopenerror;
    input_.reset();
    return success;
}

TraceResult TraceFile::reset() {
    if (!input_)
        return filenotopenerror;
    // An earlier read may have failed at the end or at damage, so the input must recover before it
    // can be read again.
    input_->recover();
    input_->seek(OB_TRACE_HEADER_SIZE, header_.group_table);
    return success;
}

std::optional<TraceActivityNode> TraceFile::nextActivity() {
    while (input_) {
        std::optional<TraceActivityNode> node = ob_read_trace_record(*input_, header_);
        if (node && node->kind == OB_ACTIVITY_PCODE)
            continue;
        if (node && node->category != OB_ACTIVITY_ENTRY && node->category != OB_ACTIVITY_EXIT)
            node->category = OB_ACTIVITY_PASSING;
        return node;
    }
    return std::nullopt;
}
