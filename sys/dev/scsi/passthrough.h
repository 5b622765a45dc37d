/* Commands that programs send to a device by themselves. */
#pragma once

#include "dev/scsi/scsipi.h"

extern "C" {
int scsipi_do_ioctl(scsipi_periph *, dev_t, unsigned long command, void *data, int flags, lwp *);
void scsipi_user_done(scsipi_xfer *); /* one of them has ended */
}
