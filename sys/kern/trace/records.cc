/* What processes do, as records. Each function is called by the thread that does it. */
#include "abi/errno.h"
#include "kern/process/proc.h"
#include "kern/sched/switch.h"
#include "kern/signal/ksiginfo.h"
#include "kern/sync/turnstile.h"
#include "kern/thread/lwp.h"
#include "kern/time/clock/timecounter.h"
#include "kern/trace/ktrace.h"
#include "kern/trace/ktrace_impl.h"
#include "kern/trace/syscalls.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"
#include "machine/copy.h"
#include "uvm/uio.h"
#include <utility>

// Turns system calls, path names, transfers, signals, switches and data of programs into records
// for the trace file. Each function first asks ktr_point whether the current process has that
// facility traced, then makes a trace_record, which may be empty, fills it and submits it. Some
// let submit wait for the writer; those whose caller may hold locks do not. The rest of the kernel
// reaches the static functions through the table `records`, once ktrace_init_records has set
// ktracer.
bool ktr_point(unsigned facilities)
{
    return curproc()->p_traceflag & facilities;
}

static void record_bytes(std::uint32_t facility, const void *data, std::size_t length)
{
    if (!ktr_point(facility))
        return;
    if (trace_record record(facility, length); record) {
        memcpy(record.data(), data, length);
        record.submit();
    }
}

static void ktr_syscall(int call, const std::int32_t *arguments, int count)
{
    if (!ktr_point(KTR_SYSCALL))
        return;
    // The arguments follow the fixed part directly: three of them make 12 bytes.
    const std::size_t size = count * sizeof(*arguments);
    if (trace_record record(KTR_SYSCALL, sizeof(ktr_syscall_data) + size); record) {
        *record.as<ktr_syscall_data>() = {.ktr_code = call, .ktr_argsize = std::int32_t(size)};
        memcpy(record.data() + sizeof(ktr_syscall_data), arguments, size);
        record.submit(true);
    }
}

static void ktr_sysret(int call, int error, const std::int32_t *results)
{
    if (!ktr_point(KTR_SYSRET))
        return;
    if (trace_record record(KTR_SYSRET, sizeof(ktr_sysret_data)); record) {
        auto data = record.as<ktr_sysret_data>();
        data->ktr_code = std::int16_t(call);
        data->ktr_error = error;
        // After an error ktr_retval keeps the zeros of the new entry. Otherwise `results` must
        // have as many bytes as the field.
        if (error == 0 && results)
            memcpy(data->ktr_retval, results, sizeof(data->ktr_retval));
        record.submit(true);
    }
}

void ktr_namei(const char *path, std::size_t length)
{
    record_bytes(KTR_NAMEI, path, length);
}

void ktr_namei2(const char *root, std::size_t root_length, const char *path, std::size_t length)
{
    if (!ktr_point(KTR_NAMEI))
        return;
    if (trace_record record(KTR_NAMEI, root_length + length); record) {
        memcpy(record.data(), root, root_length);
        // Nothing is put between the two: "/emul/x" and "/bin/sh" give 14 bytes, read as one path.
        memcpy(record.data() + root_length, path, length);
        record.submit();
    }
}

