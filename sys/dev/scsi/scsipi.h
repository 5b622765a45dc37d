/*
 * The SCSI layer between the drivers of peripherals (disks) and those of host adapters.
 *
 * A command is a `scsipi_xfer`. A peripheral's driver allocates one on its peripheral; it waits
 * on the channel's queue until the adapter has a free slot, is handed to the adapter's request
 * operation, and comes back through scsipi_done(). Then it is requeued, or completed and freed.
 *
 * An adapter driver fills in a `scsipi_adapter` and a `scsipi_channel`, attaches a `scsibus`
 * with the channel as the argument, and from then on carries out commands.
 *
 * `chan_mtx` of the adapter, a spin mutex, guards every queue, counter and flag of its channels
 * and their peripherals. Operations of adapters and peripherals are called without it.
 */
#pragma once

#include "abi/types.h"
#include "kern/sync/condvar.h"
#include "kern/sync/mutex.h"
#include "kern/time/timer/callout.h"
#include "kern/time/timer/ratecheck.h"
#include "lib/libkern/byteorder.h"
#include "lib/libkern/list.h"

struct buf;
struct device;
struct lwp;
struct proc;
struct scsipi_adapter;
struct scsipi_channel;
struct scsipi_inquiry_pattern;
struct scsipi_opcodes;
struct scsipi_periph;
struct scsipi_xfer;

LOCK_KIND(scsi_lock); /* `chan_mtx` of whatever channel */

/* How a command ended, as the adapter saw it. */
enum scsipi_xfer_result : int {
    XS_NOERROR = 0,
    XS_SENSE = 1,      /* the sense data are there */
    XS_SHORTSENSE = 2, /* ATAPI's short form of them */
    XS_DRIVER_STUFFUP = 3,
    XS_RESOURCE_SHORTAGE = 4,
    XS_SELTIMEOUT = 5,
    XS_TIMEOUT = 6,
    XS_BUSY = 7,  /* the status byte says why */
    XS_RESET = 8, /* the bus was reset under it */
    XS_REQUEUE = 9,
};

/* `xs_control`: how a command is to be run. */
enum : unsigned {
    XS_CTL_NOSLEEP = 0x1,
    XS_CTL_POLL = 0x2,
    XS_CTL_DISCOVERY = 0x4,
    XS_CTL_ASYNC = 0x8,
    XS_CTL_USERCMD = 0x10,
    XS_CTL_SILENT = 0x20, /* print no errors */
    XS_CTL_IGNORE_NOT_READY = 0x40,
    XS_CTL_IGNORE_MEDIA_CHANGE = 0x80,
    XS_CTL_IGNORE_ILLEGAL_REQUEST = 0x100,
    XS_CTL_SILENT_NODEV = 0x200, /* silent when there is no medium */
    XS_CTL_DATA_IN = 0x1000,
    XS_CTL_DATA_OUT = 0x2000,
    XS_CTL_TARGET = 0x4000,
    XS_CTL_ESCAPE = 0x8000,
    XS_CTL_URGENT = 0x10000, /* recovery: ahead of all others */
    XS_CTL_SIMPLE_TAG = 0x20000,
    XS_CTL_ORDERED_TAG = 0x40000,
    XS_CTL_HEAD_TAG = 0x80000,
    XS_CTL_THAW_PERIPH = 0x100000,   /* once it is queued */
    XS_CTL_FREEZE_PERIPH = 0x200000, /* once it is done */
    XS_CTL_REQSENSE = 0x800000,
};

enum : unsigned { XS_STS_DONE = 0x1 }; /* `xs_status` */

/* SCSI's status and tag message bytes. */
enum : std::uint8_t {
    SCSI_OK = 0x00,
    SCSI_CHECK = 0x02,
    SCSI_QUEUE_FULL = 0x28,
    MSG_SIMPLE_Q_TAG = 0x20,
    MSG_HEAD_OF_Q_TAG = 0x21,
    MSG_ORDERED_Q_TAG = 0x22,
};

