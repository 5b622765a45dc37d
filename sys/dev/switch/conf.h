/*
 * What a kernel image is configured with: its drivers and the table of devices that it expects.
 * Each board brings these lists along (arch/velmora/conf).
 */
#pragma once

#include "dev/tree/autoconf.h"

/* The ways in which one driver attaches; the list ends with null. */
struct cfattachinit_entry {
    const char *cfai_name; /* null: the end */
    cfattach *const *cfai_list;
};

/* Drivers without hardware, which start-up attaches. */
struct pdevinit_entry {
    void (*pdev_attach)(int count); /* null: the end */
    int pdev_count;
};

extern cfdata board_cfdata[];
extern const std::int16_t cfroots[]; /* entries of it that are roots; -1 ends them */
extern cfdriver *const cfdriver_list_initial[];
extern const cfattachinit_entry cfattachinit[];
extern const pdevinit_entry pdevinit[];

/* Do something for each record of a list, or for none: an error undoes what was done. */
int frob_cfdrivervec(cfdriver *const *, int (*)(cfdriver *), int (*undo)(cfdriver *),
                     const char *style, bool fatal);
int frob_cfattachvec(const cfattachinit_entry *, int (*)(const char *, cfattach *),
                     int (*undo)(const char *, cfattach *), const char *style, bool fatal);

extern "C" {
/* Drivers, attachments and entries that come and go as one, rescanning the buses there are. */
int config_init_component(cfdriver *const *, const cfattachinit_entry *, cfdata *);
int config_fini_component(cfdriver *const *, const cfattachinit_entry *, cfdata *);
int config_cfdata_attach(cfdata *, bool scannow);
int config_cfdata_detach(cfdata *);
}
