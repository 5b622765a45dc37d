/* Messages on their way through a queue, and the signal that tells of one. */
#include "abi/errno.h"
#include "io/descriptor/call_buffer.h"
#include "io/descriptor/filedesc.h"
#include "io/ipc/mqueue.h"
#include "io/ipc/syscalls.h"
#include "kern/alloc/kmem.h"
#include "kern/alloc/pool.h"
#include "kern/auth/kauth.h"
#include "kern/process/proc.h"
#include "kern/signal/in_sleep.h"
#include "kern/signal/signal.h"
#include "kern/thread/lwp.h"
#include "kern/time/clock/timecounter.h"
#include "machine/copy.h"
#include <bit>
#include <utility>

static constinit pool_cache *mqmsg_cache = nullptr; /* of the size that nearly all fit in */

void mqueue_messages_init()
{
    mqmsg_cache = pool_cache_init(MQ_DEF_MSGSIZE, {.name = "mqmsgpl", .align = coherency_unit});
}

void mqueue_messages_fini()
{
    pool_cache_destroy(mqmsg_cache);
}

// The limit of the pool applies to header and text together, so a text of up to `MQ_DEF_MSGSIZE -
// MQ_HEADER` bytes comes from the pool. Both ways sleep until there is memory.
static mq_msg *new_message(std::size_t length, unsigned priority)
{
    const std::size_t size = MQ_HEADER + length;
    auto *msg =
        static_cast<mq_msg *>(size <= MQ_DEF_MSGSIZE ? pool_cache_get(mqmsg_cache, PR_WAITOK)
                                                     : kmem_alloc(size, KM_SLEEP));

    msg->msg_len = length;
    msg->msg_prio = priority;
    return msg;
}

void mqueue_free_message(mq_msg *msg)
{
    // Worked out again from `msg_len` to tell where the memory came from, so the length must not
    // change during the life of a message.
    const std::size_t size = MQ_HEADER + msg->msg_len;

    if (size <= MQ_DEF_MSGSIZE)
        pool_cache_put(mqmsg_cache, msg);
    else
        kmem_free(msg, size);
}

static void insert_message(mqueue *mq, mq_msg *msg) REQUIRES(mq->mq_mtx)
{
    // Low priorities have a list each, in reverse: `MQ_PQSIZE - 1` goes to `mq_head[1]` with bit
    // 0, and priority 0 to `mq_head[MQ_PQSIZE]` with the highest bit. Thus the lowest bit set
    // marks the most urgent list that is not empty.
    if (msg->msg_prio < MQ_PQSIZE) {
        const unsigned index = MQ_PQSIZE - msg->msg_prio;
        mq->mq_head[index].push_back(msg);
        mq->mq_bitmap |= 1u << (index - 1);
        return;
    }
    // All higher priorities share list 0, sorted downwards. The new one goes before the first that
    // is strictly lower, so equals keep their order of arrival: with 9 and 7 there, another 9 goes
    // between them.
    for (mq_msg &other : mq->mq_head[0])
        if (other.msg_prio < msg->msg_prio)
            return mq->mq_head[0].insert_before(&other, msg);
    mq->mq_head[0].push_back(msg);
}

/* The oldest of the most urgent ones; there is one. */
static mq_msg *remove_message(mqueue *mq) REQUIRES(mq->mq_mtx)
{
    // List 0 has no bit and holds only priorities above those of the other lists, so it is asked
    // first.
    if (mq_msg *urgent = mq->mq_head[0].pop_front())
        return urgent;
    // If the bitmap is 0b1100, this is 2, and the message comes from `mq_head[3]`, with priority
    // `MQ_PQSIZE - 3`. An empty bitmap would lead beyond the lists, which is why the caller checks
    // `mq_curmsgs` first.
    const unsigned bit = std::countr_zero(mq->mq_bitmap);
    auto &messages = mq->mq_head[bit + 1];
    mq_msg *msg = messages.pop_front();

    if (messages.empty()) {
        KASSERT_TEXT(MQ_PQSIZE - (bit + 1) == msg->msg_prio, "(MQ_PQSIZE - idx) == msg->msg_prio");
        // A bit left set would send the next removal to an empty list.
        mq->mq_bitmap &= ~(1u << bit);
    }
    return msg;
}

