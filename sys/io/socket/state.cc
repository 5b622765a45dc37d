/* What protocols tell about connections, and the queues of listening sockets. */
#include "abi/poll.h"
#include "abi/signal.h"
#include "abi/socket.h"
#include "io/descriptor/file.h"
#include "io/mbuf/mbuf.h"
#include "io/socket/accept_filter.h"
#include "io/socket/domain.h"
#include "io/socket/socket.h"
#include "kern/process/identity/uidinfo.h"
#include "kern/process/limits/limits.h"
#include <climits>

// List, counter, so_head, so_onq and the user's count of waiting connections change together, and
// soqremque undoes all of them. No limit is enforced here: sonewconn has asked make_room before.
void soqinsque(socket *head, socket *so, int q)
{
    KASSERT(q == 0 || q == 1);
    KASSERT(solocked2(head, so));
    KASSERT_TEXT(!so->so_onq, "so->so_onq == NULL");
    KASSERT_TEXT(!so->so_head, "so->so_head == NULL");

    uid_take(head->so_uinfo, &uidinfo::ui_waitingcnt, 1, UINT_MAX);
    so->so_head = head;
    if (q == 0) {
        head->so_partialqlen++;
        so->so_onq = &head->so_partialq;
    } else {
        head->so_completeqlen++;
        so->so_onq = &head->so_completeq;
    }
    so->so_onq->push_back(so);
}

int soqremque(socket *so, int q)
{
    KASSERT(q == 0 || q == 1);
    KASSERT(solocked(so));
    socket *head = so->so_head;
    KASSERT_TEXT(so->so_onq, "so->so_onq != NULL");
    KASSERT_TEXT(head, "head != NULL");
    // On the other queue nothing is changed and 0 is returned, so a caller may try one queue and
    // then the other.
    if (so->so_onq != (q == 0 ? &head->so_partialq : &head->so_completeq))
        return 0;

    KASSERT(solocked2(so, head));
    (q == 0 ? head->so_partialqlen : head->so_completeqlen)--;
    so->so_onq->remove(so);
    so->so_onq = nullptr;
    so->so_head = nullptr;
    // The user is reached through the local head, as so_head is cleared by now.
    uid_give(head->so_uinfo, &uidinfo::ui_waitingcnt, 1);
    return 1;
}

/* There is a connection to accept. */
static void tell_listener(socket *head) REQUIRES(lock_of(head))
{
    sorwakeup(head);
    cv_broadcast(&head->so_cv);
}

/* Who listens at many sockets has not more connections that wait than he may have files open. */
static bool has_too_many(const uidinfo *user)
{
    return user->ui_uid != 0 && user->ui_waitingcnt >= maxfiles / 2;
}

bool soqisfull(const socket *head)
{
    // Both queues count together. With so_qmax 5 the limit is 3 * 5 / 2 = 7, so the eighth waiting
    // connection makes the queue full.
    return head->so_completeqlen + head->so_partialqlen > 3 * head->so_qmax / 2 ||
           has_too_many(head->so_uinfo);
}

/* A full queue has room for one more if it lets go of a connection that its filter still holds. */
static bool make_room(socket *head) REQUIRES(lock_of(head))
{
    if (!soqisfull(head))
        return true;
    if (!(head->so_options & SO_ACCFILTER))
        return false;
    // New connections are put at the back, so the first one found with a callback is the one that
    // has waited longest. The loop ends with its release, and the queue is not counted again.
    for (socket &waiting : head->so_partialq) {
        if (waiting.so_callback) {
            accept_filt_release(&waiting);
            return true;
        }
    }
    return false;
}

// Only the two named flags are passed on. Others, such as SB_LOCK or SB_WAITING, describe what
// happens at the listener's own buffer.
static void inherit_marks(sockbuf *sb, const sockbuf *from) REQUIRES(lock_of(sb))
{
    sb->sb_lowwater = from->sb_lowwater;
    sb->sb_waitticks = from->sb_waitticks;
    sb->sb_flags |= from->sb_flags & (SB_AUTOGROW | SB_SIGIO);
}

