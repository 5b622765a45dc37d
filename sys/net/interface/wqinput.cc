/*
 * Moves packets from the soft interrupt to a thread on the same CPU, where the protocol's input
 * function handles them. wqinput_input() appends a packet to the CPU's list and wakes the thread
 * if no run is pending; wqinput_work_all() then empties the list. Both work at IPL_SOFTNET on
 * their own CPU's list, which therefore has no lock. Packets that find no room are counted, and a
 * sysctl node shows the sum over all CPUs.
 */
#include "net/interface/wqinput.h"
#include "io/mbuf/mbuf.h"
#include "io/socket/socket.h"
#include "kern/alloc/kmem.h"
#include "kern/alloc/pool.h"
#include "kern/base/printf.h"
#include "kern/cpu/info.h"
#include "kern/cpu/xcall.h"
#include "kern/sched/priorities.h"
#include "kern/sync/percpu.h"
#include "kern/sysctl/sysctl.h"
#include "kern/thread/workqueue.h"

/* A packet on its way. */
struct wqinput_work {
    mbuf *ww_mbuf;
    int ww_off;
    int ww_proto;
    simpleq_link<wqinput_work> ww_entry;
};

/*
 * A CPU's packets. They come in the soft interrupt and go in the thread of the same CPU, both at
 * IPL_SOFTNET. While `wwl_wq_is_active`, the thread has not begun yet and will see them all.
 */
struct wqinput_worklist {
    simpleq<wqinput_work, &wqinput_work::ww_entry> wwl_queue;
    // Has to match the number of entries in the queue, as the limit is checked against it.
    unsigned wwl_len;
    std::uint64_t wwl_dropped;
    work wwl_work;
    bool wwl_wq_is_active;
};

struct wqinput {
    workqueue *wqi_wq;
    pool_of<wqinput_work> wqi_work_pool;
    percpu *wqi_worklists; /* a pointer on each CPU: the storage itself may move */
    void (*wqi_input)(mbuf *, int offset, int protocol);
};

// Holds for each CPU's list separately.
inline constexpr unsigned WQINPUT_LIST_MAXLEN = 256;

/* The lists themselves stay where they are. */
static wqinput_worklist *this_worklist(wqinput *wqi)
{
    // The list belongs to the caller only while it stays on this CPU. Both callers raise the level
    // before they ask for it.
    auto wwl = *static_cast<wqinput_worklist **>(percpu_getref(wqi->wqi_worklists));
    percpu_putref(wqi->wqi_worklists);
    return wwl;
}

// Takes over the packet in either case: it is queued or freed.
void wqinput_input(wqinput *wqi, mbuf *m, int offset, int protocol)
{
    const spl_guard level(IPL_SOFTNET);
    wqinput_worklist *wwl = this_worklist(wqi);
    // A full list does not even ask the pool. With 256 packets waiting the next one is dropped, as
    // is one for which the pool has no item, since sleeping is not allowed here.
    wqinput_work *ww =
        wwl->wwl_len < WQINPUT_LIST_MAXLEN ? pool_get(&wqi->wqi_work_pool, PR_NOWAIT) : nullptr;
    if (!ww) {
        wwl->wwl_dropped++;
        m_freem(m);
        return;
    }
    *ww = {.ww_mbuf = m, .ww_off = offset, .ww_proto = protocol, .ww_entry = {}};
    wwl->wwl_queue.push_back(ww);
    wwl->wwl_len++;
    // Three packets that come before the thread begins cause a single run, which takes all three.
    if (!wwl->wwl_wq_is_active) {
        wwl->wwl_wq_is_active = true;
        workqueue_enqueue(wqi->wqi_wq, &wwl->wwl_work, nullptr);
    }
}