/* What a device says about a command that failed, in the fixed format. */
struct scsi_sense_data {
    std::uint8_t response_code; /* bit 7: `info` is valid */
    std::uint8_t segment;
    std::uint8_t flags; /* the low four bits are the sense key */
    be32 info;
    std::uint8_t extra_len; /* bytes that follow */
    be32 csi;
    std::uint8_t asc;
    std::uint8_t ascq;
    std::uint8_t fru;
    std::uint8_t sks[3];
    std::uint8_t extra_bytes[14];
};
static_assert(sizeof(scsi_sense_data) == 32);

struct scsipi_xfer {
    tailq_link<scsipi_xfer> channel_q; /* waiting for the adapter, or completed */
    tailq_link<scsipi_xfer> device_q;  /* all of the peripheral's */
    callout xs_callout;                /* the adapter may time the command with it */
    unsigned xs_control;
    volatile unsigned xs_status;
    scsipi_periph *xs_periph;
    int xs_retries; /* left */
    int xs_requeuecnt;
    int timeout; /* in milliseconds */
    std::uint8_t *cmd;
    int cmdlen;
    std::uint8_t *data;
    int datalen;
    int resid; /* bytes that were not transferred */
    scsipi_xfer_result error;
    buf *bp; /* which this serves, or null */
    scsi_sense_data sense;
    scsipi_xfer *xs_sensefor; /* the failed command whose sense data this one fetches */
    std::uint8_t status;
    std::uint8_t xs_tag_type;
    std::uint8_t xs_tag_id;
    alignas(4) std::uint8_t cmdstore[16];
};

/* `periph_flags` */
enum : unsigned {
    PERIPH_REMOVABLE = 0x1,
    PERIPH_MEDIA_LOADED = 0x2, /* and its parameters are known */
    PERIPH_QUEUE_NEXT = 0x4,   /* queued transfers come before the threads that wait */
    PERIPH_OPEN = 0x8,
    PERIPH_WAITDRAIN = 0x10, /* somebody waits for the last command to end */
    PERIPH_GROW_OPENINGS = 0x20,
    PERIPH_MODE_VALID = 0x40,
    PERIPH_RECOVERING = 0x80,
    PERIPH_RECOVERY_ACTIVE = 0x100,
    PERIPH_SENSE = 0x400, /* sense data are being fetched */
    PERIPH_UNTAG = 0x800, /* a command without a tag is outstanding */
};

/* `periph_cap`, and the modes of transfer. */
enum : unsigned {
    PERIPH_CAP_RELADR = 0x4,
    PERIPH_CAP_WIDE32 = 0x8,
    PERIPH_CAP_WIDE16 = 0x10,
    PERIPH_CAP_SYNC = 0x80,
    PERIPH_CAP_LINKCMDS = 0x100,
    PERIPH_CAP_TQING = 0x200,
    PERIPH_CAP_SFTRESET = 0x400,
    PERIPH_CAP_DT = 0x1000,
    PERIPH_CAP_QAS = 0x2000,
    PERIPH_CAP_IUS = 0x4000,
};

/* `periph_quirks`: what a device cannot do, or says wrongly. */
enum : unsigned {
    PQUIRK_NOSYNC = 0x2,
    PQUIRK_NOWIDE = 0x4,
    PQUIRK_NOTAG = 0x8,
    PQUIRK_NOLUNS = 0x10, /* look for no unit beyond this one */
    PQUIRK_FORCELUNS = 0x20,
    PQUIRK_NOSYNCCACHE = 0x100,
    PQUIRK_NOTUR = 0x1000,
    PQUIRK_NODOORLOCK = 0x2000,
    PQUIRK_ONLYBIG = 0x8000, /* no 6-byte reads, writes and mode commands */
    PQUIRK_NOBIGMODESENSE = 0x40000,
    PQUIRK_CAP_SYNC = 0x80000,
    PQUIRK_CAP_WIDE16 = 0x100000,
    PQUIRK_CAP_NODT = 0x200000,
    PQUIRK_START = 0x400000, /* does nothing before START UNIT */
    PQUIRK_NOFUA = 0x800000,
    PQUIRK_NOREPSUPPOPC = 0x1000000,
    PQUIRK_SHY = 0x2000000, /* may fall silent when asked what few systems ask */
};

