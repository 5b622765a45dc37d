/*
 * Transfers with a real device: disk 1 of the board, which a driver of these tests takes. It
 * speaks Bulk-Only by hand, so every stage of a command can be got wrong.
 */
#include "abi/errno.h"
#include "dev/power/pmf.h"
#include "dev/switch/conf.h"
#include "dev/usb/device/attach_args.h"
#include "dev/usb/device/request.h"
#include "dev/usb/ehci/ehci.h"
#include "dev/usb/ohci/ohci.h"
#include "dev/usb/umass/umass.h"
#include "dev/usb/usb.h"
#include "kern/alloc/kmem.h"
#include "kern/base/printf.h"
#include "kern/test/ktest.h"
#include "kern/test/threads.h"
#include "kern/test/usage.h"
#include "kern/test/usb_events.h"
#include "lib/libkern/string.h"
#include "machine/machdep.h"
#include <initializer_list>

// Drives a real disk through the USB stack, with the small driver utest in the place of umass.
// take_disk registers it and has the disk attached anew; utest_attach then opens both bulk pipes
// and sets disk, which the helpers and tests use. A command is made of send_command, the data by
// send or receive, and read_status, and each part has to be done before the next command. The
// tests cut transfers, provoke errors, pull the plug and put the controller to sleep, then look
// whether the disk still answers or whether anything was left behind.
static constexpr std::size_t SECTOR = 512;
static constexpr std::uint32_t PATIENCE = 2000; /* ms */

// The tag numbers the commands. The disk repeats it in its status, which tells read_status whether
// an answer belongs to the latest command.
struct utest_softc {
    usbd_device *dev;
    usbd_pipe *in, *out;
    usbd_xfer *in_xfer, *out_xfer;
    std::uint32_t tag;
};

static constinit utest_softc *disk = nullptr; /* while it is plugged in */
static constinit kmutex disk_lock = {};       /* who uses it; the driver detaches with it */

static int utest_match(device *, cfdata *, void *aux)
{
    // 100 outbids umass_match, which gives at most 5 to a device without a quirk, so the disk
    // comes here as soon as this driver is registered.
    return static_cast<const usb_ifattach_args *>(aux)->uiaa_class == UICLASS_MASS ? 100 : 0;
}

static void utest_attach(device *, device *self, void *aux)
{
    const auto *uiaa = static_cast<const usb_ifattach_args *>(aux);
    auto *sc = static_cast<utest_softc *>(device_private(self));
    aprint_normal("\n");
    sc->dev = uiaa->uiaa_device;
    for (unsigned i = 0; i < uiaa->uiaa_iface->ui_idesc->bNumEndpoints; i++) {
        const std::uint8_t address =
            usbd_interface2endpoint_descriptor(uiaa->uiaa_iface, i)->bEndpointAddress;
        // The top bit of the address tells the direction: 0x81 goes to the pipe in, 0x02 to the
        // pipe out. One bulk endpoint each way is expected, as a second would overwrite the first.
        usbd_pipe **pipe = address & UE_DIR_IN ? &sc->in : &sc->out;
        usbd_status err = usbd_open_pipe(uiaa->uiaa_iface, address, USBD_EXCLUSIVE, pipe);
        KASSERT(!err);
    }
    usbd_create_xfer(sc->in, UMASS_MAX_TRANSFER_SIZE, 0, 0, &sc->in_xfer);
    usbd_create_xfer(sc->out, UMASS_MAX_TRANSFER_SIZE, 0, 0, &sc->out_xfer);
    // Comes last, because take_disk and the plug tests wait for this pointer and use pipes and
    // transfers as soon as it is set.
    disk = sc;
}

