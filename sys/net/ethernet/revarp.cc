/* Reverse ARP: a host that knows nothing but its link-level address asks for its own. */
#include "abi/errno.h"
#include "io/mbuf/mbuf.h"
#include "io/socket/socket.h"
#include "kern/sync/condvar.h"
#include "kern/time/clock/ticks.h"
#include "lib/libkern/string.h"
#include "net/ethernet/arp_impl.h"

static constexpr int most_questions = 20;

/* Where the question was asked. */
static constinit ifnet *myip_ifp GUARDED_BY(softnet_lock) = nullptr;
static constinit bool revarp_in_progress GUARDED_BY(softnet_lock) = false;
static constinit bool myip_initialized GUARDED_BY(softnet_lock) = false;
static constinit in_addr myip GUARDED_BY(softnet_lock) = {};
static constinit in_addr srv_ip GUARDED_BY(softnet_lock) = {};
static constinit kcondvar answered = {}; /* while a question is in progress */

/* Is this the answer? Only the first one counts. */
static void take_answer(const ifnet *ifp, arp_header *ah) REQUIRES(softnet_lock)
{
    if (!revarp_in_progress || ifp != myip_ifp)
        return;
    if (!myip_initialized) {
        if (ah->ar_hln != ifp->if_addrlen ||
            memcmp(ah->target_hardware(), own_lladdr(ifp), ifp->if_addrlen) != 0)
            return;
        srv_ip = arp_address(ah->sender_protocol());
        myip = arp_address(ah->target_protocol());
        myip_initialized = true;
    }
    cv_signal(&answered);
}

static void in_revarpinput(ifnet *ifp, mbuf *m) REQUIRES(softnet_lock)
{
    auto *ah = mtod<arp_header>(m);

    if (ah->ar_op == ARPOP_REQUEST || ah->ar_op == ARPOP_REPLY)
        return in_arpinput(ifp, m);
    if (ah->ar_op == ARPOP_REVREPLY && !(ifp->if_flags & IFF_NORESOLVE) &&
        ifp->if_type != IFT_IEEE1394)
        take_answer(ifp, ah);
    m_freem(m);
}

void revarpinput(mbuf *m)
{
    const mutex_guard guard(*softnet_lock);
    arp_receive(m, in_revarpinput);
}

int revarpwhoarewe(ifnet *ifp, in_addr *server, in_addr *own)
{
    const mutex_guard guard(*softnet_lock);

    cv_init(&answered, "revarp");
    myip_initialized = false;
    revarp_in_progress = true;
    myip_ifp = ifp;
    for (int i = 0; i < most_questions && !myip_initialized; i++) {
        arprequest(ifp, {.operation = ARPOP_REVREQUEST,
                         .sender_hardware = own_lladdr(ifp),
                         .target_hardware = own_lladdr(ifp)});
        cv_timedwait(&answered, softnet_lock, hz / 2);
    }
    revarp_in_progress = false;
    cv_destroy(&answered);
    if (!myip_initialized)
        return ENETUNREACH;
    *server = srv_ip;
    *own = myip;
    return 0;
}
