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

int vn_rdwr(const vn_transfer &t, std::size_t *rest, lwp *)
{
    auto file = reinterpret_cast<const program *>(t.vp);
    const std::size_t available = t.offset < file->size ? file->size - t.offset : 0;
    const std::size_t count = t.length < available ? t.length : available;
    const char *from = file->contents + t.offset;

    if (rest)
        *rest = t.length - count;
    else if (count < t.length)
        return EIO;
    if (t.segment == UIO_USERSPACE)
        return copyout(from, as_user_ptr(t.base), count);
    memcpy(t.base, from, count);
    return 0;
}
