#include "libc/gen/rb_tree.h"

#include "kern/base/assert.h"

static rb_node *father(const rb_node *node)
{
    return reinterpret_cast<rb_node *>(node->rb_info & ~RB_FLAG_MASK);
}

static unsigned position(const rb_node *node)
{
    return (node->rb_info & RB_FLAG_POSITION) != 0;
}

/* A missing child counts as black. */
static bool red(const rb_node *node)
{
    return node && (node->rb_info & RB_FLAG_RED);
}

static void set_father(rb_node *node, rb_node *parent, unsigned side)
{
    node->rb_info = reinterpret_cast<std::uintptr_t>(parent) | side * RB_FLAG_POSITION |
                    (node->rb_info & RB_FLAG_RED);
}

/*
 * The child on that side takes its father's place, and the father goes below it on the
 * other side. Colours stay with the places, so the two exchange theirs.
 */
static void rb_rotate(rb_node *old_father, unsigned which)
{
    unsigned other = which ^ RB_DIR_OTHER;
    rb_node *old_child = old_father->rb_nodes[which];
    KASSERT_TEXT(father(old_child) == old_father, "RB_FATHER(old_child) == old_father");
    rb_node *moved = old_child->rb_nodes[other];

    father(old_father)->rb_nodes[position(old_father)] = old_child;
    old_child->rb_nodes[other] = old_father;
    old_father->rb_nodes[which] = moved;

    std::uintptr_t place = old_father->rb_info;
    old_father->rb_info = old_child->rb_info;
    old_child->rb_info = place;
    set_father(old_father, old_child, other);
    if (moved)
        set_father(moved, old_father, which);
}

/* The node and its father are both red. */
static void insert_rebalance(rb_tree *tree, rb_node *self)
{
    rb_node *parent = father(self);
    rb_node *grandpa;
    unsigned which;

    for (;;) {
        grandpa = father(parent);
        KASSERT_TEXT(!red(grandpa), "RB_BLACK_P(grandpa)");
        which = position(parent);
        rb_node *uncle = grandpa->rb_nodes[which ^ RB_DIR_OTHER];
        if (!red(uncle))
            break;

        /* Push the grandfather's black down one level, and look again from there. */
        uncle->rb_info &= ~RB_FLAG_RED;
        parent->rb_info &= ~RB_FLAG_RED;
        if (grandpa == tree->rbt_root)
            return;
        grandpa->rb_info |= RB_FLAG_RED;
        self = grandpa;
        parent = father(self);
        if (!red(parent))
            return;
    }

    if (position(self) != which)
        rb_rotate(parent, which ^ RB_DIR_OTHER);
    rb_rotate(grandpa, which);
}

void rb_link(rb_tree *tree, rb_node *parent, unsigned where, rb_node *self)
{
    KASSERT_TEXT(!parent->rb_nodes[where], "RB_SENTINEL_P(parent->rb_nodes[position])");
    self->rb_nodes[RB_DIR_LEFT] = self->rb_nodes[RB_DIR_RIGHT] = nullptr;
    self->rb_info = 0;
    set_father(self, parent, where);

    if (!tree->rbt_root) {
        tree->rbt_root = tree->rbt_minmax[RB_DIR_LEFT] = tree->rbt_minmax[RB_DIR_RIGHT] = self;
        return;
    }
    parent->rb_nodes[where] = self;
    self->rb_info |= RB_FLAG_RED;
    if (tree->rbt_minmax[where] == parent)
        tree->rbt_minmax[where] = self;
    if (red(parent))
        insert_rebalance(tree, self);
}

/* On that side of the parent, every way down lacks a black node, and starts with none red. */
static void remove_rebalance(rb_tree *tree, rb_node *parent, unsigned which)
{
    for (;;) {
        unsigned other = which ^ RB_DIR_OTHER;
        rb_node *brother = parent->rb_nodes[other];
        KASSERT(brother);
        if (red(brother)) {
            rb_rotate(parent, other);
            brother = parent->rb_nodes[other];
        }

        if (red(brother->rb_nodes[RB_DIR_LEFT]) || red(brother->rb_nodes[RB_DIR_RIGHT])) {
            /* A red nephew becomes the black node that is missing. */
            if (!red(brother->rb_nodes[other])) {
                rb_rotate(brother, which);
                brother = parent->rb_nodes[other];
            }
            brother->rb_nodes[other]->rb_info &= ~RB_FLAG_RED;
            rb_rotate(parent, other);
            return;
        }

        /* Take a black node from the brother's side too: here, or one level up. */
        brother->rb_info |= RB_FLAG_RED;
        if (red(parent)) {
            parent->rb_info &= ~RB_FLAG_RED;
            return;
        }
        if (parent == tree->rbt_root)
            return;
        which = position(parent);
        parent = father(parent);
    }
}

/*
 * Exchange the places and colours of a node with two children and of its neighbour in
 * order, which hangs somewhere below it on that side.
 */