static int utest_detach(device *self, int)
{
    auto *sc = static_cast<utest_softc *>(device_private(self));
    usbd_suspend_pipe(sc->in); /* whoever uses them hears it, and gives up the lock */
    usbd_suspend_pipe(sc->out);
    // load looks at disk under this lock and keeps it for a whole command, so nothing is freed
    // beneath it, and afterwards it finds null.
    mutex_guard guard(disk_lock);
    disk = nullptr;
    usbd_destroy_xfer(sc->in_xfer);
    usbd_destroy_xfer(sc->out_xfer);
    usbd_close_pipe(sc->in);
    usbd_close_pipe(sc->out);
    return 0;
}

static constinit cfdriver utest_cd = {.cd_name = "utest", .cd_class = DV_DULL};
static constinit cfattach utest_ca = {
    .ca_name = "utest",
    .ca_devsize = sizeof(utest_softc),
    .ca_flags = DVF_PRIV_ALLOC,
    .ca_match = utest_match,
    .ca_attach = utest_attach,
    .ca_detach = utest_detach,
};
// -1 leaves a locator open, so the driver accepts an interface at any port, configuration or
// number.
static constexpr int anywhere[] = {-1, -1, -1, -1, -1, -1};
static constexpr cfparent at_uhub = {"usbifif", "uhub", DVUNIT_ANY};
static constinit cfdriver *const utest_drivers[] = {&utest_cd, nullptr};
static constinit cfattach *const utest_attachments[] = {&utest_ca, nullptr};
static constinit const cfattachinit_entry utest_attachinit[] = {{"utest", utest_attachments}, {}};
static constinit cfdata utest_cfdata[] = {{"utest", "utest", 0, FSTATE_STAR, anywhere, 0, &at_uhub},
                                          {}};

static usbd_bus *bus()
{
    return static_cast<usb_softc *>(device_private(device_find_by_xname("usb0")))->sc_bus;
}

/* The first device that is no hub. */
static usbd_device *find_disk()
{
    // The lock keeps the list still during the search only. The device returned may go away later,
    // so callers rely on nobody pulling the plug meanwhile.
    mutex_guard guard(bus()->ub_explore_lock);
    for (usbd_device *dev : bus()->ub_devices)
        if (dev && !dev->ud_hub)
            return dev;
    return nullptr;
}

template <class Condition>
static bool wait_long_for(Condition condition)
{
    for (int tries = 0; tries < 20; tries++)
        if (wait_until(condition))
            return true;
    return false;
}

/* From now on our driver has the disk. */
static bool take_disk()
{
    // Registration holds for all tests of a run and must not be repeated. If it fails, the next
    // test tries again.
    static constinit bool registered = false;
    if (!registered)
        registered = config_init_component(utest_drivers, utest_attachinit, utest_cfdata) == 0;
    if (disk)
        return true;
    // The disk may belong to umass already. Attaching it anew repeats the matching, which utest
    // now wins; this happens in another thread, hence the wait below.
    if (usbd_device *dev = find_disk())
        usb_needs_reattach(dev);
    return wait_long_for([] { return disk != nullptr; });
}

namespace
{

struct moved {
    usbd_status status;
    std::uint32_t bytes;
    bool operator==(const moved &) const = default;
};

} // namespace

static moved send(const void *data, std::uint32_t length)
{
    // The length goes in as what is asked for and comes back as what has moved, so a transfer that
    // was cut shows how far it got.
    const usbd_status err = usbd_bulk_transfer(disk->out_xfer, disk->out, 0, PATIENCE,
                                               const_cast<void *>(data), &length);
    return {err, length};
}

static moved receive(void *data, std::uint32_t length, std::uint32_t timeout = PATIENCE)
{
    // With short transfers allowed, fewer bytes than asked for are no error: 36 of 65536 give
    // normal completion and a count of 36.
    const usbd_status err =
        usbd_bulk_transfer(disk->in_xfer, disk->in, USBD_SHORT_OK, timeout, data, &length);
    return {err, length};
}

