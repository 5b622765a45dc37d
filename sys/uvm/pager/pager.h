/*
 * What all pagers share: kernel addresses at which pages appear while they are read or
 * written, and the end of every asynchronous transfer.
 */
#pragma once

#include "kern/base/vm_param.h"

struct buf;
struct transfer_map;
struct vm_map;
struct vm_page;

inline constexpr vsize_t MAXPHYS = 64 * 1024; /* of one transfer */

/* uvm_pagermapin(). */
enum : int {
    PAGERMAP_WAITOK = 1,
    PAGERMAP_READ = 2, /* into the pages */
};

extern "C" {
extern vm_map *pager_map;
extern const vsize_t pager_map_size, pager_server_maps_size;

void uvm_pager_init();
void uvm_pager_realloc_emerg(); /* the number of page colours has grown */

/* The addresses for a server, until its mount goes. */
transfer_map *uvm_pager_join();
void uvm_pager_leave(transfer_map *);

/*
 * At the addresses for disks, or those for a server. 0: none are free, and waiting was not allowed,
 * or the page daemon would for a server.
 */
vaddr_t uvm_pagermapin(vm_page **, int npages, int flags, transfer_map * = nullptr);
void uvm_pagermapout(vaddr_t, int npages);
vm_page *uvm_pageratop(vaddr_t); /* mapped there */

void uvm_aio_aiodone(buf *);
void uvm_aio_aiodone_pages(vm_page **, int npages, bool write, int error);
}
