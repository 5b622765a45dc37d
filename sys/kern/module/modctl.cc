/*
 * Serves the modctl system call: it loads and unloads modules by name and reports on those the
 * kernel knows. Arguments are copied in from user space first, and the work is left to module_load
 * and module_unload, which do their own authorization and locking. The report is built whole under
 * the configuration lock as a listing and copied out after the lock is released. Commands not
 * known here go to compat_modstat_80_hook, once its module has been asked for.
 */
#include "abi/errno.h"
#include "abi/module.h"
#include "kern/alloc/kmem.h"
#include "kern/module/module_impl.h"
#include "kern/module/syscalls.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"
#include "libprop/prop.h"
#include "machine/copy.h"
#include "uvm/uio.h"
#include "vfs/name/namei.h"

constinit module_hook<int(int, user_ptr<void>)> compat_modstat_80_hook = {};

static constexpr std::size_t PROPERTIES_MAX = 4096;

/* Null without properties. */
static int copy_properties(user_ptr<const char> from, std::size_t length,
                           prop_dictionary **properties)
{
    *properties = nullptr;
    // No length means no properties, which is a success with a null dictionary.
    if (length == 0)
        return 0;
    // Checked before the allocation, so the caller's length can neither ask for a huge buffer nor
    // wrap to 0 when 1 is added.
    if (length > PROPERTIES_MAX)
        return ENOMEM;
    // One byte more for the terminating null: a length of 10 gets a buffer of 11, and text without
    // a null within it fails in copyinstr.
    auto *text = kmem_alloc_array<char>(length + 1);
    int error = copyinstr(from, text, length + 1, nullptr);
    if (error == 0 && !(*properties = prop_dictionary_internalize(text)))
        error = EINVAL;
    kmem_free_array(text, length + 1);
    return error;
}

static int load_module(user_ptr<const modctl_load> argument)
{
    modctl_load request;
    if (int error = copyin(argument, &request))
        return error;
    // Pointer and length come both or not at all; one without the other is refused.
    if ((request.ml_props == 0) != (request.ml_propslen == 0))
        return EINVAL;

    auto *name = kmem_alloc_array<char>(MAXPATHLEN);
    prop_dictionary *properties = nullptr;
    // From here on errors are carried along instead of returned, so that the name and the
    // dictionary are released at the end in every case.
    int error = copyinstr(user_ptr<const char>(request.ml_filename), name, MAXPATHLEN, nullptr);
    if (error == 0)
        error = copy_properties(user_ptr<const char>(request.ml_props), request.ml_propslen,
                                &properties);
    if (error == 0)
        error = module_load(name, request.ml_flags, properties, MODULE_CLASS_ANY);
    // This reference ends with the request, whether or not the load succeeded.
    if (properties)
        prop_object_release(properties);
    kmem_free_array(name, MAXPATHLEN);
    return error;
}

static int unload(user_ptr<const char> argument)
{
    char name[MAXMODNAME];
    if (int error = copyinstr(argument, name, sizeof(name), nullptr))
        return error;
    return module_unload(name);
}

namespace
{

/* The reply, as large as it is at the moment. */
struct listing {
    unsigned count = 0;
    // The buffer is zeroed and its first byte stays null. A record without requirements keeps
    // ms_reqoffset 0 and so points at that empty string.
    std::size_t names_size = 1; /* an empty one stands first */
    modstat *records = nullptr;
    char *names = nullptr;
    std::size_t names_used = 1;

    listing()
    {
        // Held over measuring and filling alike: if a module came in between, the records would
        // run past their array.
        kernconfig_guard guard;
        measure(module_list);
        measure(module_builtins);
        // At least one record is allocated even if both lists are empty; the destructor has to
        // compute the same size.
        records = kmem_zalloc_array<modstat>(max(count, 1u));
        names = kmem_zalloc_array<char>(names_size);
        modstat *to = describe(module_list, records, true);
        describe(module_builtins, to, false);
    }
    ~listing()
    {
        kmem_free_array(records, max(count, 1u));
        kmem_free_array(names, names_size);
    }
    listing(const listing &) = delete;
    listing &operator=(const listing &) = delete;

private:
    void measure(const module_queue &queue)
    {
        for (const module &mod : queue) {
            count++;
            if (mod.mod_info->mi_required)
                names_size += strlen(mod.mod_info->mi_required) + 1;
        }
    }
    modstat *describe(const module_queue &queue, modstat *to, bool loaded)
    {
        for (const module &mod : queue) {
            const modinfo *info = mod.mod_info;
            strlcpy(to->ms_name, info->mi_name, sizeof(to->ms_name));
            to->ms_source = mod.mod_source;
            to->ms_class = info->mi_class;
            // A count of -1 tells a module that is only registered from a loaded one that nobody
            // uses, which has 0.
            to->ms_refcnt = loaded ? int(mod.mod_refcnt) : -1;
            to->ms_flags = loaded ? mod.mod_flags : 0;
            if (info->mi_required) {
                // If the first requirement is "a,b", it gets offset 1, and names_used moves on by
                // 3 + 1 to 5, where the next string starts.
                to->ms_reqoffset = names_used;
                names_used +=
                    strlcpy(names + names_used, info->mi_required, names_size - names_used) + 1;
            }
            to++;
        }
        return to;
    }
};

} // namespace

static int status(user_ptr<iovec> argument)
{
    iovec iov;
    if (int error = copyin(argument, &iov))
        return error;

    listing reply;
    const std::int32_t count = int(reply.count);
    const struct {
        const void *data;
        std::size_t size;
    } parts[] = {
        {&count, sizeof(count)},
        {reply.records, reply.count * sizeof(modstat)},
        {reply.names, reply.names_size},
    };
    auto to = iov.iov_base.as<char>();
    std::size_t room = iov.iov_len, needed = 0;
    for (const auto &part : parts) {
        // A short buffer gets the front of the reply: with room for 4 bytes the count is written
        // and the other parts shrink to 0.
        const std::size_t size = min(part.size, room);
        if (int error = copyout(part.data, to, size))
            return error;
        to = to + size;
        room -= size;
        needed += part.size;
    }
    // The full size is reported even if less was copied, so a caller can come back with a buffer
    // that is large enough.
    iov.iov_len = needed;
    return copyout(iov, argument);
}

int sys_modctl(lwp *, const sys_modctl_args *args, register_t *)
{
    switch (args->cmd) {
    case MODCTL_LOAD:
        return load_module(args->arg.as<const modctl_load>());
    case MODCTL_UNLOAD:
        return unload(args->arg.as<const char>());
    case MODCTL_EXISTS:
        return ENOSYS;
    case MODCTL_STAT:
        return status(args->arg.as<iovec>());
    // The result of the autoload is ignored: if the hook is still unset, the call answers ENOSYS,
    // which becomes EINVAL below.
    default:
        /* An older form, for whoever knows it. */
        module_autoload("compat_80", MODULE_CLASS_EXEC);
        int error = compat_modstat_80_hook.call(ENOSYS, args->cmd, args->arg);
        return error == ENOSYS ? EINVAL : error;
    }
}
