#include "kern/sysctl/hashstat.h"

#include "abi/errno.h"
#include "kern/alloc/kmem.h"
#include "kern/sysctl/functions.h"
#include "kern/sysctl/sysctl.h"
#include "lib/libkern/list.h"
#include "lib/libkern/string.h"

struct hashstat {
    const char *hs_name;
    hashstat_func *hs_func;
    tailq_link<hashstat> hs_next;
};

static constinit krwlock hashstat_lock = {};
static constinit tailq<hashstat, &hashstat::hs_next> hashstat_list;

void hashstat_register(const char *name, hashstat_func *func)
{
    auto *hs = kmem_new<hashstat>();
    hs->hs_name = name;
    hs->hs_func = func;
    rw_write_guard guard(hashstat_lock);
    hashstat_list.push_back(hs);
}

/* The first one, for null. None ever goes, so nobody has to wait for who describes one. */
static hashstat *next_table(hashstat *hs)
{
    rw_read_guard guard(hashstat_lock);
    return hs ? hashstat_list.next(hs) : hashstat_list.first();
}

/* One record for each table, or only for the one of that name. */
static int report_hashstat(const sysctl_request *r, const char *only, bool fill,
                           std::size_t *written)
{
    for (hashstat *hs = next_table(nullptr); hs; hs = next_table(hs)) {
        if (only && strcmp(hs->hs_name, only) != 0)
            continue;
        hashstat_record record = {};
        if (*r->oldlenp - *written < sizeof(record))
            return ENOMEM;
        if (int error = hs->hs_func(&record, fill))
            return error;
        if (int error = sysctl_copyout(r->l, &record, r->oldp + *written, sizeof(record)))
            return error;
        *written += sizeof(record);
    }
    return only && *written == 0 ? ENOENT : 0;
}

static std::size_t size_of_all()
{
    rw_read_guard guard(hashstat_lock);
    std::size_t size = 0;
    for ([[maybe_unused]] hashstat &hs : hashstat_list)
        size += sizeof(hashstat_record);
    return size;
}

static int hashstat_sysctl(const sysctl_request *r, const sysctlnode *)
{
    char name[sizeof(hashstat_record::hash_name)];
    const char *only = nullptr;
    bool fill = true;

    if (!r->oldp) {
        *r->oldlenp = size_of_all();
        return 0;
    }
    if (r->namelen > 0 && r->name[0] == CTL_DESCRIBE) {
        fill = false;
    } else if (r->namelen > 0 && r->name[0] == CTL_QUERY) {
        if (!r->newp)
            return EINVAL;
        only = name;
    }

    /* Tables are counted under their own locks, which may be held for long. */
    std::size_t written = 0, length;
    const tree_unlocked open;
    int error = only ? sysctl_copyinstr(r->l, r->newp, name, sizeof(name), &length) : 0;
    if (!error)
        error = report_hashstat(r, only, fill, &written);
    *r->oldlenp = written;
    return error;
}

void sysctl_hash_setup(sysctllog **)
{
    static constexpr sysctl_item items[] = {
        {.number = CTL_CREATE,
         .name = "hashstat",
         .type = CTLTYPE_STRUCT,
         .flags = CTLFLAG_READWRITE,
         .handler = hashstat_sysctl},
    };
    sysctl_create_items(CTL_KERN, items);
}
