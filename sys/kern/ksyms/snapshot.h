/*
 * The symbols of all tables as one ELF file, in memory that programs can read and map. It is made
 * when somebody first asks for it, and again after the tables have changed; who has an old one
 * keeps it.
 */
#pragma once

#include "abi/types.h"

struct uvm_object;

struct ksyms_snapshot {
    std::uint64_t ks_refs; /* one of them is that of the current one */
    std::uint64_t ks_gen;
    uvm_object *ks_object;
    std::size_t ks_size;
    dev_t ks_dev;
    std::size_t ks_maxlen; /* of a name, with its NUL */
};

extern "C" {
int ksyms_snapshot_get(dev_t, ksyms_snapshot **); /* with a reference. ENXIO: no symbols; EINTR */
void ksyms_snapshot_release(ksyms_snapshot *);
}
