/*
 * Read before each source when the rules about locks are checked: the records whose locks such
 * rules name. So a header can say REQUIRES(*p->p_lock) and still only declare `struct proc`.
 */
#pragma once

/* clang 14 has no `std::source_location` with gcc's library; what it would tell does not matter. */
namespace std
{
struct source_location {
    static constexpr source_location current() { return {}; }
    constexpr const char *file_name() const { return ""; }
    constexpr const char *function_name() const { return ""; }
    constexpr unsigned line() const { return 0; }
};
} // namespace std

#include "io/socket/socket.h"
#include "kern/process/proc.h"
#include "kern/thread/lwp.h"
#include "uvm/map/map.h"
#include "uvm/page/page.h"
#include "uvm/pager/buf.h"
#include "vfs/mount/mount.h"
#include "vfs/vnode/vnode.h"
#include <array>
#include <bit>
#include <span>
#include <string_view>
