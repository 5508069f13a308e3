// A call that the server has brought to a hosted component. The stream stays the server's.
//
// While it lives it is the context's error callback, so that SignalError ends the call with an exception. It
// is made and ended on a call level.
#pragma once

#include "appserver/marshaling/zepmarsh.h"

class ZEP_SERVED_CALL final : public ZEP_MARSHALING {
public:
    ZEP_SERVED_CALL(ZEP_RemoteSessionServer& remote, ZepStream* stream, ZEP_SIGNATURE signature);

    static ZEP_SERVED_CALL* of(COB_THIS* ctx); // It is null while the context serves none.

    // Reads the arguments, once `kind`, `member`, `member_name` and `target` are set. A caller whose
    // operation ends in "__N" by its signature may leave out the indicators, and then gets none back.
    [[nodiscard]] bool readRequest();
    void replyException(OB_OBJECT* exception) override;
    int32_t writeReply() override;
    int32_t writeErrorReply(OB_REMOTE_ERROR error) override;
    bool has_failed() const { return has_failed_; }
    void releaseValues(); // Ends the instances that only the call holds, which runs their scripts.

    // The call's result is what the server's writer of result sets has been given.
    void announceResultSets();

private:
    ~ZEP_SERVED_CALL() override;

    static void hear_error(const RT_ERROR_STRUCT* record, uint32_t* result, uint32_t* action);
    bool has_tabular_result() const;
    void replyError(const RT_ERROR_STRUCT& record);
    void encode(const auto& work);

    ZepStream* const stream_;
    const std::u16string& package_;
    bool is_error_signalled_ = false; // The script has gone on, but no normal reply follows.
    bool is_exception_written_ = false;
    bool has_failed_ = false;
    bool are_results_sent_ = false;
};

// For whoever hands a call's result sets to the server himself. KX_FAIL when no call is being served.
KX_API int32_t obZepResultsetNotify(COB_THIS* ctx);
