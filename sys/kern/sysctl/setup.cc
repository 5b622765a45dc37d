/* How the kernel creates nodes, and removes again what belongs to something that goes. */
#include "abi/errno.h"
#include "kern/alloc/kmem.h"
#include "kern/base/assert.h"
#include "kern/base/printf.h"
#include "kern/sysctl/functions.h"
#include "kern/sysctl/tree.h"
#include "lib/libkern/string.h"

static constexpr int FIRST_DYNAMIC = 1024;

using sysctl_path = std::initializer_list<int>;

// The callers take the last number with end()[-1] and count size() - 1 numbers for the parent, so
// an empty path has to be refused here, before either is done.
static int check_path(sysctl_path path)
{
    if (path.size() == 0)
        return EINVAL;
    for (int number : path)
        if (number == CTL_CREATESYM)
            return EINVAL;
    return path.size() > CTL_MAXNAME ? ENAMETOOLONG : 0;
}

/* A request from the kernel itself. */
static sysctl_request kernel_request(const int *operation, void *old, std::size_t *oldlen,
                                     const sysctlnode *record)
{
    // With `l` left null, the buffers are the kernel's own. The request keeps pointers only, so
    // the caller's operation, length and record have to outlive it.
    return {
        .name = operation,
        .namelen = 1,
        .oldp = as_user_ptr(old).as<char>(),
        .oldlenp = oldlen,
        .newp = as_user_ptr(record).as<const char>(),
        .newlen = sizeof(*record),
        .oname = operation,
    };
}

/* The log's array is used from its end, so that the newest entry is the first one found. */
static bool sysctllog_make_room(sysctllog *log, int needed)
{
    // With a size of 16, 2 left and 5 needed, the array grows to 32, the old 16 numbers move to
    // its upper half, and 2 + 16 = 18 are left. What is recorded keeps its distance from the end.
    while (log->log_left < needed) {
        auto *larger = kmem_zalloc_array<int>(2 * log->log_size, KM_NOSLEEP);
        if (!larger)
            return false;
        memcpy(larger + log->log_size, log->log_num, log->log_size * sizeof(int));
        kmem_free_array(log->log_num, log->log_size);
        log->log_num = larger;
        log->log_left += log->log_size;
        log->log_size *= 2;
    }
    return true;
}

// An empty log has log_left equal to log_size. Either allocation may fail, and then the other is
// given back.
static sysctllog *create_log()
{
    constexpr int size = 16;
    auto *log = kmem_new<sysctllog>(KM_NOSLEEP);
    auto *numbers = kmem_zalloc_array<int>(size, KM_NOSLEEP);
    if (log && numbers) {
        *log = {nullptr, numbers, size, size};
        return log;
    }
    if (log)
        kmem_delete(log);
    if (numbers)
        kmem_free_array(numbers, size);
    return nullptr;
}

/* Without the memory for it, a node is simply not recorded. */
static void record_node(sysctllog **logp, const sysctlnode *node)
{
    if (node->sysctl_flags & CTLFLAG_PERMANENT)
        return;
    if (!*logp)
        *logp = create_log();
    sysctllog *log = *logp;
    if (!log)
        return;

    const sysctlnode *root = sysctl_root_of(node);
    // An empty log takes the root of its first node. Later ones have to hang below the same, since
    // sysctl_teardown() looks every entry up from log_root.
    if (log->log_left == log->log_size)
        log->log_root = root;
    if (log->log_root != root) {
        printf("sysctl: log %p root mismatch (%p)\n", (const void *)log->log_root,
               (const void *)root);
        return;
    }

    int length = 0;
    for (const sysctlnode *up = node; !(up->sysctl_flags & CTLFLAG_ROOT); up = up->sysctl_parent)
        length++;
    if (!sysctllog_make_room(log, length + 3))
        return;
    // Both are read before the loop below moves `node` up to the root.
    std::uint32_t type = SYSCTL_TYPE(node->sysctl_flags);
    std::uint32_t stamp = type == CTLTYPE_NODE ? 0 : node->sysctl_ver;
    // Filled from the back, an entry reads forwards as stamp, type, length, path. For a leaf at
    // {CTL_VENDOR, 77, 3} that is stamp, type, 3, CTL_VENDOR, 77, 3, which is how
    // sysctl_teardown() and sysctl_log_print() take it apart.
    for (; !(node->sysctl_flags & CTLFLAG_ROOT); node = node->sysctl_parent)
        log->log_num[--log->log_left] = node->sysctl_num;
    log->log_num[--log->log_left] = length;
    log->log_num[--log->log_left] = type;
    log->log_num[--log->log_left] = stamp;
}

