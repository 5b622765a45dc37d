/*
 * The buffer cache's windows: parts of files, mapped into the kernel, through which data is
 * copied from and to the files' own pages.
 *
 * A window shows one aligned part of one object. It is free (without an object), in use, or
 * cached: released, but still mapped, so that who comes back to the same data finds it without
 * a fault. The window that was released the longest time ago is taken for another part.
 */
#pragma once

#include "uvm/object/object.h"

struct uio;

/* What is done with a window. Other bits mean nothing here. */
enum : int {
    UBC_READ = 0x1,
    UBC_WRITE = 0x2,
    UBC_BUSYPAGES = 0x4,   /* whole pages are overwritten: their contents need not be read */
    UBC_DROPMAP = 0x10,    /* forget the window afterwards */
    UBC_STOPONERR = 0x100, /* ubc_uiomove(): leave the rest alone after an error */
};

extern "C" {
extern const uvm_pagerops ubc_pager;
extern int ubc_nwins;
extern int ubc_winshift; /* a window's size, as a power of two */

void ubc_init();
void ubc_purge(uvm_object *); /* forget the windows of an object that goes */
bool ubc_is_window(vaddr_t);  /* nobody but its user may touch one */

/*
 * The address at which an offset can be used until the window is released, up to the end of the
 * window at most. With UBC_BUSYPAGES the pages come along, as many as the array holds.
 */
vaddr_t ubc_alloc(uvm_object *, voff_t, vsize_t *length, int advice, int flags, vm_page **,
                  int *npages);
void ubc_release(vaddr_t, int flags, vm_page **, int npages);

/*
 * Copy between a request and the part of the object that its offset names. Nobody waits for a page
 * of a program here: EFAULT with `uio_missing`, as of uiomove_under_lock().
 */
int ubc_uiomove(uvm_object *, uio *, vsize_t length, int advice, int flags);
/* An error: the page could not be had, and was left as it is. */
int ubc_zerorange(uvm_object *, voff_t, vsize_t length, int flags);
}