/* Until the queue changes, or somebody sets the clock. */
static int mqueue_wait(mqueue *mq, const file *fp, kcondvar *change, const timespec *deadline)
    LETS_GO(mq->mq_mtx)
{
    // Reached only when the call would have to wait, so a non-blocking descriptor still succeeds
    // if there is a message or room. A return of 0 promises nothing, and callers check their
    // condition again.
    if (fp->f_flag & FNONBLOCK)
        return EAGAIN;
    const int error = mq->mq_sleepers.sleep_until(change, &mq->mq_mtx, deadline);
    if (error == ERESTART)
        cv_signal(change); /* the thread may not come back, and have been woken for a message */
    return error;
}

/* Whom a message is to be told to, and how. */
struct mqueue_notice {
    // Null means that there is nothing to send, and then `cred` and `event` are not set either.
    mqueue_process *receiver = nullptr;
    kauth_cred *cred;
    sigevent event;

    /* Each registration is good for one signal. */
    void take(mqueue *mq) REQUIRES(mq->mq_mtx)
    {
        if (!mq->mq_notify_proc || mq->mq_sig_notify.sigev_notify != SIGEV_SIGNAL)
            return;
        // Both references, to the process and to the credentials, move from the queue to the
        // notice, and `send` gives them up. `mq_notify_cred` may keep its old value, since a null
        // `mq_notify_proc` marks the registration as gone.
        receiver = std::exchange(mq->mq_notify_proc, nullptr);
        cred = mq->mq_notify_cred;
        event = mq->mq_sig_notify;
        mq->mq_notify_file = nullptr;
    }

    /* The process may run another program by now, which has more rights. */
    bool is_allowed(proc *p) const REQUIRES(proc_lock)
    {
        const mutex_guard guard(*p->p_lock);
        // Asks with the credentials stored at registration, not with those of the sender of the
        // message.
        return kauth_authorize_process(cred, KAUTH_PROCESS_SIGNAL, p,
                                       KAUTH_ARG(event.sigev_signo)) == 0;
    }

    // Runs after the queue's mutex is left, which is why `take` copies out all that is needed
    // here.
    void send() EXCLUDES(proc_lock)
    {
        ksiginfo ksi = {};

        if (!receiver)
            return;
        ksi.ksi_info._signo = event.sigev_signo;
        ksi.ksi_info._code = SI_MESGQ;
        ksi.ksi_info._reason._rt._value = event.sigev_value;
        {
            const mutex_guard guard(proc_lock);
            // The process may have ended since it registered; the references are still dropped
            // below.
            if (receiver->process && is_allowed(receiver->process))
                kpsignal(receiver->process, &ksi, nullptr);
        }
        mqueue_process_release(receiver);
        kauth_cred_free(cred);
    }
};

static int put_message(mqueue *mq, const file *fp, mq_msg *msg, const timespec *deadline,
                       mqueue_notice *notice)
{
    const mutex_guard guard(mq->mq_mtx);
    mq_attr &attributes = mq->mq_attrib;

    getnanotime(&mq->mq_mtime);
    while (attributes.mq_curmsgs >= attributes.mq_maxmsg)
        if (int error = mqueue_wait(mq, fp, &mq->mq_recv_cv, deadline))
            return error;
    insert_message(mq, msg);
    // Only the step from 0 messages to 1 gives notice, and only if no thread is waiting to
    // receive, since that thread will get the message. A second message on top of the first tells
    // nobody, and the registration stays.
    if (attributes.mq_curmsgs++ == 0 && mq->mq_receivers == 0)
        notice->take(mq);
    cv_signal(&mq->mq_send_cv);
    selnotify(&mq->mq_rsel, POLLIN | POLLRDNORM, 0);
    return 0;
}

