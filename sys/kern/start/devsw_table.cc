/*
 * Ties major device numbers to drivers, in two arrays that are filled while compiling, one for
 * character and one for block devices, and in a list of names with both numbers. The major is the
 * index, so entry n belongs to major n and null means that no driver is there. A driver with both
 * kinds of nodes stands in both arrays, and its row among the names has to show the same two
 * numbers. Whoever adds a driver therefore changes up to three places, which nothing here compares
 * with each other.
 */
#include "dev/switch/devsw_table.h"
#include "dev/clockctl.h"
#include "dev/console/consdev.h"
#include "dev/cpuctl.h"
#include "dev/dkwedge/dkwedge.h"
#include "dev/ic/com.h"
#include "dev/ksyms.h"
#include "dev/mem.h"
#include "dev/pci/node.h"
#include "dev/pty/ptm.h"
#include "dev/pty/pty.h"
#include "dev/random/random.h"
#include "dev/scsi/bus.h"
#include "dev/scsi/sd.h"
#include "dev/sysmon/sysmon.h"
#include "dev/tree/drvctl.h"
#include "dev/usb/bus/usbdev.h"
#include "dev/veriexec.h"
#include "io/descriptor/filedesc.h"
#include "io/tty/ctty.h"
#include "kern/print/msgbuf.h"
#include "net/capture/capture.h"
#include "uvm/swap/driver.h"

/* Drivers that are missing leave their slots empty. */
constinit std::array<const cdevsw *, SYS_CDEVSWS> cdevsw0 = [] {
    // All slots start as null, so gaps such as 7 and 9 need no line. Because of constinit the
    // whole function runs in the compiler, where an index at or beyond SYS_CDEVSWS is an error
    // that stops the build.
    std::array<const cdevsw *, SYS_CDEVSWS> by_major = {};
    by_major[0] = &cons_cdevsw;
    by_major[1] = &ctty_cdevsw;
    by_major[2] = &mem_cdevsw;
    // The two kinds of majors are counted apart: swap is 3 here but 1 among the block devices,
    // which its row of names gives as 1, 3, the block major first.
    by_major[3] = &swap_cdevsw;
    by_major[4] = &pts_cdevsw;
    by_major[5] = &ptc_cdevsw;
    by_major[6] = &log_cdevsw;
    // The same number in both arrays, 8, though nothing requires them to agree.
    by_major[8] = &sd_cdevsw;
    by_major[10] = &filedesc_cdevsw;
    by_major[11] = &bpf_cdevsw;
    by_major[26] = &com_cdevsw;
    by_major[39] = &rnd_cdevsw;
    by_major[42] = &scsibus_cdevsw;
    by_major[45] = &usb_cdevsw;
    by_major[66] = &pci_cdevsw;
    by_major[69] = &clockctl_cdevsw;
    by_major[74] = &sysmon_cdevsw;
    by_major[76] = &ksyms_cdevsw;
    by_major[165] = &ptm_cdevsw;
    by_major[167] = &drvctl_cdevsw;
    by_major[168] = &dk_cdevsw;
    by_major[170] = &veriexec_cdevsw;
    // The highest character major with a driver, so SYS_CDEVSWS must be at least 189. Names
    // further down reserve majors up to 365, which have no entry in this array.
    by_major[188] = &cpuctl_cdevsw;
    return by_major;
}();

// Only drivers that can be used as block devices are here. Those without such a side have -1 as
// the first number in their row of names.
constinit std::array<const bdevsw *, SYS_BDEVSWS> bdevsw0 = [] {
    std::array<const bdevsw *, SYS_BDEVSWS> by_major = {};
    by_major[1] = &swap_bdevsw;
    by_major[8] = &sd_bdevsw;
    // The highest block major in use, which asks for a SYS_BDEVSWS of at least 169.
    by_major[168] = &dk_bdevsw;
    return by_major;
}();

/*
 * A name keeps its majors, whether the driver is there or not: device nodes on disks refer to
 * them. The last rows reserve numbers of drivers that this system will not have.
 */
