/* lsdev: the devices that the kernel has found, each below the one that it hangs on */
#include "abi/drvctl.h"
#include "options.h"
#include <stdio.h>
#include <sys/sysctl.h>

// Prints a tree from a flat array: print_below() searches all devices for those with the given
// parent, and calls itself for each one found, before it goes on to the next. read_devices() has
// to fill the array first.
static device_info *devices, *end;

static void read_devices()
{
    std::size_t size;
    devices = static_cast<device_info *>(read_setting("hw.devices", &size));
    if (!devices)
        err(1, "hw.devices");
    end = devices + size / sizeof(device_info);
}

static void print_below(const char *parent, int depth)
{
    static constexpr const char *states[] = {"", "", " (suspended)", " (deactivated)"};

    for (const device_info *dev = devices; dev != end; dev++) {
        if (strcmp(dev->dev_parent, parent) != 0)
            continue;
        // Each level adds four blanks, and the mask keeps the index within the four texts.
        printf("%*s%s%s\n", 4 * depth, "", dev->dev_name, states[dev->dev_state & 3]);
        print_below(dev->dev_name, depth + 1);
    }
}

int main(int, char **words)
{
    options(words, "", "lsdev").need(!words[1]);
    read_devices();
    print_below("", 0);
    return 0;
}
