/*
 * What a lookup costs in each structure that has many of them, in instructions: on the
 * simulated board each takes one cycle. The test image's own checks cost more than the
 * lookups: the figures that count come from the image `quarix-RI120-bench`.
 */
#include "kern/base/printf.h"
#include "kern/test/ktest.h"
#include "lib/container/thmap.h"
#include "libc/gen/radix_tree.h"
#include "libc/gen/rb_tree.h"
#include "machine/cpu_counter.h"
#include <span>

namespace
{

// A power of two, so that the odd step in find_all() reaches every element.
constexpr unsigned ELEMENTS = 4096;

struct element {
    std::uint32_t number;
    rb_node node;
};

struct by_number {
    static int compare(const element &a, std::uint32_t number)
    {
        return rb_order(a.number, number);
    }
    static int compare(const element &a, const element &b) { return compare(a, b.number); }
};

} // namespace

static int compare_elements(void *, const void *a, const void *b)
{
    return by_number::compare(*static_cast<const element *>(a), *static_cast<const element *>(b));
}

static int compare_number(void *, const void *a, const void *number)
{
    return by_number::compare(*static_cast<const element *>(a),
                              *static_cast<const std::uint32_t *>(number));
}

// Both trees order by by_number, so their figures differ by the way the comparison is called and
// not by the comparison.
static constinit const rb_tree_ops ops = {compare_elements, compare_number, offsetof(element, node),
                                          nullptr};

// Shared by the tests. Only the red-black trees read the numbers; the other two structures just
// hand back the addresses.
static element elements[ELEMENTS];

/* Find every element once, in an order that jumps about. */
template <class Find>
static std::uint32_t find_all(Find find)
{
    unsigned found = 0;
    // The unsigned difference below stays right if the counter wraps once in between.
    std::uint32_t start = cpu_counter32();
    for (std::uint32_t i = 0; i < ELEMENTS; i++) {
        // 0, 1001, 2002, 3003, 4004, then 5005 - 4096 = 909: as 1001 is odd, no number comes twice
        // in 4096 steps.
        std::uint32_t number = i * 1001 % ELEMENTS;
        found += find(number) == &elements[number];
    }
    std::uint32_t counts = cpu_counter32() - start;
    KCHECK_EQ(found, ELEMENTS);
    return counts * CYCLES_PER_COUNT;
}

template <class Find>
static void measure(const char *what, Find find)
{
    // The same loop without a lookup is measured first and subtracted: 1,024,000 for the lookups
    // and 204,800 for the loop would give 819,200 / 4096 = 200.
    std::uint32_t loop = find_all([](std::uint32_t number) {
        element *known = &elements[number];
        asm volatile("" : "+r"(known)); /* or the whole loop would go */
        return known;
    });
    printf("%s: %u instructions a lookup among %u\n", what, (find_all(find) - loop) / ELEMENTS,
           ELEMENTS);
}

KTEST(red_black_tree)
{
    static constinit sorted_tree<element, &element::node, by_number> typed;
    for (std::uint32_t i = 0; i < ELEMENTS; i++) {
        elements[i].number = i;
        typed.insert(&elements[i]);
    }
    measure("red-black tree, typed", [](std::uint32_t number) { return typed.find(number); });

    rb_tree tree;
    rb_tree_init(&tree, &ops);
    // An element has a single node and can be in one tree at a time, so it leaves the typed tree
    // before it enters the other.
    for (element &e : elements) {
        typed.remove(&e);
        rb_tree_insert_node(&tree, &e);
    }
    measure("red-black tree, by operations",
            [&tree](std::uint32_t number) { return rb_tree_find_node(&tree, &number); });
}

KTEST(radix_tree)
{
    struct radix_tree tree;
    radix_tree_init_tree(&tree);
    for (std::uint32_t i = 0; i < ELEMENTS; i++)
        KREQUIRE(radix_tree_insert_node(&tree, i, &elements[i]) == 0);
    measure("radix tree",
            [&tree](std::uint32_t number) { return radix_tree_lookup_node(&tree, number); });
    // Removing the last entry gives the last node back to the pool; the tree on the stack would
    // not do so by itself.
    for (std::uint32_t i = 0; i < ELEMENTS; i++)
        radix_tree_remove_node(&tree, i);
}

KTEST(hash_map)
{
    thmap *map = thmap_create(0, nullptr, 0);
    for (std::uint32_t i = 0; i < ELEMENTS; i++)
        KREQUIRE(thmap_put(map, &i, sizeof(i), &elements[i]) == &elements[i]);
    measure("hash map",
            [map](std::uint32_t number) { return thmap_get(map, &number, sizeof(number)); });
    for (std::uint32_t i = 0; i < ELEMENTS; i++)
        thmap_del(map, &i, sizeof(i));
    // thmap_del() only sets memory aside for readers that may still be on it. There are none here,
    // so it can be freed at once, before the map goes.
    thmap_gc(map, thmap_stage_gc(map));
    thmap_destroy(map);
}