/* The program's data, in as many records as it takes. What cannot be read ends them. */
static void record_transfer(std::uint32_t facility, const ktr_genio_data &what, const iovec *pieces,
                            std::size_t length, bool may_wait)
{
    // A record has at most 8192 bytes with its fixed part, so a transfer of 20000 takes three.
    constexpr std::size_t MOST = 8192 - sizeof(what);
    std::size_t skipped = 0; /* of the first piece */

    if (!ktr_point(facility))
        return;
    while (length > 0) {
        const std::size_t size = min(length, MOST);
        // The facility only decides whether to record; for KTR_MIB, too, the data goes out as
        // KTR_GENIO.
        trace_record record(KTR_GENIO, sizeof(what) + size);
        if (!record)
            return;
        *record.as<ktr_genio_data>() = what;
        for (std::size_t done = 0; done < size;) {
            // Also steps over empty pieces. The place is kept from one record to the next, and the
            // pieces together must have at least `length` bytes, or this would run past the last.
            if (skipped == pieces->iov_len) {
                pieces++;
                skipped = 0;
                continue;
            }
            const std::size_t part = min(size - done, pieces->iov_len - skipped);
            // On a failure the unfinished record is freed by its destructor, while those submitted
            // before it stay.
            if (copyin(pieces->iov_base.as<const char>() + skipped,
                       record.data() + sizeof(what) + done, part) != 0)
                return;
            done += part;
            skipped += part;
        }
        record.submit(may_wait);
        length -= size;
        // A long transfer is copied without sleeping if its pages are there, so others get a turn
        // between records.
        preempt_point();
    }
}

void ktr_geniov(int fd, int direction, const iovec *pieces, std::size_t length, int error)
{
    // A failed transfer leaves no data record.
    if (error == 0)
        record_transfer(KTR_GENIO, {fd, direction}, pieces, length, true);
}

void ktr_genio(int fd, int direction, user_ptr<const void> data, std::size_t length, int error)
{
    const iovec piece = {user_ptr<void>(data.address()), length};
    ktr_geniov(fd, direction, &piece, length, error);
}

/* The tree of settings is locked. */
static void ktr_mibio(int fd, int direction, user_ptr<const void> data, std::size_t length,
                      int error)
{
    const iovec piece = {user_ptr<void>(data.address()), length};
    if (error == 0)
        record_transfer(KTR_MIB, {fd, direction}, &piece, length, false);
}

static void ktr_mib(const int *name, unsigned length)
{
    record_bytes(KTR_MIB, name, length * sizeof(*name));
}

static void ktr_psig(int sig, vaddr_t action, const sigset_t *mask, const ksiginfo *ksi)
{
    if (!ktr_point(KTR_PSIG))
        return;
    // Without a ksiginfo the record ends at KTR_PSIG_SHORT, so ktr_info must not be written.
    const std::size_t size = ksi ? sizeof(ktr_psig_data) : KTR_PSIG_SHORT;
    if (trace_record record(KTR_PSIG, size); record) {
        auto data = record.as<ktr_psig_data>();
        data->ktr_signo = sig;
        data->ktr_action = action;
        data->ktr_mask = *mask;
        if (ksi) {
            data->ktr_info._info = ksi->ksi_info;
            // The member _fault of the union has a meaning only for a trap.
            if (ksi->ksi_flags & KSI_TRAP)
                data->ktr_code = ksi->ksi_info._reason._fault._trap;
        }
        record.submit();
    }
}

/*
 * Falling asleep, a thread has locks that leave no time for a record: it is made when it is back.
 * Even then the thread may have in hand what others need to free memory, so it does not wait for
 * any.
 */
static void ktr_csw(bool out, bool user, const syncobj *so)
{
    lwp *l = curlwp;

    if (!ktr_point(KTR_CSW) || (l->l_ktrflag & KTRF_INSIDE))
        return;
    // Sleeping for a mutex or a read-write lock is not recorded, neither going nor coming back.
    if (so == &mutex_syncobj || so == &rw_syncobj)
        return;
    if (out) {
        // Just the time and two flags are kept in the thread; the record is made from them on its
        // return.
        nanotime(&l->l_ktrcsw);
        l->l_ktrflag |= KTRF_CSW_PENDING | (user ? KTRF_CSW_USER : 0u);
        return;
    }
    // Takes the flags and clears them at once. KTRF_INSIDE was found clear above, so none of it is
    // lost, and trace_record below can set it anew.
    const unsigned before = std::exchange(l->l_ktrflag, 0);
    if (before & KTRF_CSW_PENDING) {
        if (trace_record record(KTR_CSW, sizeof(ktr_csw_data), PR_NOWAIT); record) {
            *record.as<ktr_csw_data>() = {.ktr_out = 1, .ktr_user = (before & KTRF_CSW_USER) != 0};
            // Replaces the time at which the record was made, which is that of the return, by the
            // time of leaving.
            record.header().ktr_time = l->l_ktrcsw;
            record.submit();
        }
    }
    if (trace_record record(KTR_CSW, sizeof(ktr_csw_data), PR_NOWAIT); record) {
        *record.as<ktr_csw_data>() = {.ktr_user = user};
        record.submit();
    }
}

