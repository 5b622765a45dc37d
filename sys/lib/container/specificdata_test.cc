/*
 * Creates and deletes keys, sets values and ends references at random on a few objects, and checks
 * them against a table of what is set. Each value points to the counter of its kind and the
 * destructor adds one to it, so the counters tell how often data was destroyed. After each step
 * they must equal the expected counts, and the values of one object are read back.
 */
#include "lib/container/specificdata.h"

#include "kern/test/ktest.h"

static constexpr unsigned OBJECTS = 4;
static constexpr unsigned KEYS = 6;

/* How often the data of each kind was destroyed. Data points into this. */
static unsigned destroyed[KEYS];

static void count_destroyed(void *data)
{
    ++*static_cast<unsigned *>(data);
}

KTEST(every_set_value_is_destroyed_once)
{
    specificdata_domain *sd = specificdata_domain_create();
    specificdata_reference objects[OBJECTS];
    specificdata_key_t keys[KEYS];
    bool alive[KEYS] = {}, set[OBJECTS][KEYS] = {};
    unsigned expected[KEYS] = {};

    for (specificdata_reference &object : objects)
        specificdata_init(sd, &object);
    for (unsigned &count : destroyed)
        count = 0;

    for (unsigned step = 0; step < 4000; step++) {
        unsigned o = ktest_random() % OBJECTS, k = ktest_random() % KEYS;
        if (!alive[k]) {
            KREQUIRE(specificdata_key_create(sd, &keys[k], count_destroyed) == 0);
            KCHECK(keys[k] < KEYS); /* numbers are used again */
            alive[k] = true;
        } else if (unsigned what = ktest_random() % 32; what == 0) {
            specificdata_key_delete(sd, keys[k]);
            alive[k] = false;
            // Deleting a key destroys its value in each object that has one, so up to 4 are added
            // here.
            for (bool(&values)[KEYS] : set) {
                expected[k] += values[k];
                values[k] = false;
            }
        } else if (what == 1) {
            specificdata_fini(sd, &objects[o]);
            specificdata_init(sd, &objects[o]);
            for (unsigned i = 0; i < KEYS; i++) {
                expected[i] += set[o][i];
                set[o][i] = false;
            }
        } else {
            // An odd number sets the counter's address, an even one null. Replacing a value calls
            // no destructor, so `expected` stays as it is.
            set[o][k] = what % 2;
            specificdata_setspecific(sd, &objects[o], keys[k], what % 2 ? &destroyed[k] : nullptr);
        }

        for (unsigned i = 0; i < KEYS; i++) {
            KREQUIRE(destroyed[i] == expected[i]);
            if (alive[i])
                KREQUIRE(specificdata_getspecific(sd, &objects[o], keys[i]) ==
                         (set[o][i] ? &destroyed[i] : nullptr));
        }
    }

    /* Data under a key without a destructor simply stays behind. */
    specificdata_key_t plain;
    specificdata_key_create(sd, &plain, nullptr);
    specificdata_setspecific(sd, &objects[0], plain, objects);
    for (specificdata_reference &object : objects)
        specificdata_fini(sd, &object);
    // A key beyond the domain's count is ignored.
    specificdata_key_delete(sd, 1000);
}
