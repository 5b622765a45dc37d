/*
 * Process accounting: each process that ends leaves a record in a file.
 *
 * Accounting is stopped, active, or suspended: while the file system has too little room, no
 * records are written, and the watcher looks every few seconds whether there is enough again.
 * `acct_lock` guards the state and the file: for reading by those who write a record, for writing
 * by those who change it.
 */
#include "abi/acct.h"
#include "abi/errno.h"
#include "io/tty/tty.h"
#include "kern/alloc/kmem.h"
#include "kern/auth/kauth.h"
#include "kern/base/printf.h"
#include "kern/process/accounting.h"
#include "kern/process/identity/pgrp.h"
#include "kern/process/limits/pstats.h"
#include "kern/process/proc.h"
#include "kern/process/report/describe.h"
#include "kern/sched/switch.h"
#include "kern/sync/rwlock.h"
#include "kern/thread/kthread.h"
#include "kern/thread/lwp.h"
#include "kern/time/clock/ticks.h"
#include "kern/time/clock/timecounter.h"
#include "kern/time/clock/timespec.h"
#include "kern/trace/syscalls.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"
#include "uvm/uio.h"
#include "vfs/mount/mount.h"
#include "vfs/name/namei.h"
#include "vfs/vnode/vnode.h"
#include "vfs/vnode/vnode_lock.h"
#include <utility>

// Appends a compressed record for each ending process to a regular file named by a system call,
// and pauses while its file system is nearly full. sys_acct opens the new file, stops what was
// going on and starts afresh; acct_process then builds a record and writes it with the credentials
// kept from that call. A watcher thread moves the state between active and suspended, and stops it
// all when the file system is gone. Under acct_lock, a state other than stopped means that acct_vp
// and acct_cred are set.
enum acct_state_t { ACCT_STOPPED = 0, ACCT_ACTIVE = 1, ACCT_SUSPENDED = 2 };

static constexpr int acctsuspend = 2;  /* percent of the file system that must be free */
static constexpr int acctresume = 4;   /* to go on again */
static constexpr int acctchkfreq = 15; /* seconds */

static constinit krwlock acct_lock = {};
// Volatile, as acct_process reads it and sys_acct sets it without the lock. Whoever goes on to use
// the file must look again under the lock.
static constinit volatile acct_state_t acct_state = ACCT_STOPPED;
static constinit vnode *acct_vp = nullptr;
static constinit kauth_cred *acct_cred = nullptr;
static constinit lwp *acct_watcher = nullptr;

void acct_init()
{
    rw_init(&acct_lock);
}

// Works in every state: each pointer is emptied as it is taken, so a second call finds nothing to
// close or free. The file goes first, since closing it needs the credentials.
static void acct_stop() REQUIRES(acct_lock)
{
    KASSERT(rw_write_held(&acct_lock));
    if (vnode *vp = std::exchange(acct_vp, nullptr)) {
        if (int error = vn_close(vp, FWRITE, acct_cred))
            printf("acct_stop: failed to close, errno = %d\n", error);
    }
    if (kauth_cred *cred = std::exchange(acct_cred, nullptr))
        kauth_cred_free(cred);
    acct_state = ACCT_STOPPED;
}

/* Is there room enough to begin, or to go on? */
static int acct_chkfree()
{
    auto status = kmem_new<statvfs>();
    mount *mp = vfs_busy_mount_of(acct_vp);
    const int error = VFS_STATVFS(mp, status);
    vfs_unbusy(mp);
    const std::uint64_t total = status->f_blocks, reserved = status->f_bresvd;
    // Fewer free blocks than reserved ones would wrap round to a huge number without the
    // comparison.
    const std::uint64_t free = status->f_bfree > reserved ? status->f_bfree - reserved : 0;
    kmem_delete(status);
    if (error)
        return error;

    // The gap between the limits keeps the state from flipping at each look: of 1000 blocks, 20 or
    // fewer free suspend, and only more than 40 resume. A stopped state matches neither branch.
    if (acct_state == ACCT_ACTIVE && free <= total * acctsuspend / 100) {
        acct_state = ACCT_SUSPENDED;
        log(LOG_NOTICE, "Accounting suspended\n");
    } else if (acct_state == ACCT_SUSPENDED && free > total * acctresume / 100) {
        acct_state = ACCT_ACTIVE;
        log(LOG_NOTICE, "Accounting resumed\n");
    }
    return 0;
}

