/*
 * Random requests for 300 pages are checked against a model of the queue where each page should
 * end up. Requests gather on the CPU first, so queue lengths are compared only after
 * carry_out_requests() has drained them. The lengths cover the whole system, hence the expected
 * values are those at the start plus what the model holds.
 */
#include "kern/cpu/info.h"
#include "kern/test/ktest.h"
#include "kern/time/clock/ticks.h"
#include "uvm/object/aobj.h"
#include "uvm/page/page.h"
#include "uvm/page/pdpolicy.h"
#include "uvm/uvm.h"

enum queue { NONE, ACTIVE, INACTIVE };

struct lengths {
    int active;
    int inactive;
};

static lengths count_queued()
{
    lengths now;
    uvmpdpol_estimatepageable(&now.active, &now.inactive);
    return now;
}

/* As the idle loop does once nobody has asked for anything for long. */
static void carry_out_requests()
{
    uvm_cpu *ucpu = curcpu()->ci_data.cpu_uvm;
    while (ucpu->pdqcount > 0) {
        // uvmpdpol_idle() leaves requests alone for hz / 8 ticks: with hz at 100 it wants 12 and
        // sees 100. It may also stop early, so the loop calls it again.
        ucpu->pdqtime = getticks() - hz;
        uvmpdpol_idle(ucpu);
    }
}

KTEST(requests_reach_the_queues_in_any_number_and_order)
{
    static constinit uvm_object object = {};
    static constinit queue model[300] = {};
    constexpr unsigned COUNT = sizeof(model) / sizeof(model[0]);

    // Requests left from before would otherwise be carried out later and shift the baseline.
    carry_out_requests();
    const lengths before = count_queued();
    uvm_obj_init(&object, &aobj_pager, true, 1);
    rw_enter(object.vmobjlock, RW_WRITER);
    for (unsigned i = 0; i < COUNT; i++)
        KREQUIRE(uvm_pagealloc(&object, ptoa(i), nullptr, 0));

    for (int round = 0; round < 20000; round++) {
        unsigned i = ktest_random() % COUNT;
        vm_page *pg = uvm_pagelookup(&object, ptoa(i));
        uvm_pagelock(pg);
        switch (ktest_random() % 5) {
        case 0:
            uvm_pageactivate(pg);
            model[i] = ACTIVE;
            break;
        case 1:
            if (model[i] != NONE) {
                uvm_pagedeactivate(pg);
                model[i] = INACTIVE;
            }
            break;
        case 2:
            // The policy carries out an enqueue as an activation, yet a page already inactive is
            // expected to stay so.
            uvm_pageenqueue(pg);
            if (model[i] == NONE)
                model[i] = ACTIVE;
            break;
        case 3:
            uvm_pagedequeue(pg);
            model[i] = NONE;
            break;
        case 4: /* a wired page is not for the taking, and is in use afterwards */
            uvm_pagewire(pg);
            uvm_pageactivate(pg);
            KREQUIRE(!uvmpdpol_pageisqueued_p(pg));
            uvm_pageunwire(pg);
            model[i] = ACTIVE;
            break;
        }
        uvm_pageunlock(pg);
        // This holds before any drain, because a pending request is looked at before the queue
        // bits.
        KREQUIRE(uvmpdpol_pageisqueued_p(pg) == (model[i] != NONE));

        if (round % 1000 == 0) {
            lengths wanted = before;
            for (queue each : model) {
                wanted.active += each == ACTIVE;
                wanted.inactive += each == INACTIVE;
            }
            carry_out_requests();
            KREQUIRE(count_queued().active == wanted.active);
            KREQUIRE(count_queued().inactive == wanted.inactive);
        }
    }

    for (unsigned i = 0; i < COUNT; i++)
        uvm_pagefree(uvm_pagelookup(&object, ptoa(i)));
    // The lengths can return to the baseline only once the last requests are carried out.
    carry_out_requests();
    KCHECK_EQ(count_queued().active, before.active);
    KCHECK_EQ(count_queued().inactive, before.inactive);
    rw_exit(object.vmobjlock);
    uvm_obj_destroy(&object, true);
}
