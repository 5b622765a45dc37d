/* The program that links another one to its libraries: it is loaded beside it, and runs first. */
#include "abi/errno.h"
#include "abi/stat.h"
#include "abi/veriexec.h"
#include "kern/exec/elf32.h"
#include "kern/process/life/emul.h"
#include "kern/thread/head.h"
#include "vfs/mount/mount.h"
#include "vfs/name/namei.h"
#include "vfs/vnode/vnode.h"
#include <bit>
#include <utility>

static int find_vnode(const char *path, vnode *from, vnode **vpp)
{
    path_guard copy(pathbuf_create(path));
    nameidata nd(LOOKUP, FOLLOW | (from ? TRYEMULROOT | EMULROOTSET : 0), copy);

    // The flags above announce this directory, so both depend on `from` and must change together.
    if (from)
        nd.ni_erootdir = from;
    const int error = namei(&nd);
    *vpp = error ? nullptr : nd.ni_vp;
    return error;
}

int emul_find_root(lwp *, exec_image *epp)
{
    const char *path = epp->ep_esch->es_emul->e_path;

    // Success without a lookup if the root is already there or the emulation names no path; a
    // second call therefore takes no second reference.
    return epp->ep_emul_root || !path ? 0 : find_vnode(path, nullptr, &epp->ep_emul_root);
}

int emul_find_interp(lwp *l, exec_image *epp, const char *path)
{
    // The result is dropped on purpose: without a root, find_vnode() gets null and does a plain
    // lookup.
    emul_find_root(l, epp); /* which need not exist */
    // An interpreter found earlier loses its reference before the field is filled again.
    if (vnode *old = std::exchange(epp->ep_interp, nullptr))
        vrele(old);
    return find_vnode(path, epp->ep_emul_root, &epp->ep_interp);
}

namespace
{

/* The addresses that the segments to be loaded take, as they were linked. */
struct linked_range {
    std::uint32_t align = 0; /* of the first one; the others follow it */
    vaddr_t start = 0;       /* where its alignment begins */
    vaddr_t end = 0;
};

} // namespace

static int measure_segments(elf32_segments &segments, linked_range *range)
{
    // Segments must ascend without overlap, since each one is compared with the end of the one
    // before it.
    for (const elf32_segment &ph : segments) {
        if (ph.p_type != PT_LOAD)
            continue;
        // Zero means that no loadable segment has been seen yet.
        if (range->align == 0) {
            range->align = ph.p_align > PAGE_SIZE ? ph.p_align : PAGE_SIZE;
            range->start = ph.p_vaddr & ~(range->align - 1);
        }
        // The sum of address and size could wrap, so the size is compared with the room left above
        // the address. That subtraction is sound because the address was checked just before.
        if (ph.p_vaddr < range->end || ph.p_vaddr > VM_MAXUSER_ADDRESS ||
            ph.p_memsz > VM_MAXUSER_ADDRESS - ph.p_vaddr)
            return ENOEXEC;
        range->end = ph.p_vaddr + ph.p_memsz;
    }
    // Masks with `align - 1` need a power of two. Zero fails here too, which rejects a file
    // without loadable segments.
    return std::has_single_bit(range->align) ? 0 : ENOEXEC;
}

/* Where all of it goes. */
static int choose_position(lwp *l, exec_image *epp, const linked_range &range, vaddr_t *where)
{
    const vsize_t size = round_page(range.end) - range.start;

    // LINK_ADDRESS keeps the linked place and NO_ADDRESS lets the emulation choose; another value
    // is taken as a wish. Whichever it is gets rounded down to the alignment: 0x7ffe3000 becomes
    // 0x7ffe0000 for 0x10000.
    if (*where == LINK_ADDRESS)
        *where = range.start;
    else if (*where == NO_ADDRESS)
        *where = epp->ep_esch->es_emul->e_vm_default_addr(proc_of(l), epp->ep_daddr, size,
                                                          epp->ep_flags & EXEC_TOPDOWN);
    *where &= ~(range.align - 1);
    // Tested after the rounding, which can push the address below the minimum.
    return *where < epp->ep_vm_minaddr || *where > epp->ep_vm_maxaddr - size ? ENOEXEC : 0;
}

/* Nothing else is to be mapped between the segments. */
static void close_gap(vmcmd_set *set, vaddr_t from, vaddr_t to)
{
    // Both ends are page boundaries relative to the first segment. If one segment ends at 0x1234
    // and the next begins at 0x5010, the pages from 0x2000 to 0x5000 are taken without any access.
    // Segments that touch or share a page need no command.
    if (from < to)
        new_vmcmd(set, {.ev_proc = vmcmd_map_zero,
                        .ev_len = to - from,
                        .ev_addr = from,
                        .ev_prot = VM_PROT_NONE,
                        .ev_flags = VMCMD_RELATIVE});
}

