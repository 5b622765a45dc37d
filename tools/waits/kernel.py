"""What the tool knows of the kernel: who takes locks and gives them back, who waits, and who must
not be kept waiting. All that stands between is found by reading."""

import re

# Who takes what: the number of the argument, or a name for what is no lock.
TAKES = {
    "mutex_enter": 0, "mutex_spin_enter": 0, "mutex_tryenter": 0, "rw_enter": 0,
    "rw_enter_writer": 0, "rw_tryenter": 0, "solockacquire": "softnet_lock",
    "fstrans_start": "TRANSACTION", "fstrans_start_lazy": "TRANSACTION",
    "fstrans_start_nowait": "TRANSACTION", "fstrans_start_lazy_nowait": "TRANSACTION",
    "journal_transaction::begin": "JOURNAL", "vn_lock": "VNODE", "VOP_LOCK": "VNODE",
    "buf_guard::out": "BUFFER", "vm_map_busy": "BUSY_MAP", "vfs_suspend": "SUSPENSION",
    "vfs_suspend_surely": "SUSPENSION",
}
TRIES = re.compile(r".*(_try|_nowait)")  # they do not wait for it
TRIES_IF = dict.fromkeys(["vn_lock", "VOP_LOCK"], (1, 0x100))  # nor with a bit of an argument
TRUE_IF_TAKEN = {"mutex_tryenter", "rw_tryenter"}
ZERO_IF_TAKEN = {"fstrans_start_nowait", "fstrans_start_lazy_nowait", "journal_transaction::begin",
                 "vn_lock", "VOP_LOCK", "vfs_suspend", "vfs_suspend_surely"}
GIVES = {
    "mutex_exit": 0, "mutex_spin_exit": 0, "rw_exit": 0, "mtsleep_unlock": 4,
    "solockrelease": "softnet_lock",
    "fstrans_done": "TRANSACTION", "fstrans_guard::done": "TRANSACTION",
    "journal_transaction::end": "JOURNAL", "VOP_UNLOCK": "VNODE", "vput": "VNODE",
    "buf_guard::release": "BUFFER", "buf_guard::keep": "BUFFER", "vm_map_unbusy": "BUSY_MAP",
    "vfs_resume": "SUSPENSION", "uvmfault_unlockall": ("vm_map.lock", "am_lock", "vmobjlock"),
    # These are called with the lock of the object, through tables, and give it back.
    "uvm_obj_get": "vmobjlock", "uvm_obj_put": "vmobjlock", "VOP_GETPAGES": "vmobjlock",
    "VOP_PUTPAGES": "vmobjlock",
}

# Most sockets share one lock, and the others' are treated like it.
SAME = {"so_lock": "softnet_lock"}

# Who touches pages of a program.
TOUCHES = {
    "copyin", "copyout", "copyinstr", "copyoutstr", "copyin_vmspace", "copyout_vmspace",
    "copyin_proc", "ufetch_32", "ustore_32", "ucas_32", "uiomove", "uvm_fault_internal",
    "uvm_fault_wire", "uvm_vslock",
}
FAULT = "uvm_fault_internal"  # to which that may lead
# Who waits for memory: always, or if a bit of an argument is 1, or 0: (argument, bit, value).
WAITS = {
    **dict.fromkeys(["uvm_wait", "kmem_asprintf", "percpu_alloc", "kthread_create"]),
    **dict.fromkeys(["kmem_alloc", "kmem_zalloc", "kmem_intr_alloc", "kmem_intr_zalloc",
                     "pool_get", "pool_cache_get", "pool_cache_get_paddr", "getiobuf"], (1, 1, 1)),
    **dict.fromkeys(["vmem_alloc", "uvm_km_kmem_alloc", "kmem_strdupsize", "kmem_strndup"],
                    (2, 1, 1)),
    **dict.fromkeys(["vmem_xalloc", "kmem_tmpbuf_alloc"], (3, 1, 1)),
    **dict.fromkeys(["m_get", "m_gethdr", "m_getcl"], (0, 1, 0)),
    "soget": (0, 1, 1),
    **dict.fromkeys(["m_clget", "m_copypacket", "kern_malloc", "sockaddr_dup"], (1, 1, 0)),
    **dict.fromkeys(["m_extmalloc", "m_split", "m_prepend", "m_tag_get", "sockaddr_alloc"],
                    (2, 1, 0)),
    **dict.fromkeys(["m_copym", "m_dup", "m_makewritable"], (3, 1, 0)),
    "pmap_enter": (4, 0x20, 0), "amap_copy": (2, 0x2, 0),
}

# What these are given is called later, by somebody else.
REGISTERS = re.compile(
    r"callout_(setfunc|reset)|softint_establish|kthread_create|workqueue_create|pool_.*|evcnt.*"
    r"|threadpool_job_init|.*_establish|.*hook.*|kauth_listen.*|sysctl_create.*|RUN_ONCE"
    r"|config_(defer|mountroot|interrupts|finalize).*")
# Calls each function of a list, its first argument.
CALLS_ALL = "call_all"
# These end the system, print, or switch threads: nothing is to be found there.
LEFT_OUT = re.compile(
    r"v?panic|_?kern_assert.*|(cpu|kern)_reboot|Debugger|u?printf\w*|vprint|log|aprint.*|.*db_.*"
    r"|mi_switch|assert_sleepable|turnstile_.*|sleepq_.*|preempt\w*|lockdebug.*")

# While one of these waits, no memory comes free: the page daemon, and who is killed, until he has
# given his back; and what these two are given, which the clock and interrupts call.
NEEDED = {"uvm_pageout": None, "swstrategy": None, "bdev_strategy": None, "exit1": "release_memory"}
NEEDED_LATER = {"callout_setfunc", "callout_reset", "softint_establish"}

# The kernel panics when the clock or an interrupt calls these. Nor may they wait for memory, or
# touch a program's page.
THREADS_ONLY = {"kmem_alloc", "kmem_zalloc", "kmem_free", "kthread_create", "pserialize_perform",
                "uvm_pglistalloc", "uvm_pglistfree", "xc_broadcast", "xc_unicast", "xc_wait"}
