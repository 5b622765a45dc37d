/* The pager of files: the memory object that every vnode begins with. */
#pragma once

#include "uvm/object/object.h"

struct kinfo_vmentry;
struct lwp;

extern "C" {
extern const uvm_pagerops uvm_vnodeops;

bool uvn_text_p(uvm_object *);   /* mapped as program text */
void uvn_markexec(uvm_object *); /* the file is run as a program from now on */
bool uvn_noexec_p(uvm_object *); /* the object's file system allows no programs */

/* Drop a reference within a transaction: if it is the last one, another thread ends the file. */
void uvn_detach_later(uvm_object *);

/* What a listing of mappings says about the file, as far as the thread may know. May sleep. */
void uvn_describe(uvm_object *, lwp *, kinfo_vmentry *);

/* Told when its first page arrives and when its last one is gone: in between it is held. */
void uvn_has_pages(uvm_object *, bool any);
}
