/* Finding a node by its path, and whoever answers for it. */
#include "kern/sysctl/tree.h"
#include "kern/hook/tracer.h"

#include "abi/errno.h"
#include "kern/alloc/kmem.h"
#include "kern/auth/kauth.h"
#include "kern/base/assert.h"
#include "kern/base/printf.h"
#include "kern/process/proc.h"
#include "kern/sysctl/syscalls.h"
#include "kern/thread/lwp.h"
#include "lib/libkern/list.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"
#include "machine/copy.h"
#include "uvm/map/map.h"
#include <utility>

// Carries a sysctl request from the system call, or from the kernel itself, to whatever answers
// it. The new value is fetched first; then, with the tree locked, the path is followed as far as
// it goes, and the deepest node's handler, its value or a request about its children gives the
// answer. Answers that cannot be delivered at once are queued and copied out after the unlock. The
// state of a running call hangs on the lwp in l_sysctl, and two bits of l_pflag tell whether the
// lock is held and in which mode. A null lwp means that the kernel asks, and its memory is copied
// directly.
constinit sysctlnode sysctl_root = {
    .sysctl_flags = SYSCTL_VERSION | CTLTYPE_NODE | CTLFLAG_ROOT | CTLFLAG_READWRITE,
    .sysctl_num = 0, /* the last number that was given out on request */
    .sysctl_name = "(root)",
    .sysctl_ver = 0,
    .sysctl_reserved = 0,
    .sysctl_qdata = 0,
    .sysctl_size = {0, sizeof(sysctlnode)},
    .sysctl_func = {},
    .sysctl_parent = {},
    .sysctl_desc = {},
};
constinit krwlock sysctl_treelock = {};

// The mode is kept in the lwp's flags, so that a handler that unlocks the tree to wait gets it
// back in the same mode from sysctl_relock.
void sysctl_lock(bool write)
{
    if (write)
        curlwp->l_pflag |= LP_SYSCTLWRITE;
    else
        curlwp->l_pflag &= ~LP_SYSCTLWRITE;
    sysctl_relock();
}

void sysctl_relock()
{
    rw_enter(&sysctl_treelock, curlwp->l_pflag & LP_SYSCTLWRITE ? RW_WRITER : RW_READER);
    // sysctl_copyout goes by this flag: while it is set, answers may be queued; while it is clear,
    // they are copied out directly.
    curlwp->l_pflag |= LP_SYSCTLLOCKED;
}

/* Also called by handlers that wait: whoever has called them does not say that it is locked. */
void sysctl_unlock() UNCHECKED_LOCKS
{
    curlwp->l_pflag &= ~LP_SYSCTLLOCKED;
    rw_exit(&sysctl_treelock);
}

// Direction 1 is data taken from the program, 0 is data given to it. Failed transfers may be
// passed too, with their error.
static void trace_transfer(int direction, user_ptr<const void> user, std::size_t length, int error)
{
    if (ktrace_on)
        ktracer->mibio(-1, direction, user, length, error);
}

namespace
{

/* An answer whose place in the program's memory is not there at once. The data stand behind it. */
struct late_answer {
    simpleq_link<late_answer> link;
    user_ptr<void> to;
    std::size_t length;
};

} // namespace

/*
 * A program's buffers may be pages that a silent file server has, and nobody waits for those with
 * the tree locked: a new value is fetched before, and late answers are given after that.
 */
struct sysctl_call {
    user_ptr<const char> newp;
    std::size_t newlen;
    char *value; /* null: there is none, or it cannot be read */
    simpleq<late_answer, &late_answer::link> answers;
};

/* Longer values are only for nodes that the superuser has made. */
static constexpr std::size_t MOST_FETCHED = 16 * 1024;

// Failure is not reported here, since the request may never look at its new value. A null value
// makes sysctl_copyin return EFAULT when somebody does. Values above 16384 bytes are left where
// they are, and sysctl_copyin reads them from the program when asked.
static void fetch_value(sysctl_call *call)
{
    if (!call->newp || call->newlen == 0 || call->newlen > MOST_FETCHED)
        return;
    call->value = kmem_alloc_array<char>(call->newlen);
    const int error = copyin(call->newp, call->value, call->newlen);
    trace_transfer(1, call->newp, call->newlen, error);
    // The pointer is cleared as well as freed, or finish_call would free the block a second time.
    if (error)
        kmem_free_array(std::exchange(call->value, nullptr), call->newlen);
}

