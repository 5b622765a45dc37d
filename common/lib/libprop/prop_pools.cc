/*
 * Defines the pools that objects come from and sets them up from one table of sizes and names.
 * prop_kern_init() has to run before the first object is allocated, since until then the pools are
 * merely zeroed memory. Key symbols have three pools, sized for texts of different lengths.
 */
#include "libprop/prop_pools.h"

#include "kern/alloc/pool.h"
#include "libprop/prop.h"
#include "libprop/prop_keysym.h"

constinit pool _prop_string_pool = {};
constinit pool _prop_number_pool = {};
constinit pool _prop_data_pool = {};
constinit pool _prop_dictionary_pool = {};
constinit pool _prop_array_pool = {};
constinit pool _prop_dictionary_keysym16_pool = {};
constinit pool _prop_dictionary_keysym32_pool = {};
constinit pool _prop_dictionary_keysym128_pool = {};

struct pool_entry {
    pool *objects;
    std::size_t size;
    const char *name;
};

static constinit const pool_entry pools[] = {
    {&_prop_string_pool, sizeof(prop_string), "propstng"},
    {&_prop_number_pool, sizeof(prop_number), "propnmbr"},
    {&_prop_dictionary_pool, sizeof(prop_dictionary), "propdict"},
    {&_prop_dictionary_keysym128_pool, keysym_size(128), "pdict128"},
    {&_prop_dictionary_keysym32_pool, keysym_size(32), "pdict32"},
    {&_prop_dictionary_keysym16_pool, keysym_size(16), "pdict16"},
    {&_prop_data_pool, sizeof(prop_data), "propdata"},
    {&_prop_array_pool, sizeof(prop_array), "proparay"},
};

void prop_kern_init()
{
    // This allocator is for pools that are not used in interrupt context, so objects must not be
    // allocated or freed there.
    for (const pool_entry &entry : pools)
        pool_init(entry.objects, entry.size,
                  {.name = entry.name, .allocator = &pool_allocator_nointr});
}
