/*
 * The bus of the devices on the chip. They stand in the platform switch's table, each with its
 * registers and its interrupt: a line of the CPU, or a source of the misc controller.
 */
#pragma once

#include "machine/bus_dma.h"
#include "machine/bus_space.h"

struct cfattach;
struct cfdata;
struct device;

struct arbus_attach_args {
    const char *aa_name;
    const bus_space_tag *aa_bst;    /* for registers of the processor's byte order */
    const bus_space_tag *aa_bst_le; /* for registers of the other byte order */
    bus_dma_tag *aa_dmat;
    bus_addr_t aa_addr;
    bus_size_t aa_size;
    int aa_cirq; /* -1: none */
    int aa_mirq;
};

extern cfattach arbus_ca;
extern const bus_space_tag arbus_mbst_le; /* `aa_bst_le` of all of them */

extern "C" {
const bus_space_tag *arbus_get_bus_space_tag();
bus_dma_tag *arbus_get_bus_dma_tag();

/* For drivers of one device each: it has the driver's name, and its registers can be mapped. */
int arbus_match_by_name(device *, cfdata *, void *aux);

/* Null: no memory. Without a line or a source there is a cookie, and nothing behind it. */
void *arbus_intr_establish(int cirq, int mirq, int (*)(void *), void *);
void arbus_intr_disestablish(void *);
}
