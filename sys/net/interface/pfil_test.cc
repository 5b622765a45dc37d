#include "abi/errno.h"
#include "io/mbuf/mbuf.h"
#include "kern/test/ktest.h"
#include "kern/test/threads.h"
#include "lib/libkern/string.h"
#include "net/interface/pfil.h"

/* Hooks write their letter down. */
static char trace[32];

static void note(void *letter)
{
    const char text[2] = {*static_cast<const char *>(letter), '\0'};
    strlcat(trace, text, sizeof(trace));
}

static int see(void *letter, mbuf **, ifnet *, int)
{
    note(letter);
    return 0;
}

static int refuse(void *letter, mbuf **, ifnet *, int)
{
    note(letter);
    return EACCES;
}

static int take(void *letter, mbuf **m, ifnet *, int)
{
    note(letter);
    *m = m_freem(*m);
    return 0;
}

static void hear(void *letter, unsigned long command, void *object)
{
    if (command == PFIL_IFNET_DETACH && object == trace)
        note(letter);
}

static char letters[] = "abcdefghijk";

/* Which hooks a packet meets on its way, and with what result. */
static int run(pfil_head *head, mbuf **m, int direction, const char *wanted)
{
    trace[0] = '\0';
    const int error = pfil_run_hooks(head, m, nullptr, direction);
    KCHECK_EQ(strcmp(trace, wanted), 0);
    return error;
}

KTEST(hooks_run_in_order)
{
    pfil_head *head = pfil_head_create(PFIL_TYPE_IFNET, letters);
    KREQUIRE(head);
    KCHECK_EQ(pfil_head_create(PFIL_TYPE_IFNET, letters), nullptr);
    KCHECK_EQ(pfil_head_get(PFIL_TYPE_IFNET, letters), head);

    mbuf *m = m_gethdr(M_MAYSLEEP, MT_DATA);
    mbuf *const packet = m;
    KCHECK_EQ(run(head, &m, PFIL_IN, ""), 0);
    KCHECK_EQ(m, packet);

    /* The newest one for PFIL_IN comes first, also on the way out; one for PFIL_OUT alone last. */
    KCHECK_EQ(pfil_add_hook(see, &letters[0], PFIL_ALL, head), 0);
    KCHECK_EQ(pfil_add_hook(see, &letters[1], PFIL_ALL, head), 0);
    KCHECK_EQ(pfil_add_hook(see, &letters[2], PFIL_OUT, head), 0);
    KCHECK_EQ(pfil_add_hook(see, &letters[2], PFIL_OUT, head), EEXIST);
    KCHECK_EQ(run(head, &m, PFIL_IN, "ba"), 0);
    KCHECK_EQ(run(head, &m, PFIL_OUT, "bac"), 0);

    /* Who refuses or takes a packet is the last to see it. */
    KCHECK_EQ(pfil_remove_hook(see, &letters[1], PFIL_IN, head), 0);
    KCHECK_EQ(pfil_add_hook(refuse, &letters[3], PFIL_IN, head), 0);
    KCHECK_EQ(pfil_add_hook(see, &letters[4], PFIL_IN, head), 0);
    KCHECK_EQ(run(head, &m, PFIL_IN, "ed"), EACCES);
    KCHECK_EQ(pfil_add_hook(take, &letters[5], PFIL_IN, head), 0);
    KCHECK_EQ(run(head, &m, PFIL_IN, "f"), 0);
    KCHECK_EQ(m, nullptr);

    KCHECK_EQ(pfil_add_ihook(hear, &letters[6], PFIL_IFNET, head), 0);
    trace[0] = '\0';
    pfil_run_ifhooks(head, PFIL_IFNET_DETACH, reinterpret_cast<ifnet *>(trace));
    KCHECK_EQ(strcmp(trace, "g"), 0);
    pfil_head_destroy(head);
    KCHECK_EQ(pfil_head_get(PFIL_TYPE_IFNET, letters), nullptr);
}

/* For both directions, a hook is added to both lists or to none. */
KTEST(ninth_hook_is_refused)
{
    pfil_head *head = pfil_head_create(PFIL_TYPE_IFNET, letters);
    for (int i = 0; i < 8; i++)
        KCHECK_EQ(pfil_add_hook(see, &letters[i], PFIL_OUT, head), 0);
    KCHECK_EQ(pfil_add_hook(see, &letters[8], PFIL_ALL, head), ENOSPC);
    mbuf *m = m_gethdr(M_MAYSLEEP, MT_DATA);
    run(head, &m, PFIL_IN, "");
    run(head, &m, PFIL_OUT, "abcdefgh");
    m_freem(m);
    pfil_head_destroy(head);
}

/* A list that somebody runs does not change, and its place is not used again. */
static int sleep_in_hook(void *state, mbuf **, ifnet *, int)
{
    auto awake = static_cast<volatile int *>(state);
    *awake = 1;
    kpause("hook", false, 5, nullptr);
    *awake = 2;
    return 0;
}

static void run_head(void *head)
{
    mbuf *m = nullptr;
    pfil_run_hooks(static_cast<pfil_head *>(head), &m, nullptr, PFIL_IN);
    kthread_exit(0);
}

KTEST(changes_wait_for_whoever_runs_an_old_list)
{
    pfil_head *head = pfil_head_create(PFIL_TYPE_IFNET, letters);
    volatile int state = 0;
    test_threads threads;

    pfil_add_hook(sleep_in_hook, const_cast<int *>(&state), PFIL_IN, head);
    threads.start(run_head, head);
    while (state == 0)
        yield();
    pfil_add_hook(see, &letters[0], PFIL_IN, head); /* into the other list */
    KCHECK_EQ(state, 1);
    pfil_remove_hook(see, &letters[0], PFIL_IN, head); /* into the one that is in use */
    KCHECK_EQ(state, 2);
    threads.join();
    pfil_head_destroy(head);
}
