/*
 * Stops a network interface when its device is suspended and starts it again on resume.
 * Registration stores the interface as the device's class data, from which both callbacks fetch
 * it.
 */
#include "net/interface/power.h"
#include "dev/power/pmf.h"
#include "kern/base/printf.h"
#include "net/interface/if.h"

static ifnet *interface_of(device *dev)
{
    return static_cast<ifnet *>(device_pmf_class_private(dev));
}

static bool suspend_interface(device *dev, const pmf_qual *)
{
    ifnet *ifp = interface_of(dev);
    const spl_guard level(IPL_VM);
    mutex_guard guard(*ifp->if_ioctl_lock);
    if_stop(ifp, 0);
    return true;
}

static bool resume_interface(device *dev, const pmf_qual *)
{
    ifnet *ifp = interface_of(dev);
    const spl_guard level(IPL_VM);
    // An interface that was not up before the sleep has nothing to restart.
    if (!(ifp->if_flags & IFF_UP))
        return true;
    {
        mutex_guard guard(*ifp->if_ioctl_lock);
        ifp->if_flags &= ~IFF_RUNNING;
        // A failure is reported, but the resume itself still counts as done.
        if (if_init(ifp) != 0)
            aprint_normal_ifnet(ifp, "resume failed\n");
    }
    ifp->if_ops.start(ifp);
    return true;
}

void pmf_class_network_register(device *dev, ifnet *ifp)
{
    device_pmf_class_register(dev, ifp, suspend_interface, resume_interface, nullptr);
}
