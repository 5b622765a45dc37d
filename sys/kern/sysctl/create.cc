/*
 * Creating and destroying nodes. The children of a node are one array sorted by number, so
 * they move when one comes or goes; their own children then have to learn where they are.
 */
#include "abi/errno.h"
#include "kern/alloc/kmem.h"
#include "kern/auth/kauth.h"
#include "kern/base/assert.h"
#include "kern/base/printf.h"
#include "kern/base/vm_param.h"
#include "kern/ksyms/ksyms.h"
#include "kern/sysctl/tree.h"
#include "lib/libkern/string.h"

static constexpr std::uint32_t FIRST_SLOTS = 8;

static void set_parent(std::span<sysctlnode> slots, sysctlnode *parent)
{
    for (sysctlnode &slot : slots)
        slot.sysctl_parent = parent;
}

/* Tell the children of nodes that have moved. */
static void update_grandchildren(std::span<sysctlnode> moved)
{
    for (sysctlnode &node : moved) {
        if (SYSCTL_TYPE(node.sysctl_flags) == CTLTYPE_NODE && node.sysctl_child)
            set_parent({node.sysctl_child.low, node.sysctl_csize}, &node);
    }
}

static void set_slots(sysctlnode *node, std::uint32_t count)
{
    auto *slots = kmem_zalloc_array<sysctlnode>(count);
    if (sysctlnode *old = node->sysctl_child) {
        memcpy(slots, old, node->sysctl_clen * sizeof(sysctlnode));
        kmem_free_array(old, node->sysctl_csize);
    }
    node->sysctl_child = slots;
    node->sysctl_csize = count;
    set_parent({slots, count}, node);
    update_grandchildren(sysctl_children(node));
}

void sysctl_free_children(sysctlnode *node)
{
    if (sysctlnode *slots = node->sysctl_child)
        kmem_free_array(slots, node->sysctl_csize);
    node->sysctl_child = nullptr;
    node->sysctl_csize = node->sysctl_clen = 0;
}

void sysctl_free_owned(sysctlnode *node)
{
    if (node->sysctl_flags & CTLFLAG_OWNDATA) {
        if (node->sysctl_data)
            kmem_free(node->sysctl_data, node->sysctl_size);
        node->sysctl_data = nullptr;
    }
    if (node->sysctl_flags & CTLFLAG_OWNDESC) {
        if (node->sysctl_desc)
            sysctl_free_text(node->sysctl_desc);
        node->sysctl_desc = nullptr;
        node->sysctl_flags &= ~CTLFLAG_OWNDESC;
    }
}

/* A node and everything above it get a stamp that the tree never had. */
static void restamp(sysctlnode *node)
{
    std::uint32_t stamp = sysctl_root_of(node)->sysctl_ver + 1;
    for (; node; node = node->sysctl_parent)
        node->sysctl_ver = stamp;
}

static bool writable(const sysctlnode *node)
{
    return node->sysctl_flags & CTLFLAG_READWRITE;
}