/* Its file system was unmounted by force. */
static bool is_dead(vnode *vp)
{
    mutex_guard guard(*vp->v_interlock);
    return vdead_check(vp, VDEAD_NOWAIT) != 0;
}

static void acctwatch(void *)
{
    log(LOG_NOTICE, "Accounting started\n");
    rw_enter(&acct_lock, RW_WRITER);
    while (acct_state != ACCT_STOPPED) {
        if (is_dead(acct_vp)) {
            log(LOG_NOTICE, "Accounting terminated\n");
            acct_stop();
            break;
        }
        if (int error = acct_chkfree())
            printf("acctwatch: failed to statvfs, error = %d\n", error);
        rw_exit(&acct_lock);
        // Sleeps without the lock, or no record could be written meanwhile. EWOULDBLOCK only says
        // that the time is up.
        const int error = kpause("actwat", false, acctchkfreq * hz, nullptr);
        if (error && error != EWOULDBLOCK)
            printf("acctwatch: sleep error %d\n", error);
        rw_enter(&acct_lock, RW_WRITER);
    }
    // Cleared under the same hold of the lock that saw the stop. So start_accounting either finds
    // a watcher that will look at the state again, or makes a new one.
    acct_watcher = nullptr;
    rw_exit(&acct_lock);
    kthread_exit(0);
}

/* The file to write to, open and unlocked, with whole records only. */
static int open_accounting_file(lwp *l, user_ptr<const char> name, vnode **result)
{
    path_guard path(name);
    if (path.error())
        return path.error();
    vnode *vp;
    if (int error =
            vn_open(nullptr, path, TRYEMULROOT, O_APPEND | int{FWRITE}, 0, &vp, nullptr, nullptr))
        return error;

    vattr va;
    int error = vp->v_type == VREG ? VOP_GETATTR(vp, &va, cred_of(l)) : EACCES;
    if (error == 0 && va.va_size % sizeof(acct_record) != 0) {
        printf("Size of accounting file not a multiple of %lu - incomplete record truncated\n",
               static_cast<unsigned long>(sizeof(acct_record)));
        const std::uint64_t whole = va.va_size - va.va_size % sizeof(acct_record);
        // Emptied first, so that nothing but the size is changed. Were a record 64 bytes long, a
        // file of 150 would be cut to 128.
        vattr_null(&va);
        va.va_size = whole;
        error = VOP_SETATTR(vp, &va, cred_of(l));
    }
    VOP_UNLOCK(vp);
    if (error)
        vn_close(vp, FWRITE, cred_of(l));
    else
        *result = vp;
    return error;
}

static int start_accounting(lwp *l, vnode *vp)
{
    acct_vp = vp;
    acct_cred = cred_of(l);
    kauth_cred_hold(acct_cred);
    acct_state = ACCT_ACTIVE;
    if (int error = acct_chkfree())
        return error;
    if (acct_watcher)
        return 0;
    // The new thread waits at its first rw_enter until sys_acct lets go of the lock. On failure
    // sys_acct calls acct_stop, which also closes the file.
    return kthread_create({.function = acctwatch, .flags = KTHREAD_MPSAFE}, &acct_watcher,
                          "acctwatch");
}

int sys_acct(lwp *l, const sys_acct_args *uap, register_t *)
{
    vnode *vp = nullptr;

    if (int error = kauth_authorize_system(cred_of(l), KAUTH_SYSTEM_ACCOUNTING))
        return error;
    // Opened before anything is stopped, so a bad path leaves running accounting as it was.
    // Without a path the call only stops.
    if (uap->path)
        if (int error = open_accounting_file(l, uap->path, &vp))
            return error;

    /* From now on nobody writes, though the lock may be held until a silent server answers. */
    acct_state = ACCT_STOPPED;
    rw_write_guard guard(acct_lock);
    acct_stop();
    const int error = vp ? start_accounting(l, vp) : 0;
    if (error)
        acct_stop();
    return error;
}