/* What a peripheral's driver does for the layer. Each may be absent. */
struct scsipi_periphsw {
    int (*psw_error)(scsipi_xfer *); /* EJUSTRETURN: interpret the sense data as usual */
    void (*psw_start)(scsipi_periph *);
    int (*psw_async)(scsipi_periph *, void *, int event);
    void (*psw_done)(scsipi_xfer *, int error);
};

struct scsipi_periph {
    device *periph_dev; /* its driver's, once that has attached */
    scsipi_channel *periph_channel;
    list_link<scsipi_periph> periph_hash;
    const scsipi_periphsw *periph_switch;
    int periph_openings GUARDED_BY(scsi_lock); /* commands that may be outstanding */
    int periph_active GUARDED_BY(scsi_lock);   /* allocated, urgent ones not counted */
    int periph_sent GUARDED_BY(scsi_lock);     /* in the adapter's hands */
    int periph_waiting GUARDED_BY(scsi_lock);  /* threads, in turn with queued transfers */
    unsigned periph_mode;
    int periph_period;
    int periph_offset;
    std::uint8_t periph_type;
    unsigned periph_cap;
    unsigned periph_quirks;
    unsigned periph_flags WRITES_GUARDED_BY(scsi_lock);
    unsigned periph_dbflags;
    int periph_target;
    int periph_lun;
    int periph_version;
    int periph_qfreeze GUARDED_BY(scsi_lock); /* above 0: no command is handed out */
    scsipi_opcodes *periph_opcs;              /* how long its commands may take, or null */
    std::uint32_t periph_freetags[8] GUARDED_BY(scsi_lock);
    tailq<scsipi_xfer, &scsipi_xfer::device_q> periph_xferq GUARDED_BY(scsi_lock);
    callout periph_callout;
    /* The failed command that waits for its sense data. */
    scsipi_xfer *periph_xscheck GUARDED_BY(scsi_lock);
    kcondvar periph_cv;
    message_limit periph_complaints, periph_losses; /* of data that it was to write later */
};

/* Requests to an adapter, and their arguments. */
enum scsipi_adapter_req_t : int {
    ADAPTER_REQ_RUN_XFER = 0,       /* a scsipi_xfer; it ends with scsipi_done() */
    ADAPTER_REQ_GROW_RESOURCES = 1, /* null */
    ADAPTER_REQ_SET_XFER_MODE = 2,  /* a scsipi_xfer_mode */
};

struct scsipi_xfer_mode {
    int xm_target;
    unsigned xm_mode;
    int xm_period;
    int xm_offset;
};

struct scsipi_max_openings {
    int mo_target;
    int mo_lun; /* -1: all */
    int mo_openings;
};

enum scsipi_async_event_t : int {
    ASYNC_EVENT_MAX_OPENINGS = 0, /* a scsipi_max_openings */
    ASYNC_EVENT_XFER_MODE = 1,    /* a scsipi_xfer_mode */
    ASYNC_EVENT_RESET = 2,        /* null */
};

/* The dimensions of a disk. */
struct disk_parms {
    unsigned long heads;
    unsigned long cyls;
    unsigned long sectors; /* in a track */
    unsigned long blksize;
    unsigned long rot_rate;
    std::uint64_t disksize; /* in sectors */
    std::uint64_t disksize512;
};

enum : unsigned {
    SCSIPI_ADAPT_POLL_ONLY = 0x1,
    SCSIPI_ADAPT_MPSAFE = 0x2, /* called without the big kernel lock */
};

