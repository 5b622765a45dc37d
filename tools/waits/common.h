/* What many sources include. check_waits has gcc read it once. */
#include "abi/types.h"
#include "kern/process/proc.h"
#include "kern/sync/rwlock.h"
#include "kern/thread/lwp.h"
#include "vfs/vnode/vnode.h"
