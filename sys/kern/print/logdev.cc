/* Who reads the message buffer, and how readers learn of new text. */
#include "abi/errno.h"
#include "kern/print/msgbuf.h"
#include "kern/start/start.h"
#include "kern/sysctl/sysctl.h"

/*
 * At the highest level, because any interrupt handler may print, also one that
 * interrupted a reader.
 */
constinit kmutex log_lock{};
constinit kcondvar log_cv{};
constinit int log_open = 0;

enum : int {
    KERN_MSGBUFSIZE = 31,
    KERN_MSGBUF = 53,
};

static std::int32_t write_position()
{
    mutex_spin_guard guard(log_lock);
    return msgbufp->mb_write;
}

/* The whole ring, oldest text first; what is unread stays unread. */
static int copy_ring(const sysctl_request *r, std::size_t size)
{
    auto *to = static_cast<char *>(r->oldp);
    std::size_t ring = msgbufp->mb_size;
    std::size_t from = write_position();

    while (size > 0) {
        std::size_t piece = size < ring - from ? size : ring - from;
        if (int error = sysctl_copyout(r->l, msgbufp->mb_text + from, to, piece))
            return error;
        to += piece;
        size -= piece;
        from = 0;
    }
    return 0;
}

static int sysctl_msgbuf(const sysctl_request *r, const sysctlnode *node)
{
    if (!msgbuf_usable())
        return ENXIO;
    if (node->sysctl_num == KERN_MSGBUFSIZE) {
        sysctlnode size = *node;
        size.sysctl_data = &msgbufp->mb_size;
        return sysctl_lookup(r, &size);
    }
    if (r->newp)
        return EPERM;

    std::size_t size = msgbufp->mb_size;
    if (!r->oldp) {
        *r->oldlenp = size;
        return 0;
    }
    if (size > *r->oldlenp)
        size = *r->oldlenp;
    *r->oldlenp = size;
    sysctl_unlock();
    int error = copy_ring(r, size);
    sysctl_relock();
    return error;
}

void loginit()
{
    static constexpr sysctl_item items[] = {
        {.number = KERN_MSGBUFSIZE,
         .name = "msgbufsize",
         .type = CTLTYPE_INT,
         .handler = sysctl_msgbuf},
        {.number = KERN_MSGBUF, .name = "msgbuf", .type = CTLTYPE_INT, .handler = sysctl_msgbuf},
    };

    mutex_init(&log_lock, MUTEX_DEFAULT, IPL_HIGH);
    cv_init(&log_cv, "klog");
    sysctl_create_items(CTL_KERN, items);
}

void logwakeup()
{
    if (cold || !log_open)
        return;
    mutex_spin_guard guard(log_lock);
    cv_broadcast(&log_cv);
}