static bool good_name(const char *name)
{
    std::size_t length = strnlen(name, SYSCTL_NAMELEN);
    if (length == 0 || length == SYSCTL_NAMELEN || (name[0] >= '0' && name[0] <= '9'))
        return false;
    for (std::size_t i = 0; i < length; i++) {
        char c = name[i];
        if (!((c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z') || (c >= '0' && c <= '9') ||
              c == '-' || c == '_'))
            return false;
    }
    return true;
}

/* May the requester put a node here at all? */
static int check_parent(const sysctl_request *r, const sysctlnode *parent)
{
    if (r->l) {
        if (int error = sysctl_authorize(r->l, KAUTH_REQ_SYSTEM_SYSCTL_ADD))
            return error;
        if (!writable(parent))
            return EPERM;
    }
    const sysctlnode *root = sysctl_root_of(parent);
    if ((root->sysctl_flags & CTLFLAG_PERMANENT) && !(writable(root) && writable(&sysctl_root)))
        return EPERM;
    if (SYSCTL_TYPE(parent->sysctl_flags) != CTLTYPE_NODE)
        return ENOTDIR;
    if (parent->sysctl_flags & CTLFLAG_ALIAS) {
        printf("sysctl_create: attempt to add node to aliased node %p\n", (const void *)parent);
        return EINVAL;
    }
    return 0;
}

/* EEXIST with the child that is in the way. */
static int check_collisions(const sysctlnode *parent, const sysctlnode *wanted,
                            const sysctlnode **existing)
{
    std::span<sysctlnode> children = sysctl_children(parent);
    if (!children.empty() &&
        ((wanted->sysctl_flags | children[0].sysctl_flags) & CTLFLAG_ANYNUMBER))
        return EINVAL;
    for (const sysctlnode &child : children) {
        if (child.sysctl_num == wanted->sysctl_num ||
            strcmp(child.sysctl_name, wanted->sysctl_name) == 0) {
            *existing = &child;
            return EEXIST;
        }
    }
    return 0;
}

static int sysctl_check_flags(const sysctl_request *r, const sysctlnode *wanted)
{
    std::uint32_t flags = wanted->sysctl_flags & SYSCTL_FLAGMASK;
    if (r->l && (wanted->sysctl_func || (flags & ~SYSCTL_USERFLAGS)))
        return EPERM;
    if ((flags & CTLFLAG_PERMANENT) && (sysctl_root.sysctl_flags & CTLFLAG_PERMANENT))
        return EPERM;
    if ((flags & CTLFLAG_OWNDATA) && (flags & CTLFLAG_IMMEDIATE))
        return EINVAL;
    return 0;
}

/* A string's length with the terminator, in whoever's memory it is. ERANGE: there is no end. */
static int measure_string(lwp *l, const char *text, std::size_t *size)
{
    constexpr std::size_t most_pages = 32;
    auto *page = kmem_alloc_array<char>(PAGE_SIZE);
    int error = ENAMETOOLONG;
    std::size_t start = 0, done = 0;

    while (error == ENAMETOOLONG) {
        error = sysctl_copyinstr(l, as_user_ptr(text + start), page, PAGE_SIZE, &done);
        if (error == ENAMETOOLONG) {
            if (start >= most_pages * PAGE_SIZE)
                error = ERANGE;
            start += PAGE_SIZE;
        }
    }
    kmem_free_array(page, PAGE_SIZE);
    *size = start + done;
    return error;
}

/* The one size that a type has, whether the request names it or not. */
static int settle_fixed_size(sysctlnode *wanted, std::size_t size)
{
    if (wanted->sysctl_size != 0 && wanted->sysctl_size != size)
        return EINVAL;
    wanted->sysctl_size = size;
    return 0;
}

static int settle_size(const sysctl_request *r, sysctlnode *wanted)
{
    std::uint32_t flags = wanted->sysctl_flags;
    std::uint32_t type = SYSCTL_TYPE(flags);
    bool kernel_handler = !r->l && wanted->sysctl_func;

    if ((flags & CTLFLAG_IMMEDIATE) && type != CTLTYPE_INT && type != CTLTYPE_QUAD &&
        type != CTLTYPE_BOOL)
        return EINVAL;

    switch (type) {
    case CTLTYPE_NODE:
        if (flags & CTLFLAG_ALIAS) {
            if (wanted->sysctl_alias < 0)
                return EINVAL;
        } else if (wanted->sysctl_csize != 0) {
            return EINVAL;
        }
        if (wanted->sysctl_size != 0 || wanted->sysctl_clen != 0 || wanted->sysctl_child ||
            (flags & CTLFLAG_OWNDATA))
            return EINVAL;
        wanted->sysctl_size = sizeof(sysctlnode);
        return 0;
    case CTLTYPE_INT:
        return settle_fixed_size(wanted, sizeof(int));
    case CTLTYPE_QUAD:
        return settle_fixed_size(wanted, sizeof(std::uint64_t));
    case CTLTYPE_BOOL:
        return settle_fixed_size(wanted, sizeof(bool));
    case CTLTYPE_STRING:
        if (wanted->sysctl_size != 0 || kernel_handler)
            return 0;
        if (!wanted->sysctl_data)
            return EINVAL;
        {
            /* Without a copy of its own, the node names a string in the kernel. */
            std::size_t size;
            int error = measure_string(flags & CTLFLAG_OWNDATA ? r->l : nullptr,
                                       static_cast<char *>(wanted->sysctl_data.low), &size);
            wanted->sysctl_size = size;
            return error;
        }
    case CTLTYPE_STRUCT:
        return wanted->sysctl_size != 0 || (kernel_handler && !(flags & CTLFLAG_OWNDATA)) ? 0
                                                                                          : EINVAL;
    default:
        return EINVAL;
    }
}

/* The data is the name of a kernel symbol, in the requester's memory. */
static int resolve_symbol(const sysctl_request *r, sysctlnode *wanted)
{
    char name[128];
    std::size_t length;
    unsigned long value;

    if (int error = sysctl_copyinstr(r->l, as_user_ptr(wanted->sysctl_data.low).as<const char>(),
                                     name, sizeof(name), &length))
        return error;
    if (int error = ksyms_getval(nullptr, name, &value, KSYMS_GLOBAL))
        return error;
    wanted->sysctl_data = reinterpret_cast<void *>(value);
    return 0;
}

static int copy_owned_data(const sysctl_request *r, sysctlnode *wanted)
{
    auto *data = static_cast<char *>(sysctl_alloc_value(wanted->sysctl_size));
    if (!data)
        return ENOMEM;
    if (wanted->sysctl_data) {
        if (int error = sysctl_copyin(r->l, as_user_ptr(wanted->sysctl_data.low), data,
                                      wanted->sysctl_size)) {
            kmem_free(data, wanted->sysctl_size);
            return error;
        }
        if (SYSCTL_TYPE(wanted->sysctl_flags) == CTLTYPE_STRING)
            data[wanted->sysctl_size - 1] = '\0';
    }
    wanted->sysctl_data = data;
    return 0;
}

/* Size, value and whatever else depends on the type. Owned data is allocated last. */
static int settle_value(const sysctl_request *r, sysctlnode *wanted)
{
    std::uint32_t flags = wanted->sysctl_flags;
    bool plain_data =
        SYSCTL_TYPE(flags) != CTLTYPE_NODE && !(flags & (CTLFLAG_IMMEDIATE | CTLFLAG_OWNDATA));

    if (plain_data && wanted->sysctl_data && r->name[0] == CTL_CREATESYM) {
        if (int error = resolve_symbol(r, wanted))
            return error;
    }
    if (int error = settle_size(r, wanted))
        return error;
    if (plain_data && !wanted->sysctl_data && (r->l || !wanted->sysctl_func))
        return EINVAL;
    if (SYSCTL_TYPE(flags) != CTLTYPE_NODE)
        wanted->sysctl_offset = 0;
    return flags & CTLFLAG_OWNDATA ? copy_owned_data(r, wanted) : 0;
}

/* The next number that no child has. One counter serves the whole tree. */
static int choose_number(const sysctlnode *parent)
{
    for (;;) {
        int number = ++sysctl_root.sysctl_num;
        bool taken = false;
        for (const sysctlnode &child : sysctl_children(parent))
            taken |= child.sysctl_num == number;
        if (!taken)
            return number;
    }
}

static sysctlnode *sysctl_insert_node(sysctlnode *parent, const sysctlnode *wanted)
{
    if (!parent->sysctl_child)
        set_slots(parent, wanted->sysctl_flags & CTLFLAG_ANYNUMBER ? 1 : FIRST_SLOTS);
    else if (parent->sysctl_clen == parent->sysctl_csize)
        set_slots(parent, 2 * parent->sysctl_csize);

    sysctlnode *slots = parent->sysctl_child;
    std::uint32_t at = 0, used = parent->sysctl_clen++;
    while (at < used && slots[at].sysctl_num < wanted->sysctl_num)
        at++;
    memmove(&slots[at + 1], &slots[at], (used - at) * sizeof(sysctlnode));
    slots[at] = *wanted;
    slots[at].sysctl_parent = parent;
    update_grandchildren({&slots[at + 1], used - at});
    return &slots[at];
}

int sysctl_create(const sysctl_request *r, const sysctlnode *node)
{
    KASSERT(rw_write_held(&sysctl_treelock));
    if (int error = sysctl_check_version(node, "sysctl_create"))
        return error;
    if (r->namelen != 1 || (r->name[0] != CTL_CREATE && r->name[0] != CTL_CREATESYM))
        return EINVAL;
    if (int error = check_parent(r, node))
        return error;

    sysctlnode wanted;
    if (int error = sysctl_read_record(r, &wanted))
        return error;
    if (wanted.sysctl_num == CTL_CREATESYM)
        wanted.sysctl_num = CTL_CREATE;
    if (wanted.sysctl_parent || (wanted.sysctl_num < 0 && wanted.sysctl_num != CTL_CREATE) ||
        !good_name(wanted.sysctl_name))
        return EINVAL;

    const sysctlnode *existing;
    if (int error = check_collisions(node, &wanted, &existing)) {
        if (error == EEXIST)
            sysctl_return_record(r, existing);
        return error;
    }
    if (!sysctl_stamp_fits(wanted.sysctl_ver, node))
        return EINVAL;
    if (int error = sysctl_check_flags(r, &wanted))
        return error;
    if (int error = settle_value(r, &wanted))
        return error;

    auto *parent = const_cast<sysctlnode *>(node);
    if (wanted.sysctl_num == CTL_CREATE)
        wanted.sysctl_num = choose_number(parent);
    wanted.sysctl_flags &= ~CTLFLAG_OWNDESC;
    wanted.sysctl_desc = nullptr;
    wanted.sysctl_reserved = 0;
    sysctlnode *created = sysctl_insert_node(parent, &wanted);
    restamp(created);
    return sysctl_return_record(r, created);
}

static sysctlnode *find_doomed(const sysctlnode *parent, const sysctlnode *wanted)
{
    for (sysctlnode &child : sysctl_children(parent)) {
        if (child.sysctl_num == wanted->sysctl_num &&
            (!wanted->sysctl_name[0] ||
             strncmp(child.sysctl_name, wanted->sysctl_name, SYSCTL_NAMELEN) == 0) &&
            (wanted->sysctl_ver == 0 || wanted->sysctl_ver == child.sysctl_ver))
            return &child;
    }
    return nullptr;
}

int sysctl_destroy(const sysctl_request *r, const sysctlnode *node)
{
    KASSERT(rw_write_held(&sysctl_treelock));
    if (int error = sysctl_check_version(node, "sysctl_destroy"))
        return error;
    if (r->namelen != 1 || r->name[0] != CTL_DESTROY)
        return EINVAL;
    if (int error = sysctl_authorize(r->l, KAUTH_REQ_SYSTEM_SYSCTL_DELETE))
        return error;
    if ((r->l && !writable(node)) || !writable(sysctl_root_of(node)) || !writable(&sysctl_root))
        return EPERM;

    sysctlnode record;
    if (int error = sysctl_read_record(r, &record))
        return error;
    sysctlnode *doomed = find_doomed(node, &record);
    if (!doomed)
        return ENOENT;
    if (doomed->sysctl_flags & CTLFLAG_PERMANENT)
        return EPERM;
    if (!sysctl_children(doomed).empty())
        return ENOTEMPTY;

    sysctl_free_owned(doomed);
    record = *doomed;

    auto *parent = const_cast<sysctlnode *>(node);
    sysctlnode *end = parent->sysctl_child + parent->sysctl_clen;
    memmove(doomed, doomed + 1, (end - (doomed + 1)) * sizeof(sysctlnode));
    update_grandchildren({doomed, end - 1});
    end[-1] = {};
    end[-1].sysctl_parent = parent;
    if (--parent->sysctl_clen == 0)
        sysctl_free_children(parent);
    restamp(parent);
    return sysctl_return_record(r, &record);
}
