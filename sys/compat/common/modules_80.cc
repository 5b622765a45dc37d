/*
 * The list of modules, as up to release 8.0: each record has a text of its own for what it
 * requires.
 */
#include "compat/common/hooks.h"
#include "compat/common/records.h"
#include "kern/alloc/kmem.h"
#include "kern/module/module_impl.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"
#include "uvm/uio.h"

// Counts by walking the queue, so the number holds only while the caller keeps kernconfig.
static std::size_t length_of(const module_queue &queue)
{
    std::size_t count = 0;

    for (const module &mod [[maybe_unused]] : queue)
        count++;
    return count;
}

// Expects a zeroed record, since ms_required is not written when a module requires nothing. A
// module that is not loaded gets -1 as its source, and no references or flags.
static void describe_module(const module &mod, bool loaded, modstat80 *to)
{
    const modinfo *info = mod.mod_info;

    strlcpy(to->ms_name, info->mi_name, sizeof(to->ms_name));
    constexpr std::size_t room = sizeof(to->ms_required);
    static constexpr char more[] = "...";
    // strlcpy returns the length of the whole text, so a result of at least room means that it was
    // cut. The last four bytes then become three dots and the zero: in a room of 10, compat_sysctl
    // would become "compat...".
    if (info->mi_required && strlcpy(to->ms_required, info->mi_required, room) >= room)
        strlcpy(to->ms_required + room - sizeof(more), more, sizeof(more));
    to->ms_refcnt = loaded ? int(mod.mod_refcnt) : 0;
    to->ms_class = info->mi_class;
    to->ms_source = loaded ? int{mod.mod_source} : -1;
    to->ms_flags = loaded ? mod.mod_flags : 0;
}

namespace
{

/* All modules, as they are at the moment. */
struct old_listing {
    std::size_t count;
    modstat80 *records;

    // One hold of kernconfig covers counting and filling, so the records fit the count exactly. It
    // ends with the constructor, before anything is copied to the program.
    old_listing()
    {
        kernconfig_guard guard;
        count = length_of(module_list) + length_of(module_builtins);
        records = kmem_zalloc_array<modstat80>(count);
        modstat80 *to = records;
        for (const module &mod : module_list)
            describe_module(mod, true, to++);
        for (const module &mod : module_builtins)
            describe_module(mod, false, to++);
    }
    ~old_listing() { kmem_free_array(records, count); }
    old_listing(const old_listing &) = delete;
    old_listing &operator=(const old_listing &) = delete;
};

} // namespace

int compat_80_modstat(int command, user_ptr<void> argument)
{
    constexpr int stat = 2;
    const auto where = argument.as<iovec>();
    iovec iov;

    if (command != stat)
        return EINVAL;
    if (int error = copyin(where, &iov))
        return error;
    const old_listing list;
    const std::uint32_t size = list.count * sizeof(modstat80);
    // A short buffer gets only as many bytes as fit, perhaps ending inside a record. The length
    // written back below is always the full one, so a program can ask with no room first and then
    // with enough.
    if (int error = copyout(list.records, iov.iov_base, min(iov.iov_len, size)))
        return error;
    iov.iov_len = size;
    return copyout(iov, where);
}
