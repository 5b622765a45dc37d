#include "abi/errno.h"
#include "abi/if.h"
#include "abi/sockio.h"
#include "kern/sync/mutex.h"
#include "kern/test/silent_buffer.h"
#include "net/interface/if.h"
#include "net/interface/ioctl/media.h"
#include <initializer_list>

static int changes;
static int refusal;

static int change_medium(ifnet *)
{
    changes++;
    return refusal;
}

static constexpr int TEN = 0x23, HUNDRED = 0x26, SECOND_HUNDRED = 0x10000026;

KTEST(media_are_chosen_by_word)
{
    ifmedia set;
    ifnet *const ifp = reinterpret_cast<ifnet *>(&set); /* only passed on */
    ifreq request = {};
    changes = refusal = 0;

    ifmedia_init(&set, 0, change_medium, nullptr);
    for (int word : {TEN, HUNDRED, SECOND_HUNDRED})
        ifmedia_add(&set, word, 0, nullptr);
    ifmedia_set(&set, HUNDRED);
    KCHECK_EQ(set.ifm_current->ifme_word, HUNDRED);
    KCHECK_EQ(ifmedia_match(&set, HUNDRED, int(0xf0000000))->ifme_word, HUNDRED);

    auto choose = [&](int word) {
        request.ifr_media = word;
        return ifmedia_ioctl(ifp, &request, &set, IFIOC_SETMEDIA);
    };
    KCHECK_EQ(choose(TEN), 0);
    KCHECK_EQ(choose(TEN), 0); /* it is so already */
    KCHECK_EQ(changes, 1);
    KCHECK_EQ(choose(0x2b), EINVAL);
    refusal = EIO;
    KCHECK_EQ(choose(HUNDRED), EIO);
    KCHECK(set.ifm_current->ifme_word == TEN && set.ifm_word == TEN);

    if_media_request known = {};
    KCHECK_EQ(ifmedia_ioctl(ifp, reinterpret_cast<ifreq *>(&known), &set, IFIOC_GETMEDIA), 0);
    KCHECK(known.ifm_count == 3 && known.ifm_current == TEN);

    ifmedia_delete_instance(&set, 0);
    KCHECK(!set.ifm_current && set.ifm_word == IFM_NONE);
    KCHECK_EQ(set.ifm_entries.first()->ifme_word, SECOND_HUNDRED);

    /* There is none of this type, so the interface gets the one that is no medium. */
    ifmedia_set(&set, 0x43);
    KCHECK_EQ(set.ifm_current->ifme_word, 0x42);
    ifmedia_fini(&set);

    KCHECK_EQ(ifmedia_baudrate(SECOND_HUNDRED), 100000000);
    KCHECK_EQ(ifmedia_baudrate(0x6020), 400000000000);
    KCHECK_EQ(ifmedia_baudrate(0x20), 0);
}

static constinit ifmedia shown = {};
static constinit ifnet interface = {};

static int ask_for_media()
{
    if_media_request request = {.ifm_count = 1, .ifm_ulist = SILENT_BUFFER};

    const mutex_guard guard(*interface.if_ioctl_lock);
    return ifmedia_ioctl(&interface, reinterpret_cast<ifreq *>(&request), &shown, IFIOC_GETMEDIA);
}

KTEST(who_asks_for_media_keeps_nobody_from_the_interface)
{
    interface.if_ioctl_lock = mutex_obj_alloc(MUTEX_DEFAULT, IPL_NONE);
    ifmedia_init(&shown, 0, change_medium, nullptr);
    ifmedia_add(&shown, TEN, 0, nullptr);
    run_process([] {
        check_silent_buffer(ask_for_media, [] {
            const bool is_free = mutex_tryenter(interface.if_ioctl_lock);
            if (is_free)
                mutex_exit(interface.if_ioctl_lock);
            return is_free;
        });
    });
    ifmedia_fini(&shown);
    mutex_obj_free(interface.if_ioctl_lock);
}
