/* The pager of files: the memory object that every vnode begins with. */
#pragma once

#include "uvm/uvm_object.h"

extern "C" {
extern const uvm_pagerops uvm_vnodeops;

bool uvn_text_p(uvm_object *);   /* mapped as program text */
void uvn_markexec(uvm_object *); /* it is now */
bool uvn_noexec_p(uvm_object *); /* its file system allows no programs */

/* Told when its first page arrives and when its last one is gone: in between it is held. */
void uvn_has_pages(uvm_object *, bool any);
}
