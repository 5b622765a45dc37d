/*
 * Tests the USB options from their text to what a host sees of the devices. The fixture parses
 * options, builds usb_devices from them, plugs these into a simulated controller and starts a
 * small host driver, through which the tests enumerate a disk and send it commands. The results
 * are read from the controller's ports, from the disk's file after a power cut or an unplugging,
 * or from a capture that tshark dissects. Two tests use the controller of a whole router board
 * instead, through its memory-mapped registers.
 */
#include "machine/board.h"
#include "machine/shell_word.h"
#include "usb/devices.h"
#include "usb/ehci/test_driver.h"
#include "usb/ohci/test_driver.h"

#include <gtest/gtest.h>

#include <fstream>

namespace board::test
{
namespace
{

class usb_options_test : public ::testing::Test, protected interrupt_sink
{
protected:
    // The files carry the name of the test, so tests do not meet in them. Removing them here as
    // well clears what an interrupted run left behind.
    usb_options_test()
        : path_(::testing::TempDir() + "quarix-" +
                ::testing::UnitTest::GetInstance()->current_test_info()->name())
    {
        remove_files();
    }
    ~usb_options_test() override { remove_files(); }

    // The controllers need a sink for their interrupt line; these tests ignore what arrives there.
    void set_line(unsigned, bool) override {}
    void remove_files()
    {
        // These are the endings that the tests put after FILE. A test that uses another one must
        // add it, or its file stays behind.
        for (const char *name : {"1", "2", "3", ".pcap"})
            std::remove((path_ + name).c_str());
    }

    /* Each word is an option and its value; FILE stands for the test's own files. */
    using option_list = std::initializer_list<std::pair<const char *, std::string>>;
    void start(option_list words) { start(words, controller_, host_); }
    template <class Host>
    void start(option_list words, usb_controller &controller, Host &host)
    {
        usb_options options;
        // The pair is copied because the value is edited: "FILE1,size=1M" becomes the path
        // followed by "1,size=1M". Only a FILE at the very start is replaced.
        for (auto [name, value] : words) {
            if (value.starts_with("FILE"))
                value.replace(0, 4, path_);
            EXPECT_TRUE(options.take(name, value));
        }
        // On a second start the new devices are built before the old ones are destroyed.
        devices_ = std::make_unique<usb_devices>(options, clock_);
        devices_->plug_into(controller);
        host.start();
    }
    void enumerate_first_disk()
    {
        // Bit 2 is the enable bit of an EHCI port. A failing ASSERT leaves only this helper, and
        // the test that called it goes on.
        ASSERT_TRUE(host_.reset_port(1) & 4);
        ASSERT_FALSE(host_.enumerate(5).empty());
    }

    static std::string output_of(const std::string &command)
    {
        std::string text;
        std::FILE *pipe = popen(command.c_str(), "r");
        // An int, so that EOF stays distinct from a byte 0xff.
        for (int c; (c = std::fgetc(pipe)) != EOF;)
            text += char(c);
        // For a pipeline the shell reports the status of the last command only: a failing tshark
        // before a tr has to show in the text.
        EXPECT_EQ(pclose(pipe), 0) << command;
        return text;
    }

