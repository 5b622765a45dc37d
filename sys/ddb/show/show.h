/* What the debugger shows of the system: a command for each kind of record. */
#pragma once

#include "ddb/symbol.h"

struct proc;

/* Null: there is none, or the list of processes is damaged. */
proc *db_proc_find(int pid);

db_command_function db_show_all_procs, db_show_proc, db_show_tstiles, db_whatis_cmd;
db_command_function db_show_all_devices, db_event_print_cmd, db_show_files_cmd, db_show_panic,
    db_dmesg;

/* These hand an address on to the printer of its room. */
db_command_function db_show_aio_jobs, db_buf_print_cmd, db_show_all_freelists, db_show_all_locks,
    db_lock_print_cmd, db_show_lockstats, db_kqueue_print_cmd, db_map_print_cmd, db_mbuf_print_cmd,
    db_show_module_cmd, db_mount_print_cmd, db_show_all_mount, db_show_mqueue_cmd,
    db_namecache_print_cmd, db_object_print_cmd, db_page_print_cmd, db_show_all_pages,
    db_pool_print_cmd, db_show_all_pools, db_show_sched_qs, db_socket_print_cmd,
    db_uvmexp_print_cmd, db_vmem_print_cmd, db_show_all_vmems, db_vnode_print_cmd,
    db_vnode_lock_print_cmd;