static void wqinput_work_all(work *, void *argument)
{
    auto wqi = static_cast<wqinput *>(argument);
    const spl_guard level(IPL_SOFTNET);
    wqinput_worklist *wwl = this_worklist(wqi);

    // Cleared before the first packet is taken, so that one arriving during the loop asks for
    // another run. If the loop has already taken that packet too, the next run finds an empty list
    // and does nothing.
    wwl->wwl_wq_is_active = false;
    while (wqinput_work *ww = wwl->wwl_queue.pop_front()) {
        KASSERTMSG(wwl->wwl_len > 0, "wwl->wwl_len=%d", int(wwl->wwl_len));
        wwl->wwl_len--;
        {
            // Taken anew for each packet, so that others who need the lock get their turn in
            // between.
            mutex_guard guard(*softnet_lock);
            wqi->wqi_input(ww->ww_mbuf, ww->ww_off, ww->ww_proto);
        }
        // Only the item goes back to the pool; the packet was handed to the input function.
        pool_put(&wqi->wqi_work_pool, ww);
    }
    KASSERTMSG(wwl->wwl_len == 0, "wwl->wwl_len=%d", int(wwl->wwl_len));
}

// Adds one CPU's count. The storage holds a pointer to the list, hence the double indirection.
static void wqinput_drops(void *worklist, void *sum, cpu_info *)
{
    *static_cast<std::uint64_t *>(sum) +=
        (*static_cast<wqinput_worklist **>(worklist))->wwl_dropped;
}

static int wqinput_sysctl_drops_handler(const sysctl_request *r, const sysctlnode *node)
{
    auto wqi = static_cast<wqinput *>(node->sysctl_data.low);
    std::uint64_t sum = 0;
    // Each CPU's count is read at the level at which it is raised, so that the reading does not
    // fall into the middle of an update.
    percpu_foreach_xcall(wqi->wqi_worklists, XC_HIGHPRI | xc_encode_ipl(IPL_SOFTNET), wqinput_drops,
                         &sum);
    return sysctl_lookup_in(r, node, sum);
}

// For the name icmp the result is net.wqinput.icmp.inputq.drops. `node` moves down one level with
// each step, so the order matters. The first error ends the work, and nodes made before it stay.
static int create_nodes(wqinput *wqi, const char *name)
{
    const sysctl_item drops[] = {{.number = CTL_CREATE,
                                  .name = "drops",
                                  .type = CTLTYPE_QUAD,
                                  .data = wqi,
                                  .handler = wqinput_sysctl_drops_handler}};
    const sysctlnode *node;

    if (int error = sysctl_create_group(
            {.created = &node, .path = {CTL_NET, CTL_CREATE}, .name = "wqinput"}))
        return error;
    if (int error = sysctl_create_group(
            {.parent = &node, .created = &node, .path = {CTL_CREATE}, .name = name}))
        return error;
    return sysctl_create_group({.parent = &node, .path = {CTL_CREATE}, .name = "inputq"}, drops);
}

wqinput *wqinput_create(const char *name, void (*input)(mbuf *, int, int))
{
    auto wqi = kmem_new<wqinput>();
    char queue_name[16];

    // There is room for 15 characters and the suffix takes 8, so a name of more than 7 has the end
    // of the suffix cut off.
    snprintf(queue_name, sizeof(queue_name), "%s_wqinput", name);
    // One thread on each CPU is what lets wqinput_work_all() find the list that the interrupt
    // filled. A failure panics, so callers get no null pointer for it.
    if (int error = workqueue_create(&wqi->wqi_wq, {.name = queue_name,
                                                    .function = wqinput_work_all,
                                                    .argument = wqi,
                                                    .priority = PRI_SOFTNET,
                                                    .ipl = IPL_SOFTNET,
                                                    .flags = WQ_MPSAFE | WQ_PERCPU}))
        panic("%s: workqueue_create failed (%d)\n", __func__, error);

    pool_init(&wqi->wqi_work_pool, {.name = name, .ipl = IPL_SOFTNET});
    wqi->wqi_worklists = percpu_create(
        sizeof(wqinput_worklist *),
        [](void *worklist, void *, cpu_info *) {
            *static_cast<wqinput_worklist **>(worklist) = kmem_new<wqinput_worklist>();
        },
        nullptr, nullptr);
    wqi->wqi_input = input;
    // Packets flow without the nodes too; only the drop count cannot be read then.
    if (create_nodes(wqi, name))
        log(LOG_ERR, "%s: could not create a sysctl node for %s\n", "wqinput_sysctl_setup", name);
    return wqi;
}
