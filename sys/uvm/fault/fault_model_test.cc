/*
 * Related address spaces against a model of bytes: whatever is mapped, shared, forked, written
 * and unmapped, every program sees what it should.
 */
#include "kern/test/ktest.h"
#include "kern/test/user_memory.h"
#include "uvm/object/aobj.h"

static constexpr int SPACES = 3;
static constexpr int PAGES = 20;
// 3 * 20 pages can name at most 60 different slots, so one of the 61 is free at any time and the
// search in new_slot() comes to an end.
static constexpr int SLOTS = SPACES * PAGES + 1;
static constexpr vaddr_t BASE = 0x400000;
static constexpr int NONE = -1;

namespace
{

/* What stands behind a page. Pages of several spaces have the same one when they are shared. */
struct slot {
    // Three states occur. {5, true} is a shared mapping of object page 5, {5, false} a private one
    // that nobody has written to yet, and {NONE, false, 7} a byte of its own.
    int object_page; /* of the object; NONE: it has a value of its own */
    bool through;    /* stores go to the object */
    std::uint8_t value;
};

struct page {
    int slot; /* NONE: nothing is mapped */
    vm_prot_t prot;
    int inheritance;
};

struct model {
    vmspace *spaces[SPACES];
    page pages[SPACES][PAGES];
    slot slots[SLOTS];
    uvm_object *object;
    std::uint8_t object_bytes[PAGES];

    // Slots have no count of their users: one is free when no page names it. The caller therefore
    // has to put the result into a page before the next call, or the same slot is handed out
    // twice.
    int new_slot(slot value)
    {
        bool used[SLOTS] = {};
        for (auto &space : pages)
            for (const page &each : space)
                if (each.slot != NONE)
                    used[each.slot] = true;
        int free = 0;
        while (used[free])
            free++;
        slots[free] = value;
        return free;
    }

    // The result is -1 where a load must fail, as from user_load(). A stored byte is between 0 and
    // 255 and can't be mistaken for it.
    int read(const page &pg) const
    {
        if (pg.slot == NONE || pg.prot == VM_PROT_NONE)
            return -1;
        const slot &s = slots[pg.slot];
        return s.object_page == NONE ? s.value : object_bytes[s.object_page];
    }

    void write(const page &pg, std::uint8_t value)
    {
        // By reference, because several pages may name this slot and all of them have to see the
        // new value.
        slot &s = slots[pg.slot];
        if (s.through)
            object_bytes[s.object_page] = value;
        else
            s = {NONE, false, value};
    }

    void store(int space, int at)
    {
        const page &pg = pages[space][at];
        auto value = std::uint8_t(ktest_random());
        bool allowed = pg.slot != NONE && (pg.prot & VM_PROT_WRITE);
        // Byte 100 of a page stands for the whole page, here and in agrees(). The store has to
        // fail exactly where the model forbids it, and then changes nothing.
        KCHECK_EQ(user_store(spaces[space], address(at) + 100, value), allowed);
        if (allowed)
            write(pg, value);
    }

    static vaddr_t address(int at) { return BASE + vaddr_t(at) * PAGE_SIZE; }

    // Replaces what was mapped in the range with one of four kinds: shared or private, with the
    // object or without.
    void map(int space, int first, int end)
    {
        const bool shared = ktest_random() % 2;
        const bool with_object = ktest_random() % 2;
        const int inheritance = shared ? UVM_INHERIT_SHARE : UVM_INHERIT_COPY;
        vaddr_t start = address(first);
        uvm_flag_t flags = UVM_FLAG_FIXED | UVM_FLAG_UNMAP;
        if (!shared)
            flags |= UVM_FLAG_COW;
        else if (!with_object)
            flags |= UVM_FLAG_AMAPNOW;
        // The mapping takes over this reference. Were it missing, the count at the end of the test
        // would not come back to 1.
        if (with_object)
            uao_reference(object);
        KCHECK_EQ(uvm_map(&spaces[space]->vm_map_, &start, address(end) - start,
                          with_object ? object : nullptr,
                          with_object ? voff_t(ptoa(first)) : UVM_UNKNOWN_OFFSET, 0,
                          UVM_MAPFLAG(VM_PROT_READ | VM_PROT_WRITE, VM_PROT_ALL, inheritance,
                                      int(ktest_random() % 3), flags)),
                  0);
        for (int at = first; at < end; at++) {
            page &pg = pages[space][at];
            // Gives up the old slot first, so that new_slot() can hand it out again at once.
            pg.slot = NONE;
            pg = {new_slot({with_object ? at : NONE, with_object && shared, 0}),
                  VM_PROT_READ | VM_PROT_WRITE, inheritance};
        }
    }

