#include "abi/errno.h"
#include "abi/if.h"
#include "abi/sockio.h"
#include "compat/common/hooks.h"
#include "kern/test/ktest.h"

KTEST(old_commands_become_todays)
{
    static constexpr unsigned long cases[][2] = {
        {0xc0206911, IFIOC_GETFLAGS},     {0x8020690c, IFIOC_SETADDR},
        {0xc020690d, IFIOC_GETADDR},    /* which had another number */
        {IFIOC_GETCAPS, IFIOC_GETCAPS}, /* as long as they, and new */
        {IFIOC_GETFLAGS, IFIOC_GETFLAGS}, {0x40067408, 0x40067408},
    };

    for (const auto &[old, wanted] : cases) {
        unsigned long command;
        KCHECK_EQ(do_compat_cvtcmd(&command, old), 0);
        KCHECK_EQ(command, wanted);
    }
}

/* An Ethernet subtype that has more than five bits is "another one" to older programs. */
KTEST(media_words_lose_what_is_new)
{
    constexpr int hundred = 0x26, newer = 0x2028;
    unsigned long command = 0xc0286936;
    if_media_request known = {.ifm_current = newer, .ifm_active = hundred, .ifm_count = 3};
    ifreq wanted = {};
    int room = 0;

    KCHECK_EQ(compat_ifmediareq_pre(&known, &command, &room), 0);
    KCHECK(command == IFIOC_GETMEDIA && room == 3);
    known.ifm_count = 0; /* the list is in a program's memory */
    KCHECK_EQ(compat_ifmediareq_post(&known, room), 0);
    KCHECK(known.ifm_current == 0x3f && known.ifm_active == hundred);
    KCHECK_EQ(compat_ifmediareq_post(&known, -1), EINVAL);

    command = 0xc0906935;
    wanted.ifr_media = newer;
    KCHECK_EQ(compat_ifmediareq_pre(&wanted, &command, &room), 0);
    KCHECK(command == IFIOC_SETMEDIA && wanted.ifr_media == 0x28);
}
