/*
 * `scsibus`: one channel of a host adapter, as a device. It looks for what is connected, and
 * attaches a driver to each. Buses are searched one after the other, in the order in which they
 * attached, so that disks have the same numbers after each start.
 */
#pragma once

#include "dev/scsi/commands.h"
#include "dev/switch/devsw.h"
#include "dev/tree/autoconf.h"

struct modinfo;

/* What a peripheral's driver is offered. */
struct scsipibus_attach_args {
    scsipi_periph *sa_periph;
    scsipi_inquiry_pattern sa_inqbuf;
    const scsipi_inquiry_data *sa_inqptr;
    std::uint8_t scsi_version;
};

/* The locators of a child. */
enum : int {
    SCSIBUSCF_TARGET = 0,
    SCSIBUSCF_LUN = 1,
};

struct scsibus_softc {
    device *sc_dev;
    scsipi_channel *sc_channel;
    /* Held by who attaches devices, or detaches them on request. */
    kmutex sc_search_lock GUARDS("the devices on the bus");
    unsigned sc_flags;
    bool sc_dying; /* nobody opens the control device any more */
};

extern const modinfo scsi_subr_modinfo;
extern cfattach scsibus_ca;
extern cfdriver scsibus_cd;
extern const cdevsw scsibus_cdevsw;

extern "C" {
int scsi_probe_bus(scsibus_softc *, int target, int lun); /* -1: all */
int scsibusprint(void *arguments, const char *parent);

void scsi_print_addr(scsipi_periph *);
const char *scsipi_dtype(int type);
}
