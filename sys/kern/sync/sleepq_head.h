/* What a sleep queue is for those who only contain one. See kern/sync/sleepq.h. */
#pragma once

struct lwp;

struct sleepq {
    lwp *sq_first;

    bool empty() const { return sq_first == nullptr; }
};
