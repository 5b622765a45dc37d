/* A program's memory in the kernel's address space, for as long as a device works on it. */
#pragma once

#include <cstddef>

struct buf;

extern "C" {
/*
 * The buffer's data, which uvm_vslock() has locked for the current thread, appear at an address
 * of the kernel; then the buffer has its old address again. EFAULT: not all of it is memory.
 */
int vmapbuf(buf *, std::size_t length);
void vunmapbuf(buf *, std::size_t length);
}
