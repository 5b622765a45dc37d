/* The top of the tree, and what identifies the system and the machine. */
#include "kern/sysctl/base.h"

#include "kern/base/system.h"
#include "kern/base/version.h"
#include "kern/base/vm_param.h"
#include "kern/cpu/cpu.h"
#include "kern/sysctl/functions.h"
#include "kern/sysctl/sysctl.h"
#include "lib/libkern/string.h"

constinit const char machine[] = "velmora";
constinit const char machine_arch[] = "mipseb";
constinit char hostname[256] = {};
constinit std::size_t hostnamelen = 0;
constinit char domainname[256] = {};
constinit std::size_t domainnamelen = 0;
constinit int hostid = 0;

enum : int {
    KERN_HOSTNAME = 10,
    KERN_DOMAINNAME = 22,
};

void sysctl_basenode_init()
{
    static constexpr const char *names[] = {
        "kern", "vm",  "vfs",  "net",    "debug", "hw",       "machdep",
        "user", "ddb", "proc", "vendor", "emul",  "security",
    };
    int number = 0;
    for (const char *name : names) {
        number++;
        /* Programs may have nodes of their own, but only there. */
        std::uint32_t flags =
            number == CTL_VENDOR ? CTLFLAG_PERMANENT | CTLFLAG_READWRITE : CTLFLAG_PERMANENT;
        sysctl_createv({.path = {number}, .name = name, .type = CTLTYPE_NODE, .flags = flags});
    }
}

/* The two names have their lengths beside them. */
static int sysctl_setlen(const sysctl_request *r, const sysctlnode *node)
{
    int error = sysctl_lookup(r, node);
    if (error || !r->newp || r->newlen == 0)
        return error;
    if (node->sysctl_num == KERN_HOSTNAME)
        hostnamelen = strlen(hostname);
    else if (node->sysctl_num == KERN_DOMAINNAME)
        domainnamelen = strlen(domainname);
    return 0;
}

static int sysctl_hw_machine_arch(const sysctl_request *r, const sysctlnode *node)
{
    return sysctl_report_text(r, node, machine_arch);
}

static void *constant(const char *text)
{
    return const_cast<char *>(text);
}

void sysctl_kernbase_setup(sysctllog **)
{
    const sysctl_item items[] = {
        {.number = 1, .name = "ostype", .type = CTLTYPE_STRING, .data = constant(ostype)},
        {.number = 2, .name = "osrelease", .type = CTLTYPE_STRING, .data = constant(osrelease)},
        {.number = 3,
         .name = "osrevision",
         .type = CTLTYPE_INT,
         .flags = CTLFLAG_IMMEDIATE,
         .value = osrevision},
        {.number = 4, .name = "version", .type = CTLTYPE_STRING, .data = constant(version)},
        {.number = KERN_HOSTNAME,
         .name = "hostname",
         .type = CTLTYPE_STRING,
         .flags = CTLFLAG_READWRITE,
         .data = hostname,
         .size = sizeof(hostname),
         .handler = sysctl_setlen},
        {.number = KERN_DOMAINNAME,
         .name = "domainname",
         .type = CTLTYPE_STRING,
         .flags = CTLFLAG_READWRITE,
         .data = domainname,
         .size = sizeof(domainname),
         .handler = sysctl_setlen},
        {.number = 24,
         .name = "rawpartition",
         .type = CTLTYPE_INT,
         .flags = CTLFLAG_IMMEDIATE,
         .value = 2},
    };
    sysctl_create_items(CTL_KERN, items);
}

void sysctl_hwbase_setup(sysctllog **)
{
    std::uint64_t bytes = physmem * PAGE_SIZE;
    const sysctl_item items[] = {
        {.number = 2, .name = "model", .type = CTLTYPE_STRING, .data = constant(cpu_getmodel())},
        {.number = 1, .name = "machine", .type = CTLTYPE_STRING, .data = constant(machine)},
        {.number = 10,
         .name = "machine_arch",
         .type = CTLTYPE_STRING,
         .handler = sysctl_hw_machine_arch},
        {.number = 3, .name = "ncpu", .type = CTLTYPE_INT, .data = &ncpu},
        {.number = 4,
         .name = "byteorder",
         .type = CTLTYPE_INT,
         .flags = CTLFLAG_IMMEDIATE,
         .value = 4321},
        {.number = 5,
         .name = "physmem",
         .type = CTLTYPE_INT,
         .flags = CTLFLAG_IMMEDIATE,
         .value = bytes >> 32 ? 0xffffffff : bytes},
        {.number = 7,
         .name = "pagesize",
         .type = CTLTYPE_INT,
         .flags = CTLFLAG_IMMEDIATE,
         .value = PAGE_SIZE},
        {.number = 11,
         .name = "alignbytes",
         .type = CTLTYPE_INT,
         .flags = CTLFLAG_IMMEDIATE,
         .value = 7},
        {.number = 13,
         .name = "physmem64",
         .type = CTLTYPE_QUAD,
         .flags = CTLFLAG_IMMEDIATE,
         .value = bytes},
        {.number = 16, .name = "ncpuonline", .type = CTLTYPE_INT, .data = &ncpuonline},
    };
    sysctl_create_items(CTL_HW, items);
}
