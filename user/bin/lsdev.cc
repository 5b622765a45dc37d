/* lsdev: the devices that the kernel has found, each below the one that it hangs on */
#include "abi/drvctl.h"
#include <err.h>
#include <errno.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <sys/sysctl.h>

static device_info *devices, *end;

static void read_devices()
{
    int path[CTL_MAXNAME];
    sysctlnode node;
    const int length = find_setting("hw.devices", path, &node);
    std::size_t size = 0;

    if (length == -1 || sysctl(path, length, nullptr, &size, nullptr, 0) != 0)
        err(1, "hw.devices");
    /* When one has come meanwhile, the size is the new one. */
    for (;;) {
        devices = static_cast<device_info *>(malloc(size));
        if (devices && sysctl(path, length, devices, &size, nullptr, 0) == 0)
            break;
        if (!devices || errno != ENOMEM)
            err(1, "hw.devices");
        free(devices);
    }
    end = devices + size / sizeof(device_info);
}

static void print_below(const char *parent, int depth)
{
    static constexpr const char *states[] = {"", "", " (suspended)", " (deactivated)"};

    for (const device_info *dev = devices; dev != end; dev++) {
        if (strcmp(dev->dev_parent, parent) != 0)
            continue;
        printf("%*s%s%s\n", 4 * depth, "", dev->dev_name, states[dev->dev_state & 3]);
        print_below(dev->dev_name, depth + 1);
    }
}

int main()
{
    read_devices();
    print_below("", 0);
    return 0;
}
