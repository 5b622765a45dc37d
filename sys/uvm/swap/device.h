/*
 * The devices that swap consists of, and the drum: all of them, laid end to end. A slot is a page
 * of the drum, and so lies on one device.
 *
 * A device is SWD_FAKE from the moment it is listed until it has a place on the drum. SWD_ENABLED
 * is cleared first when it goes, while what it holds is read back.
 *
 * `swap_syscall_lock` is held by whoever changes which devices there are, and may sleep meanwhile,
 * as long as a server is silent. `uvm_swap_data_lock`, taken second, guards the lists, the counts
 * and the flags; who only looks at them needs no more.
 */
#pragma once

#include "abi/swap.h"
#include "crypto/aes/aes.h"
#include "kern/sync/mutex.h"
#include "kern/sync/rwlock.h"
#include "lib/libkern/list.h"

struct blist;
struct buf;
struct bufq;
struct lwp;
struct vnode;
struct workqueue;

struct swapdev {
    dev_t swd_dev; /* NODEV: a file */
    int swd_flags;
    int swd_priority;
    int swd_nblocks;
    char *swd_path;
    int swd_pathlen; /* with the NUL */
    int swd_npages;  /* slots that can be used */
    int swd_npginuse;
    int swd_npgbad; /* of these, given up */
    int swd_drumoffset;
    int swd_drumsize;
    blist *swd_blist;
    vnode *swd_vp;
    tailq_link<swapdev> swd_next;

    /* Of files: transfers go block by block, so many at once. */
    int swd_fsbsize;
    int swd_maxio;
    int swd_nio;
    bufq *swd_bufq;
    workqueue *swd_workqueue; /* for what has ended */

    /* Which slots are encrypted, and with what: a key that exists only here. */
    std::uint32_t *swd_encbits;
    aes_enc_key swd_encsched;
    aes_dec_key swd_decsched;
    bool swd_keyready;
};

struct swapprio {
    list_link<swapprio> sp_swapprio;
    int sp_priority;
    tailq<swapdev, &swapdev::swd_next> sp_swapdev; /* the next to be used first */
};

inline constexpr int AES_256_ROUNDS = 14;
inline constexpr int PAGE_BLOCKS = 16; /* of 512 bytes */

extern kmutex uvm_swap_data_lock;
extern list<swapprio, &swapprio::sp_swapprio>
    swap_priority GUARDED_BY(uvm_swap_data_lock); /* the smallest number first */
extern krwlock swap_syscall_lock;
extern bool uvm_swap_encrypt;
extern vnode *swapdev_vp; /* the drum */

swapdev *swapdrum_getsdp(daddr_t slot) REQUIRES(uvm_swap_data_lock); /* null: no device has it */
void swaplist_insert(swapdev *, int priority, swapprio *fresh)
    REQUIRES(uvm_swap_data_lock); /* frees the record if need be */
swapdev *swaplist_find(const vnode *, bool remove) REQUIRES(uvm_swap_data_lock);
void swaplist_remove(swapdev *) REQUIRES(uvm_swap_data_lock);
void swaplist_trim() REQUIRES(uvm_swap_data_lock);
void swap_enable(swapdev *, bool)
    REQUIRES(uvm_swap_data_lock); /* whether new slots are taken there */

/* With the vnode locked. */
int swap_add_device(vnode *, const char *path, int priority, lwp *) REQUIRES(swap_syscall_lock);
int swap_remove_device(vnode *, lwp *) REQUIRES(swap_syscall_lock);

/* Have a buffer for the page daemon, whatever becomes of memory. */
void swap_reserve_buffer(bool wait);

/* A transfer to or from a file that is used as a device, at a block of 512 bytes. */
void sw_reg_strategy(swapdev *, buf *, daddr_t block);
int sw_reg_attach(swapdev *, int pages); /* EINVAL: the file has holes */
void sw_reg_detach(swapdev *);
void sw_reg_init();