static int build_record(sysctlnode *record, const sysctl_node_setup &setup, std::uint32_t flags)
{
    *record = {};
    if (strlcpy(record->sysctl_name, setup.name, SYSCTL_NAMELEN) >= SYSCTL_NAMELEN)
        return ENAMETOOLONG;
    // The masks keep a caller's flags out of the bits for type and version.
    record->sysctl_flags =
        SYSCTL_VERSION | (setup.type & SYSCTL_TYPEMASK) | (flags & SYSCTL_FLAGMASK);
    record->sysctl_num = setup.path.end()[-1];
    record->sysctl_size = setup.size;
    record->sysctl_func = setup.handler;

    // Here `value` is no value but the number of the node that an alias stands for.
    if (setup.type == CTLTYPE_NODE) {
        if (flags & CTLFLAG_ALIAS)
            record->sysctl_alias = setup.value;
        return 0;
    }
    if (!(flags & CTLFLAG_IMMEDIATE)) {
        record->sysctl_data = setup.data;
        return 0;
    }
    switch (setup.type) {
    case CTLTYPE_BOOL:
        record->sysctl_bdata = setup.value != 0;
        return 0;
    case CTLTYPE_INT:
        record->sysctl_idata = setup.value;
        return 0;
    case CTLTYPE_QUAD:
        record->sysctl_qdata = setup.value;
        return 0;
    default:
        return EINVAL;
    }
}

/* Another subsystem, or an earlier call, may have created the very same node. */
static bool same_node(const sysctlnode *existing, const sysctlnode *wanted)
{
    // With {"first", 1} in the tree, the same again passes; {"first", 2} and {"other", 1} do not,
    // as number and name both count. CTL_CREATE leaves the number open, so there name and handler
    // decide.
    return strcmp(existing->sysctl_name, wanted->sysctl_name) == 0 &&
           existing->sysctl_func.low == wanted->sysctl_func.low &&
           (wanted->sysctl_num == CTL_CREATE || existing->sysctl_num == wanted->sysctl_num);
}

/* With the tree locked: create the node, or find the same one, below the node of the path. */
static int create_at(const sysctlnode *start, sysctl_path path, sysctlnode *wanted,
                     sysctlnode **result)
{
    const sysctlnode *parent = start;
    if (int error = sysctl_locate(nullptr, path.begin(), path.size() - 1, &parent, nullptr)) {
        printf("sysctl_createv: sysctl_locate(%s) returned %d\n", wanted->sysctl_name, error);
        return error;
    }

    const int operation = CTL_CREATE;
    sysctlnode created = {};
    std::size_t length = sizeof(created);
    sysctl_request request = kernel_request(&operation, &created, &length, wanted);
    int error = sysctl_create(&request, parent);
    // On EEXIST `created` holds the node that is in the way, which is as good as a new one if it
    // is the same.
    if (error && !(error == EEXIST && same_node(&created, wanted))) {
        printf("sysctl_createv: sysctl_create(%s) returned %d\n", wanted->sysctl_name, error);
        return error;
    }

    // `created` is only a copy. The caller needs the node in the tree, found by the number that
    // sysctl_create() reported, since the path may have ended in CTL_CREATE.
    for (sysctlnode &child : sysctl_children(parent)) {
        if (child.sysctl_num == created.sysctl_num) {
            KASSERTMSG(child.sysctl_parent.low == parent,
                       "sysctl parent mis-match pnode %s, snode %s", parent->sysctl_name,
                       child.sysctl_name);
            *result = &child;
            return 0;
        }
    }
    printf("sysctl_create succeeded but node not found?!\n");
    return 0;
}

