/*
 * A SCSI host adapter for tests, with disks that do what a test tells them to. It attaches like
 * any other, and the kernel finds its disks.
 */
#pragma once

#include "dev/scsi/commands.h"
#include "dev/scsi/sd.h"

/* How a command ends instead of being carried out. */
struct scsi_outcome {
    scsipi_xfer_result error = XS_NOERROR;
    std::uint8_t status = SCSI_OK;
    std::uint8_t key = 0, asc = 0, ascq = 0; /* with XS_SENSE, and for a REQUEST SENSE later */
    int missing = 0;                         /* bytes that are not transferred */
};

struct scsi_target {
    scsipi_adapter adapter;
    scsipi_channel channel;
    device *self;

    int luns;
    bool removable;
    std::uint32_t sectors;
    std::uint32_t secsize;
    std::uint8_t *bytes; /* all units have the same */
    unsigned nonsense;   /* bytes of a thousand, in what it says of itself */

    int news;              /* unit attentions that come first */
    scsi_outcome fault;    /* of the commands from the n-th one on, */
    std::uint8_t fault_in; /* of this code; 0xff: any */
    int fault_after;
    int fault_times;
    bool holds; /* commands are not answered */
    bool gone;  /* all commands fail */
    scsipi_xfer *held;
    scsi_outcome last; /* for REQUEST SENSE */

    int count[256]; /* commands, by code */
    void (*hook)(scsi_target *, std::uint8_t code);

    void fail(scsi_outcome, std::uint8_t code = 0xff, int after = 0, int times = 1);
};

/* With so many units. Returns when the kernel has looked at all of them. */
scsi_target *create_scsi_target(std::uint32_t sectors, std::uint32_t secsize, int luns = 1,
                                bool removable = false, unsigned nonsense = 0);
void remove_scsi_target(scsi_target *);            /* like a plug that is pulled */
sd_softc *sd_of(const scsi_target *, int lun = 0); /* null: there is none */
