/* How pseudo-terminals are named: /dev/ptyXX the masters, /dev/ttyXX the slaves. */
#include "abi/errno.h"
#include "dev/pty/ptm.h"
#include "dev/pty/pty.h"
#include "lib/libkern/string.h"
#include <utility>

// Turns pair numbers into device numbers and path names, and keeps the operations record that
// decides on the names. ptmattach() has to run before a device number is made here, as it looks up
// the two majors; it also installs ptm_orqpty. The pointer to the record is used without a lock,
// and while it is null pty_getmp() and pty_fill_ptmget() answer EOPNOTSUPP.
static constinit const ptm_pty *ptm = nullptr;

void ptmattach(int)
{
    if ((pts_major = cdevsw_lookup_major(&pts_cdevsw)) == -1)
        panic("%s: Can't find pty slave in cdevsw", __func__);
    if ((ptc_major = cdevsw_lookup_major(&ptc_cdevsw)) == -1)
        panic("%s: Can't find pty master in cdevsw", __func__);
    ptm = &ptm_orqpty;
}

const ptm_pty *pty_sethandler(const ptm_pty *handler)
{
    return std::exchange(ptm, handler);
}

const ptm_pty *pty_handler()
{
    return ptm;
}

dev_t pty_makedev(char side, int number)
{
    return makedev(side == 't' ? pts_major : ptc_major, number);
}

int pty_getmp(lwp *l, mount **mp)
{
    return ptm ? ptm->getmp(l, mp) : EOPNOTSUPP;
}

/* The first 256 pairs have 16 names for each bank; those that came later fill the banks up. */
int pty_makename(mount *, lwp *, char *name, std::size_t size, dev_t dev, char side)
{
    static constexpr char banks[] = "pqrstuvwxyzPQRST";
    static constexpr char early[] = "0123456789abcdef";
    static constexpr char late[] = "ghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ";
    static constexpr char form[] = "/dev/XtyXX";
    constexpr unsigned EARLY = 256, LATE = sizeof(late) - 1;

    unsigned number = minor(dev);
    // There are 16 * 46 = 736 late names after the 256 early ones, so 991 is the last number with
    // a name. The size has to cover the terminating null too, 11 bytes in all.
    if (size < sizeof(form) || number >= EARLY + (sizeof(banks) - 1) * LATE)
        return EINVAL;
    memcpy(name, form, sizeof(form));
    name[5] = side;
    if (number < EARLY) {
        name[8] = banks[number / 16];
        name[9] = early[number % 16];
    } else {
        // For 991 this leaves 735 = 15 * 46 + 45, hence bank T and letter Z.
        number -= EARLY;
        name[8] = banks[number / LATE];
        name[9] = late[number % LATE];
    }
    return 0;
}

int pty_fill_ptmget(lwp *l, dev_t dev, int master, int slave, ptmget *names, mount *mp)
{
    if (!ptm)
        return EOPNOTSUPP;
    names->cfd = master == -1 ? int(minor(dev)) : master;
    names->sfd = slave == -1 ? int(minor(dev)) : slave;
    // The descriptors are already stored when a name fails, so the record counts only if 0 is
    // returned.
    if (int error = ptm->makename(mp, l, names->cn, sizeof(names->cn), dev, 'p'))
        return error;
    return ptm->makename(mp, l, names->sn, sizeof(names->sn), dev, 't');
}

int pty_names(lwp *l, dev_t dev, ptmget *names)
{
    mount *mp;
    if (int error = pty_getmp(l, &mp))
        return error;
    return pty_fill_ptmget(l, dev, -1, -1, names, mp);
}