static moved send_command(std::initializer_list<unsigned> bytes, std::uint32_t length, bool in)
{
    umass_bbb_cbw cbw = {};
    cbw.dCBWSignature = CBWSIGNATURE;
    // Counted up before use, so disk->tag stays the number of the latest command until read_status
    // compares it.
    cbw.dCBWTag = ++disk->tag;
    cbw.dCBWDataTransferLength = length;
    cbw.bCBWFlags = in ? 0x80 : 0;
    // Copies the command and counts its length at once: ten bytes leave bCBWCBLength at 10. There
    // is room for 16.
    for (unsigned byte : bytes)
        cbw.CBWCB[cbw.bCBWCBLength++] = std::uint8_t(byte);
    return send(&cbw, sizeof(cbw));
}

/* 0 or 1 as the disk says; -1: it is no status. */
static int read_status()
{
    umass_bbb_csw csw = {};
    const moved got = receive(&csw, sizeof(csw));
    // The tag catches a status left over from an earlier command, which would otherwise pass for
    // the answer to this one. A packet of any size but 13 bytes is refused as well.
    if (got.status || got.bytes != sizeof(csw) || csw.dCSWSignature != CSWSIGNATURE ||
        csw.dCSWTag != disk->tag)
        return -1;
    return csw.bCSWStatus;
}

static int move_sectors(bool in, unsigned first, unsigned count, void *data)
{
    const std::uint32_t length = count * SECTOR;
    // 0x28 reads and 0x2a writes. The sector number goes in with its high byte first: 300 becomes
    // 1 and 44. The count has a single byte here, which is enough for the 128 sectors that make up
    // the largest transfer of 65536 bytes.
    send_command({in ? 0x28u : 0x2au, 0, 0, 0, first >> 8, first & 0xff, 0, 0, count, 0}, length,
                 in);
    const moved done = in ? receive(data, length) : send(data, length);
    // Both the status and the full length have to be right. On failure the disk's own status is
    // left unread, so the caller cannot simply go on with another command.
    if (done != moved{USBD_NORMAL_COMPLETION, length})
        return -1;
    return read_status();
}

/* The first command after a reset fails, and says so. */
static bool wake_disk()
{
    for (int tries = 0; tries < 3; tries++) {
        send_command({0, 0, 0, 0, 0, 0}, 0, false);
        if (read_status() == 0)
            return true;
        char sense[18];
        // Asking for the sense data makes the disk forget the condition it reported, so that the
        // next try can succeed.
        send_command({3, 0, 0, 0, sizeof(sense), 0}, sizeof(sense), true);
        receive(sense, sizeof(sense));
        // The status has to be fetched even though nobody looks at it; otherwise it would be the
        // first thing the next read receives.
        read_status();
    }
    return false;
}

KTEST(a_short_packet_ends_the_data)
{
    KREQUIRE(take_disk() && wake_disk());
    char *data = kmem_alloc_array<char>(UMASS_MAX_TRANSFER_SIZE);

    /* Asked for 64 KiB, of which the disk has 36 bytes: the status is not to follow them there. */
    for (int times = 0; times < 3; times++) {
        // The filling shows whether anything was written behind the 36 bytes that the disk sends:
        // data[36] has to be an x still.
        memset(data, 'x', UMASS_MAX_TRANSFER_SIZE);
        send_command({0x12, 0, 0, 0, 255, 0}, UMASS_MAX_TRANSFER_SIZE, true);
        const moved got = receive(data, UMASS_MAX_TRANSFER_SIZE);
        KCHECK_EQ(got.status, USBD_NORMAL_COMPLETION);
        KCHECK_EQ(got.bytes, 36);
        KCHECK_EQ(data[36], 'x');
        // If the transfer had gone on after the short packet, it would have swallowed the status,
        // and none would be left to read here.
        KCHECK_EQ(read_status(), 0);
    }
    kmem_free_array(data, UMASS_MAX_TRANSFER_SIZE);
}

