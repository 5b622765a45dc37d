/*
 * Intrusive lists that are read without a lock, inside a passive-serialisation read section.
 * Writers exclude each other by a lock of their own.
 *
 *     struct lease_slot { pslist_link<lease_slot> ls_link; };
 *     pslist<lease_slot, &lease_slot::ls_link> lent;
 *
 *     for (lease_slot &slot : lent) ...          in a read section, or with the writers' lock
 *
 *     lent.remove(slot);
 *     pserialize_perform(...);                   now no reader is at the slot any more
 *
 * An element that was removed still leads readers on who stand at it. One that leaves its read
 * section and keeps the element by a reference must not go on from there: what follows may be
 * gone. pslist_walk() is for that.
 */
#pragma once

#include "kern/sync/pserialize.h"
#include "kern/sync/psref.h"
#include "kern/thread/bound.h"
#include "lib/libkern/list.h"

template <class T>
struct pslist_link {
    T *next;
    T **prev; /* the word that points to this element; null: on no list */
};

template <class T, auto Link>
class pslist
{
    using here = std::source_location;

public:
    bool empty() const { return first() == nullptr; }
    T *first() const { return seen(&first_); }
    static T *next(const T *element) { return seen(&link_of<Link>(element).next); }
    static bool linked(const T *element) { return link_of<Link>(element).prev != nullptr; }

    void push_front(T *element, here where = here::current()) { insert(&first_, element, where); }
    void push_back(T *element, here where = here::current())
    {
        T **end = &first_;
        while (*end)
            end = &link_of<Link>(*end).next;
        insert(end, element, where);
    }

    void remove(T *element, here where = here::current())
    {
        auto &link = link_of<Link>(element);
        LIST_CHECK(link.prev && *link.prev == element, "PSLIST_REMOVE %p", (void *)element);
        if (link.next)
            link_of<Link>(link.next).prev = link.prev;
        *link.prev = link.next;
        link.prev = nullptr;
    }

    struct iterator {
        T *at;
        T &operator*() const { return *at; }
        iterator &operator++() { return *this = {next(at)}; }
        bool operator!=(const iterator &other) const { return at != other.at; }
    };
    iterator begin() const { return {first()}; }
    iterator end() const { return {nullptr}; }

private:
    static T *seen(T *const *word) { return __atomic_load_n(word, __ATOMIC_RELAXED); }

    static void insert(T **word, T *element, here where)
    {
        auto &link = link_of<Link>(element);
        T *after = *word;
        LIST_CHECK(!after || link_of<Link>(after).prev == word, "PSLIST_INSERT %p", (void *)word);
        link.next = after;
        link.prev = word;
        if (after)
            link_of<Link>(after).prev = &link.next;
        /* Readers may be there at once: the element is complete before it can be seen. */
        __atomic_store_n(word, element, __ATOMIC_RELEASE);
    }

    T *first_ = nullptr;
};

/*
 * Visit all elements that are `wanted`, each with a passive reference and outside of any read
 * section: the visitor may sleep, but not wait until the element has no references. A result other
 * than 0 ends the walk.
 * `target` tells an element's psref_target. Anybody may walk, so no lock is asked for.
 */
template <class T, auto Link, class Target, class Wanted, class Visit>
int pslist_walk(const pslist<T, Link> &list, psref_class *prc, Target target, Wanted wanted,
                Visit visit) UNCHECKED_LOCKS
{
    const bound_guard bound;
    psref references[2];
    unsigned passed = 0; /* elements before the one that is visited */
    int error = 0;

    auto hold_from = [&](T *element, psref *reference) {
        while (element && !wanted(element)) {
            element = list.next(element);
            passed++;
        }
        if (element)
            psref_acquire(reference, target(element), prc);
        return element;
    };
    auto hold_first = [&] {
        const pserialize_read_guard reading;
        return hold_from(list.first(), &references[0]);
    };
    auto hold_next = [&](T *element, psref *reference) {
        const pserialize_read_guard reading;
        if (list.linked(element)) {
            passed++;
            return hold_from(list.next(element), reference);
        }
        /* It is gone, and those behind it have moved up. */
        T *after = list.first();
        for (unsigned i = 0; after && i < passed; i++)
            after = list.next(after);
        return hold_from(after, reference);
    };

    T *element = hold_first();
    for (unsigned turn = 0; element; turn ^= 1) {
        error = visit(element);
        T *after = error ? nullptr : hold_next(element, &references[turn ^ 1]);
        psref_release(&references[turn], target(element), prc);
        element = after;
    }
    return error;
}
