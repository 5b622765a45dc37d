#include "kern/test/programs.h"
#include "abi/errno.h"
#include "kern/vfs/namei.h"
#include "kern/vfs/vnode.h"
#include "lib/libkern/string.h"
#include "machine/copy.h"
#include "uvm/uio.h"
#include <span>

extern const program __start_programs[], __stop_programs[];

const program *find_program(const char *name)
{
    for (const program &p : std::span(__start_programs, __stop_programs))
        if (strcmp(p.name, name) == 0)
            return &p;
    return nullptr;
}

vnode *vnode_of(const program *p)
{
    return reinterpret_cast<vnode *>(const_cast<program *>(p));
}

/* Nobody writes to a program or takes it away, so there is nothing to count or to lock. */
void vref(vnode *) {}
void vrele(vnode *) {}
int VOP_UNLOCK(vnode *)
{
    return 0;
}

int vn_lock(vnode *, int)
{
    return 0;
}

int vn_marktext(vnode *)
{
    return 0;
}

int vn_rdwr(uio_rw, vnode *vp, void *to, std::size_t length, off_t offset, uio_seg segment, int,
            kauth_cred *, std::size_t *rest, lwp *)
{
    auto file = reinterpret_cast<const program *>(vp);
    const std::size_t available = offset < file->size ? file->size - offset : 0;
    const std::size_t count = length < available ? length : available;
    const char *from = file->contents + offset;

    if (rest)
        *rest = length - count;
    else if (count < length)
        return EIO;
    if (segment == UIO_USERSPACE)
        return copyout(from, as_user_ptr(to), count);
    memcpy(to, from, count);
    return 0;
}
