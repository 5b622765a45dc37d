/*
 * The multiplexer: a device whose open, or a command to it, finds a free pseudo-terminal and hands
 * out its descriptors and names. How the devices are named is up to an operations record.
 */
#pragma once

#include "abi/ttycom.h"
#include "abi/types.h"
#include "kern/module/hook.h"

struct cdevsw;
struct lwp;
struct mount;
struct vattr;
struct vnode;

/* The mount is that of the file system which holds the nodes, or null; the side 'p' or 't'. */
struct ptm_pty {
    int (*allocvp)(mount *, lwp *, vnode **, dev_t, char side); /* locked */
    int (*makename)(mount *, lwp *, char *, std::size_t, dev_t, char side);
    int (*getvattr)(mount *, lwp *, vattr *); /* what a granted slave gets */
    int (*getmp)(lwp *, mount **);
};

extern const cdevsw ptm_cdevsw;
extern const ptm_pty ptm_orqpty;

/* Commands that older programs have. */
extern module_hook<int(dev_t, unsigned long, void *, int, lwp *)> tty_ptmioctl_60_hook;

extern "C" {
void ptmattach(int count);
const ptm_pty *pty_handler();                   /* or null */
const ptm_pty *pty_sethandler(const ptm_pty *); /* returns the one before */

int pty_makename(mount *, lwp *, char *, std::size_t, dev_t, char side);
dev_t pty_makedev(char side, int number);
int pty_getmp(lwp *, mount **);
int pty_alloc_master(lwp *, int *fd, dev_t *, mount *, int flags);
int pty_grant_slave(lwp *, dev_t, mount *);
/* Without descriptors (-1) the record has the minor number in their place. */
int pty_fill_ptmget(lwp *, dev_t, int master, int slave, ptmget *, mount *);
}

/* For a pseudo-terminal's own commands. */
int pty_grant(lwp *, dev_t);
int pty_names(lwp *, dev_t, ptmget *);