static int answer_later(sysctl_call *call, const void *from, user_ptr<void> to, std::size_t length)
{
    // Header and data are one block. The allocation does not wait for memory, so it can fail even
    // for small answers.
    auto *answer = static_cast<late_answer *>(sysctl_alloc_value(sizeof(late_answer) + length));
    if (!answer)
        return ENOMEM;
    // The data are copied now because the node may change or go away once the tree is unlocked,
    // and a write in the same request overwrites the old value. The source may be a bad address,
    // which kcopy returns as an error.
    if (int error = kcopy(from, answer + 1, length)) {
        kmem_free(answer, sizeof(*answer) + length);
        return error;
    }
    answer->to = to;
    answer->length = length;
    call->answers.push_back(answer);
    return 0;
}

/* Who cannot be told the old value changes nothing. Values that can be changed are short. */
static bool can_be_answered(const lwp *l, vaddr_t place, std::size_t length)
{
    vm_map *map = &l->l_proc->p_vmspace->vm_map_;
    // At most one page's length of the buffer is looked at, but it may touch two pages. With pages
    // of 4096 bytes, 8 bytes at 0x1ffc give the range 0x1000 to 0x3000.
    const vaddr_t end = round_page(place + min(length, std::size_t{PAGE_SIZE}));

    map_read_guard guard(map);
    return uvm_map_checkprot(map, trunc_page(place), end, VM_PROT_WRITE);
}

/* What the call has in the kernel is given back, the answers to the program. */
static int finish_call(sysctl_call *call)
{
    // To be called after sysctl_unlock, as copyout may wait for the program's pages.
    int result = 0;

    if (call->value)
        kmem_free_array(call->value, call->newlen);
    // An error does not end the loop: the remaining answers must still be freed, and are still
    // tried. The last error is the one returned.
    while (late_answer *answer = call->answers.pop_front()) {
        const int error = copyout(answer + 1, answer->to, answer->length);
        trace_transfer(0, answer->to, answer->length, error);
        if (error)
            result = error;
        kmem_free(answer, sizeof(*answer) + answer->length);
    }
    return result;
}

// With an lwp, l_sysctl must be set, as old_sysctl does before it dispatches. Parts of the new
// value come from the fetched copy, other addresses from the program itself.
int sysctl_copyin(lwp *l, user_ptr<const void> from, void *to, std::size_t length)
{
    if (!l)
        return kcopy(from.pointer(), to, length);
    const sysctl_call *call = l->l_sysctl;
    // An address below newp wraps to a huge offset and fails the test. Comparing length with what
    // is left avoids a sum that could overflow: of 12 bytes, 4 at offset 8 fit, while 8 at offset
    // 8 do not and go to copyin.
    const std::size_t offset = from.address() - call->newp.address();
    if (call->newlen <= MOST_FETCHED && offset < call->newlen && length <= call->newlen - offset) {
        if (call->value)
            memcpy(to, call->value + offset, length);
        return call->value ? 0 : EFAULT;
    }
    int error = copyin(from, to, length);
    trace_transfer(1, from, length, error);
    return error;
}

int sysctl_copyout(lwp *l, const void *from, user_ptr<void> to, std::size_t length)
{
    if (!l)
        return kcopy(from, to.pointer(), length);
    if (l->l_pflag & LP_SYSCTLLOCKED) {
        /* In their order: the next piece of a text begins on the end of the last one. */
        sysctl_call *call = l->l_sysctl;
        // Suppose "ab" with its terminator is queued for p and "cd" is then written directly to p
        // + 2: the late terminator would wipe out the c. So once one answer waits, all later ones
        // queue behind it. Tracing also forces the queue, which moves the trace record to
        // finish_call, after the unlock.
        if (call->answers.empty() && !ktrace_on && copyout_now(from, to, length) == 0)
            return 0;
        return answer_later(call, from, to, length);
    }
    int error = copyout(from, to, length);
    trace_transfer(0, to, length, error);
    return error;
}

// On success, done counts the terminator too. The string is read from the program directly, not
// from the fetched value.
int sysctl_copyinstr(lwp *l, user_ptr<const char> from, void *to, std::size_t length,
                     std::size_t *done)
{
    if (l) {
        int error = copyinstr(from, to, length, done);
        if (!error)
            trace_transfer(1, from, *done, 0);
        return error;
    }
    const char *source = from.pointer();
    auto *target = static_cast<char *>(to);
    // One byte at a time, so that nothing behind the terminator is read; it may lie on unmapped
    // memory.
    for (std::size_t i = 0; i < length; i++) {
        if (int error = kcopy(source + i, target + i, 1))
            return error;
        if (!target[i]) {
            *done = i + 1;
            return 0;
        }
    }
    return ENAMETOOLONG;
}

int sysctl_check_version(const sysctlnode *node, const char *function)
{
    if ((node->sysctl_flags & SYSCTL_VERSMASK) == SYSCTL_VERSION)
        return 0;
    printf("%s: rnode %p wrong version\n", function, (const void *)node);
    return EINVAL;
}

int sysctl_authorize(lwp *l, int request)
{
    return l ? kauth_authorize_system(l->l_cred, KAUTH_SYSTEM_SYSCTL, request) : 0;
}

