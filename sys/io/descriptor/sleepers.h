/*
 * Sleeping in an open file. Who closes a descriptor waits until no other thread uses it. So all who
 * sleep in the file are sent off, and begin their calls again: they find the descriptor closed, or
 * still open and sleep on. The lock that they sleep with guards this.
 */
#pragma once

#include "abi/errno.h"
#include "abi/types.h"
#include "io/descriptor/filedesc.h"
#include "kern/sync/condvar.h"

class file_sleepers
{
public:
    /* Ticks of 0: for ever. EWOULDBLOCK, EINTR, ERESTART. */
    int sleep(kcondvar *cv, kmutex *lock, int ticks = 0) LETS_GO(*lock)
    {
        const unsigned before = times_sent_off_;
        sleepers_++;
        const int error = cv_timedwait_sig(cv, lock, ticks);
        sleepers_--;
        return error == 0 && times_sent_off_ != before && fd_waits_for_users() ? ERESTART : error;
    }

    /*
     * Until that time of day at most, also when somebody sets the clock; null: for ever. 0 may be a
     * false alarm: the caller looks at what it waits for, and sleeps again until ETIMEDOUT. EINVAL,
     * EINTR, ERESTART.
     */
    int sleep_until(kcondvar *cv, kmutex *lock, const timespec *time_of_day) LETS_GO(*lock);

    /*
     * For `fo_restart`, which then wakes them. Who comes again sleeps, also beside those who have
     * not left yet. False: nobody sleeps.
     */
    bool send_off()
    {
        times_sent_off_++;
        return sleepers_ > 0;
    }

    bool empty() const { return sleepers_ == 0; }

private:
    unsigned sleepers_;
    unsigned times_sent_off_;
};
