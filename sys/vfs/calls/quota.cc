/*
 * Quotas: each operation takes its records from the program, asks the file system, and gives back
 * what that has filled in.
 */
#include "abi/quota.h"
#include "abi/errno.h"
#include "kern/alloc/kmem.h"
#include "lib/libkern/minmax.h"
#include "machine/copy.h"
#include "vfs/calls/directory.h"
#include "vfs/calls/syscalls.h"
#include "vfs/mount/mount.h"

// Packs the words, in the order given, into the same kind of record that the program passes; words
// that are not given are zero. An address among them must already be a kernel one.
template <class... Words>
static int ask_quota(mount *mp, std::int32_t operation, Words... words)
{
    quotactl_args args = {operation, {std::uint32_t(words)...}};
    return VFS_QUOTACTL(mp, &args);
}

// The cast keeps 32 bits, all that a word of the record can hold, so it depends on kernel pointers
// being no wider.
static std::uint32_t address_of(const void *record)
{
    return reinterpret_cast<std::uintptr_t>(record);
}

static user_ptr<void> user(std::uint32_t word)
{
    return user_ptr<void>(word);
}

// The record's address goes after the other words, and "to" is where the program wants the result.
// For QUOTACTL_IDTYPESTAT, word[0] is passed on and word[1] is "to", so the file system gets
// word[0] and then the address of record. Starting from zero keeps stale stack contents out of
// fields that the file system leaves unset.
template <class Record, class... Words>
static int fill_quota(mount *mp, std::int32_t operation, std::uint32_t to, Words... words)
{
    Record record = {};
    const int error = ask_quota(mp, operation, words..., address_of(&record));
    return error ? error : copyout(&record, user(to), sizeof(record));
}

static int get_quota(mount *mp, const std::uint32_t *word)
{
    quotakey key;
    quotaval value = {};
    if (int error = copyin(user(word[0]), &key, sizeof(key)))
        return error;
    const int error = ask_quota(mp, QUOTACTL_GET, address_of(&key), address_of(&value));
    return error ? error : copyout(&value, user(word[1]), sizeof(value));
}

static int put_quota(mount *mp, const std::uint32_t *word)
{
    quotakey key;
    quotaval value;
    if (int error = copyin(user(word[0]), &key, sizeof(key)))
        return error;
    // Both records are in before the file system is asked, so a bad address changes no quota.
    if (int error = copyin(user(word[1]), &value, sizeof(value)))
        return error;
    return ask_quota(mp, QUOTACTL_PUT, address_of(&key), address_of(&value));
}

static int remove_quota(mount *mp, const std::uint32_t *word)
{
    quotakey key;
    const int error = copyin(user(word[0]), &key, sizeof(key));
    return error ? error : ask_quota(mp, QUOTACTL_DEL, address_of(&key));
}

/* With the program's cursor, which has moved afterwards. */
template <class Deed>
static int with_cursor(std::uint32_t where, Deed deed)
{
    quotakcursor cursor;
    if (int error = copyin(user(where), &cursor, sizeof(cursor)))
        return error;
    const int error = deed(address_of(&cursor));
    // If the deed fails, nothing is copied back and the program's cursor keeps its old position.
    return error ? error : copyout(&cursor, user(where), sizeof(cursor));
}

