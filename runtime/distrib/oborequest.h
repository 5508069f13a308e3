// The requests that perform an operation on an object for another session. All that they know lies in their
// marshaler. A synchronous one is answered exactly once, whatever becomes of it.
#pragma once

#include "distrib/obmarshaling.h"

#include <functional>

class OB_OBJECT_REQUEST : public OB_REQUEST {
public:
    // Of the marshaler's kind, and synchronous if that is. The marshaler gets its sequence number.
    static Counted<OB_OBJECT_REQUEST> create(OB_IMARSHALING& marshaler);

    int32_t execute(COB_THIS* ctx) final;
    int32_t abort(COB_THIS* ctx) final;
    void cancel(COB_THIS* ctx) final { abort(ctx); }

    const Counted<OB_IMARSHALING> marshaler;

protected:
    explicit OB_OBJECT_REQUEST(OB_IMARSHALING& marshaler);

private:
    // A failure is a refusal, unless it leaves an exception. The object is null once it has been destroyed.
    virtual int32_t perform(COB_THIS* ctx, const WeakHolder& object) = 0;
};

// Members that no class declares, such as those of an OLE object, are called through one function of their
// class, which gets their arguments in a list. What lies there by reference can't travel so: then the
// arguments follow the name and their count one by one, and the object's session lists them again.
bool ob_is_open_member_call(COB_THIS* ctx, OB_CLASS_KEY type, const OB_IMARSHALING& call);
constexpr uint32_t OB_OPEN_MEMBER_HEAD = 2; // the name and the count

// Runs scripts for a caller elsewhere, on a level of their own. What they leave uncaught is his affair, and
// doesn't end this session: it is given back. The copy of an exception is made for a caller in this process.
enum class OB_CALLER { InProcess, Outside };
std::optional<OB_REMOTE_ERROR> ob_work_for(COB_THIS* ctx, OB_CALLER caller,
                                           const std::function<void()>& work);
