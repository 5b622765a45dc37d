/* The multiplexer: pseudo-terminals for those who ask, with their nodes in the file system. */
#include "dev/pty/ptm.h"
#include "abi/errno.h"
#include "dev/pty/pty.h"
#include "io/descriptor/filedesc.h"
#include "kern/auth/cred.h"
#include "kern/thread/lwp.h"
#include "vfs/file/vnops.h"
#include "vfs/mount/mount.h"
#include "vfs/name/namei.h"
#include "vfs/vnode/spec.h"

// Opens free masters and their slaves from inside the kernel and hands them out as descriptors.
// Opening the device runs pty_alloc_master() and, for PTM_GRANT, pty_grant_slave(); TIOCPTMGET
// does both, then opens the slave too and fills in the names. The nodes are found through the
// record from pty_handler(), and the default one looks them up below /dev. A slave has to be
// granted before it is opened, since the grant revokes whatever is open on it.
constinit module_hook<int(dev_t, unsigned long, void *, int, lwp *)> tty_ptmioctl_60_hook = {};

enum : unsigned {
    PTM_ALLOCATE = 0, /* by being opened */
    PTM_CONTROL = 1,  /* by a command */
    PTM_GRANT = 2,    /* by being opened, and the slave is the caller's at once */
};

static constexpr gid_t TTY_GROUP = 4;

/* The locked vnode of one side, which must be what its name says. */
static int find_node(lwp *l, mount *mp, dev_t dev, char side, vnode **vpp)
{
    if (int error = pty_handler()->allocvp(mp, l, vpp, dev, side))
        return error;
    // The lookup goes by name, so the node can turn out to be of another type or device. Then the
    // lock and the reference are given back, and the caller gets EINVAL.
    if ((*vpp)->v_type == VCHR && spec_node_dev(*vpp) == dev)
        return 0;
    vput(*vpp);
    return EINVAL;
}

/* The same, opened for the kernel; unlocked. */
static int open_node(lwp *l, mount *mp, dev_t dev, char side, vnode **vpp)
{
    if (int error = find_node(l, mp, dev, side, vpp))
        return error;
    vnode *vp = *vpp;
    // The credentials are those of lwp0, so the owner and mode of the node do not keep the caller
    // from getting it.
    const int error = VOP_OPEN(vp, FREAD | FWRITE, lwp0.l_cred);
    KASSERT(error != EDUPFD && error != EMOVEFD);
    if (error != 0) {
        vput(vp);
        return error;
    }
    mutex_enter(vp->v_interlock);
    vp->v_writecount++;
    mutex_exit(vp->v_interlock);
    VOP_UNLOCK(vp);
    return 0;
}

static int publish(new_file &file, vnode *vp, int flags)
{
    file.set_exclose(flags & O_CLOEXEC);
    file->f_flag = FREAD | FWRITE | (flags & FMASK);
    file->f_type = DTYPE_VNODE;
    file->f_ops = &vnops;
    file->f_data = vp;
    return file.publish();
}

static void close_descriptor(int fd)
{
    // The number was published, so another thread of the process may have closed it already.
    // fd_close() needs the reference that fd_getfile() takes.
    if (fd_getfile(fd))
        fd_close(fd);
}

int pty_alloc_master(lwp *l, int *fd, dev_t *dev, mount *mp, int flags)
{
    new_file master;
    vnode *vp;

    if (int error = master.allocate())
        return error;
    for (;;) {
        // The number is only a proposal, as the table's lock is dropped again before the master is
        // opened. With pairs 0 and 1 in use it is 2, and pty_check() makes that pair if it is not
        // there yet.
        const int number = pty_find_free();
        *dev = pty_makedev('p', number);
        if (int error = pty_check(number))
            return error;
        if (!pty_handler())
            return EOPNOTSUPP;
        const int error = open_node(l, mp, *dev, 'p', &vp);
        if (error == 0)
            break;
        /* Somebody else may just have opened it: then there is another one. */
        if (error != EIO || pty_isfree(number, 1))
            return error;
    }
    *fd = publish(master, vp, flags);
    return 0;
}

/* The slave becomes the caller's, and whoever had it open before has it no more. */
int pty_grant_slave(lwp *l, dev_t dev, mount *mp)
{
    const ptm_pty *names = pty_handler();
    vnode *vp;

    if (!names)
        return EOPNOTSUPP;
    if (int error = find_node(l, mp, pty_makedev('t', minor(dev)), 't', &vp))
        return error;
    if (!(vp->v_mount->mnt_flag & MNT_RDONLY)) {
        vattr va;
        int error = names->getvattr(mp, l, &va);
        if (error == 0)
            error = VOP_SETATTR(vp, &va, lwp0.l_cred);
        if (error != 0) {
            vput(vp);
            return error;
        }
    }
    // The lock goes before the revocation, but the reference is kept until after it, so that the
    // vnode stays valid meanwhile.
    VOP_UNLOCK(vp);
    VOP_REVOKE(vp, REVOKEALL);
    vrele(vp);
    return 0;
}