/* What does not fit becomes the largest number that does. */
static comp_t acct_compress(std::uint64_t value)
{
    // The result has 13 bits of mantissa and 3 of exponent, to the base 8: 10000 becomes 1250 with
    // exponent 1, stored as 9442.
    constexpr std::uint64_t MANTISSA = 0x1fff;
    unsigned exponent = 0;
    bool round_up = false;

    while (value > MANTISSA) {
        round_up = value & 4;
        value >>= 3;
        exponent++;
    }
    // The last bit 4 shifted out is worth half a unit, hence the rounding. It may overflow the
    // mantissa: 65535 shifts to 8191, rounds to 8192, and ends as 1024 with exponent 2.
    if (round_up && ++value > MANTISSA) {
        value >>= 3;
        exponent++;
    }
    return exponent > 7 ? comp_t{0xffff} : comp_t(exponent << 13 | value);
}

// Counts in 64ths of a second, 15625 microseconds each: 1.5 seconds give 64 + 32 = 96. A negative
// time, cast to unsigned, would come out as the largest value.
static comp_t acct_compress(const timeval &time)
{
    return time.tv_sec < 0 ? 0
                           : acct_compress(std::uint64_t(time.tv_sec) * 64 + time.tv_usec / 15625);
}

static timeval since(const timeval &start)
{
    timeval now;
    getmicrouptime(&now);
    return now - start;
}

static void describe_usage(proc *p, acct_record *record)
{
    rusage usage;
    timeval user, system;
    {
        // Held while the numbers of the threads are added to those of the process; the compressing
        // below works on copies.
        mutex_guard guard(*p->p_lock);
        usage = p->p_stats->p_ru;
        rulwps(p, &usage);
        calcru(p, &user, &system, nullptr, nullptr);
    }
    record->ac_utime = acct_compress(user);
    record->ac_stime = acct_compress(system);
    record->ac_mem =
        std::uint16_t(min<int>(usage.ru_ixrss + usage.ru_idrss + usage.ru_isrss, UINT16_MAX));
    record->ac_io = acct_compress(std::uint64_t(usage.ru_inblock + usage.ru_oublock) * 64);
}

static dev_t terminal_of(const proc *p)
{
    mutex_guard guard(proc_lock);
    return has_controlling_terminal(p) ? p->p_pgrp->pg_session->s_ttyp->t_dev : NODEV;
}

/* Whatever the size that the process may give to its own files. */
static int write_record(acct_record *record)
{
    buffer_uio uio(UIO_WRITE, record, sizeof(*record), 0);
    vnode_lock_guard guard(acct_vp);
    // IO_APPEND puts the record at the end, whatever the offset in the uio. The credentials are
    // those of the caller of sys_acct, as the ending process may have no right to the file.
    return VOP_WRITE(acct_vp, &uio, IO_APPEND | IO_UNIT, acct_cred);
}

int acct_process(lwp *l)
{
    proc *p = l->l_proc;

    if (acct_state != ACCT_ACTIVE)
        return 0;
    rw_read_guard guard(acct_lock);
    // Asked again, since accounting may have stopped while this thread waited for the lock, and
    // acct_vp would be null. The first look spares the lock when nothing is to be written.
    if (acct_state != ACCT_ACTIVE)
        return 0;

    acct_record record = {.ac_etime = acct_compress(since(p->p_stats->p_start)),
                          .ac_btime = start_time(p).tv_sec,
                          .ac_uid = kauth_cred_getuid(cred_of(l)),
                          .ac_gid = kauth_cred_getgid(cred_of(l)),
                          .ac_tty = terminal_of(p),
                          .ac_flag = std::uint8_t(p->p_acflag)};
    // A name that fills the field has no terminating zero; a shorter one is padded with zeroes.
    strncpy(record.ac_comm, p->p_comm, sizeof(record.ac_comm));
    describe_usage(p, &record);
    const int error = write_record(&record);
    if (error)
        log(LOG_ERR, "Accounting: write failed %d\n", error);
    return error;
}
