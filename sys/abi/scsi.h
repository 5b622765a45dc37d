/* Commands that programs send to SCSI devices by themselves. */
#pragma once

#include <cstdint>

enum : std::uint32_t {
    SCIOC_COMMAND = 0xc0605101,  /* scsi_request */
    SCIOC_DEBUG = 0x80045102,    /* int: what the kernel is to print */
    SCIOC_IDENTIFY = 0x40105104, /* scsi_address */
    SCIOC_OLD_IDENTIFY = 0x400c5104,
    SCIOC_RECONFIG = 0x20005105,
    SCIOC_DECONFIG = 0x20005106,
};

enum : std::uint32_t { /* `flags` of a request */
                       SCSI_REQUEST_READ = 0x1,
                       SCSI_REQUEST_WRITE = 0x2,
                       SCSI_REQUEST_ESCAPE = 0x10,
                       SCSI_REQUEST_TARGET = 0x20,
};

enum : std::uint8_t { /* `retsts`: how it ended */
                      SCSI_REQUEST_OK = 0,
                      SCSI_REQUEST_TIMEOUT = 1,
                      SCSI_REQUEST_BUSY = 2,
                      SCSI_REQUEST_SENSE = 3, /* the device says why in `sense` */
                      SCSI_REQUEST_UNKNOWN = 4,
};

struct scsi_request {
    std::uint32_t flags;
    std::uint32_t timeout; /* in milliseconds */
    std::uint8_t cmd[16];
    std::uint8_t cmdlen;
    std::uint8_t padding[3];
    std::uint32_t databuf; /* in the program's memory */
    std::uint32_t datalen;
    std::uint32_t datalen_used;
    std::uint8_t sense[48];
    std::uint8_t senselen;
    std::uint8_t senselen_used;
    std::uint8_t status; /* SCSI's */
    std::uint8_t retsts;
    std::uint32_t error;
};
static_assert(sizeof(scsi_request) == 96);

struct scsi_address {
    std::uint32_t type; /* 0: SCSI; 1: ATAPI, where the target is a drive */
    std::uint32_t bus;
    std::uint32_t target;
    std::uint32_t lun;
};
static_assert(sizeof(scsi_address) == 16);