struct scsipi_adapter {
    device *adapt_dev;
    int adapt_nchannels;
    volatile unsigned adapt_refcnt;
    /* Free slots, where the channel does not count its own. */
    int adapt_openings GUARDED_BY(scsi_lock);
    int adapt_max_periph;
    unsigned adapt_flags;
    void (*adapt_request)(scsipi_channel *, scsipi_adapter_req_t, void *);
    void (*adapt_minphys)(buf *);
    /* From here on they may be absent. */
    int (*adapt_ioctl)(scsipi_channel *, unsigned long command, void *data, int flag, proc *);
    int (*adapt_enable)(device *, int on);
    int (*adapt_getgeom)(scsipi_periph *, disk_parms *, unsigned long sectors); /* 1: filled in */
    int (*adapt_accesschk)(scsipi_periph *, scsipi_inquiry_pattern *);          /* 1: refused */
    kmutex adapt_mtx;
    volatile unsigned adapt_running; /* channels that have attached */
};

enum : unsigned {
    SCSIPI_BUSTYPE_SCSI = 0, /* the low byte of `bustype_type` */
    SCSIPI_BUSTYPE_ATAPI = 1,
};

constexpr unsigned SCSIPI_BUSTYPE_TYPE(unsigned type)
{
    return type & 0xff;
}

struct scsipi_bustype {
    unsigned bustype_type; /* kind, and in the next byte 0 generic, 1 FC, 2 SAS, 3 USB */
    void (*bustype_cmd)(scsipi_xfer *);
    int (*bustype_interpret_sense)(scsipi_xfer *);
    void (*bustype_printaddr)(scsipi_periph *);
    void (*bustype_kill_pending)(scsipi_periph *);
    void (*bustype_async_event_xfer_mode)(scsipi_channel *, void *); /* or null */
};

enum : unsigned {
    SCSIPI_CHAN_OPENINGS = 0x1, /* counts its own openings */
    SCSIPI_CHAN_CANGROW = 0x2,
    SCSIPI_CHAN_NOSETTLE = 0x4, /* ready as soon as it attaches */
    SCSIPI_CHAN_TACTIVE = 0x8,  /* the completion thread runs */
};

/* `chan_tflags`: requests to the completion thread. */
enum : unsigned {
    SCSIPI_CHANT_SHUTDOWN = 0x1,
    SCSIPI_CHANT_CALLBACK = 0x2,
    SCSIPI_CHANT_KICK = 0x4,
    SCSIPI_CHANT_GROWRES = 0x8,
};

inline constexpr unsigned SCSIPI_CHAN_PERIPH_BUCKETS = 16;

struct scsipi_channel {
    const scsipi_bustype *chan_bustype;
    const char *chan_name;
    scsipi_adapter *chan_adapter;
    list<scsipi_periph, &scsipi_periph::periph_hash>
        chan_periphtab[SCSIPI_CHAN_PERIPH_BUCKETS] GUARDED_BY(scsi_lock);
    int chan_channel;
    unsigned chan_flags;
    int chan_openings GUARDED_BY(scsi_lock);
    int chan_max_periph;
    int chan_ntargets;
    int chan_nluns;
    int chan_id; /* the adapter's own target */
    unsigned chan_defquirks;
    lwp *chan_dthread; /* looks for devices */
    lwp *chan_thread;  /* completes what went wrong */
    unsigned chan_tflags GUARDED_BY(scsi_lock);
    int chan_qfreeze GUARDED_BY(scsi_lock);
    tailq<scsipi_xfer, &scsipi_xfer::channel_q> chan_queue GUARDED_BY(scsi_lock);
    tailq<scsipi_xfer, &scsipi_xfer::channel_q> chan_complete GUARDED_BY(scsi_lock);
    void (*chan_callback)(scsipi_channel *, void *);
    void *chan_callback_arg;
    void (*chan_init_cb)(scsipi_channel *, void *);
    void *chan_init_cb_arg;
    kcondvar chan_cv_comp;
    kcondvar chan_cv_thr;
    kcondvar chan_cv_xs;
};

