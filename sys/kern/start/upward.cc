/* What the core calls in the rooms above it. */
#include "io/aio/aio.h"
#include "io/descriptor/filedesc.h"
#include "io/descriptor/select.h"
#include "io/socket/domain.h"
#include "kern/exec/exec.h"
#include "kern/futex/futex.h"
#include "kern/hook/moments.h"
#include "net/interface/if.h"
#include "vfs/file/advlock.h"
#include "vfs/mount/fstrans.h"
#include "vfs/name/cwd.h"
#include "vfs/name/namecache.h"

// Set at compile time like the lists below, so the core can call through it however early it runs.
constinit thread_question *const has_what_others_need = fstrans_has_inside;

// Each list ends with a null pointer and carries no length, so a new call has to go in front of
// it. The types differ by what a call is given: a thread, a process, a CPU or nothing.
constinit fork_call *const at_fork[] = {fd_fork, cwd_fork, text_file_fork, nullptr};
constinit thread_call *const at_lwp_fork[] = {fd_hold, nullptr};
constinit thread_call *const at_lwp_cleanup[] = {futex_release_all_lwp, nullptr};
constinit thread_call *const at_lwp_exit[] = {aio_lwp_exit, fd_lwp_exit, nullptr};
constinit process_call *const at_exit[] = {cwd_exit, lf_process_exit, nullptr};
constinit thread_call *const at_lwp_dtor[] = {fstrans_lwp_dtor, nullptr};
constinit process_call *const at_process_free[] = {text_file_free, nullptr};
constinit cpu_call *const at_cpu_attach[] = {selsysinit, cache_cpu_init, nullptr};
constinit plain_call *const at_packet_shortage[] = {domain_drain, if_drain, nullptr};