int mq_send1(mqd_t fd, user_ptr<const char> text, std::size_t length, unsigned priority,
             const timespec *deadline)
{
    mqueue_notice notice;
    call_memory memory; /* the message's, until it is in the queue */

    if (priority >= unsigned(mq_prio_max))
        return EINVAL;
    const fd_guard fp(fd);
    mqueue *mq = mqueue_of(fp, FWRITE);
    if (!mq)
        return EBADF;
    // The first comparison already bounds the length by the queue's own limit, so the cast in the
    // second sees a small number.
    if (length > unsigned(mq->mq_attrib.mq_msgsize) || int(length) > mq_max_msgsize)
        return EMSGSIZE;
    if (int error = memory.take(MQ_HEADER + length))
        return error;

    mq_msg *msg = new_message(length, priority);
    // Copied before the queue's mutex is taken, because touching user memory may fault and sleep.
    int error = copyin(text, msg->msg_text, length);
    if (!error)
        error = put_message(mq, fp, msg, deadline, &notice);
    // On failure the message is still ours. On success it belongs to the queue, and a receiver may
    // already have freed it, so it must not be touched again.
    if (error)
        mqueue_free_message(msg);
    notice.send();
    return error;
}

static int take_message(mqueue *mq, const file *fp, const timespec *deadline, mq_msg **msg)
{
    const mutex_guard guard(mq->mq_mtx);

    getnanotime(&mq->mq_atime);
    while (mq->mq_attrib.mq_curmsgs == 0) {
        // Counted only around the sleep, under the mutex on both sides, so `put_message` can tell
        // whether a receiver is waiting.
        mq->mq_receivers++;
        const int error = mqueue_wait(mq, fp, &mq->mq_send_cv, deadline);
        mq->mq_receivers--;
        if (error)
            return error;
    }
    *msg = remove_message(mq);
    mq->mq_attrib.mq_curmsgs--;
    // One place has become free, so one sender is woken.
    cv_signal(&mq->mq_recv_cv);
    selnotify(&mq->mq_wsel, POLLOUT, 0);
    return 0;
}

int mq_recv1(mqd_t fd, user_ptr<char> buffer, std::size_t size, user_ptr<unsigned> priority,
             const timespec *deadline, register_t *length)
{
    mq_msg *msg;
    int error = try_between_stops([&] {
        // The file is looked up and released inside the attempt, so it is not held from one
        // attempt to the next.
        const fd_guard fp(fd);
        mqueue *mq = mqueue_of(fp, FREAD);
        if (!mq)
            return EBADF;
        // The buffer must hold the largest message the queue allows, even if the next one is
        // shorter, as that is not known before it is taken.
        if (size < unsigned(mq->mq_attrib.mq_msgsize))
            return EMSGSIZE;
        return take_message(mq, fp, deadline, &msg);
    });
    // `msg` is set only if there is no error. A restart is turned into `EINTR`, so the program
    // sees the interruption.
    if (error)
        return error == ERESTART ? EINTR : error;

    *length = msg->msg_len;
    // The message has left the queue and belongs to this call, which frees it whether or not the
    // copies succeed. A null `priority` means that the caller does not want it.
    error = copyout(msg->msg_text, buffer, msg->msg_len);
    if (!error && priority)
        error = copyout(msg->msg_prio, priority);
    mqueue_free_message(msg);
    return error;
}

int sys_mq_send(lwp *, const sys_mq_send_args *uap, register_t *)
{
    return mq_send1(uap->mqdes, uap->msg_ptr, uap->msg_len, uap->msg_prio, nullptr);
}

int sys_mq_receive(lwp *, const sys_mq_receive_args *uap, register_t *result)
{
    return mq_recv1(uap->mqdes, uap->msg_ptr, uap->msg_len, uap->msg_prio, nullptr, result);
}

