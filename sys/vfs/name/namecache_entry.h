/* An entry of the name cache, and how a directory and a vnode keep theirs. */
#pragma once

#include "kern/base/assert.h"
#include "lib/libkern/list.h"
#include "lib/libkern/string.h"
#include "libc/gen/rb_tree.h"

struct vnode;

enum lru_id : int { LRU_ACTIVE = 0, LRU_INACTIVE = 1 };

inline constexpr std::size_t NAMECACHE_SHORT = 41; /* longer names get an entry made to measure */

/* The hash of a name and its length, which decide nearly always. */
struct name_key {
    std::uint64_t key;
    const char *name;
    std::uint16_t length;
};

struct namecache {
    rb_node nc_tree; /* of the directory */
    std::uint64_t nc_key;
    tailq_link<namecache> nc_list; /* of the vnode */
    tailq_link<namecache> nc_lru;
    vnode *nc_dvp;
    vnode *nc_vp; /* null: there is no such name */
    lru_id nc_lrulist;
    std::uint16_t nc_nlen;
    bool nc_whiteout;
    char nc_name[NAMECACHE_SHORT];
};

struct namecache_order {
    static int compare(const namecache &a, const name_key &b)
    {
        if (a.nc_key != b.key)
            return a.nc_key < b.key ? -1 : 1;
        KASSERT_TEXT(a.nc_nlen == b.length, "nc1->nc_nlen == nc2->nc_nlen");
        return memcmp(a.nc_name, b.name, b.length);
    }
    static int compare(const namecache &a, const namecache &b)
    {
        return compare(a, name_key{b.nc_key, b.nc_name, b.nc_nlen});
    }
};
using name_tree = sorted_tree<namecache, &namecache::nc_tree, namecache_order>;
using name_list = tailq<namecache, &namecache::nc_list>;
