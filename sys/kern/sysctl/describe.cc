/* Descriptions of nodes, and requests to map what a node stands for. */
#include "abi/errno.h"
#include "kern/alloc/kmem.h"
#include "kern/auth/kauth.h"
#include "kern/base/assert.h"
#include "kern/sysctl/tree.h"
#include "lib/libkern/string.h"

static constexpr std::size_t WORK_SIZE = 1024;
static constexpr std::size_t TEXT_SIZE = 1008; /* with the terminator */

void sysctl_free_text(const char *text)
{
    kmem_free(const_cast<char *>(text), strlen(text) + 1);
}

void sysctl_set_description(sysctlnode *node, const char *text, bool copy)
{
    if (copy) {
        std::size_t size = strlen(text) + 1;
        void *own = kmem_alloc(size, KM_NOSLEEP);
        if (!own)
            return;
        text = static_cast<char *>(memcpy(own, text, size));
    }
    if (node->sysctl_flags & CTLFLAG_OWNDESC)
        sysctl_free_text(node->sysctl_desc);
    node->sysctl_desc = text;
    node->sysctl_flags &= ~CTLFLAG_OWNDESC;
    if (copy)
        node->sysctl_flags |= CTLFLAG_OWNDESC;
}

static sysctlnode *find_number(const sysctlnode *parent, int number)
{
    for (sysctlnode &child : sysctl_children(parent)) {
        if (child.sysctl_num == number)
            return &child;
    }
    return nullptr;
}

/* The record carries a description for the child that it names. */
static int set_description(const sysctl_request *r, const sysctlnode *parent,
                           const sysctlnode *record, char *work)
{
    if (int error = sysctl_authorize(r->l, KAUTH_REQ_SYSTEM_SYSCTL_DESC))
        return error;
    sysctlnode *child = find_number(parent, record->sysctl_num);
    if (!child)
        return ENOENT;
    if (record->sysctl_ver != 0 && record->sysctl_ver != child->sysctl_ver)
        return EINVAL;

    const sysctlnode *root = sysctl_root_of(child);
    if ((sysctl_root.sysctl_flags & CTLFLAG_PERMANENT) &&
        !(root->sysctl_flags & sysctl_root.sysctl_flags & CTLFLAG_READWRITE))
        return EPERM;
    if ((child->sysctl_flags & CTLFLAG_PERMANENT) || (r->l && child->sysctl_desc))
        return EPERM;

    if (!r->l && !(record->sysctl_flags & CTLFLAG_OWNDESC)) {
        sysctl_set_description(child, record->sysctl_desc, false);
        return 0;
    }
    std::size_t length;
    if (int error =
            sysctl_copyinstr(r->l, as_user_ptr(record->sysctl_desc.low), work, WORK_SIZE, &length))
        return error;
    sysctl_set_description(child, work, true);
    return 0;
}

/* The size of the whole record. */
static std::size_t fill_record(const sysctlnode *node, void *work)
{
    auto *record = static_cast<sysctldesc *>(memset(work, 0, WORK_SIZE));
    const char *text = node->sysctl_desc ? node->sysctl_desc.low : "";
    std::size_t length = strnlen(text, TEXT_SIZE) + 1;
    if (length > TEXT_SIZE)
        length = 1;
    else
        memcpy(record->descr_str, text, length);
    record->descr_num = node->sysctl_num;
    record->descr_ver = node->sysctl_ver;
    record->descr_len = length;
    return sizeof(sysctldesc) + (length + 3) / 4 * 4;
}

/* All children, or only the one. */
static int list_descriptions(const sysctl_request *r, const sysctlnode *parent,
                             const sysctlnode *only, char *work)
{
    user_ptr<char> out = r->oldp;
    std::size_t room = out ? *r->oldlenp : 0;
    std::size_t total = 0;

    for (const sysctlnode &child : sysctl_children(parent)) {
        if (only && child.sysctl_num != only->sysctl_num)
            continue;
        if ((child.sysctl_flags & CTLFLAG_PRIVATE) &&
            sysctl_authorize(r->l, KAUTH_REQ_SYSTEM_SYSCTL_PRVT))
            continue;
        std::size_t size = fill_record(&child, work);
        if (size <= room) {
            if (int error = sysctl_copyout(r->l, work, out, size))
                return error;
            out += size;
            room -= size;
        } else {
            room = 0; /* records follow each other without a gap */
        }
        total += size;
    }
    if (only && total == 0)
        return ENOENT;
    *r->oldlenp = total;
    return 0;
}

int sysctl_describe(const sysctl_request *r, const sysctlnode *node)
{
    KASSERT(rw_lock_held(&sysctl_treelock));
    if (int error = sysctl_check_version(node, "sysctl_describe"))
        return error;
    if (SYSCTL_TYPE(node->sysctl_flags) != CTLTYPE_NODE)
        return ENOTDIR;
    if (r->namelen != 1 || r->name[0] != CTL_DESCRIBE)
        return EINVAL;

    sysctlnode record;
    if (r->newp) {
        if (int error = sysctl_read_record(r, &record))
            return error;
    }
    auto *work = kmem_alloc_array<char>(WORK_SIZE, KM_NOSLEEP);
    if (!work)
        return ENOMEM;
    int error = r->newp && record.sysctl_desc ? set_description(r, node, &record, work) : 0;
    if (!error)
        error = list_descriptions(r, node, r->newp ? &record : nullptr, work);
    kmem_free_array(work, WORK_SIZE);
    return error;
}

int sysctl_mmap(const sysctl_request *r, const sysctlnode *node)
{
    if (int error = sysctl_check_version(node, "sysctl_mmap"))
        return error;
    if (!r->l)
        return EPERM;
    sysctlnode record;
    if (int error = sysctl_read_record(r, &record))
        return error;
    if (r->namelen != 1)
        return EOPNOTSUPP;

    const sysctlnode *child = node;
    if (int error = sysctl_locate(r->l, &record.sysctl_num, 1, &child, nullptr))
        return error;
    if (!child->sysctl_func || !(child->sysctl_flags & CTLFLAG_MMAP))
        return EOPNOTSUPP;
    return child->sysctl_func(r, child);
}