int sys___mq_timedsend50(lwp *, const sys___mq_timedsend50_args *uap, register_t *)
{
    timespec deadline;

    // A null timeout means waiting without limit, as in the calls that take no time.
    if (uap->abs_timeout)
        if (int error = copyin(uap->abs_timeout, &deadline))
            return error;
    return mq_send1(uap->mqdes, uap->msg_ptr, uap->msg_len, uap->msg_prio,
                    uap->abs_timeout ? &deadline : nullptr);
}

int sys___mq_timedreceive50(lwp *, const sys___mq_timedreceive50_args *uap, register_t *result)
{
    timespec deadline;

    if (uap->abs_timeout)
        if (int error = copyin(uap->abs_timeout, &deadline))
            return error;
    return mq_recv1(uap->mqdes, uap->msg_ptr, uap->msg_len, uap->msg_prio,
                    uap->abs_timeout ? &deadline : nullptr, result);
}

// Gives up the two references that `mqueue_register` stored, so there must be a registration; the
// callers here check that under `mq_mtx`.
void mqueue_unregister(mqueue *mq)
{
    mqueue_process_release(std::exchange(mq->mq_notify_proc, nullptr));
    kauth_cred_free(mq->mq_notify_cred);
    mq->mq_notify_file = nullptr;
}

static bool is_registered(const mqueue *mq, const proc *p) REQUIRES(mq->mq_mtx)
{
    // With a null `p` this finds a registration whose process has ended, which is not the same as
    // having none.
    return mq->mq_notify_proc && mq->mq_notify_proc->process == p;
}

void mqueue_process_closes(const proc *p, const file *fp)
{
    mqueue *mq = mqueue_of(fp, 0);
    const mutex_guard guard(mq->mq_mtx);

    // Both must match: closing another descriptor's file of the same queue, or a close by another
    // process, leaves the registration alone.
    if (mq->mq_notify_file == fp && is_registered(mq, p))
        mqueue_unregister(mq);
}

/* False: somebody else is registered. */
static bool mqueue_register(mqueue *mq, const file *fp, mqueue_process *self, const sigevent &event)
{
    const mutex_guard guard(mq->mq_mtx);

    if (is_registered(mq, nullptr))
        mqueue_unregister(mq); /* its process has ended, and others use its descriptors */
    if (mq->mq_notify_proc)
        return false;
    // From here the queue owns the reference to `self`; when this function returns false, the
    // caller still has it.
    mq->mq_notify_proc = self;
    mq->mq_notify_file = fp;
    mq->mq_notify_cred = curlwp->l_cred;
    kauth_cred_hold(mq->mq_notify_cred);
    mq->mq_sig_notify = event;
    return true;
}

int sys_mq_notify(lwp *l, const sys_mq_notify_args *uap, register_t *)
{
    sigevent event;

    if (uap->notification) {
        if (int error = copyin(uap->notification, &event))
            return error;
        // The number is checked only if a signal is wanted; 0 and `NSIG` are both outside the
        // range.
        if (event.sigev_notify == SIGEV_SIGNAL &&
            (event.sigev_signo <= 0 || event.sigev_signo >= NSIG))
            return EINVAL;
    }
    const fd_guard fp(uap->mqdes);
    mqueue *mq = mqueue_of(fp, 0);
    if (!mq)
        return EBADF;

    // Without a notification the call withdraws the caller's own registration. It succeeds even if
    // there is none, and leaves that of another process in place.
    if (!uap->notification) {
        const mutex_guard guard(mq->mq_mtx);
        if (is_registered(mq, l->l_proc))
            mqueue_unregister(mq);
        return 0;
    }
    mqueue_process *self = mqueue_process_hold();
    fd_will_claim(l->l_proc);
    if (mqueue_register(mq, fp, self, event))
        return 0;
    mqueue_process_release(self);
    return EBUSY;
}