// A request for 500 entries is cut to 128, which bounds the kernel memory taken; the program
// learns from found how many it got and can ask again for more. Zero is refused before the cursor
// is even read.
static int read_some(mount *mp, const std::uint32_t *word)
{
    constexpr std::uint32_t most = 128;
    const std::uint32_t count = min(word[3], most);
    if (count == 0)
        return EINVAL;
    return with_cursor(word[0], [=](std::uint32_t cursor) {
        quotakey *keys = kmem_zalloc_array<quotakey>(count);
        quotaval *values = kmem_zalloc_array<quotaval>(count);
        std::uint32_t found = 0;
        int error = ask_quota(mp, QUOTACTL_CURSORGET, cursor, address_of(keys), address_of(values),
                              count, address_of(&found));
        // Keeps the copies below inside the two arrays, whatever number comes back.
        found = min(found, count);
        // An error from here on also keeps with_cursor from storing the moved cursor, so the
        // program can ask for the same entries again.
        if (error == 0)
            error = copyout(keys, user(word[1]), found * sizeof(*keys));
        if (error == 0)
            error = copyout(values, user(word[2]), found * sizeof(*values));
        if (error == 0)
            error = copyout(&found, user(word[4]), sizeof(found));
        // Reached after a failure too; the arrays have to be given back with the count that they
        // were allocated with.
        kmem_free_array(keys, count);
        kmem_free_array(values, count);
        return error;
    });
}

static int is_at_end(mount *mp, const std::uint32_t *word)
{
    return with_cursor(word[0], [=](std::uint32_t cursor) {
        std::int32_t at_end = 0;
        const int error = ask_quota(mp, QUOTACTL_CURSORATEND, cursor, address_of(&at_end));
        return error ? error : copyout(&at_end, user(word[1]), sizeof(at_end));
    });
}

static int switch_on(mount *mp, const std::uint32_t *word)
{
    char *path = static_cast<char *>(kmem_alloc(MAXPATHLEN, KM_SLEEP));
    // This fails if the path does not end within MAXPATHLEN bytes; the file system is then not
    // asked, but the buffer is still freed.
    int error = copyinstr(user_ptr<const char>(word[1]), path, MAXPATHLEN, nullptr);
    if (error == 0)
        error = ask_quota(mp, QUOTACTL_QUOTAON, word[0], address_of(path));
    kmem_free(path, MAXPATHLEN);
    return error;
}

// The operation settles what each word means and which of them are addresses in the program. An
// operation that is not listed is refused with EINVAL before the file system sees it.
static int dispatch(mount *mp, const quotactl_args &args)
{
    const std::uint32_t *word = args.word;
    switch (args.qc_op) {
    case QUOTACTL_STAT:
        return fill_quota<quotastat>(mp, args.qc_op, word[0]);
    case QUOTACTL_IDTYPESTAT:
        return fill_quota<quotaidtypestat>(mp, args.qc_op, word[1], word[0]);
    case QUOTACTL_OBJTYPESTAT:
        return fill_quota<quotaobjtypestat>(mp, args.qc_op, word[1], word[0]);
    case QUOTACTL_GET:
        return get_quota(mp, word);
    case QUOTACTL_PUT:
        return put_quota(mp, word);
    case QUOTACTL_DEL:
        return remove_quota(mp, word);
    case QUOTACTL_CURSOROPEN:
        return fill_quota<quotakcursor>(mp, args.qc_op, word[0]);
    case QUOTACTL_CURSORCLOSE:
    case QUOTACTL_CURSORREWIND:
        return with_cursor(word[0],
                           [&](std::uint32_t cursor) { return ask_quota(mp, args.qc_op, cursor); });
    case QUOTACTL_CURSORSKIPIDTYPE:
        return with_cursor(word[0], [&](std::uint32_t cursor) {
            return ask_quota(mp, args.qc_op, cursor, word[1]);
        });
    case QUOTACTL_CURSORGET:
        return read_some(mp, word);
    case QUOTACTL_CURSORATEND:
        return is_at_end(mp, word);
    case QUOTACTL_QUOTAON:
        return switch_on(mp, word);
    case QUOTACTL_QUOTAOFF:
        return ask_quota(mp, args.qc_op, word[0]);
    default:
        return EINVAL;
    }
}

int sys___quotactl(lwp *, const sys___quotactl_args *uap, register_t *)
{
    quotactl_args args;
    if (int error = copyin(uap->args, &args, sizeof(args)))
        return error;
    named_vnode vp(AT_FDCWD, uap->path, NSM_FOLLOW_TRYEMULROOT);
    return vp.error() ? vp.error() : dispatch(mount_record(vp), args);
}
