/* Open files go into messages and come out of them. */
#include "io/socket/local/rights.h"
#include "abi/errno.h"
#include "abi/fcntl.h"
#include "abi/socket.h"
#include "io/descriptor/filedesc.h"
#include "io/mbuf/mbuf.h"
#include "kern/auth/cred.h"
#include "kern/process/identity/uidinfo.h"
#include "kern/process/limits/limits.h"
#include "kern/process/proc.h"
#include "kern/thread/lwp.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"
#include "machine/atomic.h"
#include "vfs/name/cwd.h"
#include "vfs/vnode/vnode.h"

constinit volatile unsigned unp_rights = 0;
static constexpr unsigned unp_rights_ratio = 2; /* so much of all open files may be in messages */

/* A descriptor and the pointer that replaces it need the same room. */
static_assert(sizeof(file *) == sizeof(std::int32_t));

static cmsghdr *message_in(const mbuf *m)
{
    return mtod<cmsghdr>(m);
}

std::span<file *> rights_in(mbuf *m)
{
    if (m->m_type != MT_CONTROL || m->m_len < int(CMSG_LEN(0)))
        return {};
    cmsghdr *message = message_in(m);
    if (message->cmsg_level != SOL_SOCKET || message->cmsg_type != SCM_RIGHTS)
        return {};
    return {reinterpret_cast<file **>(CMSG_DATA(message)),
            (message->cmsg_len - CMSG_LEN(0)) / sizeof(file *)};
}

/* One of the places for files that the message's sender has taken. */
static void give_place_back(const mbuf *m)
{
    uid_give_place(static_cast<uidinfo *>(m->m_owner_rec), &uidinfo::ui_sentfilecnt, &unp_rights);
}

/* The descriptor's file with a reference for the message. */
static int take_file(const mbuf *m, std::int32_t fd, file **taken)
{
    if (!uid_take_place(curlwp->l_cred, &uidinfo::ui_sentfilecnt, &unp_rights,
                        maxfiles / unp_rights_ratio))
        return EAGAIN;
    const fd_guard fp(fd);
    if (!fp || fp->f_type == DTYPE_KQUEUE) {
        give_place_back(m);
        return EBADF;
    }
    mutex_guard guard(fp->f_lock);
    fp->f_count++;
    fp->f_msgcount++;
    if (fp->f_flag & FSCAN)
        atomic_and_uint(&fp->f_flag, ~FSCAN); /* the collector must know */
    *taken = fp;
    return 0;
}

/* The message refers to the file no more, and the last one who did closes it. */
static void unp_discard_now(const mbuf *m, file *fp)
{
    {
        mutex_guard guard(fp->f_lock);
        KASSERT(fp->f_msgcount > 0);
        fp->f_msgcount--;
    }
    give_place_back(m);
    closef(fp);
}

/* A message that was given to nobody refers to nothing. */
static void forget_rights(mbuf *m, std::span<file *> files)
{
    for (file *fp : files)
        unp_discard_now(m, fp);
    message_in(m)->cmsg_len = CMSG_LEN(0);
    m->m_len = CMSG_LEN(0);
}

/* Programs may give more room than they use. But these descriptors would get lost. */
static bool has_more_rights(const mbuf *m)
{
    const unsigned at = CMSG_ALIGN(message_in(m)->cmsg_len);
    if (at + CMSG_LEN(0) > unsigned(m->m_len))
        return false;
    const auto *next = reinterpret_cast<const cmsghdr *>(m->m_data + at);
    return next->cmsg_level == SOL_SOCKET && next->cmsg_type == SCM_RIGHTS &&
           next->cmsg_len > CMSG_LEN(0);
}

int unp_internalize(mbuf *m)
{
    cmsghdr *message = message_in(m);
    if (m->m_len < int(CMSG_LEN(0)) || message->cmsg_len < CMSG_LEN(0) ||
        message->cmsg_len > unsigned(m->m_len) || message->cmsg_type != SCM_RIGHTS ||
        message->cmsg_level != SOL_SOCKET || has_more_rights(m))
        return EINVAL;

    const std::span<file *> files = rights_in(m);
    m->m_owner_rec = uid_acting(curlwp->l_cred);
    for (std::size_t i = 0; i < files.size(); i++) {
        const auto fd = reinterpret_cast<const std::int32_t &>(files[i]);
        if (const int error = take_file(m, fd, &files[i])) {
            forget_rights(m, files.first(i));
            return error;
        }
    }

    /* What the program had behind its first message does not go on. */
    const unsigned used = CMSG_LEN(files.size_bytes());
    const unsigned end = min<unsigned>(CMSG_ALIGN(used), m->m_len + M_TRAILINGSPACE(m));
    message->cmsg_len = used;
    memset(m->m_data + used, 0, end - used);
    m->m_len = int(end);
    unp_watch();
    return 0;
}

/* A process with a root of its own gets no directory outside of that. */
static bool may_receive(const file *fp, lwp *l)
{
    if (fp->f_type != DTYPE_VNODE)
        return true;
    auto *vp = static_cast<vnode *>(fp->f_data);
    if (vp->v_type != VDIR)
        return true;
    const directories_of own(proc_of(l));
    return !own.own_root || vn_isunder(vp, own.own_root, l);
}

static int reserve_descriptor(proc *p, int *fd)
{
    for (;;) {
        const int error = fd_alloc(p, 0, fd);
        if (error != ENOSPC)
            return error ? EMSGSIZE : 0;
        fd_tryexpand(p);
    }
}

/* The message's reference goes, as the descriptor has one of its own. */
static int give_file(const mbuf *m, file *fp, lwp *l, bool exclose, std::int32_t *given)
{
    int fd;
    if (!may_receive(fp, l))
        return EPERM;
    if (int error = reserve_descriptor(proc_of(l), &fd))
        return error;
    fd_set_exclose(l, fd, exclose);
    fd_affix(proc_of(l), fp, fd);
    unp_discard_now(m, fp);
    *given = fd;
    return 0;
}

int unp_externalize(mbuf *m, lwp *l, int flags)
{
    const std::span<file *> files = rights_in(m);
    auto *fds = reinterpret_cast<std::int32_t *>(files.data());
    for (std::size_t i = 0; i < files.size(); i++) {
        const int error = give_file(m, files[i], l, flags & O_CLOEXEC, &fds[i]);
        if (error == 0)
            continue;
        for (std::int32_t fd : std::span(fds, i))
            fd_guard(fd).close();
        forget_rights(m, files.subspan(i));
        return error;
    }
    return 0;
}

/* With locks held under which no file can be closed. */
static void throw_away(const mbuf *m, file *fp)
{
    bool is_last;
    {
        mutex_guard guard(fp->f_lock);
        KASSERT(fp->f_msgcount > 0);
        fp->f_msgcount--;
        is_last = fp->f_count == 1;
        if (!is_last)
            fp->f_count--;
    }
    give_place_back(m);
    if (is_last)
        unp_discard_later(fp);
}

void unp_dispose(mbuf *chain)
{
    for (mbuf *record = chain; record; record = record->m_nextpkt)
        for (mbuf *m = record; m; m = m->m_next)
            for (file *fp : rights_in(m))
                throw_away(m, fp);
}
