/*
 * Keeps the first sixteen elements inside the stack itself and further ones in a list on the heap.
 * A push that finds no memory leaves the stack as it was.
 */
#include "libprop/prop_stack.h"

#include "kern/alloc/kern_malloc.h"
#include <span>

void _prop_stack_init(prop_stack *stack)
{
    stack->used_intern_elems = 0;
    stack->extern_elems = nullptr;
}

bool _prop_stack_push(prop_stack *stack, prop_stack_elem elem)
{
    if (stack->used_intern_elems < std::size(stack->intern_elems)) {
        stack->intern_elems[stack->used_intern_elems++] = elem;
        return true;
    }
    auto *more = kern_new<prop_stack_extern_elem>();
    if (!more)
        return false;
    *more = {elem, stack->extern_elems};
    stack->extern_elems = more;
    return true;
}

bool _prop_stack_pop(prop_stack *stack, prop_stack_elem *elem)
{
    // The list goes first, being newer than the array: after 18 pushes, two pops empty it and the
    // third takes intern_elems[15].
    if (prop_stack_extern_elem *newest = stack->extern_elems) {
        *elem = newest->elem;
        stack->extern_elems = newest->next;
        kern_free(newest);
        return true;
    }
    if (stack->used_intern_elems == 0)
        return false;
    *elem = stack->intern_elems[--stack->used_intern_elems];
    return true;
}
