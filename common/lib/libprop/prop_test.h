/* For tests. */
#pragma once

#include "kern/alloc/pool.h"
#include "libprop/prop_object.h"
#include "libprop/prop_pools.h"
#include <initializer_list>

/* To see that nothing was left behind. */
inline std::uint64_t prop_objects_alive()
{
    /* Sums gets minus puts over the listed pools. The number means something only when compared
       with an earlier one, since objects from elsewhere may be alive. */
    std::uint64_t alive = 0;
    for (pool *objects :
         {&_prop_string_pool, &_prop_number_pool, &_prop_data_pool, &_prop_dictionary_pool,
          &_prop_array_pool, &_prop_dictionary_keysym16_pool, &_prop_dictionary_keysym32_pool,
          &_prop_dictionary_keysym128_pool})
        alive += pool_nget(objects) - pool_nput(objects);
    return alive;
}

/* Drops one reference to each object, from left to right. */
template <class... Objects>
inline void release(Objects *...objects)
{
    (prop_object_release(objects), ...);
}