KTEST(data_of_any_length_arrive_where_they_should)
{
    constexpr unsigned SECTORS = 128;
    KREQUIRE(take_disk() && wake_disk());
    auto *written = kmem_alloc_array<std::uint32_t>(SECTORS * SECTOR / 4);
    // Four bytes more than the data, because the reads below begin at an offset of 0 to 3.
    char *read = kmem_alloc_array<char>(SECTORS * SECTOR + 4);

    for (unsigned i = 0; i < SECTORS * SECTOR / 4; i++)
        written[i] = ktest_random();
    for (unsigned done = 0, count; done < SECTORS; done += count) {
        // Between 1 and what is left, so the pieces have random sizes and still end exactly at
        // sector 128. With 100 sectors done, count is 1 to 28.
        count = ktest_random() % (SECTORS - done) + 1;
        KCHECK_EQ(move_sectors(false, done, count, written + done * SECTOR / 4), 0);
    }
    for (int times = 0; times < 12; times++) {
        const unsigned first = ktest_random() % SECTORS;
        const unsigned count =
            times == 0 ? SECTORS - first : ktest_random() % (SECTORS - first) + 1;
        const std::size_t size = count * SECTOR;
        // An odd address forces the stack to cope with buffers that are not aligned, and that
        // cross pages at other places than the disk's sectors do.
        char *to = read + ktest_random() % 4;
        KCHECK_EQ(move_sectors(true, first, count, to), 0);
        // The array written holds words of four bytes, so sector 1 begins at index 128.
        KCHECK(memcmp(to, written + first * SECTOR / 4, size) == 0);
    }
    kmem_free_array(written, SECTORS * SECTOR / 4);
    kmem_free_array(read, SECTORS * SECTOR + 4);
}

KTEST(a_transfer_that_never_ends_is_ended)
{
    static constinit usbd_status ended = USBD_IN_PROGRESS;
    KREQUIRE(take_disk() && wake_disk());
    char data[64];

    /* The disk has nothing to say. Afterwards both sides must agree on the next packet. */
    KCHECK_EQ(receive(data, sizeof(data), 50).status, USBD_TIMEOUT);
    // If the timeout had left the two data toggles apart, the next packet would be dropped as a
    // repetition and no status would arrive.
    KCHECK(wake_disk());

    // Without a timeout only the abort can end this transfer, so the callback's status shows what
    // the abort reported.
    usbd_setup_xfer(disk->in_xfer, nullptr, nullptr, sizeof(data), 0, USBD_NO_TIMEOUT,
                    [](usbd_xfer *, void *, usbd_status status) { ended = status; });
    KCHECK_EQ(usbd_transfer(disk->in_xfer), USBD_IN_PROGRESS);
    kpause("test", false, 2, nullptr);
    KCHECK_EQ(ended, USBD_IN_PROGRESS);
    usbd_abort_pipe(disk->in);
    // Checked right after the abort, without waiting: the callback has to have run by the time
    // usbd_abort_pipe returns.
    KCHECK_EQ(ended, USBD_CANCELLED);
    KCHECK(wake_disk());
}

/* A transfer that goes on until all has moved, or an abort ends it. */
static void begin_transfer(bool in, unsigned sectors)
{
    usbd_xfer *xfer = in ? disk->in_xfer : disk->out_xfer;
    send_command({in ? 0x28u : 0x2au, 0, 0, 0, 0, 0, 0, 0, sectors, 0}, sectors * SECTOR, in);
    // The transfer has no buffer of the caller, so the data stay in its own memory, and no
    // callback. The caller has to abort it before the transfer is used again.
    usbd_setup_xfer(xfer, nullptr, nullptr, sectors * SECTOR, 0, USBD_NO_TIMEOUT, nullptr);
    KCHECK_EQ(usbd_transfer(xfer), USBD_IN_PROGRESS);
}

