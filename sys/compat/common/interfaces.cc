/* Requests to interfaces, as up to releases 4.3, 5.0 and 8.0. */
#include "abi/ioctl.h"
#include "abi/sockio.h"
#include "compat/common/hooks.h"
#include "compat/common/records.h"
#include "io/socket/domain.h"
#include "io/socket/socket.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"
#include "net/interface/ioctl/media.h"
#include "net/interface/ioctl/old_requests.h"
#include "net/interface/ioctl/request.h"
#include "uvm/uio.h"

// Bits 16 to 28 of a command hold the length of its record. Two commands that agree in all other
// bits ask for the same thing with records of different sizes.
static constexpr std::uint32_t LENGTH_MASK = 0x1fff0000;

/*
 * The commands to which only the longer ifreq is new. Those with numbers are for drivers that this
 * system does not have. Their lengths do not count.
 */
static constexpr std::uint32_t longer_commands[] = {
    IFIOC_SETADDR,      IFIOC_SETDSTADDR, IFIOC_SETFLAGS,   IFIOC_SETBRDADDR, IFIOC_SETNETMASK,
    IFIOC_SETMETRIC,    IFIOC_DELADDR,    IFIOC_ADDMULTI,   IFIOC_DELMULTI,   IFIOC_CLONE_DESTROY,
    IFIOC_CLONE_CREATE, IFIOC_SETMTU,     IFIOC_GETFLAGS,   IFIOC_GETMETRIC,  IFIOC_GETADDR,
    IFIOC_GETDSTADDR,   IFIOC_GETBRDADDR, IFIOC_GETNETMASK, IFIOC_SETMEDIA,   IFIOC_GETDLT,
    IFIOC_GETMTU,       IFIOC_SETVH,      IFIOC_GETVH,      0x4000426b,       0x40006500,
    0x8000426c,         0x80006939,       0x80006949,       0x80006965,       0x80006966,
    0x80006969,         0x8000696b,       0x8000696c,       0xc0006935,       0xc000693a,
    0xc0006947,         0xc0006948,       0xc0006967,       0xc0006968,       0xc000696a,
    0xc00069e6,         0xc00069e7,       0xc00069f6,       0xc00069f7,
};

/* These have another number, too: they once told an address in another form. */
static constexpr struct {
    std::uint32_t old;
    std::uint32_t current;
} renamed_commands[] = {
    {0xc020690d, IFIOC_GETADDR},
    {0xc020690f, IFIOC_GETDSTADDR},
    {0xc0206912, IFIOC_GETBRDADDR},
    {0xc0206915, IFIOC_GETNETMASK},
};

// Goes by the command as the program gave it, since only that tells which form of address the
// program expects back.
static bool tells_old_address(unsigned long command)
{
    for (const auto &row : renamed_commands)
        if (row.old == command)
            return true;
    return false;
}

// These carry an address in, so compat_ifioctl checks it before the request runs. The renamed
// commands have theirs changed afterwards.
static bool takes_old_address(unsigned long command)
{
    return command == 0x8020690c || command == 0x8020690e || command == 0x80206913 ||
           command == 0x80206916;
}

int do_compat_cvtcmd(unsigned long *command, unsigned long old)
{
    *command = old;
    // Only a command whose record is as long as the old ifreq is converted. Any other, such as
    // 0x40067408 with its 6 bytes, passes unchanged.
    if (IOCPARM_LEN(old) != OLD_IFREQ_SIZE)
        return 0;
    for (const auto &row : renamed_commands)
        if (row.old == old)
            *command = row.current;
    // The comparison leaves the length out, and the result gets the length of today's ifreq:
    // 0xc0206911 differs from IFIOC_GETFLAGS only there, so it becomes that command. One that is
    // in neither table stays as it came.
    for (std::uint32_t longer : longer_commands)
        if (((longer ^ old) & ~LENGTH_MASK) == 0)
            *command = (old & ~LENGTH_MASK) | sizeof(ifreq) << 16;
    return 0;
}

