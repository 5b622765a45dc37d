/*
 * Long reads without copying: a program's buffer gets the pages of the file themselves, on loan.
 *
 * That is for whole pages of private memory that the program has used before. What it had there is
 * freed, and its anon borrows the file's page. Whoever writes first, to the buffer or to the file,
 * gets a copy then (see loan.h), which costs more than to copy at once: so the next reads do that.
 * An object's page is lent to one anon at most.
 */
#pragma once

#include "kern/base/user_ptr.h"

struct uvm_object;

extern "C" {
/*
 * For a buffer of the current process, with the object not locked: lend it the object's pages, and
 * copy those that cannot be lent. Both begin with a page. Nothing is waited for. Returns how much
 * of the buffer, from its start on, is done; nothing is, unless all of the length is in memory. Up
 * to MAXPHYS.
 */
vsize_t uvm_lend(uvm_object *, std::uint32_t offset, user_ptr<void> buffer, vsize_t length);
}