/* After an abort both sides begin anew. */
static void recover_disk()
{
    // 0xff is the reset of Bulk-Only. It makes the disk ready for a new command but leaves halts
    // and toggles alone, so both endpoints are cleared after it, which sets the toggles back on
    // both sides.
    const usb_device_request reset = {.bmRequestType = UT_WRITE_CLASS_INTERFACE, .bRequest = 0xff};
    KCHECK_EQ(usbd_do_request(disk->dev, &reset, nullptr), USBD_NORMAL_COMPLETION);
    KCHECK_EQ(usbd_clear_endpoint_stall(disk->in), USBD_NORMAL_COMPLETION);
    KCHECK_EQ(usbd_clear_endpoint_stall(disk->out), USBD_NORMAL_COMPLETION);
}

/* What the controller has done by then, and not yet reported, may not get lost or be used twice. */
KTEST(a_transfer_is_cut_at_any_moment)
{
    constexpr unsigned SECTORS = 32;
    char *data = kmem_alloc_array<char>(SECTORS * SECTOR);
    KREQUIRE(take_disk() && wake_disk());
    for (int round = 0; round < 60; round++) {
        begin_transfer(true, SECTORS);
        // Even rounds cut within 600 microseconds, around the command and the first packets; odd
        // ones within 20 ms, anywhere up to the end of the 16 KiB or after it.
        delay(ktest_random() % (round % 2 ? 20000 : 600));
        usbd_abort_pipe(disk->in);
        recover_disk();
        // A packet lost or counted twice would show here as a wrong length or a status that does
        // not fit.
        KCHECK_EQ(move_sectors(true, 0, SECTORS, data), 0);
    }
    kmem_free_array(data, SECTORS * SECTOR);
}

/* The disk takes one of two packets, and the next command is to follow that one. */
KTEST(a_transfer_that_is_cut_keeps_its_place)
{
    KREQUIRE(take_disk() && wake_disk());
    send_command({0x2a, 0, 0, 0, 0, 0, 0, 0, 1, 0}, SECTOR, false);
    // The command announces 512 bytes but 1024 are offered, so the disk leaves the rest alone
    // until the 50 ms are over.
    usbd_setup_xfer(disk->out_xfer, nullptr, nullptr, 2 * SECTOR, 0, 50, nullptr);
    KCHECK_EQ(usbd_sync_transfer(disk->out_xfer), USBD_TIMEOUT);
    // The write was complete for the disk, so it reports success although the transfer timed out
    // on this side.
    KCHECK_EQ(read_status(), 0);
    KCHECK(wake_disk());
}

/* Nobody has asked for an empty packet. */
KTEST(a_transfer_of_nothing_is_refused)
{
    constexpr moved nothing = {USBD_INVAL, 0};

    KREQUIRE(take_disk() && wake_disk());
    KCHECK(send(nullptr, 0) == nothing);
    KCHECK(receive(nullptr, 0) == nothing);
    // The refused transfers must not have sent anything, since the disk would take a stray packet
    // for a command.
    KCHECK(wake_disk());
}

KTEST(a_refused_request_leaves_the_device_usable)
{
    KREQUIRE(take_disk());
    char data[64];
    usb_device_descriptor desc;
    for (int times = 0; times < 2; times++) {
        // There is no descriptor of type 99, so the disk stalls the request. On the default pipe
        // the next request ends such a stall by itself, and the second round shows that this works
        // again.
        KCHECK_EQ(usbd_get_desc(disk->dev, 99, 0, sizeof(data), data), USBD_STALLED);
        KCHECK_EQ(usbd_get_device_desc(disk->dev, &desc), USBD_NORMAL_COMPLETION);
        KCHECK_EQ(desc.idVendor, 0x1209);
    }
    /* More than there is. */
    KCHECK_EQ(usbd_get_desc(disk->dev, UDESC_DEVICE, 0, sizeof(data), data), USBD_SHORT_XFER);
}

