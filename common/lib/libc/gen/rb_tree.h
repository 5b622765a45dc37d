/*
 * Red-black trees: elements in order, found, inserted and removed in logarithmic time.
 *
 * A tree is intrusive and never allocates: every element carries its `rb_node`. It has no
 * lock; its owner serialises access.
 *
 * There are two doors to the same tree. `sorted_tree` knows the type of the elements and
 * their order when it is compiled, so a comparison costs no call; use it where speed
 * matters. The `rb_tree_*` functions take both from an operations record.
 *
 * Nodes are red or black. The root is black, a red node has no red child, and every way
 * down from a node passes the same number of black ones: no way is more than twice as
 * long as another.
 */
#pragma once

#include "lib/libkern/member.h"
#include <cstddef>
#include <cstdint>

enum : unsigned {
    RB_DIR_LEFT = 0,
    RB_DIR_RIGHT = 1,
    RB_DIR_OTHER = 1, /* d ^ RB_DIR_OTHER is the opposite direction */
};

enum : std::uintptr_t {
    RB_FLAG_RED = 1,
    RB_FLAG_POSITION = 2, /* the node is a right child */
    RB_FLAG_MASK = 3,
};

struct rb_node {
    rb_node *rb_nodes[2];   /* smaller, larger */
    std::uintptr_t rb_info; /* the parent, with the flags in its low bits */
};

/* A negative result: the first element comes before the other, or before the key. */
struct rb_tree_ops {
    int (*compare_nodes)(void *context, const void *a, const void *b);
    int (*compare_key)(void *context, const void *element, const void *key);
    std::size_t node_offset;
    void *context;
};

/*
 * The first word is laid out as the left child of a node at the tree's own address. The
 * root has that as its parent, so relinking below a parent needs no special case.
 */
struct rb_tree {
    rb_node *rbt_root;
    const rb_tree_ops *rbt_ops;
    rb_node *rbt_minmax[2]; /* null when the tree is empty */
};

extern "C" {
void rb_tree_init(rb_tree *, const rb_tree_ops *);

/* The element that compares equal, or null; then the nearest one that is not smaller (larger). */
void *rb_tree_find_node(const rb_tree *, const void *key);
void *rb_tree_find_node_geq(const rb_tree *, const void *key);
void *rb_tree_find_node_leq(const rb_tree *, const void *key);

/* The element itself, or the equal one that the tree already has and keeps. */
void *rb_tree_insert_node(rb_tree *, void *element);
void rb_tree_remove_node(rb_tree *, void *element);

/*
 * The neighbour on that side, or null at the end. From null: the smallest for RB_DIR_LEFT, the
 * largest for RB_DIR_RIGHT.
 */
void *rb_tree_iterate(const rb_tree *, const void *element, unsigned direction);
}

/*
 * The tree's shape, which no comparison enters: hang a node below a parent where a search
 * ended, take one out, step to a neighbour. rb_unlink() returns the node below which there is one
 * less now; when the tree is empty, that is the tree itself.
 */
void rb_link(rb_tree *, rb_node *parent, unsigned position, rb_node *);
rb_node *rb_unlink(rb_tree *, rb_node *);
rb_node *rb_step(const rb_tree *, const rb_node *, unsigned direction);

/* The searches. `compare(node)` tells how the node's element stands to what is wanted. */
template <class Compare>
inline rb_node *rb_search(const rb_tree *tree, Compare compare)
{
    rb_node *node = tree->rbt_root;
    while (node) {
        int order = compare(node);
        if (order == 0)
            break;
        node = node->rb_nodes[order < 0];
    }
    return node;
}

/* Without an equal element, the nearest one on that side of the key. */
template <class Compare>
inline rb_node *rb_search_near(const rb_tree *tree, unsigned side, Compare compare)
{
    rb_node *node = tree->rbt_root;
    rb_node *nearest = nullptr;
    while (node) {
        int order = compare(node);
        if (order == 0)
            return node;
        unsigned direction = order < 0;
        if (direction != side)
            nearest = node;
        node = node->rb_nodes[direction];
    }
    return nearest;
}

template <class Compare>
inline rb_node *rb_insert(rb_tree *tree, rb_node *self, Compare compare)
{
    auto *parent = reinterpret_cast<rb_node *>(tree);
    unsigned position = RB_DIR_LEFT;
    for (rb_node *node = tree->rbt_root; node; node = node->rb_nodes[position]) {
        int order = compare(node);
        if (order == 0)
            return node;
        parent = node;
        position = order < 0;
    }
    rb_link(tree, parent, position, self);
    return self;
}

/*
 * A tree of one type of element:
 *
 *     struct by_start {
 *         static int compare(const lease &a, unsigned start)
 *         {
 *             return rb_order(a.start, start);
 *         }
 *         static int compare(const lease &a, const lease &b) { return compare(a, b.start); }
 *     };
 *     sorted_tree<lease, &lease::node, by_start> leases;
 *
 * Any number of `compare` functions may stand there, one for each type of key.
 */
template <class T, auto Node, class Order>
class sorted_tree
{
public:
    bool empty() const { return tree_.rbt_root == nullptr; }

    template <class Key>
    T *find(const Key &key) const
    {
        return element(rb_search(&tree_, with(key)));
    }
    template <class Key>
    T *find_geq(const Key &key) const
    {
        return element(rb_search_near(&tree_, RB_DIR_RIGHT, with(key)));
    }
    template <class Key>
    T *find_leq(const Key &key) const
    {
        return element(rb_search_near(&tree_, RB_DIR_LEFT, with(key)));
    }

    /* The element itself, or the equal one that the tree already has and keeps. */
    T *insert(T *self) { return element(rb_insert(&tree_, &(self->*Node), with(*self))); }
    void remove(T *self) { rb_unlink(&tree_, &(self->*Node)); }

    T *first() const { return element(tree_.rbt_minmax[RB_DIR_LEFT]); }
    T *last() const { return element(tree_.rbt_minmax[RB_DIR_RIGHT]); }
    T *next(const T *self) const { return element(rb_step(&tree_, &(self->*Node), RB_DIR_RIGHT)); }
    T *prev(const T *self) const { return element(rb_step(&tree_, &(self->*Node), RB_DIR_LEFT)); }

private:
    template <class Key>
    static auto with(const Key &key)
    {
        return [&key](const rb_node *node) { return Order::compare(*element(node), key); };
    }

    static T *element(const rb_node *node) { return node ? record_of<T, Node>(node) : nullptr; }

    rb_tree tree_ = {};
};

template <class A, class B>
constexpr int rb_order(const A &a, const B &b)
{
    return a == b ? 0 : a < b ? -1 : 1;
}
