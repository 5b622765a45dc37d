/*
 * Keeps a list of registered kinds of interfaces and resolves names such as lo12 to a kind and a
 * unit number. if_clone_attach() and if_clone_detach() edit the list, if_clone_lookup() searches
 * it, and if_clone_list() copies the names to a program. if_clone_mtx guards the list and its
 * count, which must change together. The lookup expects its caller to hold that mutex; the other
 * three take it themselves.
 */
#include "net/interface/ioctl/clone.h"
#include "abi/errno.h"
#include "abi/if.h"
#include "kern/alloc/kmem.h"
#include "kern/hook/module.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"
#include "machine/copy.h"

constinit kmutex if_clone_mtx = {};
/* Newest first. */
static constinit list<if_clone, &if_clone::ifc_list> if_cloners GUARDED_BY(if_clone_mtx);
static constinit int if_cloners_count GUARDED_BY(if_clone_mtx) = 0;

void if_clone_attach(if_clone *cloner)
{
    mutex_guard guard(if_clone_mtx);
    if_cloners.push_front(cloner);
    if_cloners_count++;
}

void if_clone_detach(if_clone *cloner)
{
    mutex_guard guard(if_clone_mtx);
    if_cloners.remove(cloner);
    if_cloners_count--;
}

/* The digits at the end of a name. */
static std::size_t unit_position(const char *name, std::size_t length)
{
    while (length > 0 && name[length - 1] >= '0' && name[length - 1] <= '9')
        length--;
    return length;
}

/* One number has one name: 07 is none. */
static bool parse_unit(const char *digits, int *unit)
{
    int number = 0;
    if (digits[0] == '0' && digits[1] != '\0')
        return false;
    for (; *digits; digits++) {
        // Tested before the digit is added, so the multiplication cannot overflow: 214748364 can
        // be reached, but any further digit is refused. The largest unit is thus 2147483639.
        if (number >= 214748364)
            return false;
        number = number * 10 + (*digits - '0');
    }
    *unit = number;
    return true;
}

static if_clone *find_cloner(const char *name) REQUIRES(if_clone_mtx)
{
    for (if_clone &cloner : if_cloners) {
        if (strcmp(cloner.ifc_name, name) == 0)
            return &cloner;
    }
    return nullptr;
}

if_clone *if_clone_lookup(const char *name, int *unit)
{
    KASSERT(mutex_owned(&if_clone_mtx));

    // A name without a terminator in its first IFNAMSIZ bytes gives IFNAMSIZ and is refused below.
    const std::size_t length = strnlen(name, IFNAMSIZ);
    const std::size_t prefix = unit_position(name, length);
    int number;
    if (length == IFNAMSIZ || prefix == 0 || prefix == length ||
        !parse_unit(name + prefix, &number))
        return nullptr;

    char module[3 + IFNAMSIZ] = "if_";
    char *kind = module + 3;
    memcpy(kind, name, prefix);
    kind[prefix] = '\0';

    if_clone *cloner = find_cloner(kind);
    if (!cloner) {
        // A module that attaches its kind takes this mutex in if_clone_attach(), so it must be
        // free during the load. The list may change meanwhile, hence the second search; callers
        // must recheck what they learned before the call.
        mutex_exit(&if_clone_mtx);
        int error = module_autoload(module, MODULE_CLASS_DRIVER);
        mutex_enter(&if_clone_mtx);
        cloner = error ? nullptr : find_cloner(kind);
    }
    // Where the lookup fails, *unit keeps the caller's value.
    if (cloner && unit)
        *unit = number;
    return cloner;
}

/* The names are collected first: nobody waits for a program's memory with the lock. */
static int collect_names(char (*names)[IFNAMSIZ], int count) REQUIRES(if_clone_mtx)
{
    int done = 0;
    for (const if_clone &cloner : if_cloners) {
        if (done == count)
            break;
        if (strlcpy(names[done++], cloner.ifc_name, IFNAMSIZ) >= IFNAMSIZ)
            return ENAMETOOLONG;
    }
    return 0;
}

int if_clone_list(if_cloners_request *request)
{
    mutex_enter(&if_clone_mtx);
    const int total = request->ifcl_total = if_cloners_count;
    // A negative count stays negative here, and is EINVAL if there is a buffer. The total is
    // reported in either case.
    const int count = min(request->ifcl_count, total);
    if (request->ifcl_buffer == 0 || count <= 0) {
        mutex_exit(&if_clone_mtx);
        return request->ifcl_buffer != 0 && count < 0 ? EINVAL : 0;
    }
    // Zeroed, because strlcpy() does not fill the bytes after a short name and whole entries are
    // copied out.
    auto names = kmem_zalloc_array<char[IFNAMSIZ]>(count);
    int error = collect_names(names, count);
    mutex_exit(&if_clone_mtx);

    if (error == 0)
        error = copyout(names, user_ptr<void>(request->ifcl_buffer), count * sizeof(*names));
    kmem_free_array(names, count);
    return error;
}