/* Another driver gets the way out to the disk, but not the way in, and gives back what it has. */
KTEST(a_driver_that_finds_a_pipe_taken_leaves_nothing)
{
    KREQUIRE(take_disk());
    usbd_device *dev = disk->dev;
    usbd_interface *iface = &dev->ud_ifaces[0];
    const usb_interface_descriptor &idesc = *iface->ui_idesc;
    const std::uint8_t out = disk->out->up_endpoint->ue_edesc->bEndpointAddress;
    usb_ifattach_args uiaa = {.uiaa_device = dev,
                              .uiaa_iface = iface,
                              .uiaa_class = idesc.bInterfaceClass,
                              .uiaa_subclass = idesc.bInterfaceSubClass,
                              .uiaa_proto = idesc.bInterfaceProtocol};
    // Only umass is let through; otherwise utest would outbid it for the same interface.
    const cfargs args = {.submatch = [](device *, cfdata *cf, const int *,
                                        void *) { return int{strcmp(cf->cf_name, "umass") == 0}; },
                         .iattr = "usbifif"};
    static constinit usage_count before, after;

    for (int round = 0; round < 5; round++) {
        // The first round is not counted, because it may allocate things that are kept for later
        // use.
        if (round == 1)
            before.take();
        // Frees the way out while the way in stays taken. open_pipes begins with the way out, so
        // umass gets one pipe and fails at the second.
        usbd_destroy_xfer(disk->out_xfer);
        usbd_close_pipe(disk->out);
        device *umass = config_found(device_find_by_xname("uhub0"), &uiaa, nullptr, &args);
        KREQUIRE(umass != nullptr);
        KCHECK(!device_is_enabled(umass));
        // This precedes config_detach, so the failed attachment must already have returned the
        // pipe; otherwise exclusive use would be refused.
        KCHECK_EQ(usbd_open_pipe(iface, out, USBD_EXCLUSIVE, &disk->out), USBD_NORMAL_COMPLETION);
        usbd_create_xfer(disk->out, UMASS_MAX_TRANSFER_SIZE, 0, 0, &disk->out_xfer);
        KCHECK_EQ(config_detach(umass, DETACH_QUIET), 0);
    }
    after.take();
    KCHECK(after.same_as(before));
    KCHECK(wake_disk());
}

/* The second request waits for the first when the pipe is emptied, and must not wait for ever. */
KTEST(a_request_that_was_never_sent_returns)
{
    static constinit usb_port_status status;
    static constinit int returned = 0;
    auto ask = [](void *) {
        usbd_get_port_status(bus()->ub_roothub, 1, &status);
        returned++;
        kthread_exit(0);
    };
    auto reset = [](void *) {
        usbd_set_port_feature(bus()->ub_roothub, 2, UHF_PORT_RESET);
        returned++;
        kthread_exit(0);
    };
    test_threads threads;
    usbd_pipe *pipe = bus()->ub_roothub->ud_pipe0;
    threads.start(reset, nullptr);
    // The reset has to occupy the root hub before the other thread starts, or the two requests
    // could come in the opposite order.
    KCHECK(wait_until([] { return bus()->ub_rhxfer != nullptr; }));
    threads.start(ask, nullptr);
    // One sleeper means that the second request is waiting in line and has not been sent, which is
    // the state the abort is to meet.
    KCHECK(wait_until([=] { return pipe->up_sleepers == 1; }));
    usbd_abort_pipe(pipe);
    // Returns only when both threads are through. What the requests themselves report does not
    // matter, as either may have been aborted.
    threads.join();
    KCHECK_EQ(returned, 2);
}

/* A thread that reads all the time, until the disk is gone. */
static void load(void *)
{
    char *data = kmem_alloc_array<char>(UMASS_MAX_TRANSFER_SIZE);
    for (bool good = true; good;) {
        // Taken anew for each read, so that utest_detach gets its turn between two of them.
        mutex_guard guard(disk_lock);
        good = disk && move_sectors(true, 0, 128, data) >= 0;
    }
    kmem_free_array(data, UMASS_MAX_TRANSFER_SIZE);
    kthread_exit(0);
}

