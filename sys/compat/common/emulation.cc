/*
 * Helps to run programs made for another system or release: it translates flag words by a table,
 * reports directories whose offsets are too large, and looks for an interpreter of the program's
 * own convention. The three functions share no state and need no order of calls.
 */
#include "compat/common/emulation.h"
#include "kern/base/printf.h"
#include "kern/exec/exec_image.h"
#include "kern/time/timer/ratecheck.h"
#include "lib/libkern/string.h"
#include "vfs/mount/mount.h"
#include "vfs/name/namei.h"
#include "vfs/vnode/vfs_impl.h"
#include "vfs/vnode/vnode_lock.h"

std::uint32_t emul_flags_translate(const emul_flags_xtab *table, std::uint32_t flags,
                                   std::uint32_t *rest)
{
    std::uint32_t result = 0;

    // A row with value 0 matches where its bits are clear, also where an earlier row has just
    // taken them, so it must stand before other rows with the same mask. With mask 3, value 1 and
    // result 16, flags of 5 give 16 and leave 4.
    for (const emul_flags_xtab *row = table; row->mask != 0; row++)
        if ((flags & row->mask) == row->value) {
            result |= row->result;
            flags &= ~row->mask;
        }
    if (rest)
        *rest = flags;
    return result;
}

void compat_offseterr(vnode *vp, const char *caller)
{
    // One limit serves all callers, and it rations the log only; the user is told each time.
    static constinit message_limit limit = {};
    const statvfs &where = vp->v_mount->mnt_stat;

    if (limit.allows())
        log(LOG_ERR, "%s: dir offset too large on fs %s (mounted from %s)\n", caller,
            where.f_mntonname, where.f_mntfromname);
    uprintf("%s: dir offset too large for emulated program\n", caller);
}

int compat_elf_check_interp(exec_image *epp, char *path, const char *suffix)
{
    if (!path || epp->ep_interp ||
        (strcmp(path, "/usr/libexec/ld.elf_so") != 0 && strcmp(path, "/libexec/ld.elf_so") != 0))
        return 0;

    path_buffer *buffer = pool_cache_get(pnbuf_cache, PR_WAITOK);
    snprintf(buffer->text, sizeof(buffer->text), "%s-%s", path, suffix);
    /* Directories are locked before the files in them. The program's text does not change. */
    VOP_UNLOCK(epp->ep_vp);
    const int error = namei_simple_kernel(buffer->text, NSM_FOLLOW_NOEMULROOT, &epp->ep_interp);
    vn_lock(epp->ep_vp, LK_EXCLUSIVE | LK_RETRY);
    // The path changes only if the file was found; otherwise it keeps the ordinary name and the
    // caller gets the error.
    if (error == 0)
        strlcpy(path, buffer->text, MAXPATHLEN);
    else
        epp->ep_interp = nullptr;
    pool_cache_put(pnbuf_cache, buffer);
    return error;
}
