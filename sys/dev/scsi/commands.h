/*
 * Commands that all kinds of devices know, and what devices answer to them. Results are error
 * numbers; the last argument is that of scsipi_command().
 */
#pragma once

#include "dev/scsi/scsipi.h"
#include <array>

/* INQUIRY: who a device is. Its texts are filled up with blanks, not terminated. */
struct scsipi_inquiry_data {
    std::uint8_t device; /* the upper three bits tell whether there is one */
    std::uint8_t dev_qual2;
    std::uint8_t version;
    std::uint8_t response_format;
    std::uint8_t additional_length;
    std::uint8_t flags1;
    std::uint8_t flags2;
    std::uint8_t flags3;
    char vendor[8];
    char product[16];
    char revision[4];
    std::uint8_t vendor_specific[20];
    std::uint8_t flags4;
    std::uint8_t reserved;
    std::uint8_t version_descriptor[8][2];
};
static_assert(sizeof(scsipi_inquiry_data) == 74);

enum : std::uint8_t {
    SID_TYPE = 0x1f,
    SID_REMOVABLE = 0x80, /* `dev_qual2` */

    T_DIRECT = 0,
    T_PROCESSOR = 3,
    T_CDROM = 5,
    T_OPTICAL = 7,
    T_SIMPLE_DIRECT = 14,
    T_NODEVICE = 31,
};

/* What drivers and the list of quirks look at. Empty texts fit everything. */
struct scsipi_inquiry_pattern {
    std::uint8_t type;
    bool removable;
    const char *vendor;
    const char *product;
    const char *revision;
};

/* Sense keys. */
enum : std::uint8_t {
    SKEY_NO_SENSE = 0x0,
    SKEY_RECOVERED_ERROR = 0x1,
    SKEY_NOT_READY = 0x2,
    SKEY_MEDIUM_ERROR = 0x3,
    SKEY_ILLEGAL_REQUEST = 0x5,
    SKEY_UNIT_ATTENTION = 0x6,
    SKEY_DATA_PROTECT = 0x7,
    SKEY_BLANK_CHECK = 0x8,
    SKEY_ABORTED_COMMAND = 0xb,
    SKEY_EQUAL = 0xc,
    SKEY_VOLUME_OVERFLOW = 0xd,
};

inline std::uint8_t sense_key(const scsi_sense_data &sense)
{
    return sense.flags & 0xf;
}
inline bool sense_is(const scsi_sense_data &sense, std::uint8_t asc, std::uint8_t ascq)
{
    return sense.asc == asc && sense.ascq == ascq;
}
/* Or it is in an old format, with the response code as all that it says. */
inline bool sense_has_key(const scsi_sense_data &sense)
{
    const unsigned code = sense.response_code & 0x7f;
    return code == 0x70 || code == 0x71;
}

enum : int {
    SPAMR_ALLOW = 0, /* the removal of the medium */
    SPAMR_PREVENT = 1,

    SSS_STOP = 0,
    SSS_START = 1,
    SSS_LOEJ = 2, /* with the medium, too */
};

enum : std::uint8_t {
    SMS_DBD = 0x08, /* MODE SENSE without block descriptors */
    SMS_PF = 0x10,  /* MODE SELECT: pages in the usual format, */
    SMS_SP = 0x01,  /* which outlast power */
};

using scsi_sense_printer = int(scsipi_xfer *, int verbosity);
using scsi_sense_data_printer = void(const scsi_sense_data *, int verbosity);

extern "C" {
int scsipi_test_unit_ready(scsipi_periph *, unsigned control);
int scsipi_inquire(scsipi_periph *, scsipi_inquiry_data *, unsigned control);
int scsipi_prevent(scsipi_periph *, int what, unsigned control);
int scsipi_start(scsipi_periph *, int what, unsigned control);
int scsipi_mode_sense(scsipi_periph *, int byte2, int page, void *, int length, unsigned control,
                      int retries, int timeout);
int scsipi_mode_sense_big(scsipi_periph *, int byte2, int page, void *, int length,
                          unsigned control, int retries, int timeout);
int scsipi_mode_select(scsipi_periph *, int byte2, void *, int length, unsigned control,
                       int retries, int timeout);
int scsipi_mode_select_big(scsipi_periph *, int byte2, void *, int length, unsigned control,
                           int retries, int timeout);
void scsipi_get_opcodeinfo(scsipi_periph *); /* how long its commands may take */

/* What the sense data mean: an error number, 0, or ERESTART. */
int scsipi_interpret_sense(scsipi_xfer *);

/* The row that says most about the device, or null; the priority is 0 then. */
const void *scsipi_inqmatch(const scsipi_inquiry_pattern *, const void *table, int rows,
                            std::size_t row_size, int *priority);

/* Whoever knows all codes by name can be put in their place. 0: it has printed nothing. */
extern scsi_sense_printer *scsipi_print_sense;
extern scsi_sense_data_printer *scsipi_print_sense_data;
void scsipi_print_cdb(const std::uint8_t *command);
}