int pty_grant(lwp *l, dev_t dev)
{
    mount *mp;
    if (int error = pty_getmp(l, &mp))
        return error;
    return pty_grant_slave(l, dev, mp);
}

static int open_slave(lwp *l, dev_t master, mount *mp, int *fd)
{
    new_file slave;
    vnode *vp;

    if (int error = slave.allocate())
        return error;
    if (int error = open_node(l, mp, pty_makedev('t', minor(master)), 't', &vp))
        return error;
    *fd = publish(slave, vp, 0);
    return 0;
}

static int ptmopen(dev_t dev, int flags, int, lwp *l)
{
    mount *mp;
    dev_t pty;
    int fd;

    if (minor(dev) == PTM_CONTROL)
        return 0;
    if (minor(dev) != PTM_ALLOCATE && minor(dev) != PTM_GRANT)
        return ENODEV;
    if (int error = pty_getmp(l, &mp))
        return error;
    if (int error = pty_alloc_master(l, &fd, &pty, mp, flags))
        return error;
    if (minor(dev) == PTM_GRANT)
        if (int error = pty_grant_slave(l, pty, mp)) {
            close_descriptor(fd);
            return error;
        }
    // EMOVEFD is no failure here: it has the code that opened the multiplexer move this descriptor
    // to the place of the one being opened.
    l->l_dupfd = fd;
    return EMOVEFD;
}

static int get_pair(lwp *l, ptmget *names)
{
    mount *mp;
    dev_t dev;
    int master, slave;

    if (int error = pty_getmp(l, &mp))
        return error;
    if (int error = pty_alloc_master(l, &master, &dev, mp, 0))
        return error;
    int error = pty_grant_slave(l, dev, mp);
    if (error == 0)
        error = open_slave(l, dev, mp, &slave);
    // Each failure closes what was open until then: both descriptors if the names fail, only the
    // master if there is no slave yet.
    if (error == 0 && (error = pty_fill_ptmget(l, dev, master, slave, names, mp)) != 0)
        close_descriptor(slave);
    if (error != 0)
        close_descriptor(master);
    return error;
}

static int ptmioctl(dev_t dev, unsigned long command, void *data, int flags, lwp *l)
{
    if (command == TIOCPTMGET)
        return get_pair(l, static_cast<ptmget *>(data));
    // EPASSTHROUGH means that the hook did not take the command, and a command that nobody takes
    // ends as EINVAL.
    const int error = tty_ptmioctl_60_hook.call(EPASSTHROUGH, dev, command, data, flags, l);
    return error == EPASSTHROUGH ? EINVAL : error;
}

constinit const cdevsw ptm_cdevsw = {
    .d_open = ptmopen,
    .d_close = null_entry,
    .d_read = no_entry,
    .d_write = no_entry,
    .d_ioctl = ptmioctl,
    .d_stop = nostop,
    .d_poll = no_entry,
    .d_mmap = nommap,
    .d_kqfilter = no_entry,
    .d_discard = no_entry,
    .d_flag = D_TTY,
};

/* Nodes with fixed names below /dev. */

static int pty_allocvp(mount *mp, lwp *l, vnode **vpp, dev_t dev, char side)
{
    char name[16];

    if (int error = pty_makename(mp, l, name, sizeof(name), dev, side))
        return error;
    const path_guard path(pathbuf_create(name));
    if (!path)
        return ENOMEM;
    // With NOFOLLOW a symbolic link is found as itself, and find_node() then refuses it for its
    // type. LOCKLEAF gives the locked vnode that find_node() counts on.
    nameidata nd(LOOKUP, NOFOLLOW | LOCKLEAF, path);
    const int error = namei(&nd);
    *vpp = nd.ni_vp;
    return error;
}

static int pty_getvattr(mount *, lwp *l, vattr *va)
{
    vattr_null(va);
    va->va_uid = kauth_cred_getuid(l->l_cred);
    va->va_gid = TTY_GROUP;
    va->va_mode = 0620;
    return 0;
}

static int pty__getmp(lwp *, mount **mp)
{
    *mp = nullptr; /* names are looked up from the root */
    return 0;
}

constinit const ptm_pty ptm_orqpty = {
    .allocvp = pty_allocvp,
    .makename = pty_makename,
    .getvattr = pty_getvattr,
    .getmp = pty__getmp,
};
