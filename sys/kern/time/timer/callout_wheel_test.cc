/* The wheel by itself: the tests let its ticks pass and run what is due. */
#include "kern/test/ktest.h"
#include "kern/time/timer/callout_cpu.h"
#include <climits>

// Its time is `cc_ticks`, which moves when a test calls pass_tick(), and what is due runs inside
// that call. So handlers can be checked against exact ticks.
static constinit callout_cpu wheel = {};

struct event {
    callout ch;
    bool armed;
    unsigned due;
    unsigned runs;
};

static void event_runs(void *argument)
{
    auto e = static_cast<event *>(argument);

    KCHECK(e->armed);
    KCHECK_EQ(wheel.cc_ticks, e->due);
    e->armed = false;
    e->runs++;
}

static void start_wheel(unsigned ticks)
{
    callout_cpu_setup(&wheel);
    wheel.cc_ticks = ticks;
}

static void event_init(event *e)
{
    *e = {};
    callout_init(&e->ch, CALLOUT_MPSAFE);
    callout_setfunc(&e->ch, event_runs, e);
    // Comes after callout_init(), so that callout_schedule() puts the event on the test's wheel.
    e->ch.c_cpu = &wheel;
}

static void event_schedule(event *e, int ticks)
{
    callout_schedule(&e->ch, ticks);
    e->armed = true;
    // The rule that the wheel has to follow, modulo 2^32: at tick 0xffffffff a delay of 0 is due
    // at 0.
    e->due = wheel.cc_ticks + (ticks > 0 ? ticks : 1);
}

static void pass_tick()
{
    if (callout_cpu_tick(&wheel))
        callout_cpu_run(&wheel);
}

/* Near the ends of the wheels' turns, where a callout moves from one to the next. */
static int random_delay()
{
    static constexpr int around[] = {2, 250, 256, 512, 65530, 65536 + 250};
    // Adds -2 to 9: 2 gives 0 to 11, and 256 gives 254 to 265.
    return around[ktest_random() % 6] + ktest_random() % 12 - 2;
}

KTEST(callouts_run_at_their_tick)
{
    static constinit event events[24] = {};
    // From the last three, 65664 ticks lead to 0x01000000, 0x80000000 and 0, so a carry into the
    // top byte, the change of sign and the wrap each happen within a run.
    static constexpr unsigned starts[] = {0, 0x00feff80, 0x7ffeff80, 0xfffeff80};

    for (unsigned start : starts) {
        start_wheel(start);
        for (event &e : events)
            event_init(&e);
        for (unsigned passed = 0; passed < 150000; passed++) {
            // An event is set at 69999 at the latest and waits 65795 ticks at most, so all have
            // run by 135794, well before the loop ends.
            if (passed < 70000 && ktest_random() % 8 == 0) {
                event *e = &events[ktest_random() % 24];
                if (ktest_random() % 4 == 0) {
                    callout_stop(&e->ch);
                    e->armed = false;
                } else {
                    event_schedule(e, random_delay());
                }
            }
            pass_tick();
        }
        for (event &e : events) {
            KCHECK(!e.armed);
            KCHECK(e.runs > 0);
            KCHECK(!callout_pending(&e.ch));
        }
    }
}

/* Years pass with nothing else to do, so the ticks up to the callout's bucket can be left out. */
KTEST(callouts_far_away_wait_on_the_last_wheel)
{
    static constinit event e = {};
    static constexpr int delays[] = {(1 << 24) + 300, (1 << 24) + 70000, 1 << 30, INT_MAX};
    static constexpr unsigned starts[] = {5, 0x7f000005, 0xff000005};

    for (unsigned start : starts) {
        for (int delay : delays) {
            start_wheel(start);
            event_init(&e);
            event_schedule(&e, delay);
            pass_tick();
            // With start 5 and delay (1 << 24) + 300, due is 0x01000131. The jump goes to
            // 0x00ffffff, and the 306 ticks from there take in the change of the top byte.
            wheel.cc_ticks = (e.due & 0xff000000) - 1;
            while (wheel.cc_ticks != e.due)
                pass_tick();
            KCHECK_EQ(e.runs, 1);
        }
    }
}

KTEST(stop_tells_whether_the_callout_had_fired)
{
    static constinit event e = {};

    start_wheel(0);
    event_init(&e);
    event_schedule(&e, 1);
    KCHECK(callout_pending(&e.ch) && callout_active(&e.ch) && !callout_expired(&e.ch));
    KCHECK(!callout_stop(&e.ch));
    KCHECK(!callout_active(&e.ch));
    pass_tick();
    KCHECK_EQ(e.runs, 0);

    event_schedule(&e, 0);
    pass_tick();
    KCHECK_EQ(e.runs, 1);
    // Invoking outlasts the handler: it stays set until callout_ack().
    KCHECK(callout_expired(&e.ch) && callout_invoking(&e.ch) && !callout_pending(&e.ch));
    callout_ack(&e.ch);
    KCHECK(!callout_invoking(&e.ch) && callout_expired(&e.ch));
    // True, as it has fired since it was set. The stop clears that as well, so a second one says
    // false.
    KCHECK(callout_stop(&e.ch));
    KCHECK(!callout_stop(&e.ch));
    callout_destroy(&e.ch);
}

static void come_back_at_once(void *argument)
{
    auto e = static_cast<event *>(argument);

    e->runs++;
    callout_schedule(&e->ch, 0);
}

// The handler sets itself with 0 while the wheel is running what is due. That must mean the next
// tick; counted as this one, it would run more than once in a pass.
KTEST(handler_that_always_comes_back_runs_once_a_tick)
{
    static constinit event e = {};

    start_wheel(0);
    event_init(&e);
    callout_reset(&e.ch, 0, come_back_at_once, &e);
    for (unsigned ticks = 1; ticks <= 5; ticks++) {
        pass_tick();
        KCHECK_EQ(e.runs, ticks);
    }
    KCHECK_EQ(wheel.cc_ev_late.ev_count, 0);
}
