/*
 * Interrupt priority levels. A level keeps out every interrupt of its own and of lower
 * levels; code raises it around what an interrupt handler also touches.
 */
#pragma once

enum : int {
    IPL_NONE = 0,
    IPL_SOFTCLOCK = 1,
    IPL_SOFTBIO = 1,
    IPL_SOFTNET = 2,
    IPL_SOFTSERIAL = 2,
    IPL_VM = 3,
    IPL_SCHED = 4,
    IPL_DDB = 5,
    IPL_HIGH = 6,
};

extern "C" {
/* Each function raises to its level, if that is higher, and returns the level before. */
int splsoftclock();
int splsoftbio();
int splsoftnet();
int splsoftserial();
int splvm();
int splsched();
int splhigh();
int splraise(int level);

void splx(int level); /* back to a saved level; never up */
int spl0();           /* everything open */

/* Does the caller run in a soft interrupt? */
bool cpu_softintr_p();
}

/* Holds a level for a scope. */
class spl_guard
{
public:
    explicit spl_guard(int level) : saved_(splraise(level)) {}
    ~spl_guard() { splx(saved_); }
    spl_guard(const spl_guard &) = delete;
    spl_guard &operator=(const spl_guard &) = delete;

private:
    int saved_;
};
