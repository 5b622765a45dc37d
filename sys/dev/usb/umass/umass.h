/*
 * USB mass storage: SCSI commands over USB.
 *
 * A command goes through stages, each a transfer whose end begins the next one: the command, its
 * data, its status. What goes wrong leads to clearing a halt, or to a reset of the device; in the
 * end the caller's function is called once, with how it went. There is one command at a time.
 */
#pragma once

#include "dev/usb/device/device.h"
#include "kern/time/timer/ratecheck.h"

struct umass_scsipi_softc;
struct umass_softc;

enum umass_wire : std::uint8_t { /* how commands travel; 0: as the interface says */
                                 UMASS_WPROTO_UNSPEC = 0,
                                 UMASS_WPROTO_BBB = 1, /* Bulk-Only */
                                 UMASS_WPROTO_CBI = 2, /* the command as a request, and no status */
                                 UMASS_WPROTO_CBI_I =
                                     3, /* with a status over an interrupt endpoint */
};

enum umass_command_set : std::uint8_t {
    UMASS_CPROTO_UNSPEC = 0,
    UMASS_CPROTO_SCSI = 1,
    UMASS_CPROTO_ATAPI = 2,
    UMASS_CPROTO_UFI = 3,
    UMASS_CPROTO_RBC = 4,
    UMASS_CPROTO_ISD_ATA = 5,
};

enum : unsigned { /* `sc_quirks` */
                  UMASS_QUIRK_WRONG_CSWSIG = 0x1,
                  UMASS_QUIRK_WRONG_CSWTAG = 0x2,
                  UMASS_QUIRK_RBC_PAD_TO_12 = 0x4,
                  UMASS_QUIRK_NOGETMAXLUN = 0x8,
                  UMASS_QUIRK_FALSE_RESIDUE = 0x10, /* found out by itself */
};

enum umass_direction : std::uint8_t { DIR_NONE = 0, DIR_IN = 1, DIR_OUT = 2 };

enum umass_status : int {
    STATUS_CMD_OK = 0,
    STATUS_CMD_UNKNOWN = 1, /* sense data tell */
    STATUS_CMD_FAILED = 2,
    STATUS_WIRE_FAILED = 3, /* the device was reset */
    STATUS_ABORTED = 4,
};

using umass_callback = void (*)(umass_softc *, void *argument, int residue, umass_status);

struct umass_command {
    int lun;
    const std::uint8_t *cmd;
    int cmdlen;
    void *data;
    int datalen;
    umass_direction dir;
    unsigned timeout; /* in milliseconds */
    umass_callback callback;
    void *argument;
};

enum : unsigned { UMASS_BULKIN = 0, UMASS_BULKOUT = 1, UMASS_INTRIN = 2, UMASS_NEP = 3 };

/* `sc_xfer`. The first three serve both transports. */
enum : unsigned {
    XFER_COMMAND = 0,
    XFER_DATA_IN = 1,
    XFER_DATA_OUT = 2,

    XFER_BBB_DCLEAR = 3,
    XFER_BBB_CSW1 = 4,
    XFER_BBB_CSW2 = 5,
    XFER_BBB_SCLEAR = 6,
    XFER_BBB_RESET1 = 7,
    XFER_BBB_RESET2 = 8,
    XFER_BBB_RESET3 = 9,

    XFER_CBI_STATUS = 3,
    XFER_CBI_DCLEAR = 4,
    XFER_CBI_SCLEAR = 5,
    XFER_CBI_RESET1 = 6,
    XFER_CBI_RESET2 = 7,
    XFER_CBI_RESET3 = 8,

    XFER_NR = 10,
};

enum umass_state : std::uint8_t {
    TSTATE_IDLE,
    TSTATE_BBB_COMMAND,
    TSTATE_BBB_DATA,
    TSTATE_BBB_DCLEAR, /* the data's endpoint is halted */
    TSTATE_BBB_STATUS1,
    TSTATE_BBB_SCLEAR, /* that of the status is */
    TSTATE_BBB_STATUS2,
    TSTATE_BBB_RESET1, /* the device, */
    TSTATE_BBB_RESET2, /* and both endpoints */
    TSTATE_BBB_RESET3,
    TSTATE_CBI_COMMAND,
    TSTATE_CBI_DATA,
    TSTATE_CBI_STATUS,
    TSTATE_CBI_DCLEAR,
    TSTATE_CBI_SCLEAR,
    TSTATE_CBI_RESET1,
    TSTATE_CBI_RESET2,
    TSTATE_CBI_RESET3,
};