inline kmutex *chan_mtx(const scsipi_channel *chan) RETURNS_LOCK(scsi_lock)
{
    return &chan->chan_adapter->adapt_mtx;
}

extern const scsipi_bustype scsi_bustype, scsi_fc_bustype, scsi_sas_bustype, scsi_usb_bustype;
extern const scsipi_periphsw scsi_probe_dev; /* while a device is being probed */

extern "C" {
void scsipi_init();
int scsipi_channel_init(scsipi_channel *);
void scsipi_channel_shutdown(scsipi_channel *);

scsipi_periph *scsipi_alloc_periph(unsigned flags); /* KM_SLEEP or KM_NOSLEEP */
void scsipi_free_periph(scsipi_periph *);
void scsipi_insert_periph(scsipi_channel *, scsipi_periph *);
void scsipi_remove_periph(scsipi_channel *, scsipi_periph *) REQUIRES(scsi_lock);
scsipi_periph *scsipi_lookup_periph(scsipi_channel *, int target, int lun);
scsipi_periph *scsipi_lookup_periph_locked(scsipi_channel *, int target, int lun)
    REQUIRES(scsi_lock);

/* Null: there is none without sleeping, or no memory. With `chan_mtx` if it must not sleep. */
scsipi_xfer *scsipi_get_xs(scsipi_periph *, unsigned control);
void scsipi_put_xs(scsipi_xfer *) REQUIRES(scsi_lock);
/* Waits unless it is asynchronous. */
int scsipi_execute_xs(scsipi_xfer *) LETS_GO(scsi_lock);
void scsipi_done(scsipi_xfer *); /* from the adapter, in any context */
int scsipi_complete(scsipi_xfer *);

/* Runs a command and waits for it. Time-outs are in milliseconds. */
int scsipi_command(scsipi_periph *, void *cmd, int cmdlen, std::uint8_t *data, int datalen,
                   int retries, int timeout, buf *, unsigned control);

/* While a count is above 0 no command is handed to the adapter. */
void scsipi_channel_freeze(scsipi_channel *, int count);
void scsipi_channel_thaw(scsipi_channel *, int count);
void scsipi_channel_timed_thaw(void *channel);
void scsipi_periph_freeze(scsipi_periph *, int count);
void scsipi_periph_thaw(scsipi_periph *, int count);
void scsipi_periph_freeze_locked(scsipi_periph *, int count) REQUIRES(scsi_lock);
void scsipi_periph_thaw_locked(scsipi_periph *, int count) REQUIRES(scsi_lock);
void scsipi_periph_timed_thaw(void *periph);

void scsipi_async_event(scsipi_channel *, scsipi_async_event_t, void *);
int scsipi_thread_call_callback(scsipi_channel *, void (*)(scsipi_channel *, void *), void *);
void scsipi_wait_drain(scsipi_periph *);
void scsipi_kill_pending(scsipi_periph *) LETS_GO(scsi_lock);
int scsipi_target_detach(scsipi_channel *, int target, int lun, int flags);
void scsipi_set_xfer_mode(scsipi_channel *, int target, int immediate);

int scsipi_adapter_addref(scsipi_adapter *);
void scsipi_adapter_delref(scsipi_adapter *);
void scsipi_adapter_minphys(scsipi_channel *, buf *);
void scsipi_adapter_request(scsipi_channel *, scsipi_adapter_req_t, void *);
int scsipi_adapter_ioctl(scsipi_channel *, unsigned long command, void *data, int flag, proc *);
int scsipi_adapter_enable(scsipi_adapter *, int on);

/* For adapters that attach a bus: config_found()'s print function. */
int scsiprint(void *channel, const char *parent);
}