int sysctl_createv(const sysctl_node_setup &setup)
{
    // A failed sysctl_createv() leaves null in `*created`. Where that variable is the parent here,
    // null must not be taken for the root, or the node would hang in the wrong place.
    if (setup.parent && !*setup.parent) {
        printf("sysctl_createv: rnode NULL\n");
        return EINVAL;
    }
    // Read before `*created` is cleared, as both may be the same variable.
    const sysctlnode *start = setup.parent ? *setup.parent : nullptr;
    if (setup.created)
        *setup.created = nullptr;
    std::uint32_t flags = setup.flags;
    if (setup.log)
        flags &= ~CTLFLAG_PERMANENT; /* or it could not be removed */

    sysctlnode wanted;
    int error = check_path(setup.path);
    if (!error)
        error = build_record(&wanted, setup, flags);
    if (error)
        return error;

    sysctl_lock(true);
    sysctlnode *node = nullptr;
    error = create_at(start, setup.path, &wanted, &node);
    if (node) {
        // A node that was there already is recorded as well, so this log's teardown tries to
        // remove it too.
        if (setup.log)
            record_node(setup.log, node);
        if (setup.created)
            *setup.created = node;
        // The first description stays; a second caller with the same node does not replace it.
        if (setup.description && !node->sysctl_desc)
            sysctl_set_description(node, setup.description, flags & CTLFLAG_OWNDESC);
    }
    sysctl_unlock();
    return error;
}

/* Removes what stands in a log or was created by hand: the kernel may remove anything. */
static int destroy_child(const sysctlnode *parent, sysctlnode *record)
{
    const int operation = CTL_DESTROY;
    std::size_t length = 0;
    sysctl_request request = kernel_request(&operation, nullptr, &length, record);
    return sysctl_destroy(&request, parent);
}

// A node that does not exist, or whose parent does not, counts as removed: ENOENT becomes 0. One
// with children stays, and the lookup that follows replaces ENOTEMPTY, so that is no error either.
int sysctl_destroyv(const sysctlnode *start, sysctl_path path)
{
    int error = check_path(path);
    if (error)
        return error;

    sysctl_lock(true);
    const sysctlnode *parent = start;
    error = sysctl_locate(nullptr, path.begin(), path.size() - 1, &parent, nullptr);
    if (!error) {
        sysctlnode record = {};
        record.sysctl_flags = SYSCTL_VERSION;
        record.sysctl_num = path.end()[-1];
        error = destroy_child(parent, &record);
        if (error == ENOTEMPTY) {
            /* The node stays. Its text may go, with the module that it is in. */
            const sysctlnode *node = parent;
            error = sysctl_locate(nullptr, &record.sysctl_num, 1, &node, nullptr);
            if (!error && node->sysctl_desc &&
                !(node->sysctl_flags & (CTLFLAG_OWNDESC | CTLFLAG_PERMANENT)))
                sysctl_set_description(const_cast<sysctlnode *>(node), node->sysctl_desc, true);
        }
    }
    sysctl_unlock();
    return error == ENOENT ? 0 : error;
}

// Frees the log and clears the caller's variable, which can then start a new log. A null pointer
// or an empty variable is no error.
void sysctl_teardown(sysctllog **logp)
{
    if (!logp || !*logp)
        return;
    sysctllog *log = *logp;

    sysctl_lock(true);
    // The newest entry comes first, so children go before the parents that were created before
    // them.
    while (log->log_left < log->log_size) {
        KASSERT((log->log_left + 3 < log->log_size) &&
                (log->log_left + log->log_num[log->log_left + 2] <= log->log_size));
        const int *entry = &log->log_num[log->log_left];
        int length = entry[2];
        const int *name = entry + 3;

        sysctlnode record = {};
        // The stamp and type from the time of creation tell a later node with the same number from
        // the recorded one.
        record.sysctl_ver = entry[0];
        record.sysctl_flags = SYSCTL_VERSION | entry[1];
        record.sysctl_num = name[length - 1];

        /* What has got children of somebody else's since, or is not the same any more, stays. */
        const sysctlnode *parent = log->log_root;
        if (sysctl_locate(nullptr, name, length - 1, &parent, nullptr) == 0)
            destroy_child(parent, &record);
        log->log_left += 3 + length;
    }
    KASSERT(log->log_size == log->log_left);
    kmem_free_array(log->log_num, log->log_size);
    kmem_delete(log);
    *logp = nullptr;
    sysctl_unlock();
}