int sysctl_read_record(const sysctl_request *r, sysctlnode *record)
{
    if (!r->newp || r->newlen != sizeof(sysctlnode))
        return EINVAL;
    if (int error = sysctl_copyin(r->l, r->newp, record, sizeof(*record)))
        return error;
    return (record->sysctl_flags & SYSCTL_VERSMASK) == SYSCTL_VERSION ? 0 : EINVAL;
}

int sysctl_return_record(const sysctl_request *r, const sysctlnode *record)
{
    int error = 0;
    // Too little room is no error here. The full size is reported below, and old_sysctl turns a
    // length above the caller's room into ENOMEM.
    if (r->oldp && *r->oldlenp >= sizeof(*record))
        error = sysctl_copyout(r->l, record, r->oldp, sizeof(*record));
    *r->oldlenp = sizeof(*record);
    return error;
}

static const sysctlnode *sysctl_find_child(const sysctlnode *parent, int number)
{
    constexpr unsigned most_aliases = 4;
    std::span<sysctlnode> children = sysctl_children(parent);

    // Such a first child stands for every number from 0 up. Negative numbers pass by it, which
    // keeps requests like CTL_QUERY working on its parent.
    if (number >= 0 && !children.empty() && (children[0].sysctl_flags & CTLFLAG_ANYNUMBER))
        return &children[0];

    // Five searches: the number itself and up to four aliases. Two aliases that name each other, 5
    // to 6 and 6 to 5, thus end in null instead of looping forever.
    for (unsigned aliases = 0; aliases <= most_aliases; aliases++) {
        const sysctlnode *found = nullptr;
        for (const sysctlnode &child : children) {
            if (child.sysctl_num == number) {
                found = &child;
                break;
            }
        }
        if (!found || !(found->sysctl_flags & CTLFLAG_ALIAS))
            return found;
        number = found->sysctl_alias;
    }
    return nullptr;
}

// On errors from the walk, node is still the deepest one reached and index the count of numbers
// used up. If 1 exists but has no child 7, the path 1, 7 gives ENOENT with node 1 and index 1;
// sysctl_dispatch builds on that.
int sysctl_locate(lwp *l, const int *name, unsigned namelen, const sysctlnode **node,
                  unsigned *index)
{
    const sysctlnode *at = *node ? *node : &sysctl_root;
    unsigned ignored;
    unsigned &ni = index ? *index : ignored;

    KASSERT(rw_lock_held(&sysctl_treelock));
    ni = 0;
    *node = at;
    if (namelen == 0)
        return 0;
    if ((at->sysctl_flags & SYSCTL_VERSMASK) != SYSCTL_VERSION) {
        printf("sysctl_locate: pnode %p wrong version\n", (const void *)at);
        return EINVAL;
    }

    while (ni < namelen) {
        if (SYSCTL_TYPE(at->sysctl_flags) != CTLTYPE_NODE)
            return ENOTDIR;
        // Asked before the children are searched, so an unprivileged caller does not learn which
        // numbers exist below a private node.
        if (at->sysctl_flags & CTLFLAG_PRIVATE) {
            if (int error = sysctl_authorize(l, KAUTH_REQ_SYSTEM_SYSCTL_PRVT))
                return error;
        }
        at = sysctl_find_child(at, name[ni]);
        if (!at)
            return ENOENT;
        *node = at;
        ni++;
    }
    return 0;
}

/* Requests about the children of a node, which the last number names. */
static int children_request(const sysctl_request *r, const sysctlnode *node)
{
    switch (r->name[0]) {
    case CTL_QUERY:
        return sysctl_query(r, node);
    case CTL_CREATE:
    case CTL_CREATESYM:
    case CTL_DESTROY:
        // old_sysctl locks the tree for writing just when there is a newp. Without this test, a
        // request lacking one would run into the assertion below.
        if (!r->newp)
            return EINVAL;
        KASSERT(rw_write_held(&sysctl_treelock));
        return r->name[0] == CTL_DESTROY ? sysctl_destroy(r, node) : sysctl_create(r, node);
    case CTL_MMAP:
        return sysctl_mmap(r, node);
    case CTL_DESCRIBE:
        return sysctl_describe(r, node);
    default:
        return EOPNOTSUPP;
    }
}

