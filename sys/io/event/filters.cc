/* The simple filters: descriptors, which have filters of their own, and what needs no watching. */
#include "abi/errno.h"
#include "dev/switch/devsw.h"
#include "io/descriptor/file.h"
#include "io/event/queue.h"

static int filt_fileattach(knote *kn)
{
    // The call must put the object's real filter into `kn_fop`, as kqueue_kqfilter does with
    // kqread_filtops: file_filtops itself has no `f_detach` or `f_event` to fall back on.
    return kn->kn_fp->f_ops->fo_kqfilter(kn->kn_fp, kn);
}

constinit const filterops file_filtops = {
    .f_flags = FILTEROP_ISFD | FILTEROP_MPSAFE,
    .f_attach = filt_fileattach,
};

static void nothing_to_detach(knote *) {}

static int filt_seltrue(knote *kn, long)
{
    kn->kn_kevent.data = 0; /* how much there is nobody knows */
    return 1;
}

constinit const filterops seltrue_filtops = {
    .f_flags = FILTEROP_ISFD | FILTEROP_MPSAFE,
    .f_detach = nothing_to_detach,
    .f_event = filt_seltrue,
};

int seltrue_kqfilter(dev_t, knote *kn)
{
    // Any other filter is refused with `kn_fop` left as it was.
    if (kn->kn_kevent.filter != EVFILT_READ && kn->kn_kevent.filter != EVFILT_WRITE)
        return EINVAL;
    kn->kn_fop = &seltrue_filtops;
    return 0;
}

/* For notes whose object is gone. */
static int filt_nopevent(knote *, long)
{
    return 0;
}

constinit const filterops nop_filtops = {
    .f_flags = FILTEROP_MPSAFE,
    .f_detach = nothing_to_detach,
    .f_event = filt_nopevent,
};

// The same as nop_filtops but for FILTEROP_ISFD. klist_fini chooses between them by
// is_on_descriptor, so a note keeps its kind after its object is gone.
constinit const filterops nop_fd_filtops = {
    .f_flags = FILTEROP_ISFD | FILTEROP_MPSAFE,
    .f_detach = nothing_to_detach,
    .f_event = filt_nopevent,
};

/* Events of the program's own. `kn_hookid`: it was triggered. */
static int filt_userattach(knote *kn)
{
    const mutex_spin_guard guard(kn->kn_kq->kq_lock);
    // A note that is added with NOTE_TRIGGER counts as triggered from the start.
    kn->kn_hookid = (kn->kn_sfflags & NOTE_TRIGGER) != 0;
    return 0;
}

static int filt_user(knote *kn, long)
{
    return kn->kn_hookid;
}

static void reset_user_event(knote *kn)
{
    kn->kn_hookid = 0;
    kn->kn_kevent.fflags = 0;
    kn->kn_kevent.data = 0;
}

static void change_user_event(knote *kn, const struct kevent *kev)
{
    const std::uint32_t flags = kev->fflags & NOTE_FFLAGSMASK;

    // Clearing comes before triggering, so a change with both EV_CLEAR and NOTE_TRIGGER leaves the
    // note triggered.
    if (kev->flags & EV_CLEAR)
        reset_user_event(kn);
    if (kev->fflags & NOTE_TRIGGER)
        kn->kn_hookid = 1;
    // With 3 saved and 6 given, NOTE_FFAND leaves 2, NOTE_FFOR gives 7 and NOTE_FFCOPY gives 6.
    // Without one of these the saved flags stay.
    switch (kev->fflags & NOTE_FFCTRLMASK) {
    case NOTE_FFAND:
        kn->kn_sfflags &= flags;
        break;
    case NOTE_FFOR:
        kn->kn_sfflags |= flags;
        break;
    case NOTE_FFCOPY:
        kn->kn_sfflags = flags;
        break;
    }
    kn->kn_sdata = kev->data;
}

static int filt_usertouch(knote *kn, struct kevent *kev, event_touch type)
    REQUIRES(kn->kn_kq->kq_lock)
{
    KASSERT(mutex_owned(&kn->kn_kq->kq_lock));
    switch (type) {
    case EVENT_REGISTER:
        change_user_event(kn, kev);
        return 0;
    case EVENT_PROCESS:
        *kev = kn->kn_kevent;
        // What the program sees are the flags and data saved by its changes, not those in
        // `kn_kevent`.
        kev->fflags = kn->kn_sfflags;
        kev->data = kn->kn_sdata;
        // Reset only after the copy, so that the event is told once and then needs a new trigger.
        if (kn->kn_kevent.flags & EV_CLEAR)
            reset_user_event(kn);
        return 0;
    }
    panic("filt_usertouch() - invalid type (%ld)", long(type));
}

constinit const filterops user_filtops = {
    .f_flags = FILTEROP_MPSAFE,
    .f_attach = filt_userattach,
    .f_detach = nothing_to_detach,
    .f_event = filt_user,
    .f_touch = filt_usertouch,
};
