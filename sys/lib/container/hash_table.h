/*
 * Arrays of list heads for hash tables. Their length is a power of two, so the bucket of an
 * element is its hash and the mask. Elements, hashes and locks belong to the owner.
 */
#pragma once

enum hashtype : int {
    HASH_LIST = 0,   /* heads of `list` */
    HASH_SLIST = 1,  /* one word, singly linked */
    HASH_TAILQ = 2,  /* heads of `tailq` */
    HASH_PSLIST = 3, /* lists for readers without a lock */
};

extern "C" {
/* Empty heads for about so many elements; null only when it must not sleep. */
void *hashinit(unsigned elements, hashtype, bool waitok, unsigned long *mask);
void hashdone(void *table, hashtype, unsigned long mask);
}

template <class Head>
Head *hashinit(unsigned elements, hashtype type, bool waitok, unsigned long *mask)
{
    return static_cast<Head *>(hashinit(elements, type, waitok, mask));
}
