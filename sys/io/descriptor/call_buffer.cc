#include "io/descriptor/call_buffer.h"
#include "abi/errno.h"
#include "kern/auth/cred.h"
#include "kern/base/system.h"
#include "kern/base/vm_param.h"
#include "kern/process/identity/uidinfo.h"
#include "kern/thread/lwp.h"

/* A quarter of the addresses that the kernel has for what is larger than a page. */
static std::uint64_t most_of(const uidinfo *user)
{
    return user->ui_uid == 0 ? UINT64_MAX : physmem * PAGE_SIZE / 16;
}

int call_memory::take_share(std::size_t size)
{
    uidinfo *user = uid_acting(curlwp->l_cred);

    if (!uid_take(user, &uidinfo::ui_callsize, size, most_of(user)))
        return ENOMEM;
    user_ = user;
    size_ = size;
    return 0;
}

void call_memory::give_back() const
{
    uid_give(user_, &uidinfo::ui_callsize, size_);
}