/* The board's script pulls and plugs when it reads these lines. */
KTEST(a_disk_comes_and_goes_without_a_trace)
{
    // The first 50 rounds fill caches and pools. Only what the last 50 leave behind counts as
    // lost.
    constexpr int ROUNDS = 100, WARM_UP = 50;
    usage_count before, after;
    KREQUIRE(take_disk());

    for (int round = 0; round < ROUNDS; round++) {
        if (round == WARM_UP) {
            read_usb_events();
            before.take();
        }
        test_threads threads;
        KREQUIRE(wake_disk());
        threads.start(load, nullptr);
        // One to four ticks, so that the plug is pulled at different points of the reads.
        kpause("test", false, 1 + int(ktest_random() % 4), nullptr);
        printf_nostamp("pull the plug\n");
        KREQUIRE(wait_long_for([] { return disk == nullptr; }));
        // Waits for the reader before the disk returns; otherwise load could find the new disk and
        // go on reading, and never end.
        threads.join();
        printf_nostamp("plug it in\n");
        KREQUIRE(wait_long_for([] { return disk != nullptr; }));
    }
    KCHECK_EQ(read_usb_events(), 99); /* the latest */
    after.take();
    KCHECK(after.same_as(before));
}

/* What is under way meanwhile times out, and the bus works again afterwards. */
KTEST(a_controller_sleeps_and_wakes)
{
    KREQUIRE(take_disk() && wake_disk());
    device *ohci = device_find_by_xname("ohci0"), *ehci = device_find_by_xname("ehci0");
    for (int round = 0; round < 3; round++) {
        KCHECK(ohci ? ohci_suspend(ohci, nullptr) : ehci_suspend(ehci, nullptr));
        // The controller does nothing now, so the 50 ms have to be measured without its help, and
        // the transfer has to be given back while it sleeps.
        usbd_setup_xfer(disk->in_xfer, nullptr, nullptr, SECTOR, 0, 50, nullptr);
        KCHECK_EQ(usbd_sync_transfer(disk->in_xfer), USBD_TIMEOUT);
        KCHECK(ohci ? ohci_resume(ohci, nullptr) : ehci_resume(ehci, nullptr));
        KCHECK(wake_disk());
    }
}

/*
 * A controller that stops in the middle of a transfer has often just moved on to the endpoint
 * behind that one, and does not leave it while that is closed. The one opened last is the first in
 * line.
 */
KTEST(a_pipe_closes_while_its_controller_sleeps)
{
    constexpr unsigned SECTORS = 128;
    KREQUIRE(take_disk() && wake_disk());
    device *ohci = device_find_by_xname("ohci0"), *ehci = device_find_by_xname("ehci0");
    char *data = kmem_alloc_array<char>(SECTORS * SECTOR);
    for (int round = 0; round < 10; round++) {
        const bool reads = round % 2;
        // The roles change each round. The pipe reopened at the end of one round is the busy one
        // of the next, so the pipe to be closed stands behind it in the controller's list.
        usbd_pipe **busy = reads ? &disk->in : &disk->out, **idle = reads ? &disk->out : &disk->in;
        usbd_xfer **xfer = reads ? &disk->out_xfer : &disk->in_xfer;
        const std::uint8_t address = (*idle)->up_endpoint->ue_edesc->bEndpointAddress;

        begin_transfer(reads, SECTORS);
        delay(ktest_random() % 2000);
        KCHECK(ohci ? ohci_suspend(ohci, nullptr) : ehci_suspend(ehci, nullptr));
        usbd_abort_pipe(*busy);
        // This transfer belongs to the idle pipe and has to go before it, while the one that was
        // cut stays with the busy pipe.
        usbd_destroy_xfer(*xfer);
        usbd_close_pipe(*idle);
        KCHECK(ohci ? ohci_resume(ohci, nullptr) : ehci_resume(ehci, nullptr));
        KCHECK_EQ(usbd_open_pipe(&disk->dev->ud_ifaces[0], address, USBD_EXCLUSIVE, idle),
                  USBD_NORMAL_COMPLETION);
        usbd_create_xfer(*idle, UMASS_MAX_TRANSFER_SIZE, 0, 0, xfer);
        // The disk is still in the middle of the command that was cut, and the reopened pipe
        // starts with a fresh toggle, so both sides are set back before the next read.
        recover_disk();
        KCHECK_EQ(move_sectors(true, 0, SECTORS, data), 0);
    }
    kmem_free_array(data, SECTORS * SECTOR);
}

