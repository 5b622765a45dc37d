/*
 * Who has to end when there is no memory, and none can be had back: the process that holds most.
 * What the kernel keeps for it counts as its own memory does.
 */
#pragma once

#include <cstddef>

struct filedesc;
struct lwp;

enum class victim {
    none,    /* there are only processes that must not end */
    another, /* one that has been told to end, now or a short while ago, or soon will be */
    current,
};

/* Sends SIGKILL to another process, but leaves it to the current one to end. Does not sleep. */
victim uvm_choose_victim();

void uvm_tell_victim(const lwp *); /* on the console: its process has to end */

/*
 * What event queues and sockets keep for the programs that share a table of descriptors, in bytes.
 * Does not wait for whoever is changing the table.
 */
using descriptor_counter = std::size_t(filedesc *);
extern descriptor_counter *const memory_of_descriptors;