// Makes the socket for a connection that arrives at a listener. Null means that the queue is full
// or that memory, buffer space or the protocol failed; nothing is queued then. The listener must
// be locked, and stays so.
socket *sonewconn(socket *head, bool soready)
{
    KASSERT(solocked(head));
    if (!make_room(head))
        return nullptr;
    // With a filter, a connection starts in the partial queue even if it is ready. soisconnected
    // then hands it to the filter.
    if (head->so_options & SO_ACCFILTER)
        soready = false;
    socket *so = soget(false);
    if (!so)
        return nullptr;

    so->so_socktype = head->so_socktype;
    // The new socket carries a connection and does not listen itself.
    so->so_options = head->so_options & ~SO_ACCEPTCONN;
    so->so_lingersec = head->so_lingersec;
    so->so_state = head->so_state | SS_NOFDREF;
    so->so_proto = head->so_proto;
    so->so_conntimeo = head->so_conntimeo;
    so->so_sigowner = head->so_sigowner;
    so->so_sendfn = head->so_sendfn;
    so->so_recvfn = head->so_recvfn;
    so->so_uinfo = head->so_uinfo;
    so->so_creatorgid = head->so_creatorgid;
    so->so_creatorpid = head->so_creatorpid;
    // Both sockets share one lock, which the caller holds already, so the new one is locked from
    // here on. It needs its own reference, since either socket may go first.
    so->so_lock = head->so_lock;
    mutex_obj_hold(so->so_lock);

    inherit_marks(&so->so_snd, &head->so_snd);
    inherit_marks(&so->so_rcv, &head->so_rcv);
    if (soreserve_initial(so, head->so_snd.sb_highwater, head->so_rcv.sb_highwater) != 0) {
        soput(so);
        return nullptr;
    }
    // The buffers were reserved above and must be given back before the socket is let go.
    if (so->so_proto->pr_usrreqs->pr_attach(so, 0) != 0) {
        KASSERT_TEXT(!so->so_accf, "so->so_accf == NULL");
        sbrelease(&so->so_snd, so);
        sbrelease(&so->so_rcv, so);
        soput(so);
        return nullptr;
    }

    KASSERT(solocked2(head, so));
    // soready serves as the number of the queue: false is 0, the partial one, and true is 1, the
    // complete one. The listener is told only after that, so that whoever wakes finds the
    // connection.
    soqinsque(head, so, soready);
    if (soready) {
        so->so_state |= SS_CONNECTED;
        tell_listener(head);
    }
    return so;
}

// Threads may sleep on the socket itself or on either buffer, so a change of the whole connection
// has to reach all three.
static void tell_all(socket *so) REQUIRES(lock_of(so))
{
    cv_broadcast(&so->so_cv);
    sowwakeup(so);
    sorwakeup(so);
}

void soisconnecting(socket *so)
{
    KASSERT(solocked(so));
    so->so_state &= ~(SS_CONNECTED | SS_DISCONNECTING);
    so->so_state |= SS_CONNECTING;
}

// A socket outside a partial queue wakes its own sleepers. One in it is held for the filter, if
// there is one, or else moves to the complete queue, where the listener can accept it.
void soisconnected(socket *so)
{
    KASSERT(solocked(so));
    // Read before soqremque, which clears so_head; the insertion below still needs it.
    socket *head = so->so_head;
    KASSERT_TEXT(!head || solocked2(so, head), "head == NULL || solocked2(so, head)");
    so->so_state &= ~(SS_CONNECTING | SS_DISCONNECTING);
    so->so_state |= SS_CONNECTED;
    if (!head || so->so_onq != &head->so_partialq) {
        tell_all(so);
    } else if (so->so_options & SO_ACCFILTER) {
        accept_filt_hold(so);
    } else {
        // Removal comes first: soqinsque asserts that the socket is on no queue.
        soqremque(so, 0);
        soqinsque(head, so, 1);
        tell_listener(head);
    }
}

// The state is set before the wakeup, so that sleepers who look again see that nothing more can be
// sent or received.
void soisdisconnecting(socket *so)
{
    KASSERT(solocked(so));
    so->so_state &= ~SS_CONNECTING;
    so->so_state |= SS_DISCONNECTING | SS_NOMORERECV | SS_NOMORESEND;
    tell_all(so);
}

void soisdisconnected(socket *so)
{
    KASSERT(solocked(so));
    so->so_state &= ~(SS_CONNECTED | SS_CONNECTING | SS_DISCONNECTING);
    so->so_state |= SS_DISCONNECTED | SS_NOMORERECV | SS_NOMORESEND;
    tell_all(so);
}

void socantsendmore(socket *so)
{
    KASSERT(solocked(so));
    so->so_state |= SS_NOMORESEND;
    sowwakeup(so);
}

void socantrcvmore(socket *so)
{
    KASSERT(solocked(so));
    so->so_state |= SS_NOMORERECV;
    sorwakeup(so);
}

// Tells of urgent data by SIGURG and to those who poll. Threads asleep on the receive buffer are
// not woken here.
void sohasoutofband(socket *so)
{
    constexpr int EVENTS = POLLPRI | POLLRDBAND;

    KASSERT(solocked(so));
    so->so_state |= SS_URGENTPOLL;
    fownsignal(so->so_sigowner, SIGURG, POLL_PRI, EVENTS, so);
    selnotify(&so->so_rcv.sb_selrec, EVENTS, NOTE_SUBMIT);
}
