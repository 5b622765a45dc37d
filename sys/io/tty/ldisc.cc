#include "io/tty/ldisc.h"
#include "abi/errno.h"
#include "lib/libkern/string.h"
#include <climits>

static constexpr int TTYLDISC_LEGACY_NUMBER_MIN = 10;
static constexpr int TTYLDISC_LEGACY_NUMBER_MAX = INT_MAX;

/* Numbers that older programs know. */
static constexpr struct {
    const char *name;
    int number;
} reserved[] = {{"termios", 0}, {"ntty", 2},  {"tablet", 3}, {"slip", 4},
                {"ppp", 5},     {"strip", 6}, {"hdlc", 9}};

static constinit list<ttyldisc, &ttyldisc::l_list> ttyldisc_list;

static constexpr ttyldisc ordinary_discipline(const char *name)
{
    return {.l_name = name,
            .l_open = ttylopen,
            .l_close = ttylclose,
            .l_read = ttread,
            .l_write = ttwrite,
            .l_ioctl = ttynullioctl,
            .l_rint = ttyinput,
            .l_start = ttstart,
            .l_modem = ttymodem,
            .l_poll = ttpoll,
            .l_rint_run = ttyinput_run};
}

static constinit ttyldisc termios_disc = ordinary_discipline("termios");
static constinit ttyldisc ntty_disc = ordinary_discipline("ntty");

static bool is_builtin(const ttyldisc *disc)
{
    return disc == &termios_disc || disc == &ntty_disc;
}

void ttyldisc_init()
{
    if (ttyldisc_attach(&termios_disc) != 0)
        panic("ttyldisc_init: termios_disc");
    if (ttyldisc_attach(&ntty_disc) != 0)
        panic("ttyldisc_init: ntty_disc");
}

static ttyldisc *find_named(const char *name)
{
    for (ttyldisc &disc : ttyldisc_list)
        if (strcmp(disc.l_name, name) == 0)
            return &disc;
    return nullptr;
}

static ttyldisc *find_numbered(int number)
{
    for (ttyldisc &disc : ttyldisc_list)
        if (disc.l_no == number)
            return &disc;
    return nullptr;
}

static int number_for(const ttyldisc *disc)
{
    for (const auto &known : reserved)
        if (strcmp(known.name, disc->l_name) == 0)
            return known.number;

    int number = TTYLDISC_LEGACY_NUMBER_MIN;
    for (; find_numbered(number); number++)
        KASSERT_TEXT(number < TTYLDISC_LEGACY_NUMBER_MAX,
                     "disc->l_no < TTYLDISC_LEGACY_NUMBER_MAX");
    return number;
}

int ttyldisc_attach(ttyldisc *disc)
{
    KASSERT(disc->l_name != NULL);
    KASSERT(disc->l_open != NULL);
    KASSERT(disc->l_close != NULL);
    KASSERT(disc->l_read != NULL);
    KASSERT(disc->l_write != NULL);
    KASSERT(disc->l_ioctl != NULL);
    KASSERT(disc->l_rint != NULL);
    KASSERT(disc->l_start != NULL);
    KASSERT(disc->l_modem != NULL);
    KASSERT(disc->l_poll != NULL);

    if (strlen(disc->l_name) >= TTLINEDNAMELEN)
        return ENAMETOOLONG;
    mutex_spin_guard guard(tty_lock);
    if (find_named(disc->l_name))
        return EEXIST;
    disc->l_no = number_for(disc);
    ttyldisc_list.push_front(disc);
    return 0;
}

static ttyldisc *hold_discipline(ttyldisc *disc)
{
    if (disc && !is_builtin(disc)) {
        KASSERT_TEXT(disc->l_refcnt != UINT_MAX, "(disc)->l_refcnt != UINT_MAX");
        disc->l_refcnt++;
    }
    return disc;
}

ttyldisc *ttyldisc_lookup(const char *name)
{
    mutex_spin_guard guard(tty_lock);
    return hold_discipline(find_named(name));
}

ttyldisc *ttyldisc_lookup_bynum(int number)
{
    mutex_spin_guard guard(tty_lock);
    return hold_discipline(find_numbered(number));
}

ttyldisc *ttyldisc_default()
{
    return &termios_disc;
}

void ttyldisc_release(ttyldisc *disc)
{
    if (!disc || is_builtin(disc))
        return;
    mutex_spin_guard guard(tty_lock);
    KASSERT_TEXT(disc->l_refcnt != 0, "(disc)->l_refcnt != 0");
    disc->l_refcnt--;
}

int ttyldisc_detach(ttyldisc *disc)
{
    ttyldisc *ldisc = ttyldisc_lookup(disc->l_name);
    KASSERT(ldisc != NULL);
    KASSERT(ldisc == disc);
    ttyldisc_release(ldisc);

    mutex_spin_guard guard(tty_lock);
    if (is_builtin(disc) || disc->l_refcnt != 0)
        return EBUSY;
    ttyldisc_list.remove(disc);
    return 0;
}

int ttynullioctl(tty *, unsigned long, void *, int, lwp *)
{
    return EPASSTHROUGH;
}

int ttyerrpoll(tty *, int, lwp *)
{
    return POLLERR;
}

int ttyldisc_input(tty *tp, const std::uint8_t *chars, int count)
{
    int done = 0;

    while (done < count) {
        int taken = 0;
        if (count - done > 1 && tp->t_ldisc->l_rint_run) {
            mutex_spin_guard guard(tty_lock);
            taken = tp->t_ldisc->l_rint_run(tp, chars + done, count - done);
        }
        if (taken == 0 && tp->t_ldisc->l_rint(chars[done], tp) == -1)
            break;
        done += taken ? taken : 1;
    }
    return done;
}
