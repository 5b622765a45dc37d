/* TCP's settings, below net.inet.tcp. Times are in slow ticks, but for `tcp_delack_ticks`. */
#pragma once

extern "C" {
extern int tcp_do_rfc1323; /* the next two at all */
extern int tcp_do_win_scale;
extern int tcp_do_timestamps;
extern int tcp_do_sack;
extern int tcp_do_ecn;
extern int tcp_ecn_maxretries; /* SYNs sent again that still ask for it */
extern int tcp_do_rfc1948;     /* initial sequence numbers depend on the addresses */

extern int tcp_sendspace;
extern int tcp_recvspace;
extern int tcp_do_autorcvbuf; /* buffers grow as they are needed */
extern int tcp_autorcvbuf_inc;
extern int tcp_autorcvbuf_max;
extern int tcp_do_autosndbuf;
extern int tcp_autosndbuf_inc;
extern int tcp_autosndbuf_max;

extern int tcp_mssdflt;
extern int tcp_mss_ifmtu; /* the size to advertise is that of the route's interface */

extern int tcp_init_win;       /* segments */
extern int tcp_init_win_local; /* to neighbours */
extern int tcp_cwm;            /* bound bursts, instead of starting slowly after a pause */
extern int tcp_cwm_burstsize;
extern int tcp_do_abc; /* the window grows by bytes acknowledged */
extern int tcp_abc_aggressive;

extern int tcp_ack_on_push;
extern int tcp_delack_ticks; /* clock ticks */
extern int tcp_keepinit;
extern int tcp_keepidle;
extern int tcp_keepintvl;
extern int tcp_keepcnt;

/* How long segments live: on this host, on the networks it is on, and elsewhere. */
extern int tcp_msl_enable;
extern int tcp_msl_loop;
extern int tcp_msl_local;
extern int tcp_msl_remote;
extern int tcp_msl_remote_threshold;
extern int tcp_rttlocal; /* whoever answers quickly is near */

extern int tcp_syn_cache_limit;
extern int tcp_syn_bucket_limit;
extern int tcp_sack_tp_maxholes;
extern int tcp_sack_globalmaxholes;
extern int tcp_sack_globalholes;

extern int tcp_rst_ppslim; /* a second, at most; negative: as many as there are */

extern int tcp_log_refused;
extern int tcp_do_loopback_cksum;

void tcp_usrreq_init();
}

/* Duplicate acknowledgements that mean a loss. */
inline constexpr int tcprexmtthresh = 3;