void ktr_execarg(const char *string, std::size_t length, bool environment)
{
    record_bytes(environment ? KTR_EXEC_ENV : KTR_EXEC_ARG, string, length);
}

void ktr_execfd(int fd, unsigned type)
{
    const ktr_execfd_data data = {fd, type};
    record_bytes(KTR_EXEC_FD, &data, sizeof(data));
}

void ktr_kuser(const char *name, const void *data, std::size_t length)
{
    // Data that is too long is dropped without a word, whereas ktruser and sys_utrace return
    // ENOSPC.
    if (!ktr_point(KTR_USER) || length > KTR_USER_MAXLEN)
        return;
    if (trace_record record(KTR_USER, sizeof(ktr_user_data) + length); record) {
        strlcpy(record.as<ktr_user_data>()->ktr_id, name, KTR_USER_MAXIDLEN);
        memcpy(record.data() + sizeof(ktr_user_data), data, length);
        record.submit();
    }
}

/* The record stays, without anything, when the data cannot be read. */
static int finish_user_record(trace_record &record, user_ptr<const void> data, std::size_t length,
                              bool may_wait)
{
    const int error = copyin(data, record.data() + sizeof(ktr_user_data), length);
    // Only the length in the header changes; kte_size stays, as the entry is still freed by it.
    if (error)
        record.header().ktr_len = 0;
    record.submit(may_wait);
    return error;
}

int ktruser(const char *name, user_ptr<const void> data, std::size_t length)
{
    if (!ktr_point(KTR_USER))
        return 0;
    if (length > KTR_USER_MAXLEN)
        return ENOSPC;
    trace_record record(KTR_USER, sizeof(ktr_user_data) + length);
    // The caller is not told of a lost record: for it the call succeeds, as it does when nothing
    // is traced.
    if (!record)
        return 0;
    strlcpy(record.as<ktr_user_data>()->ktr_id, name, KTR_USER_MAXIDLEN);
    return finish_user_record(record, data, length, false);
}

int sys_utrace(lwp *, const sys_utrace_args *uap, register_t *)
{
    if (!ktrace_on || !ktr_point(KTR_USER))
        return 0;
    // Tested before the sum below, so that a huge length from the program cannot make it wrap
    // around.
    if (uap->length > KTR_USER_MAXLEN)
        return ENOSPC;
    trace_record record(KTR_USER, sizeof(ktr_user_data) + uap->length);
    if (!record)
        return 0;
    char *id = record.as<ktr_user_data>()->ktr_id;
    copyinstr(uap->label, id, KTR_USER_MAXIDLEN, nullptr); /* without one it stays empty */
    // copyinstr can fill the field without reaching the end of a label that is too long; then this
    // cuts it off.
    id[KTR_USER_MAXIDLEN - 1] = '\0';
    return finish_user_record(record, uap->addr, uap->length, true);
}

static constinit const tracer records = {
    .hold = ktradref,
    .release = ktrderef,
    .point = ktr_point,
    .syscall = ktr_syscall,
    .sysret = ktr_sysret,
    .csw = ktr_csw,
    .psig = ktr_psig,
    .mib = ktr_mib,
    .mibio = ktr_mibio,
};

void ktrace_init_records()
{
    // From here on the kernel's calls through ktracer arrive in this table.
    ktracer = &records;
}