    void unmap(int space, int first, int end)
    {
        uvm_unmap1(&spaces[space]->vm_map_, address(first), address(end), 0);
        for (int at = first; at < end; at++)
            pages[space][at].slot = NONE;
    }

    void protect(int space, int first, int end)
    {
        static constexpr vm_prot_t prots[] = {VM_PROT_NONE, VM_PROT_READ,
                                              VM_PROT_READ | VM_PROT_WRITE};
        vm_prot_t prot = prots[ktest_random() % 3];
        // Expected to succeed across holes as well. Unmapped pages get the protection in the model
        // too, which does no harm, as map() sets it anew.
        KCHECK_EQ(
            uvm_map_protect(&spaces[space]->vm_map_, address(first), address(end), prot, false), 0);
        for (int at = first; at < end; at++)
            pages[space][at].prot = prot;
    }

    void inherit(int space, int first, int end)
    {
        static constexpr int kinds[] = {UVM_INHERIT_SHARE, UVM_INHERIT_COPY, UVM_INHERIT_NONE,
                                        UVM_INHERIT_ZERO};
        int kind = kinds[ktest_random() % 4];
        KCHECK_EQ(uvm_map_inherit(&spaces[space]->vm_map_, address(first), address(end), kind), 0);
        for (int at = first; at < end; at++)
            pages[space][at].inheritance = kind;
    }

    /* All or nothing; what is wired is the program's own already. */
    void wire(int space, int first, int end)
    {
        // A single hole, or one page without any access, makes the whole request fail, and then
        // the model stays as it was.
        bool possible = true;
        for (int at = first; at < end; at++)
            possible = possible && pages[space][at].slot != NONE && pages[space][at].prot;
        int error =
            uvm_map_pageable(&spaces[space]->vm_map_, address(first), address(end), false, 0);
        KCHECK_EQ(error == 0, possible);
        for (int at = first; at < end && possible; at++)
            if (!slots[pages[space][at].slot].through)
                write(pages[space][at], std::uint8_t(read(pages[space][at])));
    }

    void unwire_all(int space)
    {
        KCHECK_EQ(uvm_map_pageable_all(&spaces[space]->vm_map_, 0, 0), 0);
    }

    // The target is freed before the source is copied, so the two must differ; one_operation()
    // sees to that.
    void fork(int from, int to)
    {
        uvmspace_free(spaces[to]);
        for (page &pg : pages[to])
            pg.slot = NONE;
        spaces[to] = uvmspace_fork(spaces[from]);
        for (int at = 0; at < PAGES; at++) {
            const page &old = pages[from][at];
            page &pg = pages[to][at];
            if (old.slot == NONE || old.inheritance == UVM_INHERIT_NONE)
                continue;
            int slot = old.slot;
            const struct slot &s = slots[slot];
            // A shared page of the object is copied with the byte it has now. A private one that
            // still shows the object goes on showing it in the child until somebody writes. With
            // UVM_INHERIT_SHARE the slot number itself is passed on, so stores are seen on both
            // sides.
            if (old.inheritance == UVM_INHERIT_COPY)
                slot = s.through ? new_slot({NONE, false, object_bytes[s.object_page]})
                                 : new_slot({s.object_page, false, s.value});
            else if (old.inheritance == UVM_INHERIT_ZERO)
                slot = new_slot({NONE, false, 0});
            pg = {slot, old.prot, old.inheritance};
        }
    }

