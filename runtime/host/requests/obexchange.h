// The sender's side of a synchronous request, whatever carries it.
#pragma once

#include "host/requests/obdispatch.h"

// Has the request posted and waits for its reply, serving the calls that come back meanwhile. `conclude` gets
// the status of that and the reply, which is null after a failure, and gives the result. While that is
// OB_SEND_AGAIN the same request is posted again.
template <class Post, class Conclude>
int32_t ob_exchange(COB_THIS* sender, OB_REQUEST& request, Post post, Conclude conclude) {
    const Counted queue(sender->request_queue);
    if (!queue || !queue->isOwnerThread())
        return KX_FAIL;
    request.id = queue->currentId();
    int32_t result;
    do {
        queue->expectReply(request.sequence_number);
        Counted<OB_REQUEST> reply;
        result = post();
        if (result < 0)
            queue->forgetReply(request.sequence_number);
        else
            result = ob_wait_for_reply(sender, &reply);
        result = conclude(result, reply.get());
    } while (result == OB_SEND_AGAIN);
    return result;
}