constinit devsw_conv devsw_conv0[] = {
    {"crypto", -1, 160},    {"pf", -1, 161},        {"fss", 163, 163},      {"pps", -1, 164},
    {"ptm", -1, 165},       {"atabus", -1, 166},    {"drvctl", -1, 167},    {"dk", 168, 168},
    {"tap", -1, 169},       {"veriexec", -1, 170},  {"fw", -1, 171},        {"ucycom", -1, 172},
    {"gpio", -1, 173},      {"utoppy", -1, 174},    {"bthub", -1, 175},     {"amr", -1, 176},
    {"lockstat", -1, 177},  {"putter", -1, 178},    {"srt", -1, 179},       {"drm", -1, 180},
    {"bio", -1, 181},       {"altmem", 182, 182},   {"twa", -1, 187},       {"cpuctl", -1, 188},
    {"pad", -1, 189},       {"zfs", 190, 190},      {"tprof", -1, 191},     {"isv", -1, 192},
    {"video", -1, 193},     {"dm", 169, 194},       {"hdaudio", -1, 195},   {"uhso", -1, 196},
    {"flash", 199, 199},    {"dtv", -1, 200},       {"iic", -1, 201},       {"iscsi", -1, 203},
    {"tpm", -1, 204},       {"mfi", -1, 205},       {"seeprom", -1, 206},   {"dtrace", -1, 207},
    {"spiflash", 208, 208}, {"lua", -1, 209},       {"spkr", -1, 240},      {"hdmicec", -1, 340},
    {"nvme", -1, 341},      {"qemufwcfg", -1, 342}, {"autofs", -1, 343},    {"gpiopps", -1, 344},
    {"kcov", -1, 346},      {"spi", -1, 347},       {"ipmi", -1, 354},      {"vhci", -1, 355},
    {"vio9p", -1, 356},     {"fault", -1, 357},     {"wwanc", -1, 358},     {"acpi", -1, 359},
    {"smbios", -1, 360},    {"efi", -1, 361},       {"sht3xtemp", -1, 362}, {"scmd", -1, 363},
    {"viocon", -1, 364},    {"gpioirq", -1, 365},   {"cons", -1, 0},        {"ctty", -1, 1},
    {"mem", -1, 2},         {"swap", 1, 3},         {"pts", -1, 4},         {"ptc", -1, 5},
    {"log", -1, 6},         {"tun", -1, 7},         {"sd", 8, 8},           {"vnd", 9, 9},
    {"filedesc", -1, 10},   {"bpf", -1, 11},        {"st", 2, 12},          {"cd", 3, 13},
    {"ch", -1, 14},         {"sbjcn", -1, 17},      {"sbscn", -1, 17},      {"audio", -1, 24},
    {"wsdisplay", -1, 25},  {"com", -1, 26},        {"ccd", 7, 27},         {"md", 6, 28},
    {"wskbd", -1, 29},      {"wsmouse", -1, 30},    {"lpt", -1, 31},        {"ss", -1, 32},
    {"uk", -1, 33},         {"fd", 0, 34},          {"ipl", -1, 35},        {"wd", 4, 36},
    {"se", -1, 37},         {"rnd", -1, 39},        {"scsibus", -1, 42},    {"raid", 16, 43},
    {"esh", -1, 44},        {"usb", -1, 45},        {"uhid", -1, 46},       {"ulpt", -1, 47},
    {"ugen", -1, 48},       {"midi", -1, 49},       {"sequencer", -1, 50},  {"wsmux", -1, 56},
    {"ucom", -1, 57},       {"ses", -1, 58},        {"ld", 17, 59},         {"cy", -1, 60},
    {"cz", -1, 61},         {"altq", -1, 64},       {"mlx", -1, 65},        {"pci", -1, 66},
    {"clockctl", -1, 69},   {"kttcp", -1, 71},      {"wsfont", -1, 72},     {"sysmon", -1, 74},
    {"cgd", 18, 75},        {"ksyms", -1, 76},      {"uart", -1, 77},       {"athflash", -1, 99},
    {"openfirm", -1, 101},  {"(taken)", 197, 197},  {"(taken)", -1, 198},   {"(taken)", -1, 345},
};
// Taken from the array itself, so a new row needs no second change. It counts the rows called
// "(taken)" too. A number need not belong to one name alone: sbjcn and sbscn both have character
// major 17.
constinit const int sys_devsw_convs = std::size(devsw_conv0);
