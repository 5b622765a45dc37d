/*
 * Ties an inquiry pattern to the quirks of matching devices.
 */
#pragma once

#include "dev/scsi/commands.h"

struct scsi_quirk_inquiry_pattern {
    scsipi_inquiry_pattern pattern;
    unsigned quirks;
};

unsigned scsi_quirks_of(const scsipi_inquiry_pattern *);
