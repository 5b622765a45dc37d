/* Commands that are printers of other rooms. */
#include "ddb/access.h"
#include "ddb/show/packet.h"
#include "ddb/show/show.h"
#include "io/aio/aio.h"
#include "io/event/queue.h"
#include "io/ipc/mqueue.h"
#include "io/mbuf/mbuf.h"
#include "io/socket/socket.h"
#include "kern/alloc/pool.h"
#include "kern/alloc/vmem.h"
#include "kern/base/printf.h"
#include "kern/hook/module.h"
#include "kern/sched/sched.h"
#include "kern/sync/lockdebug.h"
#include "uvm/map/map.h"
#include "uvm/object/object.h"
#include "uvm/page/page.h"
#include "uvm/stat.h"
#include "vfs/name/namecache.h"
#include "vfs/vnode/print.h"

// Turns the number typed at the prompt into a pointer for the printer. Nothing is checked or read
// here: the printer is the first to follow it, so the command's Record has to be the type that the
// printer expects.
template <class Record>
static Record *record_at(std::uint32_t address)
{
    return reinterpret_cast<Record *>(address);
}

// Looks at the first character only: "f" and "fx" ask for the full form, "xf" does not. An empty
// modifier gives its terminator and so the short form, but the pointer itself must not be null.
static bool is_full(const char *modifier)
{
    return modifier[0] == 'f';
}

// Gives every command here the same signature. The bodies use different parts of it, hence the
// maybe_unused marks; the third parameter has no name, so no body can use a count.
#define SHOW(command)                                                                              \
    void command(std::uint32_t address [[maybe_unused]], bool have_address [[maybe_unused]],       \
                 std::uint32_t, const char *modifier [[maybe_unused]])

/* clang-format off */
SHOW(db_show_aio_jobs) { aio_print_jobs(db_printf); }
SHOW(db_buf_print_cmd) { vfs_buf_print(record_at<buf>(address), is_full(modifier), db_printf); }
SHOW(db_show_all_freelists) { uvm_page_print_freelists(db_printf); }
SHOW(db_show_all_locks) { lockdebug_show_all_locks(db_printf, modifier); }
// The only one-line command here that asks have_address: without an address the printer gets null,
// not whatever number stands in address.
SHOW(db_lock_print_cmd) { lockdebug_lock_print(have_address ? record_at<void>(address) : nullptr, db_printf); }
SHOW(db_show_lockstats) { lockdebug_show_lockstats(db_printf, modifier); }
SHOW(db_show_module_cmd) { module_print_list(db_printf); }
SHOW(db_mount_print_cmd) { vfs_mount_print(record_at<mount>(address), is_full(modifier), db_printf); }
SHOW(db_show_all_mount) { vfs_mount_print_all(is_full(modifier), db_printf); }
SHOW(db_show_mqueue_cmd) { mqueue_print_list(db_printf); }
SHOW(db_namecache_print_cmd) { namecache_print(record_at<vnode>(address), db_printf); }
SHOW(db_object_print_cmd) { uvm_object_printit(record_at<uvm_object>(address), is_full(modifier), db_printf); }
SHOW(db_page_print_cmd) { uvm_page_printit(record_at<vm_page>(address), is_full(modifier), db_printf); }
SHOW(db_show_all_pages) { uvm_page_printall(db_printf); }
// The modifier goes on whole, as the printer reads its letters itself; is_full() would reduce it
// to yes or no.
SHOW(db_pool_print_cmd) { pool_printit(record_at<pool>(address), modifier, db_printf); }
SHOW(db_show_all_pools) { pool_printall(modifier, db_printf); }
SHOW(db_show_sched_qs) { sched_print_runqueue(db_printf); }
SHOW(db_uvmexp_print_cmd) { uvmexp_print(db_printf); }
SHOW(db_vmem_print_cmd) { vmem_print(record_at<vmem>(address), modifier, db_printf); }
SHOW(db_show_all_vmems) { vmem_printall(modifier, db_printf); }
SHOW(db_vnode_print_cmd) { vfs_vnode_print(record_at<vnode>(address), is_full(modifier), db_printf); }
SHOW(db_vnode_lock_print_cmd) { vfs_vnode_lock_print(record_at<void>(address), is_full(modifier), db_printf); }
/* clang-format on */

SHOW(db_mbuf_print_cmd)
{
    // The whole modifier is needed: m_print() searches it for c, d and v at any position.
    m_print(record_at<const mbuf>(address), modifier, db_printf);
}

// An address is ignored here: the printer gets only the modifier.
SHOW(db_socket_print_cmd)
{
    socket_print(modifier, db_printf);
}

SHOW(db_kqueue_print_cmd)
{
    // There is no default queue to fall back on, so without an address the command says so and
    // follows no pointer.
    if (have_address)
        kqueue_printit(record_at<kqueue>(address), is_full(modifier), db_printf);
    else
        db_printf("%s: must specify kqueue address\n", "db_kqueue_print_cmd");
}

SHOW(db_map_print_cmd)
{
    // Without an address this shows the kernel's own map. The variable kernel_map is fetched by
    // db_read(), and its value is the map's address.
    vm_map *map = have_address ? record_at<vm_map>(address) : db_read(&kernel_map);
    uvm_map_printit(map, is_full(modifier), db_printf);
}
