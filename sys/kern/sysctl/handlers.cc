/* Handlers and helpers for the nodes of many subsystems. */
#include "abi/errno.h"
#include "crypto/blake2/blake2s.h"
#include "kern/base/printf.h"
#include "kern/entropy/cprng.h"
#include "kern/sync/once.h"
#include "kern/sysctl/tree.h"

int sysctl_needfunc(const sysctl_request *r, const sysctlnode *node)
{
    printf("!!SYSCTL_NEEDFUNC!!\n");
    if (r->newp || r->namelen != 0)
        return EOPNOTSUPP;

    int error = 0;
    std::size_t size = node->sysctl_size;
    if (r->oldp)
        error = sysctl_copyout(r->l, node->sysctl_data, r->oldp,
                               size < *r->oldlenp ? size : *r->oldlenp);
    *r->oldlenp = size;
    return error;
}

int sysctl_notavail(const sysctl_request *r, const sysctlnode *node)
{
    return r->namelen == 1 && r->name[0] == CTL_QUERY ? sysctl_query(r, node) : EOPNOTSUPP;
}

int sysctl_null(const sysctl_request *r, const sysctlnode *)
{
    *r->oldlenp = 0;
    return 0;
}

std::uint32_t sysctl_map_flags(const std::uint32_t *table, std::uint32_t word)
{
    std::uint32_t result = 0;
    for (; table[0] != 0; table += 2) {
        if (word & table[0])
            result |= table[1];
    }
    return result;
}

static constinit std::uint8_t address_key[32] = {};

static int random_address_init()
{
    cprng_strong(kern_cprng, address_key, sizeof(address_key), 0);
    return 0;
}

void hash_value(void *to, std::size_t tolen, const void *from, std::size_t fromlen)
{
    static constinit once_t once = {};
    RUN_ONCE(&once, random_address_init);
    blake2s(to, tolen, address_key, sizeof(address_key), from, fromlen);
}
