/*
 * Keeps an array of pointers for each reference, indexed by keys that a domain hands out. The
 * domain has a table of destructors by key and a list of the containers in use, through which
 * deleting a key reaches the data in them. A set needs the reference's lock alone if the container
 * has a slot for the key; otherwise a larger container takes its place under both locks. Data is
 * destroyed when its key or its reference ends, not when another value replaces it.
 */
#include "lib/container/specificdata.h"

#include "kern/alloc/kmem.h"
#include "kern/base/assert.h"
#include "lib/libkern/list.h"
#include <utility>

struct specificdata_container {
    std::size_t sc_nkey;
    list_link<specificdata_container> sc_list;
    void *sc_data[];

    // Counts three words for what stands before sc_data. The size must come out the same when the
    // container is freed, so it then follows from sc_nkey and not from the domain's count, which
    // may have grown.
    static std::size_t size(std::size_t keys) { return (3 + keys) * sizeof(void *); }
};

struct specificdata_domain {
    kmutex sd_lock;
    unsigned sd_nkey GUARDED_BY(sd_lock);
    list<specificdata_container, &specificdata_container::sc_list> sd_list GUARDED_BY(sd_lock);
    specificdata_dtor_t *sd_keys GUARDED_BY(sd_lock); /* null: the key is free */
};

// Marks a key without a destructor as taken, since a null entry in sd_keys means that the key is
// free.
static void specificdata_noop_dtor(void *) {}

static void free_container(specificdata_container *sc)
{
    kmem_free(sc, specificdata_container::size(sc->sc_nkey));
}

static void destroy_data(specificdata_domain *sd, specificdata_container *sc, unsigned key)
    REQUIRES(sd->sd_lock)
{
    void *data = sc->sc_data[key];
    if (!data)
        return;
    specificdata_dtor_t dtor = sd->sd_keys[key];
    KASSERT_TEXT(dtor, "data == NULL");
    // The slot is emptied before the destructor runs, so it no longer leads to data that is going
    // away.
    sc->sc_data[key] = nullptr;
    dtor(data);
}

specificdata_domain *specificdata_domain_create()
{
    auto *sd = kmem_new<specificdata_domain>();
    mutex_init(&sd->sd_lock, MUTEX_DEFAULT, IPL_NONE);
    return sd;
}

void specificdata_domain_delete(specificdata_domain *)
{
    panic("specificdata_domain_delete: not implemented");
}

int specificdata_key_create(specificdata_domain *sd, specificdata_key_t *keyp,
                            specificdata_dtor_t dtor)
{
    mutex_guard guard(sd->sd_lock);
    unsigned key = 0;
    // The lowest free number is used again: with keys 0, 1 and 2 and key 1 deleted, the next one
    // is 1. Only when none is free does the table grow, by one entry.
    while (key < sd->sd_nkey && sd->sd_keys[key])
        key++;

    if (key == sd->sd_nkey) {
        auto *keys = kmem_zalloc_array<specificdata_dtor_t>(key + 1);
        if (key > 0) {
            __builtin_memcpy(keys, sd->sd_keys, key * sizeof(specificdata_dtor_t));
            kmem_free_array(sd->sd_keys, key);
        }
        sd->sd_keys = keys;
        sd->sd_nkey++;
    }
    sd->sd_keys[key] = dtor ? dtor : specificdata_noop_dtor;
    *keyp = key;
    return 0;
}

void specificdata_key_delete(specificdata_domain *sd, specificdata_key_t key)
{
    mutex_guard guard(sd->sd_lock);
    if (key >= sd->sd_nkey)
        return;
    for (specificdata_container &sc : sd->sd_list) {
        // A container made when there were fewer keys may have no slot for this one, and then
        // nothing to destroy.
        if (key < sc.sc_nkey)
            destroy_data(sd, &sc, key);
    }
    // The key becomes free only now, as destroy_data() needs its destructor and asserts that there
    // is one.
    sd->sd_keys[key] = nullptr;
}

int specificdata_init(specificdata_domain *, specificdata_reference *ref) HAS_IT_ALONE
{
    ref->specdataref_container = nullptr;
    mutex_init(&ref->specdataref_lock, MUTEX_DEFAULT, IPL_NONE);
    return 0;
}

static specificdata_container *end_reference(specificdata_reference *ref) HAS_IT_ALONE
{
    mutex_destroy(&ref->specdataref_lock);
    return std::exchange(ref->specdataref_container, nullptr);
}

void specificdata_fini(specificdata_domain *sd, specificdata_reference *ref)
{
    specificdata_container *sc = end_reference(ref);
    if (!sc)
        return;
    {
        mutex_guard guard(sd->sd_lock);
        sd->sd_list.remove(sc);
        for (unsigned key = 0; key < sc->sc_nkey; key++)
            destroy_data(sd, sc, key);
    }
    free_container(sc);
}

void *specificdata_getspecific_unlocked(specificdata_domain *, specificdata_reference *ref,
                                        specificdata_key_t key)
{
    specificdata_container *sc = read_unlocked(ref->specdataref_container); /* see the header */
    return sc && key < sc->sc_nkey ? sc->sc_data[key] : nullptr;
}

void *specificdata_getspecific(specificdata_domain *sd, specificdata_reference *ref,
                               specificdata_key_t key)
{
    mutex_guard guard(ref->specdataref_lock);
    return specificdata_getspecific_unlocked(sd, ref, key);
}

/* False when there is no slot for the key yet. */
static bool specificdata_store(specificdata_reference *ref, specificdata_key_t key, void *data)
    REQUIRES(ref->specdataref_lock)
{
    specificdata_container *sc = ref->specdataref_container;
    if (!sc || key >= sc->sc_nkey)
        return false;
    sc->sc_data[key] = data;
    return true;
}

/* Store in a new container that has room for every key there is. */
static void store_in_larger(specificdata_domain *sd, specificdata_reference *ref,
                            specificdata_key_t key, void *data)
{
    // What is left over: the new container if another thread was faster, else the old one, which
    // is null on the first set. It is freed after both locks are dropped.
    specificdata_container *unused;
    {
        mutex_guard domain_guard(sd->sd_lock);
        if (key >= sd->sd_nkey)
            panic("specificdata_setspecific");
        auto *larger =
            kmem_new_sized<specificdata_container>(specificdata_container::size(sd->sd_nkey));
        larger->sc_nkey = sd->sd_nkey;

        /* Another thread may have made room since the reference was unlocked. */
        mutex_guard reference_guard(ref->specdataref_lock);
        if (specificdata_store(ref, key, data)) {
            unused = larger;
        } else {
            unused = ref->specdataref_container;
            if (unused) {
                sd->sd_list.remove(unused);
                // With 2 old slots and 5 keys, setting key 4 copies slots 0 and 1 and then fills
                // slot 4 of the new container.
                __builtin_memcpy(larger->sc_data, unused->sc_data,
                                 unused->sc_nkey * sizeof(void *));
            }
            larger->sc_data[key] = data;
            sd->sd_list.push_front(larger);
            ref->specdataref_container = larger;
        }
    }
    if (unused)
        free_container(unused);
}

void specificdata_setspecific(specificdata_domain *sd, specificdata_reference *ref,
                              specificdata_key_t key, void *data)
{
    mutex_enter(&ref->specdataref_lock);
    bool stored = specificdata_store(ref, key, data);
    mutex_exit(&ref->specdataref_lock);
    // The reference is unlocked before this, because the domain's lock must be taken first when
    // both are held. That leaves a gap, so store_in_larger() tries the plain store again.
    if (!stored)
        store_in_larger(sd, ref, key, data);
}
