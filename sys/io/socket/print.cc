/* Sockets for the debugger, where nothing may wait for a lock. */
#include "abi/socket.h"
#include "io/descriptor/filedesc.h"
#include "io/mbuf/mbuf.h"
#include "io/socket/domain.h"
#include "io/socket/socket.h"
#include "kern/process/proc.h"
#include "lib/libkern/string.h"

using print_function = void(const char *, ...);

/* Which lock was busy is told, and what it guards is left out. */
class tried_lock
{
public:
    // Tries once and never sleeps, since a holder that is stopped would never let go. The object
    // exists even if the lock was busy, so ask it before reading what the lock guards.
    tried_lock(kmutex &lock, const char *name, print_function *print)
        : lock_(lock), held_(mutex_tryenter(&lock))
    {
        if (!held_)
            print("could not acquire %s mutex\n", name);
    }
    ~tried_lock()
    {
        // A lock that was busy belongs to somebody else and must be left alone.
        if (held_)
            mutex_exit(&lock_);
    }
    // A copy would release the same lock a second time.
    tried_lock(const tried_lock &) = delete;
    tried_lock &operator=(const tried_lock &) = delete;

    explicit operator bool() const { return held_; }

private:
    kmutex &lock_;
    bool held_;
};

// Counts the descriptors of one process that lead to the socket. 0 may also mean that a lock was
// busy.
static int find_in_table(const proc *p, const socket *so, bool all, print_function *print)
{
    int found = 0;
    tried_lock lock(p->p_fd->fd_lock, "fd_lock", print);

    if (!lock)
        return 0;
    const fdtab *dt = p->p_fd->fd_dt;
    for (unsigned fd = 0; fd < dt->dt_nfiles; fd++) {
        file *fp = dt->dt_ff[fd] ? dt->dt_ff[fd]->ff_file : nullptr;
        if (!fp)
            continue;
        // Taken anew for each descriptor and released at the end of each turn. A busy one costs
        // only this descriptor, not the rest of the table.
        tried_lock file_lock(fp->f_lock, "f_lock", print);
        if (!file_lock || fp->f_type != DTYPE_SOCKET || fp->f_data != so)
            continue;
        print("socket %p: owner %s(pid=%d)\n", so, p->p_comm, p->p_pid);
        // Descriptors are counted, not processes: with `all`, a socket at 3 and 4 gives two lines
        // and adds 2.
        found++;
        if (!all)
            break;
    }
    return found;
}

int sofindproc(socket *so, int all, print_function *print) SYSTEM_STANDS_STILL
{
    int found = 0;

    if (!so)
        return 0;
    // Held during the whole walk; the table's lock and then a file's are tried inside it.
    tried_lock lock(proc_lock, "proc_lock", print);
    if (!lock)
        return 0;
    for (const proc &p : allproc) {
        // Has to come before `find_in_table`, which follows `p_fd` without looking. Markers are
        // only places in the list, not processes.
        if (p.p_flag & PK_MARKER || p.p_stat == SIDL || !p.p_fd)
            continue;
        found += find_in_table(&p, so, all, print);
        if (found && !all)
            break;
    }
    return found;
}

static void print_records(const sockbuf *sb, bool chains, print_function *print) SYSTEM_STANDS_STILL
{
    unsigned records = 0, mbufs = 0;

    // Records hang together by `m_nextpkt`, the parts of each by `m_next`. Two records of three
    // parts and one are told as 2 records, 4 mbufs.
    for (const mbuf *record = sb->sb_mb; record; record = record->m_nextpkt) {
        if (chains)
            print(" mbuf chain %p\n", record);
        records++;
        for (const mbuf *m = record; m; m = m->m_next)
            mbufs++;
    }
    print(" Total %d records, %d mbufs.\n", records, mbufs);
}

static const char *family_name(const socket *so)
{
    switch (sofamily(so)) {
    case AF_INET:
        return "INET";
    case AF_KEY:
        return "KEY";
    case AF_ROUTE:
        return "ROUTE";
    default:
        // Sockets of other families have no name here, and `socket_print` passes over them, even
        // with 'v'.
        return nullptr;
    }
}

void socket_print(const char *modifiers, print_function *print) SYSTEM_STANDS_STILL
{
    const bool empty_ones = strchr(modifiers, 'v');
    const bool chains = strchr(modifiers, 'm');
    // Unlike the other letters, 'p' turns something off; 'a' has no effect beside it.
    const bool owners = !strchr(modifiers, 'p');

    if (!empty_ones)
        print("Ignore empty sockets. use /v to print all.\n");
    if (!owners)
        print("Don't search owner process.\n");
    for (const file &fp : filehead) {
        auto *so = static_cast<socket *>(fp.f_data);
        // `f_data` is a socket only if the type says so, hence nothing is read through `so` before
        // this.
        if (fp.f_count == 0 || fp.f_type != DTYPE_SOCKET || !so)
            continue;
        const char *name = family_name(so);
        // Without 'v', bytes in either buffer are enough for a socket to be shown.
        if (!name || (!empty_ones && !so->so_snd.sb_cc && !so->so_rcv.sb_cc))
            continue;

        print("---SOCKET %p: type %s\n", so, name);
        if (owners)
            sofindproc(so, strchr(modifiers, 'a') != nullptr, print);
        print("Send Buffer Bytes: %d [bytes]\n", int(so->so_snd.sb_cc));
        print("Send Buffer mbufs:\n");
        print_records(&so->so_snd, chains, print);
        print("Recv Buffer Usage: %d [bytes]\n", int(so->so_rcv.sb_cc));
        print("Recv Buffer mbufs:\n");
        print_records(&so->so_rcv, chains, print);
    }
}
