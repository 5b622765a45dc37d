/*
 * The media of an interface: what kinds of cable, speed and duplex its hardware can run. A driver
 * embeds an ifmedia, adds what there is, and passes IFIOC_SETMEDIA and IFIOC_GETMEDIA on to
 * ifmedia_ioctl().
 *
 * A set is guarded by the driver's mutex, or by one of its own, which may be taken again on the
 * same CPU: the driver's functions are called with it held.
 */
#pragma once

#include "kern/sync/mutex.h"
#include "lib/libkern/list.h"
#include <cstdint>

struct if_media_request;
struct ifnet;
struct ifreq;

/* A media word. */
enum : int {
    IFM_SUBTYPE_MASK = 0x1f, /* what medium */
    IFM_TYPE_MASK = 0xe0,    /* of what kind of link */
    IFM_ETH_XTYPE = 0xe000,  /* more of the subtype, where the type is IFM_ETHER */
    IFM_INST_SHIFT = 28,     /* which of several connectors */
    IFM_INST_ANY = -1,

    IFM_ETHER = 0x20,
    IFM_NONE = 2, /* a subtype: none */
};

struct ifmedia_entry {
    tailq_link<ifmedia_entry> ifm_list;
    int ifme_word;
    int ifme_data; /* these two are the driver's */
    void *ifme_aux;
};
static_assert(sizeof(void *) != 4 || sizeof(ifmedia_entry) == 20);

struct ifmedia {
    kmutex *ifm_mtx;
    int ifm_dontcare;                 /* bits of a word that need not match */
    int ifm_word GUARDED_BY(ifm_mtx); /* what was asked for last */
    ifmedia_entry *ifm_current GUARDED_BY(ifm_mtx);
    tailq<ifmedia_entry, &ifmedia_entry::ifm_list> ifm_entries GUARDED_BY(ifm_mtx);
    int (*ifm_change_cb)(ifnet *);
    void (*ifm_status_cb)(ifnet *, if_media_request *); /* fills in status and active medium */
    std::uintptr_t ifm_legacy; /* who holds the set's own mutex; 0: it is the driver's */
};

/* `ifm_legacy`: free, or the CPU that holds it and how many times more than once. */
enum : std::uintptr_t {
    IFM_L_OWNLOCK = 1,
    IFM_L_COUNT_MASK = 3,
    IFM_L_CPU_MASK = ~std::uintptr_t{3},
};

extern "C" {
void ifmedia_init(ifmedia *, int dontcare, int (*change)(ifnet *),
                  void (*status)(ifnet *, if_media_request *));
void ifmedia_init_with_lock(ifmedia *, int dontcare, int (*change)(ifnet *),
                            void (*status)(ifnet *, if_media_request *), kmutex *);
void ifmedia_fini(ifmedia *);

void ifmedia_add(ifmedia *, int word, int data, void *aux);
void ifmedia_list_add(ifmedia *, const ifmedia_entry *, int count);
void ifmedia_delete_instance(ifmedia *, int instance); /* IFM_INST_ANY: all */
void ifmedia_removeall(ifmedia *);

ifmedia_entry *ifmedia_match(ifmedia *, int word, int dontcare); /* null: none */
void ifmedia_set(ifmedia *, int word); /* choose, without telling the driver */
int ifmedia_change(ifmedia *, ifnet *);
int ifmedia_ioctl(ifnet *ifp, ifreq *, ifmedia *, unsigned long command)
    LETS_GO(ifp->if_ioctl_lock);

std::uint64_t ifmedia_baudrate(int word); /* bits a second; 0: unknown */

void ifmedia_lock_for_legacy(ifmedia *ifm) ACQUIRES(ifm->ifm_mtx);
void ifmedia_unlock_for_legacy(ifmedia *ifm) RELEASES(ifm->ifm_mtx);
}