// Empties the subtree below `start`, or the whole tree for null, without recursion; `start` itself
// stays. With one inner node A that has leaves x and y, it goes down to A, frees y, then x, then
// A's array, climbs back, and frees A as a leaf.
void sysctl_free(sysctlnode *start)
{
    sysctl_lock(true);
    if (!start)
        start = &sysctl_root;
    if ((start->sysctl_flags & SYSCTL_VERSMASK) != SYSCTL_VERSION) {
        printf("sysctl_free: rnode %p wrong version\n", (void *)start);
        sysctl_unlock();
        return;
    }

    /* Down to where there are no more children, taking the last ones first. */
    sysctlnode *node = start;
    for (;;) {
        std::span<sysctlnode> children = sysctl_children(node);
        if (!children.empty()) {
            sysctlnode *last = &children.back();
            if (!sysctl_children(last).empty()) {
                node = last;
                continue;
            }
            sysctl_free_owned(last);
            node->sysctl_clen--;
        } else if (SYSCTL_TYPE(node->sysctl_flags) != CTLTYPE_NODE) {
            // Only `start` can be a leaf here, since the walk goes down only to nodes that have
            // children.
            break;
        } else {
            if (!(node->sysctl_flags & CTLFLAG_ALIAS))
                sysctl_free_children(node);
            if (node == start)
                break;
            node = node->sysctl_parent;
        }
    }
    sysctl_unlock();
}

void sysctl_log_print(const sysctllog *log)
{
    printf("root %p left %d size %d content", (const void *)log->log_root, log->log_left,
           log->log_size);
    for (int at = log->log_left; at < log->log_size;) {
        const int *entry = &log->log_num[at];
        printf(" version %d type %d len %d:", entry[0], entry[1], entry[2]);
        for (int i = 0; i < entry[2]; i++)
            printf(" %d", entry[3 + i]);
        at += 3 + entry[2];
    }
    printf(" end\n");
}

// Permanent is only the default: sysctl_createv() takes the flag away again when there is a log.
static int create_item(sysctllog **log, const sysctlnode **parent, std::initializer_list<int> path,
                       const sysctl_item &item)
{
    return sysctl_createv({.log = log,
                           .parent = parent,
                           .path = path,
                           .name = item.name,
                           .description = item.description,
                           .type = item.type,
                           .flags = CTLFLAG_PERMANENT | item.flags,
                           .value = item.value,
                           .data = item.data,
                           .size = item.size,
                           .handler = item.handler});
}

void sysctl_create_item(std::initializer_list<int> path, const sysctl_item &item)
{
    create_item(nullptr, nullptr, path, item);
}

void sysctl_create_items(int top, std::span<const sysctl_item> items)
{
    // An item that fails does not keep the later ones from being created, unlike in
    // sysctl_create_group().
    for (const sysctl_item &item : items)
        sysctl_create_item({top, item.number}, item);
}

int sysctl_create_group(const sysctl_node_setup &setup, std::span<const sysctl_item> items)
{
    const sysctlnode *node;
    sysctl_node_setup group = setup;

    group.type = CTLTYPE_NODE;
    group.flags |= CTLFLAG_PERMANENT;
    // The items need the node as their parent, even when the caller does not ask for it.
    group.created = setup.created ? setup.created : &node;
    int error = sysctl_createv(group);
    for (const sysctl_item &item : items)
        if (!error)
            error = create_item(setup.log, group.created, {item.number}, item);
    return error;
}

void sysctl_init()
{
    // The lock has to work first, since sysctl_createv() takes it before it touches the tree.
    rw_init(&sysctl_treelock);
    sysctl_root.sysctl_num = FIRST_DYNAMIC;
    sysctl_basenode_init();
    for (sysctl_setup_function *function : sysctl_setup_functions)
        function(nullptr);
}

void sysctl_finalize()
{
    sysctl_root.sysctl_flags |= CTLFLAG_PERMANENT;
}