/* Nobody acknowledges interrupts meanwhile; what has changed is seen afterwards. */
KTEST(a_disk_goes_while_its_controller_sleeps)
{
    KREQUIRE(take_disk());
    device *ohci = device_find_by_xname("ohci0");
    device *controller = ohci ? ohci : device_find_by_xname("ehci0");
    KREQUIRE(pmf_device_suspend(controller, &PMF_Q_NONE));
    printf_nostamp("pull the plug\n");
    // Leaves the board's script twenty ticks to act while the controller is still asleep. The
    // check for the missing disk makes sense only after the controller is awake.
    kpause("test", false, 20, nullptr);
    KREQUIRE(pmf_device_resume(controller, &PMF_Q_NONE));
    KREQUIRE(wait_long_for([] { return disk == nullptr; }));
    printf_nostamp("plug it in\n");
    KREQUIRE(wait_long_for([] { return disk != nullptr; }));
    KCHECK(wake_disk());
}

static unsigned count_below(const ohci_softc *sc, unsigned leaf, std::span<const ohci_pipe> pipes)
{
    unsigned asked = 0;
    // The lists form a binary tree in an array, with the OHCI_NO_INTRS - 1 inner nodes first and
    // the leaves behind them. Following next from a leaf meets every endpoint that is asked in
    // that leaf's frame.
    for (const ohci_soft_ed *sed = sc->sc_eds[OHCI_NO_INTRS - 1 + leaf]; sed; sed = sed->next)
        for (const ohci_pipe &pipe : pipes)
            asked += pipe.sed == sed;
    return asked;
}

/* These fit so that each frame asks one endpoint. */
KTEST(interrupt_endpoints_share_the_frames)
{
    // The shares add up to one: 1/2 + 1/4 + 1/8 + 1/16 + 1/32 + 1/32. An endpoint placed badly
    // would leave one frame empty and give another one two.
    static constexpr int intervals[] = {2, 4, 8, 16, 32, 32};
    device *ohci = device_find_by_xname("ohci0");
    if (!ohci)
        return;
    auto *sc = static_cast<ohci_softc *>(device_private(ohci));
    usb_endpoint_descriptor described = {.bLength = sizeof(described),
                                         .bDescriptorType = UDESC_ENDPOINT,
                                         .bEndpointAddress = UE_DIR_IN | 5,
                                         .bmAttributes = UE_INTERRUPT,
                                         .wMaxPacketSize = 8,
                                         .bInterval = 1};
    usbd_endpoint endpoint = {.ue_edesc = &described, .ue_refcnt = 0, .ue_toggle = 0};
    const std::span pipes(kmem_zalloc_array<ohci_pipe>(std::size(intervals)), std::size(intervals));
    for (unsigned i = 0; i < pipes.size(); i++) {
        // Any device will do, since these pipes are only put into the schedule and never carry a
        // transfer.
        pipes[i].up_dev = find_disk();
        pipes[i].up_endpoint = &endpoint;
        pipes[i].up_interval = intervals[i];
        KREQUIRE(ohci_open(&pipes[i]) == USBD_NORMAL_COMPLETION);
    }
    for (unsigned leaf = 0; leaf < OHCI_NO_INTRS; leaf++)
        KCHECK_EQ(count_below(sc, leaf, pipes), 1);
    for (ohci_pipe &pipe : pipes) {
        // Closing changes lists that the controller's driver also uses, so it is done under that
        // driver's lock. The pipes have to be out of the schedule before their memory is freed.
        mutex_guard guard(*lock_of(sc));
        ohci_close(&pipe);
    }
    kmem_free_array(pipes.data(), pipes.size());
}
