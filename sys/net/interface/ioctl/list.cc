/* IFIOC_GETCONF: all interfaces with their addresses. */
#include "abi/errno.h"
#include "kern/alloc/kmem.h"
#include "kern/sync/pserialize.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"
#include "machine/copy.h"
#include "net/interface/impl.h"

/* Room for some entries. What does not fit is only counted. */
struct interface_list {
    ifreq *entries;
    int room;
    int count;

    void add(const ifnet *ifp, const sockaddr *sa)
    {
        // Counts first, then stores. With room for 2, the third entry makes count 3 and is not
        // written; with room 0, entries may be null.
        if (count++ >= room)
            return;
        ifreq &entry = entries[count - 1];
        memcpy(entry.ifr_name, ifp->if_name, IFNAMSIZ);
        if (sa) {
            KASSERT(sa->sa_len <= sizeof(entry.ifr_space));
            memcpy(&entry.ifr_addr, sa, sa->sa_len);
        }
    }
};

static int add_interface(interface_list &list, const ifnet *ifp)
{
    if (ifp->if_name[IFNAMSIZ - 1] != '\0')
        return ENAMETOOLONG;
    // Code in such a read section must not sleep, so the array is allocated before the walk.
    const pserialize_read_guard reading;
    // An interface without addresses still gets one entry, with its name alone.
    if (ifp->if_addr_pslist.empty())
        list.add(ifp, nullptr);
    for (const ifaddr &ifa : ifp->if_addr_pslist)
        list.add(ifp, ifa.ifa_addr);
    return 0;
}

static int collect_interfaces(interface_list &list)
{
    return if_walk([&list](const ifnet *ifp) { return add_interface(list, ifp); });
}

int if_list(ifconf *request)
{
    // The first walk has no room and just counts.
    interface_list list = {};
    if (int error = collect_interfaces(list))
        return error;
    // Without a buffer the caller learns the size needed.
    if (request->ifc_buf == 0) {
        request->ifc_len = list.count * sizeof(ifreq);
        return 0;
    }
    if (request->ifc_len < 0)
        return EINVAL;

    // Rounds down to whole entries: space for two and a half gives 2. The count caps what a
    // program can make the kernel allocate.
    const int room = min(request->ifc_len / int(sizeof(ifreq)), list.count);
    if (room == 0) {
        request->ifc_len = 0;
        return 0;
    }
    list = {kmem_zalloc_array<ifreq>(room, KM_NOSLEEP), room, 0};
    if (!list.entries)
        return ENOMEM;
    int error = collect_interfaces(list);
    // Addresses may have come or gone since the first walk. With more, the array is full; with
    // fewer, just the filled part is copied.
    const std::size_t size = min(list.count, room) * sizeof(ifreq);
    if (error == 0)
        error = copyout(list.entries, user_ptr<void>(request->ifc_buf), size);
    if (error == 0)
        request->ifc_len = size;
    kmem_free_array(list.entries, room);
    return error;
}
