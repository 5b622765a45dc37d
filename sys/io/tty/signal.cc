/*
 * Signals of terminals. Their code runs under tty_lock, often in an interrupt, where no signal can
 * be sent. So it notes them, and a soft interrupt sends them under proc_lock: the terminals in the
 * order in which they began to have some.
 */
#include "kern/signal/signal.h"
#include "io/tty/impl.h"
#include "kern/process/proc.h"
#include "kern/sched/softint.h"
#include "kern/thread/head.h"
#include "kern/time/clock/ticks.h"

static constinit tailq<tty, &tty::t_sigqueue> tty_sigqueue;
static constinit void *tty_sigsih = nullptr;

void tty_signals_init()
{
    tty_sigsih = softint_establish(SOFTINT_CLOCK, ttysigintr, nullptr);
    KASSERT(tty_sigsih != NULL);
}

void ttysig(tty *tp, ttysigtype target, int signal)
{
    std::uint32_t &word = tp->t_sigs[target].bits[(signal - 1) / 32];
    const std::uint32_t bit = 1u << (signal - 1) % 32;

    KASSERT(mutex_owned(&tty_lock));
    if (word & bit)
        return;
    word |= bit;
    if (tp->t_sigcount++ == 0)
        tty_sigqueue.push_back(tp);
    softint_schedule(tty_sigsih);
}

void ttysig_dequeue(tty *tp)
{
    tp->t_sigcount = 0;
    tty_sigqueue.remove(tp);
}

/* Take the lowest signal of the first target that has one. */
static int next_signal(tty *tp, unsigned *target) REQUIRES(tty_lock)
{
    for (unsigned st = 0; st < TTYSIG_COUNT; st++) {
        for (unsigned word = 0; word < 2; word++) {
            std::uint32_t &bits = tp->t_sigs[st].bits[word];
            if (bits == 0)
                continue;
            const int lowest = __builtin_ctz(bits);
            bits &= bits - 1;
            if (tp->t_sigcount == 1)
                ttysig_dequeue(tp);
            else
                tp->t_sigcount--;
            *target = st;
            return int(word) * 32 + lowest + 1;
        }
    }
    *target = TTYSIG_COUNT;
    return 0;
}

static void print_status(tty *tp) REQUIRES(proc_lock) LETS_GO(tty_lock)
{
    char text[200];

    mutex_spin_exit(&tty_lock);
    ttygetinfo(tp, true, text, sizeof(text));
    mutex_spin_enter(&tty_lock);
    if (text[0] != '\0')
        ttyputinfo(tp, text);
}

/* Whether anybody gets a SIGINFO; it prints the status line, too. */
static bool inform(tty *tp) REQUIRES(proc_lock) LETS_GO(tty_lock)
{
    const std::uint32_t lflag = tp->t_termios.c_lflag;
    const bool asked = tp->t_state & TS_SIGINFO;

    tp->t_state &= ~TS_SIGINFO;
    if (!(lflag & NOKERNINFO))
        print_status(tp);
    return asked || (lflag & ISIG);
}

static void deliver_tty_signal(unsigned target, pgrp *group, session *s, int signal)
    REQUIRES(proc_lock)
{
    KASSERT_TEXT(signal != 0, "sig != 0");
    if (target == TTYSIG_LEADER) {
        if (s && s->s_leader)
            psignal(s->s_leader, signal);
    } else if (group) {
        pgsignal(group, signal, target == TTYSIG_PG1 || s != nullptr);
    }
}

void ttysigintr(void *)
{
    mutex_guard process_guard(proc_lock);
    mutex_spin_guard guard(tty_lock);

    while (tty *tp = tty_sigqueue.first()) {
        unsigned st;
        KASSERT(tp->t_sigcount > 0);
        const int signal = next_signal(tp, &st);
        KASSERT(st < TTYSIG_COUNT);
        pgrp *group = tp->t_pgrp;
        session *s = tp->t_session;
        if (signal == SIGINFO && !inform(tp))
            continue;
        mutex_spin_exit(&tty_lock);
        deliver_tty_signal(st, group, s, signal);
        mutex_spin_enter(&tty_lock);
    }
}

int tty_signal_background(tty *tp, int signal)
{
    mutex_spin_exit(&tty_lock);
    mutex_enter(&proc_lock);
    pgsignal(curproc()->p_pgrp, signal, 1);
    mutex_exit(&proc_lock);
    mutex_spin_enter(&tty_lock);
    return ttypause(tp, hz);
}
