// The transport between the sessions of this process: the request itself travels, with its marshaler.
#include "classes/instances/obrtclass.h"
#include "distrib/obmarshaling.h"

namespace {

class OB_INPROC_MARSHALING final : public OB_IMARSHALING {
public:
    OB_INPROC_MARSHALING(OB_LOCAL_SESSION& callee, OB_LOCAL_SESSION& caller)
        : OB_IMARSHALING(false), callee_(&callee), caller_(&caller) {}

    bool canSetItem() const override { return true; }

    // Without its target the request is still posted, and the session that has ended refuses it.
    int32_t writeRequest() override {
        target = callee_->findReference(object_id);
        return KX_OK;
    }

    // After a failed wait the other session may still be at work, so the outcome isn't looked at. An object
    // whose session is gone counts as destroyed, and so does one whose destructor has failed.
    int32_t readReply(int32_t status, OB_REQUEST*) override {
        const bool is_destroy = kind == OB_REQUEST_KIND::Destroy;
        if (status >= 0 && error_) {
            if (!is_destroy || error_->refusal >= 0)
                raise(caller_->getContext(), *error_);
            status = KX_FAIL;
        }
        return is_destroy ? KX_OK : status;
    }

    int32_t writeReply() override {
        return is_synchronous ? caller_->queue().add(new OB_REPLY_REQUEST(sequence_number, KX_OK)) : KX_OK;
    }

    int32_t writeErrorReply(OB_REMOTE_ERROR error) override {
        error_ = std::move(error);
        return writeReply();
    }

private:
    void raise(COB_THIS* ctx, OB_REMOTE_ERROR& error) const {
        if (error.refusal < 0)
            return ob_raise_refusal(ctx, error.refusal, kind, member_name, member == OB_BY_NAME);
        ArrivedValue exception(ctx);
        if (error.copy.form == OB_MARSHALED::STRUCTURE && exception.receive(error.copy)) {
            // A RuntimeError keeps the place that it tells.
            (error.is_runtime_error ? rt_make_pending : rt_throw)(ctx, exception.cell.instance);
            return ob_clear_instance_ref_no_del(ctx, &exception.cell.instance);
        }
        error.record.context = ctx;
        rt_error_using_struct(ctx, &error.record,
                              error.class_name.empty() ? nullptr : error.class_name.c_str());
    }

    const Counted<OB_LOCAL_SESSION> callee_;
    const Counted<OB_LOCAL_SESSION> caller_;
    std::optional<OB_REMOTE_ERROR> error_;
};

} // namespace

Counted<OB_IMARSHALING> OB_LOCAL_SESSION::createMarshaler(OB_LOCAL_SESSION& caller) {
    return new OB_INPROC_MARSHALING(*this, caller);
}