/* With the vnode locked. */
static int describe_interpreter(lwp *l, exec_image *epp, vnode *vp, elf_exec_args *ap,
                                vaddr_t where)
{
    vmcmd_set *set = &epp->ep_vmcmds;
    elf32_header eh;
    elf32_segments segments;
    linked_range range;

    if (int error = elf32_read(l, epp, vp, 0, &eh, sizeof(eh)))
        return error;
    if (elf32_check_header(&eh) || eh.e_type != ET_DYN)
        return ENOEXEC;
    if (int error = segments.read(l, epp, vp, &eh))
        return error;
    if (int error = measure_segments(segments, &range))
        return error;
    if (int error = choose_position(l, epp, range, &where))
        return error;

    vaddr_t linked_base = NO_ADDRESS, end = 0;
    bool has_entry = false;
    for (const elf32_segment &ph : segments) {
        if (ph.p_type != PT_LOAD)
            continue;
        vaddr_t address;
        vsize_t size;
        // The first segment fixes the base, and the rest are placed relative to it. Say it is
        // linked at 0x10100, the range starts at 0x10000 and `where` is 0x70000000: the address is
        // 0x70000100. If elf32_load_psection() lowers that to 0x70000000, `linked_base` ends as
        // 0x10000, the linked address of the first mapped byte. The difference may wrap in
        // between, which unsigned arithmetic undoes.
        if (linked_base == NO_ADDRESS) {
            const unsigned before = set->evs_used;
            address = where + (ph.p_vaddr - range.start);
            linked_base = ph.p_vaddr - address;
            if (int error = elf32_load_psection(set, vp, &ph, &address, &size, VMCMD_BASE))
                return error;
            // Without a command for the first segment, the relative ones would have no base.
            if (set->evs_used == before)
                return ENOEXEC;
            ap->arg_interp = address;
            linked_base += address; /* the others count from there */
            // Ends are offsets from the base, so for the first segment the size is the end.
            end = size;
        } else {
            address = ph.p_vaddr - linked_base;
            close_gap(set, round_page(end), trunc_page(address));
            if (int error = elf32_load_psection(set, vp, &ph, &address, &size, VMCMD_RELATIVE))
                return error;
            end = address + size;
        }
        if (eh.e_entry >= ph.p_vaddr && eh.e_entry - ph.p_vaddr < ph.p_memsz)
            has_entry = true;
    }
    // The entry must lie inside a loaded segment, or the thread would start at an address that the
    // file does not describe.
    if (!has_entry || set->evs_used == 0)
        return ENOEXEC;
    // An entry linked at 0x10500 with a `linked_base` of 0x10000 has offset 0x500, and so begins
    // at 0x70000500 if the base is 0x70000000.
    epp->ep_entryoffset = eh.e_entry - linked_base;
    epp->ep_entry = ap->arg_interp + epp->ep_entryoffset;
    return 0;
}

static int open_interpreter(lwp *l, exec_image *epp, vnode *vp)
{
    if (vp->v_type != VREG)
        return EACCES;
    if (int error = VOP_ACCESS(vp, VEXEC, cred_of(l)))
        return error;
    if (VOP_ACCESS(vp, VREAD, cred_of(l)) != 0) /* any program could name it, to show it */
        epp->ep_flags |= EXEC_UNREADABLE;
    if (vp->v_mount->mnt_flag & MNT_NOEXEC)
        return EACCES;
    // The interpreter runs with the rights of the program, so its mount can take the set-id bits
    // from the program's attributes as well.
    if (vp->v_mount->mnt_flag & MNT_NOSUID)
        epp->ep_vap->va_mode &= ~(S_ISUID | S_ISGID);
    return vn_marktext(vp);
}

int elf32_load_interp(lwp *l, exec_image *epp, const char *path, elf_exec_args *ap, vaddr_t where)
{
    // The format may have found it already with emul_find_interp(); then that vnode is used and
    // `path` serves just for the fingerprint.
    if (!epp->ep_interp)
        if (int error = emul_find_interp(l, epp, path))
            return error;
    // The reference moves from the image to this function, and the vput() below ends it on success
    // and failure alike.
    vnode *vp = std::exchange(epp->ep_interp, nullptr);
    // Must precede the lock, as the check wants the vnode unlocked. An error is kept for later,
    // since vput() needs the lock to be held.
    int error = exec_check_fingerprint(l, vp, path, VERIEXEC_INDIRECT);

    vn_lock(vp, LK_EXCLUSIVE | LK_RETRY);
    if (error == 0)
        error = open_interpreter(l, epp, vp);
    if (error == 0)
        error = describe_interpreter(l, epp, vp, ap, where);
    vput(vp);
    return error;
}
