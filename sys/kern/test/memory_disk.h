/*
 * A disk in memory, for tests: `tdisk0` and so on, with a driver like those of real disks. It
 * carries out transfers at once, or keeps them until it is told to go on.
 */
#pragma once

#include "dev/disk/driver.h"

struct memory_disk {
    dk_softc dk;
    std::uint8_t *bytes;
    std::size_t size;

    int refusals;       /* so many transfers are answered with EAGAIN */
    daddr_t bad_sector; /* cannot be read or written; -1: none */
    int writes_left;    /* writes until one fails; -1: none does */
    bool power_fails;   /* the write that fails, and all after it, are lost */
    bool holds;         /* transfers wait for let_go() */
    bool holds_async;   /* transfers that nobody waits for do */
    tailq<buf, &buf::b_actq> held;
    int most_held;

    int opened, closed; /* by the first and the last who has it open */
    int flushed;        /* how often somebody wanted a cache flushed */
    int held_flush;     /* this time he waits until the number changes */
    int started;
    daddr_t order[64]; /* where the first transfers began */

    dev_t number(int part) const; /* as a block device; its character device has the same one */
    void let_go();
};

memory_disk *create_memory_disk(std::int64_t sectors, std::uint32_t secsize);
void remove_memory_disk(memory_disk *);

/* One transfer of a partition, by the driver's strategy. The bytes moved, or a negative error. */
int transfer(memory_disk *, int part, unsigned direction, daddr_t block, void *, int length);
