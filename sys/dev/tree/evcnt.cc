/* The list of event counters, and how programs read it: kern.evcnt. */
#include "kern/base/evcnt.h"
#include "abi/errno.h"
#include "kern/alloc/kmem.h"
#include "kern/base/assert.h"
#include "kern/process/proc.h"
#include "kern/sysctl/functions.h"
#include "kern/sysctl/sysctl.h"
#include "kern/thread/head.h"
#include "lib/libkern/string.h"

constinit tailq<evcnt, &evcnt::ev_list> allevents;
static constinit kmutex evcnt_lock = {};
// Attaching leaves this alone: a new counter goes to the tail, where a walk under way still
// reaches it.
static constinit unsigned evcnt_generation = 0; /* rises when a counter goes */
static constinit bool init_done = false;

void evcnt_init()
{
    KASSERT(!init_done);
    mutex_init(&evcnt_lock, MUTEX_DEFAULT, IPL_NONE);
    // Set once the lock is ready but before the loop, because evcnt_attach_static asserts it for
    // each counter.
    init_done = true;
    for (const std::span<evcnt> some : static_evcnts)
        for (evcnt &ev : some)
            evcnt_attach_static(&ev);
}

// Both bounds matter later: an empty text would trip the assertion in fill_evcnt_record, and 254
// characters with their NUL take 255 bytes, which is half of `strings`.
static std::uint8_t text_length(const char *text, const char *which)
{
    const std::size_t length = strlen(text);
    if (length == 0 || length > 254)
        panic("evcnt_attach_static: %s length (%s)", which, text);
    return length;
}

// Just the lengths are stored here. The texts stay where they are, so they must last, unchanged in
// length, for as long as the counter is on the list.
void evcnt_attach_static(evcnt *ev)
{
    KASSERTMSG(init_done, "%s: evcnt non initialized: group=<%s> name=<%s>", __func__, ev->ev_group,
               ev->ev_name);
    ev->ev_grplen = text_length(ev->ev_group, "group");
    ev->ev_namelen = text_length(ev->ev_name, "name");
    mutex_guard guard(evcnt_lock);
    allevents.push_back(ev);
}

void evcnt_attach_dynamic_nozero(evcnt *ev, int type, evcnt *parent, const char *group,
                                 const char *name)
{
    ev->ev_type = type;
    ev->ev_parent = parent;
    ev->ev_group = group;
    ev->ev_name = name;
    evcnt_attach_static(ev);
}

// Clearing wipes the list link as well, so the counter must not be on the list already. The nozero
// variant keeps whatever `ev_count` held before.
void evcnt_attach_dynamic(evcnt *ev, int type, evcnt *parent, const char *group, const char *name)
{
    *ev = {};
    evcnt_attach_dynamic_nozero(ev, type, parent, group, name);
}

// A walk that is copying out this very counter compares generations once it has the lock again,
// and so does not follow the link of a removed counter.
void evcnt_detach(evcnt *ev)
{
    mutex_guard guard(evcnt_lock);
    allevents.remove(ev);
    evcnt_generation++;
}

namespace
{

/* A counter as programs see it: the group and the name follow, each with its NUL. */
struct evcnt_record {
    std::uint64_t count;
    std::uint64_t address;
    std::uint64_t parent;
    std::uint8_t type;
    std::uint8_t grplen;
    std::uint8_t namelen;
    // At most 28 + 255 + 255 = 538 bytes, rounded up to 544: that is 68 units, which fits in a
    // byte.
    std::uint8_t length; /* of the whole record, in units of 8 bytes */
    char strings[2 * 255];
};
constexpr std::size_t STRINGS = offsetof(evcnt_record, strings);
static_assert(STRINGS == 28);

struct filter {
    int type; /* -1: any */
    bool nonzero;

    bool takes(const evcnt &ev) const
    {
        return (type == -1 || ev.ev_type == type) && (!nonzero || ev.ev_count != 0);
    }
};

} // namespace

// A group of 4 characters and a name of 5 give 28 + 5 + 6 = 39 bytes; record_length makes 40 of
// them, told as 5 units.
static std::size_t exact_length(const evcnt &ev)
{
    return STRINGS + ev.ev_grplen + 1 + ev.ev_namelen + 1;
}

static std::size_t record_length(const evcnt &ev)
{
    return (exact_length(ev) + 7) & ~std::size_t{7};
}