// Here asked is the program's own command and command the converted one. When they are equal
// nothing was converted, and ENOSYS leaves the request untouched.
int compat_ifioctl(socket *so, unsigned long asked, unsigned long command, void *data, lwp *)
{
    if (asked == command)
        return ENOSYS; /* a program of today */

    auto *request = static_cast<ifreq *>(data);
    sockaddr &address = request->ifr_addr;
    if (takes_old_address(asked)) {
        // An address that comes without a length gets that of a plain sockaddr, so that the next
        // test has something to compare.
        if (address.sa_len == 0)
            address.sa_len = sizeof(sockaddr);
        if (address.sa_len < sockaddr_getsize_by_family(address.sa_family))
            return EAFNOSUPPORT;
    }

    // A psref may be held only while the thread stays on its CPU, so this guard is declared first
    // and lasts until after if_put.
    const bound_guard bound;
    psref reference;
    ifnet *ifp = if_get(request->ifr_name, &reference);
    if (!ifp)
        return ENXIO;
    int error;
    {
        const socket_guard guard(so);
        error = so->so_proto->pr_usrreqs->pr_ioctl(so, command, request, ifp);
    }
    if_put(ifp, &reference);
    // The family moves to its old place only when the request succeeded. Both types name the same
    // memory, so the value is read before the store.
    if (error == 0 && tells_old_address(asked))
        reinterpret_cast<sockaddr43 &>(address).sa_family = address.sa_family;
    return error;
}

// Answers two old commands through a record of today, and any other with ENOSYS. After an error
// the program's record is as it was.
int compat_ifdatareq(lwp *l, unsigned long command, void *data)
{
    constexpr std::uint32_t get = 0xc0906980, get_and_zero = 0xc0906981;
    auto *old = static_cast<if_data_request50 *>(data);
    if_data_request now = {};

    if (command != get && command != get_and_zero)
        return ENOSYS;
    memcpy(now.ifdr_name, old->ifdr_name, sizeof(now.ifdr_name));
    const if_request request = {
        .command = command == get ? IFIOC_GETDATA : IFIOC_ZERODATA, .data = &now, .l = l};
    const int error = with_interface(request, [&](ifnet *ifp) {
        // The interface's own ioctl lock is held around ifioctl_common.
        const mutex_guard guard(*ifp->if_ioctl_lock);
        return ifioctl_common(ifp, request.command, &now);
    });
    if (error == 0)
        old->ifdr_data = to_old<if_data50>(now.ifdr_data);
    return error;
}

/* Subtypes of Ethernet had 5 bits, the last of them for all others. */
static int media_word_of_80(int word)
{
    const bool other = (word & IFM_TYPE_MASK) == IFM_ETHER && (word & IFM_ETH_XTYPE);
    // For example, 0x2028 is Ethernet with an extended bit: that bit goes, all five subtype bits
    // are set, and 0x3f results. The word 0x26 has no extended bit and stays.
    return other ? (word & ~int{IFM_ETH_XTYPE | IFM_SUBTYPE_MASK}) | IFM_SUBTYPE_MASK : word;
}

// Renames the two old commands and passes others on as they are. For the list, room keeps the
// count that the program gave, because compat_ifmediareq_post needs it after ifm_count may have
// changed.
int compat_ifmediareq_pre(void *data, unsigned long *command, int *room)
{
    constexpr std::uint32_t set = 0xc0906935, get = 0xc0286936;

    if (*command == get) {
        *command = IFIOC_GETMEDIA;
        *room = static_cast<const if_media_request *>(data)->ifm_count;
    } else if (*command == set) {
        std::int32_t &word = static_cast<ifreq *>(data)->ifr_media;
        *command = IFIOC_SETMEDIA;
        // Older programs know only the five low subtype bits, so the extended ones are cleared:
        // 0x2028 becomes 0x28.
        if ((word & IFM_TYPE_MASK) == IFM_ETHER)
            word &= ~int{IFM_ETH_XTYPE};
    }
    return 0;
}

int compat_ifmediareq_post(void *data, int room)
{
    auto *request = static_cast<if_media_request *>(data);
    user_ptr<std::uint32_t> list(request->ifm_ulist);

    if (room < 0)
        return EINVAL;
    for (std::int32_t *word : {&request->ifm_current, &request->ifm_active})
        *word = media_word_of_80(*word);
    // The list is rewritten in the program's own memory, up to the smaller of its room and the
    // count reported: room for 3 and a count of 5 give 3 words. A fault ends the walk, and the
    // words before it stay translated.
    for (int i = min(room, request->ifm_count); i > 0; i--, list += 1) {
        std::uint32_t word;
        if (int error = ufetch_32(list, &word))
            return error;
        if (int error = ustore_32(list, media_word_of_80(int(word))))
            return error;
    }
    return 0;
}
