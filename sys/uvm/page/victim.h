/*
 * Who has to end when there is no memory, and none can be had back: the largest process of the user
 * who holds most. What the kernel keeps for a process counts as its own memory does.
 */
#pragma once

#include <cstddef>

struct filedesc;
struct lwp;

/*
 * Ends a process, unless the last one is still about to. False: there are only some that must not
 * end. Does not sleep.
 */
bool uvm_choose_victim();

/* Whether the caller is of the ordinary user who held most when that was looked at last. */
bool uvm_holds_most();
void uvm_find_greediest(); /* ten times a second at most, and less often if it takes long */

void uvm_tell_victim(const lwp *); /* on the console: its process has to end */

/*
 * What event queues and sockets keep for the programs that share a table of descriptors, in bytes.
 * Does not wait for whoever is changing the table.
 */
using descriptor_counter = std::size_t(filedesc *);
extern descriptor_counter *const memory_of_descriptors;