// A null node means the root. Otherwise the name is taken as relative to the node given.
int sysctl_dispatch(const sysctl_request *request, const sysctlnode *node)
{
    KASSERT(rw_lock_held(&sysctl_treelock));
    if (node) {
        if (int error = sysctl_check_version(node, "sysctl_dispatch"))
            return error;
    }

    unsigned ni;
    int error = sysctl_locate(request->l, request->name, request->namelen, &node, &ni);
    // These two errors go on, because a handler may know the rest of the path. Others, such as a
    // refused authorization, end the request before any handler runs.
    if (error && error != ENOENT && error != ENOTDIR)
        return error;

    sysctl_request rest = *request;
    rest.name += ni;
    rest.namelen -= ni;

    /* A handler also answers for what lies below its node, though the tree knows nothing of it. */
    if (sysctl_handler *handler = node->sysctl_func)
        return handler(&rest, node);
    if (!error)
        return sysctl_lookup(&rest, node);
    // ENOENT also proves that the node is an inner one, since a leaf gives ENOTDIR. For the path
    // 1, CTL_QUERY the walk stops at node 1 with one negative number left, and the query is about
    // the children of 1.
    if (error == ENOENT && rest.namelen == 1 && rest.name[0] < 0)
        return children_request(&rest, node);
    return error;
}

int sysctl_query(const sysctl_request *r, const sysctlnode *node)
{
    KASSERT(rw_lock_held(&sysctl_treelock));
    if (int error = sysctl_check_version(node, "sysctl_query"))
        return error;
    if (SYSCTL_TYPE(node->sysctl_flags) != CTLTYPE_NODE)
        return ENOTDIR;
    if (r->namelen != 1 || r->name[0] != CTL_QUERY)
        return EINVAL;

    sysctlnode wanted;
    if (int error = sysctl_read_record(r, &wanted))
        return error;
    if (!sysctl_stamp_fits(wanted.sysctl_ver, node))
        return EINVAL;

    std::span<sysctlnode> children = sysctl_children(node);
    // Whole records only. With three children and room for two and a half, two are copied and the
    // length of three is reported, so that the caller can come back with enough room.
    std::size_t room = r->oldp ? *r->oldlenp / sizeof(sysctlnode) : 0;
    std::size_t fitting = room < children.size() ? room : children.size();
    if (fitting != 0) {
        if (int error =
                sysctl_copyout(r->l, children.data(), r->oldp, fitting * sizeof(sysctlnode)))
            return error;
    }
    *r->oldlenp = children.size_bytes();
    return 0;
}

int old_sysctl(const int *name, unsigned namelen, void *oldp, std::size_t *oldlenp,
               const void *newp, std::size_t newlen, lwp *l)
{
    std::size_t length = oldlenp ? *oldlenp : 0;
    std::size_t room = length;
    const sysctl_request request = {
        .name = name,
        .namelen = namelen,
        .oldp = as_user_ptr(oldp).as<char>(),
        .oldlenp = &length,
        .newp = as_user_ptr(newp).as<const char>(),
        .newlen = newlen,
        .oname = name,
        .l = l,
    };

    sysctl_call call = {.newp = request.newp, .newlen = newlen, .value = nullptr, .answers = {}};
    if (l) {
        // Checked before anything is locked or changed: the old value is delivered after the new
        // one is in place, when it would be too late to refuse.
        if (newp && oldp && length != 0 && !can_be_answered(l, request.oldp.address(), length))
            return EFAULT;
        l->l_sysctl = &call;
        fetch_value(&call);
    }
    // Any newp takes the lock for writing, even with a newlen of 0.
    sysctl_lock(newp != nullptr);
    int error = sysctl_dispatch(&request, nullptr);
    sysctl_unlock();
    if (l)
        l->l_sysctl = nullptr;
    // Must follow the unlock, and an earlier error from the request itself has precedence.
    const int late_error = finish_call(&call);
    if (!error)
        error = late_error;

    if (oldlenp)
        *oldlenp = length;
    // What fits has been copied, and a new value may already be stored. With room for 4 bytes and
    // a text of 10, the caller gets 4 bytes, a length of 10 and ENOMEM.
    return !error && oldp && length > room ? ENOMEM : error;
}

int sys___sysctl(lwp *l, const sys___sysctl_args *args, register_t *)
{
    int name[CTL_MAXNAME];
    std::uint32_t length = 0;

    if (args->oldlenp) {
        if (int error = copyin(args->oldlenp, &length))
            return error;
    }
    // Must precede the copy, since name has room for CTL_MAXNAME numbers.
    if (args->namelen == 0 || args->namelen > CTL_MAXNAME)
        return EINVAL;
    if (int error = copyin(args->name, name, args->namelen * sizeof(int)))
        return error;
    if (ktrace_on)
        ktracer->mib(name, args->namelen);

    std::size_t needed = length;
    int error = old_sysctl(name, args->namelen, args->oldv.pointer(), &needed, args->newv.pointer(),
                           args->newlen, l);
    if (args->oldlenp) {
        /* The length also tells who has too little room how much it takes. */
        length = needed;
        // Done after failures as well, but the first error is kept.
        int copy_error = copyout(length, args->oldlenp);
        if (!error)
            error = copy_error;
    }
    return error;
}
