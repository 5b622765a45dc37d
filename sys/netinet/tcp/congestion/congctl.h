/*
 * Congestion control: how much may be on its way. Each connection uses one of several algorithms,
 * at first the one that the setting net.inet.tcp.congctl.selected names.
 */
#pragma once

#include "netinet/tcp/tcp_var.h"

struct tcp_congctl {
    /*
     * So many duplicate acknowledgements that something must be lost: send it again. True: the
     * acknowledgement is processed further.
     */
    bool (*fast_retransmit)(tcpcb *, tcp_seq ack);
    /* The retransmission timer ran out; if not for the first time, `t_timeouts` tells. */
    void (*slow_retransmit)(tcpcb *);
    /* Something new is acknowledged, which `snd_una` does not say yet: is the recovery over? */
    void (*fast_retransmit_newack)(tcpcb *, tcp_seq ack);
    void (*newack)(tcpcb *, tcp_seq ack); /* the same, later: may there be more on its way? */
    void (*congestion_exp)(tcpcb *);      /* a router was nearly full */
};

inline constexpr int TCPCC_MAXLEN = 12; /* of a name, with its end */

extern "C" {
extern const tcp_congctl tcp_reno_ctl;
extern const tcp_congctl tcp_newreno_ctl;
extern const tcp_congctl tcp_cubic_ctl;

extern char tcp_congctl_global_name[TCPCC_MAXLEN];
extern char tcp_congctl_avail[10 * TCPCC_MAXLEN]; /* all names */

void tcp_congctl_init();
int tcp_congctl_register(const char *name, const tcp_congctl *); /* EEXIST */
int tcp_congctl_unregister(const char *name);                    /* ENOENT, EBUSY */
/* For a connection, or, with null, for all new ones. EINVAL. */
int tcp_congctl_select(tcpcb *, const char *name);
void tcp_congctl_release(tcpcb *);
const char *tcp_congctl_bystruct(const tcp_congctl *);
}
