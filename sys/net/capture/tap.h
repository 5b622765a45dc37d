/*
 * Where interfaces show their packets to whoever captures them. An interface says once what its
 * packets look like (bpf_attach); `if_bpf` is null as long as nobody looks.
 *
 * All of it goes through the table `bpf_ops`, which is replaced when there is packet capture.
 */
#pragma once

#include "net/interface/if.h"

/* What captured packets begin with. */
enum : int {
    DLT_NULL = 0, /* nothing, or the address family in 4 bytes */
    DLT_EN10MB = 1,
    DLT_RAW = 12, /* the network header */
};

/* Which way a packet goes. */
enum : unsigned {
    BPF_D_IN = 0,
    BPF_D_OUT = 2,
};

struct bpf_ops {
    void (*bpf_attach)(ifnet *, int dlt, unsigned header_length, bpf_if **);
    void (*bpf_detach)(ifnet *);
    void (*bpf_change_type)(ifnet *, int dlt, unsigned header_length);
    void (*bpf_mtap)(bpf_if *, mbuf *, unsigned direction);
    /* With something in front: any header, or the family of its address. */
    void (*bpf_mtap2)(bpf_if *, void *header, unsigned length, mbuf *, unsigned direction);
    void (*bpf_mtap_af)(bpf_if *, std::uint32_t family, mbuf *, unsigned direction);
    void (*bpf_mtap_sl_in)(bpf_if *, std::uint8_t *header, mbuf **);
    void (*bpf_mtap_sl_out)(bpf_if *, std::uint8_t *header, mbuf *);
    /* For drivers that receive in interrupts. */
    void (*bpf_mtap_softint_init)(ifnet *);
    void (*bpf_mtap_softint)(ifnet *, mbuf *);
    int (*bpf_register_track_event)(bpf_if **, void (*)(bpf_if *, ifnet *, int dlt, int event));
    int (*bpf_deregister_track_event)(bpf_if **, void (*)(bpf_if *, ifnet *, int dlt, int event));
};

extern "C" {
extern const struct bpf_ops *bpf_ops;

void bpf_setops(); /* before there are interfaces */
}

inline void bpf_attach(ifnet *ifp, int dlt, unsigned header_length)
{
    bpf_ops->bpf_attach(ifp, dlt, header_length, &ifp->if_bpf);
}

inline void bpf_detach(ifnet *ifp)
{
    bpf_ops->bpf_detach(ifp);
}