struct umass_bbb_cbw {
    le32 dCBWSignature;
    le32 dCBWTag;
    le32 dCBWDataTransferLength;
    std::uint8_t bCBWFlags;
    std::uint8_t bCBWLUN;
    std::uint8_t bCBWCBLength;
    std::uint8_t CBWCB[16];
};
static_assert(sizeof(umass_bbb_cbw) == 31);
inline constexpr std::uint32_t CBWSIGNATURE = 0x43425355;

struct umass_bbb_csw {
    le32 dCSWSignature;
    le32 dCSWTag;
    le32 dCSWDataResidue;
    std::uint8_t bCSWStatus;
};
static_assert(sizeof(umass_bbb_csw) == 13);
inline constexpr std::uint32_t CSWSIGNATURE = 0x53425355;
inline constexpr std::uint32_t CSWSIGNATURE_ODD = 0x55425355;
enum : std::uint8_t { CSWSTATUS_GOOD = 0, CSWSTATUS_FAILED = 1, CSWSTATUS_PHASE = 2 };

inline constexpr int UMASS_MAX_TRANSFER_SIZE = 65536;
inline constexpr int UMASS_CBI_COMMAND_SIZE = 12;

struct umass_wire_methods {
    void (*wire_xfer)(umass_softc *, const umass_command &);
    void (*wire_reset)(umass_softc *, umass_status); /* and report that */
    usbd_callback wire_state;                        /* a transfer has ended */
};
extern const umass_wire_methods umass_bbb_methods, umass_cbi_methods;

struct umass_softc {
    device *sc_dev;
    usbd_device *sc_udev;
    usbd_interface *sc_iface;
    int sc_ifaceno;
    std::uint8_t sc_epaddr[UMASS_NEP];
    usbd_pipe *sc_pipe[UMASS_NEP];
    const umass_wire_methods *sc_methods;
    kmutex sc_lock GUARDS("the command that is polled");
    umass_wire sc_wire;
    umass_command_set sc_cmd;
    unsigned sc_quirks;
    unsigned sc_busquirks;
    std::uint8_t sc_maxlun;
    volatile bool sc_dying;
    bool sc_announced; /* by an event, which another one follows */
    bool sc_sense;     /* the command asks for sense data */
    message_limit sc_complaints;

    umass_bbb_cbw cbw;
    umass_bbb_csw csw;
    std::uint8_t cbi_reset_cmd[UMASS_CBI_COMMAND_SIZE];
    std::uint8_t sbl[2]; /* the status of CBI */
    usbd_xfer *sc_xfer[XFER_NR];
    usb_task sc_restart; /* resets the port of a device that hears nothing else */

    umass_direction transfer_dir;
    void *transfer_data;
    int transfer_datalen;
    int transfer_actlen;
    umass_callback transfer_cb;
    void *transfer_priv;
    umass_status transfer_status;
    umass_state transfer_state;
    unsigned timeout;

    umass_scsipi_softc *bus; /* null: there is none */
};

/* Stages, for the transports. What cannot be started leads to a reset. */
void umass_begin(umass_softc *, const umass_command &, umass_state first);
void umass_end(umass_softc *, int residue, umass_status);
void umass_reset(umass_softc *);

/* About the device, which decides how often there is a reason: not all of it appears. */
void umass_complain(umass_softc *, const char *format, ...) __attribute__((format(printf, 2, 3)));
/* Whether the end of a transfer is the end of the command: it was aborted, or the device goes. */
bool umass_ends_early(umass_softc *, usbd_status);
void umass_prepare_data(umass_softc *); /* copy what is written to the transfer's own memory */
void umass_transfer_data(umass_softc *, umass_state);
void umass_take_data(umass_softc *, usbd_xfer *); /* note what moved, and copy it */
bool umass_setup_transfer(umass_softc *, unsigned which, void *buffer, int length, unsigned flags);
bool umass_request(umass_softc *, unsigned which, const usb_device_request &);
void umass_clear_endpoint_stall(umass_softc *, unsigned endpoint, unsigned which);
/* After a request to reset itself. True: the device did not hear it, and starts again. */
bool umass_restarts(umass_softc *, usbd_status);
void umass_restart_task(void *softc);

/* The SCSI bus on top. */
int umass_scsi_attach(umass_softc *);
int umass_scsi_detach(umass_softc *, int flags);
void umass_scsi_childdet(umass_softc *, device *child);
