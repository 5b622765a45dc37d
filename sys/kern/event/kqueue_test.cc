/*
 * Takes filters through their life: registering under a name, use by a note, refusal to go while
 * in use, removal, and reuse of the number. The steps build on each other, since the notes use the
 * number in first and later checks expect names that earlier ones freed.
 */
#include "kern/event/queue.h"
#include "kern/event/syscalls.h"
#include "kern/test/ktest.h"
#include "kern/test/open_files.h"

/* Registered filters have numbers of their own, and stay as long as notes use them. */
KTEST(filters_of_others)
{
    static const filterops operations = {
        .f_flags = FILTEROP_MPSAFE,
        .f_attach = [](knote *kn) { return kn->kn_kevent.ident == 5 ? int{ENOMEM} : 0; },
        .f_detach = [](knote *) {},
        .f_event = [](knote *, long) { return 1; },
    };
    own_table table;
    int first = 0, second = 0, fd;

    KCHECK_EQ(kfilter_register("EVFILT_READ", &operations, &first), EEXIST);
    KCHECK_EQ(kfilter_register("", &operations, &first), EINVAL);
    KCHECK_EQ(kfilter_register("first", &operations, &first), 0);
    KCHECK_EQ(kfilter_register("second", &operations, &second), 0);
    KCHECK_EQ(kfilter_register("second", &operations, &second), EEXIST);
    KCHECK(first >= int{EVFILT_SYSCOUNT} && second == first + 1);

    KCHECK_EQ(kqueue1(curlwp, 0, &fd), 0);
    file *fp = fd_getfile(fd);
    auto kq = static_cast<kqueue *>(fp->f_data);
    auto change = [&](std::uint32_t ident, std::uint32_t flags) {
        struct kevent kev = {.ident = ident, .filter = std::uint32_t(first), .flags = flags};
        return kqueue_register(kq, &kev);
    };
    KCHECK_EQ(change(5, EV_ADD), ENOMEM);
    KCHECK_EQ(change(6, EV_ADD), 0);
    // Note 6 keeps the filter busy. Once it is deleted the filter can go, which also shows that
    // the failed attach of 5 left no use behind.
    KCHECK_EQ(kfilter_unregister("first"), EBUSY);
    KCHECK_EQ(change(6, EV_DELETE), 0);
    KCHECK_EQ(kfilter_unregister("first"), 0);
    KCHECK_EQ(change(6, EV_ADD), EINVAL);
    fd_putfile(fd);

    KCHECK_EQ(kfilter_unregister("first"), ENOENT);
    KCHECK_EQ(kfilter_unregister("EVFILT_READ"), EINVAL);
    // This overwrites second with the number of the new filter; the one named "second" is still
    // registered and goes by its name below.
    KCHECK_EQ(kfilter_register("third", &operations, &second), 0);
    KCHECK_EQ(second, first); /* a free number is used again */
    KCHECK_EQ(kfilter_unregister("second"), 0);
    KCHECK_EQ(kfilter_unregister("third"), 0);
}