static void exchange_places(rb_node *self, rb_node *standin, unsigned which)
{
    rb_node old = *standin;
    *standin = *self;
    *self = old;

    if (father(&old) == self) /* or it would point to itself now */
        standin->rb_nodes[which] = self;
    else
        father(self)->rb_nodes[position(self)] = self;
    father(standin)->rb_nodes[position(standin)] = standin;

    for (unsigned side = RB_DIR_LEFT; side <= RB_DIR_RIGHT; side++) {
        if (rb_node *child = standin->rb_nodes[side])
            set_father(child, standin, side);
        if (rb_node *child = self->rb_nodes[side])
            set_father(child, self, side);
    }
}

rb_node *rb_unlink(rb_tree *tree, rb_node *self)
{
    for (unsigned side = RB_DIR_LEFT; side <= RB_DIR_RIGHT; side++) {
        if (tree->rbt_minmax[side] == self)
            tree->rbt_minmax[side] = rb_step(tree, self, side ^ RB_DIR_OTHER);
    }

    if (self->rb_nodes[RB_DIR_LEFT] && self->rb_nodes[RB_DIR_RIGHT]) {
        /* The neighbour towards the middle of the tree stands in. */
        unsigned which = position(self) ^ RB_DIR_OTHER;
        exchange_places(self, rb_step(tree, self, which), which);
    }

    rb_node *parent = father(self);
    unsigned where = position(self);
    rb_node *child = self->rb_nodes[RB_DIR_LEFT];
    if (!child)
        child = self->rb_nodes[RB_DIR_RIGHT];

    parent->rb_nodes[where] = child;
    if (child) {
        KASSERT(!red(self) && red(child));
        child->rb_info = self->rb_info;
    } else if (!red(self) && tree->rbt_root) {
        remove_rebalance(tree, parent, where);
    }
    self->rb_info = 0;
    return parent;
}

rb_node *rb_step(const rb_tree *tree, const rb_node *self, unsigned direction)
{
    unsigned other = direction ^ RB_DIR_OTHER;

    if (rb_node *node = self->rb_nodes[direction]) {
        while (node->rb_nodes[other])
            node = node->rb_nodes[other];
        return node;
    }
    while (self != tree->rbt_root) {
        if (position(self) == other)
            return father(self);
        self = father(self);
    }
    return nullptr;
}

/* What callers see are elements, and the tree links the nodes inside them. */
static void *element_of(const rb_tree *tree, rb_node *node)
{
    return node ? reinterpret_cast<char *>(node) - tree->rbt_ops->node_offset : nullptr;
}

static rb_node *node_of(const rb_tree *tree, const void *element)
{
    auto address = reinterpret_cast<std::uintptr_t>(element) + tree->rbt_ops->node_offset;
    return reinterpret_cast<rb_node *>(address);
}

/*
 * How a node's element stands to a key or to another element. What the calls need is read once, not
 * again for every node.
 */
static auto with(const rb_tree *tree, int (*compare)(void *, const void *, const void *),
                 const void *other)
{
    return [compare, other, context = tree->rbt_ops->context,
            offset = tree->rbt_ops->node_offset](const rb_node *node) {
        return compare(context, reinterpret_cast<const char *>(node) - offset, other);
    };
}

static auto with_key(const rb_tree *tree, const void *key)
{
    return with(tree, tree->rbt_ops->compare_key, key);
}

void rb_tree_init(rb_tree *tree, const rb_tree_ops *ops)
{
    *tree = {nullptr, ops, {nullptr, nullptr}};
}

void *rb_tree_find_node(const rb_tree *tree, const void *key)
{
    return element_of(tree, rb_search(tree, with_key(tree, key)));
}

void *rb_tree_find_node_geq(const rb_tree *tree, const void *key)
{
    return element_of(tree, rb_search_near(tree, RB_DIR_RIGHT, with_key(tree, key)));
}

void *rb_tree_find_node_leq(const rb_tree *tree, const void *key)
{
    return element_of(tree, rb_search_near(tree, RB_DIR_LEFT, with_key(tree, key)));
}

void *rb_tree_insert_node(rb_tree *tree, void *element)
{
    return element_of(tree, rb_insert(tree, node_of(tree, element),
                                      with(tree, tree->rbt_ops->compare_nodes, element)));
}

void rb_tree_remove_node(rb_tree *tree, void *element)
{
    rb_unlink(tree, node_of(tree, element));
}

void *rb_tree_iterate(const rb_tree *tree, const void *element, unsigned direction)
{
    KASSERT_TEXT(direction <= RB_DIR_RIGHT,
                 "direction == RB_DIR_LEFT || direction == RB_DIR_RIGHT");
    if (!element)
        return element_of(tree, tree->rbt_minmax[direction]);
    return element_of(tree, rb_step(tree, node_of(tree, element), direction));
}
