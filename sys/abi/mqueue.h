/* POSIX message queues. */
#pragma once

#include "abi/types.h"

using mqd_t = std::int32_t; /* a descriptor */

struct mq_attr {
    std::int32_t mq_flags;   /* O_NONBLOCK or nothing */
    std::int32_t mq_maxmsg;  /* so many messages fit in */
    std::int32_t mq_msgsize; /* the longest one */
    std::int32_t mq_curmsgs;
};

static_assert(sizeof(mq_attr) == 16);