    /* To another space and place; both see the same pages then, unless they are moved. */
    void extract(int from, int to, int first, int end)
    {
        // Any place where the range fits: three pages can go to 0 up to 17.
        const int target = int(ktest_random() % (PAGES - (end - first) + 1));
        static constexpr int kinds[] = {0, UVM_EXTRACT_QREF, UVM_EXTRACT_REMOVE};
        const int kind = kinds[ktest_random() % 3];
        const vsize_t size = address(end) - address(first);
        vaddr_t va = address(target);

        // The reservation asks for a fixed address, so the place has to be empty; the extraction
        // then fills what was reserved.
        unmap(to, target, target + end - first);
        KCHECK(uvm_map_reserve(&spaces[to]->vm_map_, size, va, 0, &va, UVM_FLAG_FIXED));
        KCHECK_EQ(uvm_map_extract(&spaces[from]->vm_map_, address(first), size,
                                  &spaces[to]->vm_map_, &va, UVM_EXTRACT_PRERESERVED | kind),
                  0);
        for (int at = first; at < end; at++) {
            // Both pages name the same slot from now on, also for a private mapping, unlike after
            // a fork.
            pages[to][target + at - first] = pages[from][at];
            if (kind == UVM_EXTRACT_REMOVE)
                pages[from][at].slot = NONE;
        }
    }

    bool agrees()
    {
        // The loads take faults themselves, so a comparison also brings pages in and changes the
        // state the next operations start from.
        for (int space = 0; space < SPACES; space++)
            for (int at = 0; at < PAGES; at++)
                if (user_load(spaces[space], address(at) + 100) != read(pages[space][at]))
                    return false;
        return true;
    }
};

// Zero-filled, which would mean that each page is mapped with slot 0. The test therefore sets the
// slots to NONE before the first step.
constinit model world = {};

} // namespace

static void one_operation()
{
    const int space = int(ktest_random() % SPACES);
    const int first = int(ktest_random() % PAGES);
    // The range has at least one page and ends within the space: from page 17 it ends at 18, 19 or
    // 20.
    const int end = first + 1 + int(ktest_random() % (PAGES - first));

    // Of 16 draws seven are stores and two are mappings; the other operations have one each. A
    // fork or extraction that draws its own space does nothing.
    switch (ktest_random() % 16) {
    case 0:
    case 1:
        return world.map(space, first, end);
    case 2:
        return world.unmap(space, first, end);
    case 3:
        return world.protect(space, first, end);
    case 4:
        return world.inherit(space, first, end);
    case 5:
        return world.wire(space, first, end);
    case 6:
        return world.unwire_all(space);
    case 7:
        if (int to = int(ktest_random() % SPACES); to != space)
            world.fork(space, to);
        return;
    case 8:
        if (int to = int(ktest_random() % SPACES); to != space)
            world.extract(space, to, first, end);
        return;
    default:
        world.store(space, first);
    }
}

KTEST(programs_see_what_they_should)
{
    const int anon_pages = count_anon_pages();
    const int wired = uvmexp.wired;

    world.object = uao_create(PAGES * PAGE_SIZE, 0);
    for (int i = 0; i < SPACES; i++) {
        world.spaces[i] = uvmspace_alloc(PAGE_SIZE, VM_MAXUSER_ADDRESS, false);
        for (page &pg : world.pages[i])
            pg.slot = NONE;
    }
    for (int step = 0; step < 20000; step++) {
        one_operation();
        // Three of four steps go unchecked, so that operations also meet pages that no comparison
        // has just faulted in.
        if (step % 4 == 0)
            KREQUIRE(world.agrees());
    }
    for (vmspace *space : world.spaces)
        uvmspace_free(space);
    // With the spaces gone only the reference from uao_create() may be left. One that a mapping,
    // fork or extraction lost or kept would show here.
    KCHECK_EQ(world.object->uo_refs, 1);
    uao_detach(world.object);
    KCHECK_EQ(count_anon_pages(), anon_pages);
    KCHECK_EQ(uvmexp.wired, wired);
}