    // Members are built from top to bottom and destroyed in reverse: the clock and the memories
    // exist before the controllers that use them, and devices_ goes while the controllers are
    // still there.
    std::string path_;
    clock clock_{400000000};
    small_memory ram_;
    ehci controller_{clock_, ram_, interrupt_line(*this, 1), 2};
    ehci_host host_{clock_, ram_, controller_};
    small_memory slow_ram_;
    ohci slow_controller_{clock_, slow_ram_, interrupt_line(*this, 1), 2};
    ohci_host slow_host_{clock_, slow_ram_, slow_controller_};
    std::unique_ptr<usb_devices> devices_;
};

TEST_F(usb_options_test, what_makes_no_sense_is_refused_with_its_reason)
{
    // Each of these is refused by take() alone. The size overflows 64 bits, 9-3 runs backwards,
    // seed=3 names no moment for the cut, write=3,end names two, and 1+ lacks a number after the
    // plus.
    const std::pair<const char *, const char *> refused[] = {
        {"--disk", ""},
        {"--disk", "FILE,size=12x"},
        {"--disk", "FILE,size=99999999999G"},
        {"--disk", "FILE,sector=1024"},
        {"--fault", "gremlins"},
        {"--fault", "stall,sectors=9-3"},
        {"--fault", "stall,n=0"},
        {"--usb-echo", "low"},
        {"--power-cut", "seed=3"},
        {"--power-cut", "write=3,end"},
        {"--power-cut", "write=3,keep=1+"},
    };
    for (auto [name, value] : refused)
        EXPECT_THROW(usb_options().take(name, value), std::runtime_error) << value;
    // An option that is not about USB is no error: take() returns false and leaves it to others.
    EXPECT_FALSE(usb_options().take("--board", "ri120"));
    // From here on each option is fine by itself and fails only against the others or the files:
    // there is no second disk, and a CBI disk has no tag to get wrong. The order counts too, since
    // the 2M below is compared with the FILE1 of 1 MiB that an earlier start made.
    EXPECT_THROW(start({{"--disk", "FILE1,size=1M"}, {"--fault", "stall,disk=2"}}),
                 std::runtime_error);
    EXPECT_THROW(start({{"--disk", "FILE1,cbi"}, {"--fault", "wrong-tag"}}), std::runtime_error);
    EXPECT_THROW(start({{"--disk", "FILE1,size=2M"}}), std::runtime_error) << "it has 1 MiB";
    EXPECT_THROW(start({{"--disk", "FILE2"}}), std::runtime_error) << "it does not exist";
}

TEST_F(usb_options_test, disks_that_find_no_root_port_share_a_hub)
{
    start({{"--disk", "FILE1,size=1M"},
           {"--disk", "FILE2,size=1M,sector=4096,speed=full,cbi"},
           {"--disk", "FILE3,size=1M"},
           {"--usb-echo", "full"}});
    // Four devices want two root ports. Disk 2, at full speed, gets the first; the hub in the
    // second holds disk 1, disk 3 and the echo device, in this order.
    EXPECT_EQ(controller_.port_at(1).device()->connect_speed(), usb_speed::full);
    auto *hub = dynamic_cast<usb_hub *>(controller_.port_at(2).device());
    ASSERT_TRUE(hub);
    EXPECT_TRUE(hub->port_at(1).device());
    EXPECT_TRUE(hub->port_at(2).device());
    EXPECT_TRUE(hub->port_at(3).device());
    EXPECT_FALSE(hub->port_at(4).device());

    devices_->obey("unplug echo");
    EXPECT_FALSE(hub->port_at(3).device());
    devices_->obey("unplug 3");
    EXPECT_FALSE(hub->port_at(2).device());
    // A disk comes back to the port that it left.
    devices_->obey("plug 3");
    EXPECT_TRUE(hub->port_at(2).device());
}

TEST_F(usb_options_test, the_power_fails_at_the_chosen_write)
{
    /* What is left of three writes. An order may come when the first is over. */
    auto after_cut = [&](const std::string &choice, const std::string &order = "") {
        // Start from a new file, or sectors that survived an earlier call would be taken for this
        // one's.
        std::remove((path_ + "1").c_str());
        start({{"--disk", "FILE1,size=1M"}, {"--power-cut", "write=3," + choice}});
        enumerate_first_disk();
        bulk_only_client client(host_, 5);
        bytes data(512);
        for (unsigned n = 1; n < 3; n++) {
            data.assign(512, n);
            EXPECT_EQ(client.write(n, 1, data).end, disk_result::passed);
            // An order replaces the cut of the command line and counts from its own arrival. After
            // write 1, "write=2,keep=2" means the third write of all, and that one is kept: 0, 0,
            // 3.
            if (n == 1 && !order.empty())
                devices_->obey(order);
        }
        data.assign(512, 3);
        try {
            client.write(3, 1, data);
            ADD_FAILURE() << "the power is still there";
        } catch (const run_stopped &stop) {
            EXPECT_EQ(stop.why(), stop_reason::power_cut);
        }
        std::ifstream file(path_ + "1", std::ios::binary);
        bytes left(std::istreambuf_iterator<char>(file), {});
        // Write n filled sector n with the byte n, so the first byte of sectors 1 to 3 tells which
        // writes survived.
        return bytes{left[512], left[1024], left[1536]};
    };
    EXPECT_EQ(after_cut("keep=2"), (bytes{0, 2, 0}));
    EXPECT_EQ(after_cut("keep=none"), (bytes{0, 0, 0}));
    EXPECT_EQ(after_cut("keep=all"), (bytes{1, 2, 3}));
    EXPECT_EQ(after_cut("keep=all", "power-cut write=2,keep=2"), (bytes{0, 0, 3}));

    std::set<bytes> outcomes;
    // Without keep the seed chooses. Three writes can be left in eight ways; a seed must repeat
    // its own, and ten seeds must show at least four.
    for (unsigned seed = 0; seed < 10; seed++) {
        const std::string choice = "seed=" + std::to_string(seed);
        const bytes left = after_cut(choice);
        EXPECT_EQ(after_cut(choice), left) << choice;
        outcomes.insert(left);
    }
    EXPECT_GT(outcomes.size(), 3u);
}

TEST_F(usb_options_test, what_was_never_flushed_shows_at_the_end_and_is_lost_with_the_plug)
{
    auto first_sector = [&] {
        std::ifstream file(path_ + "1", std::ios::binary);
        return file.get();
    };
    // The same unflushed write twice: without a cut it is reported but reaches the file, with
    // keep=none at the end it is lost.
    for (const char *cut : {"", "end,keep=none"}) {
        std::remove((path_ + "1").c_str());
        if (*cut)
            start({{"--disk", "FILE1,size=1M"}, {"--power-cut", cut}});
        else
            start({{"--disk", "FILE1,size=1M"}});
        enumerate_first_disk();
        bulk_only_client client(host_, 5);
        bytes data(512, 1);
        EXPECT_EQ(client.write(0, 1, data).end, disk_result::passed);
        EXPECT_NE(devices_->switch_off().find(*cut ? "1 are lost" : "unflushed writes: 1."),
                  std::string::npos);
        EXPECT_EQ(first_sector(), *cut ? 0 : 1);
        EXPECT_EQ(client.flush().end, disk_result::passed);
        if (!*cut) {
            EXPECT_EQ(devices_->switch_off(), "");
        }
    }

    /* Each time the plug is pulled, another choice of writes is lost. */
    std::string report;
    devices_->report = [&](const std::string &text) { report = text; };
    std::set<int> left;
    // Every round writes a new byte, starting at 2 since 1 was used above, so old data cannot pass
    // for a survivor. The flush leaves just one write at stake.
    for (unsigned n = 2; n < 20; n++) {
        bytes data(512, n);
        bulk_only_client client(host_, 5);
        EXPECT_EQ(client.flush().end, disk_result::passed);
        EXPECT_EQ(client.write(0, 1, data).end, disk_result::passed);
        devices_->obey("unplug 1");
        EXPECT_NE(report.find("unplugged"), std::string::npos);
        // Collects 0 for lost and 1 for kept; a size of 2 means that both happened within the 18
        // rounds.
        left.insert(first_sector() == int(n));
        devices_->obey("plug 1");
        // A disk plugged in again has lost its address and must be enumerated anew.
        host_.start();
        enumerate_first_disk();
    }
    EXPECT_EQ(left.size(), 2u);
}

TEST_F(usb_options_test, the_ri120_has_its_controller_and_can_reset_it)
{
    constexpr std::uint32_t registers = 0x1b000100, port = registers + 0x84, resets = 0x1806001c;
    router_board board(*find_model("ri120"));
    usb_options options;
    options.take("--disk", path_ + "1,size=1M");
    usb_devices devices(options, board.time);
    devices.plug_into(*board.usb);
    auto port_status = [&] {
        std::uint32_t value = 0;
        // The last check expects 0, which value also holds if nothing was read, so the read itself
        // must be checked.
        EXPECT_TRUE(board.memory.device_read(port, 4, value));
        return __builtin_bswap32(value);
    };

    board.memory.device_write(registers + 0xa8, 4, __builtin_bswap32(3));
    board.memory.device_write(port, 4, __builtin_bswap32(0x1000));
    EXPECT_EQ(port_status(), 0x1803u);
    // Set the reset bits and release them. Afterwards even the 0x1000 written to the port is gone.
    // This register is written without the byte swap that the controller's registers need.
    board.memory.device_write(resets, 4, 0x38);
    board.memory.device_write(resets, 4, 0);
    EXPECT_EQ(port_status(), 0u);
}

TEST_F(usb_options_test, the_rb433uah_has_its_controller)
{
    constexpr std::uint32_t registers = 0x1c000000;
    router_board board(*find_model("rb433uah"));
    usb_options options;
    options.take("--disk", path_ + "1,size=1M");
    usb_devices devices(options, board.time);
    devices.plug_into(*board.usb);
    std::uint32_t value = 0;
    // Here the registers are read and written without a byte swap, unlike on the ri120.
    EXPECT_TRUE(board.memory.device_read(registers, 4, value));
    EXPECT_EQ(value, 0x10u);
    board.memory.device_write(registers + 0x50, 4, 0x10000);
    EXPECT_TRUE(board.memory.device_read(registers + 0x54, 4, value));
    EXPECT_EQ(value, 0x10101u);
}

TEST_F(usb_options_test, a_controller_takes_the_faults_that_it_can_have)
{
    EXPECT_THROW(start({{"--fault", "controller-firmware"}}), std::runtime_error);
    start({{"--disk", "FILE1,size=1M"}, {"--fault", "controller-error"}});
    ASSERT_TRUE(host_.reset_port(1) & 4);
    struct system_error {
    };
    // In the EHCI status 0x10 is a host system error and 0x1000 a halted controller; both must
    // show. The local type of the exception keeps this apart from any other failure of
    // enumerate().
    host_.meanwhile = [&] {
        if ((host_.get(0x44) & 0x1010) == 0x1010)
            throw system_error();
    };
    EXPECT_THROW(host_.enumerate(5), system_error);
    devices_->obey("fault controller-start");
    EXPECT_TRUE(controller_.fails(controller_fault::start));
}

/* The dissectors know the protocols better than any expectation written here. */
TEST_F(usb_options_test, a_capture_is_understood_down_to_the_scsi_commands)
{
    auto record = [&](usb_controller &controller, auto &host, std::uint32_t port_enabled) {
        start({{"--disk", "FILE1,size=1M"},
               {"--usb-capture", "FILE.pcap"},
               {"--fault", "stall,write"},
               {"--fault", "empty-sense,read,n=2"}},
              controller, host);
        ASSERT_TRUE(host.reset_port(1) & port_enabled);
        ASSERT_FALSE(host.enumerate(5).empty());
        bulk_only_client client(host, 5);
        // 64 sectors of 512 bytes. The spans below cut the 36 bytes down to the length that each
        // command returns.
        bytes data(36), sectors(32768, 0x5a);
        client.run({0x12, 0, 0, 0, 36, 0}, true, data);
        client.run({0x5a, 8, 8, 0, 0, 0, 0, 0, 28, 0}, true, std::span(data).first(28));
        client.run({0x25, 0, 0, 0, 0, 0, 0, 0, 0, 0}, true, std::span(data).first(8));
        client.write(3, 64, sectors);
        client.sense();
        client.write(3, 64, sectors);
        client.read(3, 64, sectors);
        client.read(3, 64, sectors);
        client.flush();
        // No command is under way, so the disk has nothing to send and the transfer must time out;
        // a short patience keeps the wait short. Nobody has address 99.
        host.patience_ms = 5;
        EXPECT_EQ(host.transfer(5, 0x81, data).end, ending::timed_out);
        EXPECT_TRUE(host.fetch(99, 0x80, 6, 0x0100, 18).empty());
        // The controller outlives the devices, so it lets go of the capture first. The file is
        // read only when both steps are done.
        controller.set_capture(nullptr);
        devices_.reset();

        std::string tshark = "tshark -r " + shell_word(path_ + ".pcap") + " 2>/dev/null ";
        EXPECT_EQ(output_of(tshark + "-Y '_ws.malformed || _ws.expert.severity == error'"), "");
        // The opcodes from 0x12 on follow the calls above: inquiry, mode sense, read capacity,
        // write, request sense, write, two reads and the cache flush.
        EXPECT_EQ(output_of(tshark + "-Y usbms.dCBWSignature -T fields -e scsi_sbc.opcode "
                                     "-e scsi.spc.opcode | tr -d '\\t' | tr '\\n' ' '"),
                  "0x00 0x12 0x5a 0x25 0x2a 0x03 0x2a 0x28 0x28 0x35 ");
        EXPECT_EQ(output_of(tshark + "-Y 'usb.urb_status == -104' -T fields -e usb.dst"), "host\n");
        // The statuses are negative Linux error numbers: -115 is a request in progress, -71 its
        // end in a protocol error. The -104 above is the transfer given up after its timeout.
        EXPECT_EQ(output_of(tshark + "-Y 'usb.device_address == 99' -T fields "
                                     "-e usb.bDescriptorType -e usb.urb_status | tr '\n' ' '"),
                  "0x01\t-115 \t-71 ");
        EXPECT_EQ(output_of(tshark + "-Y 'usbms.dCSWStatus == 1' | wc -l"), "3\n");
    };
    // The enable bit of a port is 4 on EHCI and 2 on OHCI.
    record(controller_, host_, 4);
    record(slow_controller_, slow_host_, 2);
}

} // namespace
} // namespace board::test
