/* What programs and the debugger are told of pools. */
#include "kern/alloc/kmem.h"
#include "kern/alloc/pool.h"
#include "kern/base/printf.h"
#include "kern/sysctl/sysctl.h"
#include "kern/sysctl/tree.h"
#include "kern/test/ktest.h"
#include "lib/libkern/string.h"

static char shown[200];

static void show(const char *format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    // Each call starts again at the front of `shown`, so a report matches just when it comes in a
    // single call.
    vsnprintf(shown, sizeof(shown), format, arguments);
    va_end(arguments);
}

/* An address in the middle of the item. */
static bool is_told_as(char *item, const char *pool_name, const char *state)
{
    char expected[200];

    snprintf(expected, sizeof(expected), "%p is %p+13 in POOL '%s' (%s)\n", item + 13, item,
             pool_name, state);
    // Cleared first, so that an address nobody knows cannot pass on the text of the check before.
    shown[0] = '\0';
    pool_whatis(std::uintptr_t(item + 13), show);
    return strcmp(shown, expected) == 0;
}

KTEST(whose_address_is_it)
{
    struct item {
        char bytes[40];
    };
    pool_of<item> p;
    pool_init(&p, {.name = "whatpl"});
    pool_cache_of<item> *cache = pool_cache_init<item>({.name = "whatcache"});
    item *first = pool_get(&p, PR_WAITOK), *second = pool_get(&p, PR_WAITOK);
    item *cached = pool_cache_get(cache, PR_WAITOK);

    pool_put(&p, first);
    // The item is already back in the pool; its address is used here, but nothing in it is read.
    KCHECK(is_told_as(first->bytes, "whatpl", "free"));
    KCHECK(is_told_as(second->bytes, "whatpl", "allocated"));
    KCHECK(is_told_as(cached->bytes, "whatcache", "allocated"));
    pool_cache_put(cache, cached);
    // The expected text names a CPU, so this holds when the put ran on CPU 0.
    KCHECK(is_told_as(cached->bytes, "whatcache", "cached by CPU 0"));

    pool_put(&p, second);
    pool_destroy(&p);
    pool_cache_destroy(cache);
    shown[0] = '\0';
    pool_whatis(std::uintptr_t(&p), show); /* on a stack */
    KCHECK(shown[0] == '\0');
}

// The node gets its number when it is created, so the test has to look it up by name. The lock is
// held for as long as `parent` and its children are used; 0 means not found.
static int number_of_pools_node()
{
    const int kern = CTL_KERN;
    const sysctlnode *parent = nullptr;
    int number = 0;

    sysctl_lock(false);
    KCHECK_EQ(sysctl_locate(nullptr, &kern, 1, &parent, nullptr), 0);
    for (const sysctlnode &child : sysctl_children(parent))
        if (strcmp(child.sysctl_name, "pool") == 0)
            number = child.sysctl_num;
    sysctl_unlock();
    return number;
}

KTEST(all_pools_are_listed)
{
    // The same layout as the handler's record, written out separately: 16 + 6 * 8 + 20 * 8 = 224
    // bytes.
    struct record {
        char name[16];
        std::uint64_t flags, size, pagesize, itemsperpage, nitems, nout, others[20];
    };
    static_assert(sizeof(record) == 224);
    pool p;
    // Longer than a record can hold: 15 characters and the terminating zero remain, which the
    // search below relies on.
    pool_init(&p, 200, {.name = "a name that is longer"});
    void *items[] = {pool_get(&p, PR_WAITOK), pool_get(&p, PR_WAITOK)};

    const int path[] = {CTL_KERN, number_of_pools_node()};
    std::size_t all = 0, size;
    KCHECK_EQ(old_sysctl(path, 2, nullptr, &all, nullptr, 0, nullptr), 0);
    KREQUIRE(all % sizeof(record) == 0 && all > 10 * sizeof(record));
    auto *records = kmem_zalloc_array<record>(all / sizeof(record));
    size = all;
    KCHECK_EQ(old_sysctl(path, 2, records, &size, nullptr, 0, nullptr), 0);
    // Equal as long as no pool comes or goes between the two calls.
    KCHECK_EQ(size, all);

    int found = 0;
    for (std::size_t i = 0; i < all / sizeof(record); i++) {
        if (strcmp(records[i].name, "a name that is ") != 0)
            continue;
        found++;
        KCHECK_EQ(records[i].nout, 2);
        // Both items come from one page, so the free ones and these two fill it exactly.
        KCHECK_EQ(records[i].nitems + 2, records[i].itemsperpage);
    }
    KCHECK_EQ(found, 1);

    /* Whole records only, and no byte behind them. */
    memset(records, 0x77, 3 * sizeof(record));
    // 671 bytes hold two records of 224, and the third must keep its pattern.
    size = 3 * sizeof(record) - 1;
    KCHECK_EQ(old_sysctl(path, 2, records, &size, nullptr, 0, nullptr), 0);
    KCHECK_EQ(size, 2 * sizeof(record));
    KCHECK_EQ(records[2].flags, 0x7777777777777777);

    kmem_free_array(records, all / sizeof(record));
    for (void *item : items)
        pool_put(&p, item);
    pool_destroy(&p);
}
