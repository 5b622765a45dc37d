/* What the files of the SCSI layer call of each other. */
#pragma once

#include "dev/scsi/scsipi.h"

struct opinfo {
    std::uint32_t ti_timeout; /* in seconds */
    bool ti_valid;            /* the device knows the command */
};

struct scsipi_opcodes {
    opinfo opcode_info[256];
};

extern "C" {
void scsipi_run_queue(scsipi_channel *);
/* EAGAIN: it polls, and others wait. */
int scsipi_enqueue(scsipi_xfer *) REQUIRES(scsi_lock);
void scsipi_completion_thread(void *channel);

/*
 * With `chan_mtx`: the transfer ends now with this result, wherever it is. Whoever waits for it
 * is told, or else the completion thread.
 */
void scsipi_end_xs(scsipi_xfer *, scsipi_xfer_result) REQUIRES(scsi_lock);

/* Of a program's command: that the medium is another one, the device tells nobody else. */
void scsipi_note_news(const scsipi_xfer *);

void scsipi_printaddr(scsipi_periph *); /* begins a message about a device */
void scsipi_free_opcodeinfo(scsipi_periph *);
}

inline scsipi_channel *channel_of(const scsipi_xfer *xs)
{
    return xs->xs_periph->periph_channel;
}

/* Free slots for commands, which some channels count for themselves. */
inline int &openings_of(scsipi_channel *chan) REQUIRES(scsi_lock)
{
    return chan->chan_flags & SCSIPI_CHAN_OPENINGS ? chan->chan_openings
                                                   : chan->chan_adapter->adapt_openings;
}
