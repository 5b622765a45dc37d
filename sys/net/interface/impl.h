/* What the files of this room share. */
#pragma once

#include "kern/sysctl/sysctl.h"
#include "net/interface/if.h"

struct pserialize;
struct workqueue;

extern pserialize *ifnet_psz;
extern workqueue *iflnkst_wq; /* link-state changes */
extern workqueue *ifwdog_wq;  /* watchdogs */

void if_index_assign(ifnet *) REQUIRES(ifnet_mtx);
void if_index_release(ifnet *) REQUIRES(ifnet_mtx);

/* An interface's own settings, "net.interfaces.NAME.GROUP". */
int if_create_settings(ifnet *, const char *group, std::span<const sysctl_item>);

int if_list(ifconf *); /* IFIOC_GETCONF */

void if_attachdomain1(ifnet *);
void _if_down(ifnet *); /* with the interface's lock, or when nobody has the interface any more */

/* Operations of interfaces that are gone, or that have nothing to do. */
int if_nullioctl(ifnet *, unsigned long, void *);
int if_nulltransmit(ifnet *, mbuf *);
void if_nullstop(ifnet *, int);

inline constexpr std::uint16_t IF_LINK_QUEUE_EMPTY = 0xffff;
void if_link_detach(ifnet *); /* no more changes; waits for the one that is told */
void if_link_state_change_work(work *, void *);

void if_slowtimo_start(ifnet *);
void if_slowtimo_stop(ifnet *);
void if_slowtimo_work(work *, void *);
void if_deferred_start_fini(ifnet *);
