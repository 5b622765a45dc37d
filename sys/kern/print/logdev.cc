/* The log device: who reads the message buffer, and how readers learn of new text. */
#include "kern/print/msgbuf.h"
#include "kern/start/start.h"

/*
 * At the highest level, because any interrupt handler may print, also one that
 * interrupted a reader.
 */
constinit kmutex log_lock{};
constinit kcondvar log_cv{};
constinit int log_open = 0;

void loginit()
{
    mutex_init(&log_lock, MUTEX_DEFAULT, IPL_HIGH);
    cv_init(&log_cv, "klog");
}

void logwakeup()
{
    if (cold || !log_open)
        return;
    mutex_spin_guard guard(log_lock);
    cv_broadcast(&log_cv);
}
