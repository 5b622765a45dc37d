/* The commands there are, in the order in which they are listed. */
#include "arch/mips/ddb/commands.h"
#include "arch/mips/ddb/machine.h"
#include "ddb/access.h"
#include "ddb/breakpoint.h"
#include "ddb/command/basic.h"
#include "ddb/command/command.h"
#include "ddb/run.h"
#include "ddb/show/show.h"
#include "ddb/variable.h"
#include "kern/time/timer/callout.h"
#include "net/route/route.h"

/* clang-format off */
constinit const db_cmd_entry db_command_table[] = {
    {"b",         db_breakpoint_cmd},
    {"break",     db_breakpoint_cmd},
    {"bt",        db_stack_trace_cmd},
    {"c",         db_continue_cmd},
    {"call",      db_fncall,                   DB_CMD_OWN},
    {"callout",   db_show_callout},
    {"continue",  db_continue_cmd},
    {"d",         db_delete_cmd},
    {"delete",    db_delete_cmd},
    {"dmesg",     db_dmesg},
    {"dwatch",    db_deletewatch_cmd},
    {"examine",   db_examine_cmd,              DB_CMD_SET_DOT},
    {"exit",      db_continue_cmd},
    {"help",      db_help_cmd,                 DB_CMD_OWN | DB_CMD_NOREPEAT},
    {"kill",      db_kill_proc,                DB_CMD_OWN},
    {"machine",   nullptr,                     DB_CMD_MACH},
    {"match",     db_trace_until_matching_cmd},
    {"next",      db_trace_until_matching_cmd},
    {"p",         db_print_cmd},
    {"print",     db_print_cmd},
    {"ps",        db_show_all_procs},
    {"quit",      db_continue_cmd},
    {"reboot",    db_reboot_cmd,               DB_CMD_OWN},
    {"s",         db_single_step_cmd},
    {"search",    db_search_cmd,               DB_CMD_OWN | DB_CMD_SET_DOT},
    {"set",       db_set_cmd,                  DB_CMD_OWN},
    {"show",      nullptr,                     DB_CMD_SHOW},
    {"sifting",   db_sifting_cmd,              DB_CMD_OWN},
    {"step",      db_single_step_cmd},
    {"sync",      db_sync_cmd,                 DB_CMD_OWN},
    {"trace",     db_stack_trace_cmd},
    {"until",     db_trace_until_call_cmd},
    {"w",         db_write_cmd,                DB_CMD_MORE | DB_CMD_SET_DOT},
    {"watch",     db_watchpoint_cmd,           DB_CMD_MORE},
    {"whatis",    db_whatis_cmd},
    {"write",     db_write_cmd,                DB_CMD_MORE | DB_CMD_SET_DOT},
    {"x",         db_examine_cmd,              DB_CMD_SET_DOT},
    {nullptr},
};

constinit const db_cmd_entry db_show_cmds[] = {
    {"all",        nullptr, DB_CMD_SAME_LIST},
    {"aio_jobs",   db_show_aio_jobs},
    {"breaks",     db_listbreak_cmd},
    {"buf",        db_buf_print_cmd},
    {"callout",    db_show_callout},
    {"devices",    db_show_all_devices},
    {"event",      db_event_print_cmd},
    {"files",      db_show_files_cmd},
    {"freelists",  db_show_all_freelists},
    {"locks",      db_show_all_locks},
    {"lock",       db_lock_print_cmd},
    {"lockstats",  db_show_lockstats},
    {"kqueue",     db_kqueue_print_cmd},
    {"map",        db_map_print_cmd},
    {"mbuf",       db_mbuf_print_cmd},
    {"module",     db_show_module_cmd},
    {"mount",      db_mount_print_cmd},
    {"mounts",     db_show_all_mount},
    {"mqueue",     db_show_mqueue_cmd},
    {"ncache",     db_namecache_print_cmd},
    {"object",     db_object_print_cmd},
    {"page",       db_page_print_cmd},
    {"pages",      db_show_all_pages},
    {"panic",      db_show_panic},
    {"pool",       db_pool_print_cmd},
    {"pools",      db_show_all_pools},
    {"proc",       db_show_proc},
    {"procs",      db_show_all_procs},
    {"registers",  db_show_regs},
    {"routes",     db_show_routes},
    {"sched_qs",   db_show_sched_qs},
    {"socket",     db_socket_print_cmd},
    {"tstiles",    db_show_tstiles},
    {"uvmexp",     db_uvmexp_print_cmd},
    {"vmem",       db_vmem_print_cmd},
    {"vmems",      db_show_all_vmems},
    {"vnode",      db_vnode_print_cmd},
    {"vnode_lock", db_vnode_lock_print_cmd},
    {"watches",    db_listwatch_cmd},
    {nullptr},
};

constinit const db_cmd_entry db_machine_command_table[] = {
    {"cp0",     db_cp0dump_cmd},
    {"cpuinfo", db_cpuinfo_cmd},
    {"kvtop",   db_kvtophys_cmd},
    {"reset",   db_reset_cmd,   DB_CMD_NOREPEAT},
    {"tlb",     db_tlbdump_cmd},
    {"watch",   db_watch_cmd,   DB_CMD_MORE},
    {"unwatch", db_unwatch_cmd},
    {nullptr},
};
/* clang-format on */
