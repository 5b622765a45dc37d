/* What memory is used for, summed up and reported. */
#pragma once

#include "abi/uvmexp.h"

/* Pages in use; program text does not count as file. */
struct uvm_page_kinds {
    std::int64_t anon;
    std::int64_t file;
    std::int64_t exec;
};

extern "C" {
void uvm_update_uvmexp(); /* copy the counters into it */
void uvm_fill_uvmexp_sysctl(uvmexp_sysctl *);
void uvmexp_print(void (*print)(const char *, ...));
}

uvm_page_kinds uvm_count_kinds(); /* as of the last cpu_count_sync() */