/* Kernel addresses only for those who may know them; for others something that stays the same. */
static std::uint64_t told_address(const evcnt *ev, bool expose)
{
    if (expose)
        return reinterpret_cast<std::uintptr_t>(ev);
    std::uint64_t hash;
    // The bytes of the pointer are hashed, not the counter, so a record's parent still matches the
    // address told in the parent's own record.
    hash_value(&hash, sizeof(hash), &ev, sizeof(ev));
    return hash;
}

static void fill_evcnt_record(evcnt_record *record, const evcnt &ev, bool expose)
{
    KASSERT(ev.ev_grplen != 0 && ev.ev_namelen != 0);
    record->count = ev.ev_count;
    record->address = told_address(&ev, expose);
    record->parent = told_address(ev.ev_parent, expose);
    record->type = ev.ev_type;
    record->grplen = ev.ev_grplen;
    record->namelen = ev.ev_namelen;
    record->length = record_length(ev) / 8;
    memcpy(record->strings, ev.ev_group, ev.ev_grplen + 1);
    memcpy(record->strings + ev.ev_grplen + 1, ev.ev_name, ev.ev_namelen + 1);
}

/*
 * One walk over the counters. The records are copied out without the lock; EAGAIN when a counter
 * has gone meanwhile, for the next one may have been it.
 */
static int walk_counters(const sysctl_request *r, const filter &wanted, evcnt_record *record,
                         bool expose, std::size_t *needed)
{
    user_ptr<char> to = r->oldp;
    // Without a buffer the room is 0, so no record fits and the null `record` is not touched.
    std::size_t room = to ? *r->oldlenp : 0;
    *needed = 0;

    mutex_guard guard(evcnt_lock);
    for (const evcnt &ev : allevents) {
        if (!wanted.takes(ev))
            continue;
        const std::size_t length = record_length(ev), exact = exact_length(ev);
        *needed += length;
        if (room < length) {
            // A shorter counter further on must not slip in after a gap, so from here on the walk
            // just adds up lengths.
            room = 0;
            continue;
        }
        fill_evcnt_record(record, ev, expose);
        // Read while the lock is still held, so that a detach during the copy shows as a
        // difference.
        const unsigned generation = evcnt_generation;
        mutex_exit(&evcnt_lock);
        // The padding is left out, for behind the exact length `record` may still hold texts of an
        // earlier, longer counter.
        const int error = sysctl_copyout(r->l, record, to, exact);
        // Needed before either return below, because the guard releases the lock on the way out.
        mutex_enter(&evcnt_lock);
        if (error)
            return error;
        if (generation != evcnt_generation)
            return EAGAIN;
        to += length;
        room -= length;
    }
    return 0;
}

static int sysctl_doevcnt(const sysctl_request *r, const sysctlnode *node)
{
    if (r->namelen == 1 && r->name[0] == CTL_QUERY)
        return sysctl_query(r, node);
    // The first number is a type, or -1 for all of them; the second is 1 to leave out counters
    // that stand at 0.
    if (r->namelen != 2 || r->name[0] < -1 || r->name[0] > EVCNT_TYPE_TRAP || r->name[1] < 0 ||
        r->name[1] > 1)
        return EINVAL;

    constexpr int TRIES = 100;
    // Added when a program asks for the size alone, so that counters attached before its next call
    // still fit.
    constexpr std::size_t ROOM_FOR_MORE = 1024;
    const filter wanted = {r->name[0], r->name[1] == 1};
    const bool expose = get_expose_address(curproc());
    std::size_t needed;
    int error = EAGAIN;

    const tree_unlocked open;
    evcnt_record *record = r->oldp ? kmem_new<evcnt_record>() : nullptr;
    // Each try starts again at the beginning of the buffer. If counters keep going away, the
    // caller gets the EAGAIN of the last try.
    for (int i = 0; error == EAGAIN && i < TRIES; i++)
        error = walk_counters(r, wanted, record, expose, &needed);
    if (record)
        kmem_delete(record);

    *r->oldlenp = r->oldp ? needed : needed + ROOM_FOR_MORE;
    return error;
}

void sysctl_evcnt_setup(sysctllog **)
{
    constexpr int KERN_EVCNT = 84;
    static constexpr sysctl_item items[] = {{
        .number = KERN_EVCNT,
        .name = "evcnt",
        .type = CTLTYPE_STRUCT,
        .handler = sysctl_doevcnt,
    }};
    sysctl_create_items(CTL_KERN, items);
}
