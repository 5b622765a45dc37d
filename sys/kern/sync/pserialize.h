/*
 * Passive serialisation: readers walk shared data without a lock and without writing
 * anything shared; a writer unlinks an item, waits with pserialize_perform() until nobody
 * can still see it, and frees it.
 *
 * A read section runs with soft interrupts held off. It must be short and must not sleep.
 */
#pragma once

struct evcnt;
struct pserialize;

extern "C" {
extern evcnt psz_ev_excl; /* calls of pserialize_perform() */

void pserialize_init();
pserialize *pserialize_create();
void pserialize_destroy(pserialize *);

int pserialize_read_enter(); /* the result goes to pserialize_read_exit() */
void pserialize_read_exit(int level);

/* Returns once every read section that was open has ended. Writers exclude each other. */
void pserialize_perform(pserialize *);

bool pserialize_in_read_section();
bool pserialize_not_in_read_section();
}

class pserialize_read_guard
{
public:
    pserialize_read_guard() : level_(pserialize_read_enter()) {}
    ~pserialize_read_guard() { pserialize_read_exit(level_); }
    pserialize_read_guard(const pserialize_read_guard &) = delete;
    pserialize_read_guard &operator=(const pserialize_read_guard &) = delete;

private:
    int level_;
};
