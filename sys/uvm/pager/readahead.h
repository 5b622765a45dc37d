/* Reading files before they are asked for. */
#pragma once

#include "uvm/object/object.h"

/* How an object has been read: a window that grows while reads stay in it. */
struct uvm_ractx;

extern "C" {
void uvm_ra_init();
uvm_ractx *uvm_ra_allocctx(); /* null: no memory */
void uvm_ra_freectx(uvm_ractx *);
/* A part is being read, maybe to be changed: begin to read what will be wanted next. */
void uvm_ra_request(uvm_ractx *, int advice, uvm_object *uobj, voff_t, std::size_t, bool changes)
    LETS_GO(uobj->vmobjlock);

/* Begin to read a part of an object, at most 1 MiB of it. Always 0. */
int uvm_readahead(uvm_object *, voff_t offset, std::size_t size);
}
