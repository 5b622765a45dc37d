/*
 * A wedge, as its own driver sees it.
 *
 * It is on its parent's list from the beginning, then in the registry, whose index is its unit,
 * and then a device. Transfers go to the parent through the vnode of its whole-disk partition,
 * which all open wedges of a disk share.
 *
 * Locks, in this order: the wedge's `dk_openlock`, the parent's `dk_rawlock`, the parent's
 * `dk_openlock`, `sc_sizelock`. `sc_iolock` guards the queue and the statistics. The registry's
 * lock is taken with none of them held.
 */
#pragma once

#include "dev/disk/disk.h"
#include "dev/disk/wedge.h"
#include "dev/switch/devsw.h"
#include "dev/tree/autoconf.h"
#include "kern/auth/cred.h"
#include "kern/sync/rwlock.h"
#include "kern/time/timer/callout.h"

struct bufq;

enum dkwedge_state : int {
    DKW_STATE_LARVAL = 0,
    DKW_STATE_RUNNING = 1,
    DKW_STATE_DYING = 2,
    DKW_STATE_DEAD = 666,
};

struct dkwedge_softc {
    device *sc_dev;
    cfdata sc_cfdata;
    char sc_wname[sizeof(dkwedge_info::wname)];
    dkwedge_state sc_state;
    disk *sc_parent;
    daddr_t sc_offset; /* on the parent, in its sectors */
    krwlock sc_sizelock;
    std::uint64_t sc_size GUARDED_BY(sc_sizelock); /* may grow */
    char sc_ptype[sizeof(dkwedge_info::ptype)];
    dev_t sc_pdev; /* the whole parent, as a block device */
    list_link<dkwedge_softc> sc_plink;
    disk sc_dk;
    bufq *sc_bufq;
    callout sc_restart;
    kmutex sc_iolock;
    bool sc_iostop GUARDED_BY(sc_iolock);
};

constexpr list_link<dkwedge_softc> &link_by(dkwedge_softc *wedge, wedge_link)
{
    return wedge->sc_plink;
}
constexpr const list_link<dkwedge_softc> &link_by(const dkwedge_softc *wedge, wedge_link)
{
    return wedge->sc_plink;
}

/* A reader of partition tables: creates the wedges that it finds, and answers 0 if it did. */
struct dkwedge_discovery_method {
    list_link<dkwedge_discovery_method> ddm_list;
    const char *ddm_name;
    int ddm_prio; /* lower ones first */
    int (*ddm_discover)(disk *, vnode *);
};

extern cfdriver dk_cd;
extern const bdevsw dk_bdevsw;
extern const cdevsw dk_cdevsw;
extern bool dkwedge_autodiscover;

extern "C" {
dkwedge_softc *dkwedge_lookup(dev_t); /* null: there is none */
std::uint64_t dkwedge_size(dkwedge_softc *);
void dkwedge_describe(dkwedge_softc *, dkwedge_info *);
void dkrestart(void *wedge);

int dk_open_parent(dev_t, int mode, vnode **);
void dk_close_parent(vnode *);
int dkwedge_read(disk *, vnode *, daddr_t, void *, std::size_t);
void dkwedge_discovery_init();
}
