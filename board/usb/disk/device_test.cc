/*
 * Checks the disk from the host's end of the port. Packets go from `host_` through `port_` to
 * `disk_`, which keeps its sectors in `image_`, a file that the tests can read back. plug() builds
 * this chain anew and enumerates the device, so a test can call it midway to change sector size,
 * transport or speed. The Bulk-Only tests talk through a client that tells how a command ended and
 * how many bytes moved, while the CBI tests send their requests by hand. Faults are set as rules
 * on the disk, after the commands that they must not strike.
 */
#include "machine/device.h"
#include "usb/controller/test_host.h"
#include "usb/disk/device.h"

#include <gtest/gtest.h>

#include <fstream>
#include <random>
#include <set>

namespace board::test
{
namespace
{

/* A disk of its own for each test, plugged into a port that nobody listens to. */
class disk_test : public ::testing::Test, protected usb_port_owner
{
protected:
    // Counted in units of 512 bytes whatever the sector size is: the file has 131072 bytes, which
    // are 256 sectors of 512 or 32 of 4096.
    static constexpr std::uint64_t sectors = 256;

    disk_test()
        : path_(::testing::TempDir() + "quarix-" +
                ::testing::UnitTest::GetInstance()->current_test_info()->name() + ".img")
    {
        // A file left by an earlier run would bring its old contents into the test.
        std::remove(path_.c_str());
        plug(512);
    }
    ~disk_test() override
    {
        host_.reset();
        disk_.reset();
        std::remove(path_.c_str());
    }

    void connection_changed(usb_port &) override {}

    // Replaces disk and host but leaves the file in place, so what was written before is still
    // there unless the test removes it.
    void plug(std::uint32_t sector_size, disk_transport transport = disk_transport::bulk_only,
              usb_speed speed = usb_speed::high)
    {
        // Taken down from the user to the used: the host works on the disk, and the disk on the
        // image. The old image has to be gone before the new one is made, because a second one on
        // the same file throws.
        host_.reset();
        disk_.reset();
        image_.reset();
        image_ = std::make_unique<disk_image>(path_, sector_size, 512 * sectors);
        disk_ = std::make_unique<usb_disk>(*image_, speed, transport, true, "1");
        port_.plug(*disk_);
        host_ = std::make_unique<packet_host>(port_);
        EXPECT_FALSE(host_->enumerate(1).empty());
    }

    bytes file() const
    {
        std::ifstream in(path_, std::ios::binary);
        return bytes(std::istreambuf_iterator<char>(in), {});
    }

    static bytes pattern(std::size_t size, unsigned seed)
    {
        // The generator turns a seed of 0 into 1, so without the addition seeds 0 and 1 would give
        // the same data.
        std::minstd_rand next(seed + 1);
        bytes data(size);
        std::generate(data.begin(), data.end(), next);
        return data;
    }

    std::string path_;
    usb_port port_{*this, nullptr, 1};
    std::unique_ptr<disk_image> image_;
    std::unique_ptr<usb_disk> disk_;
    std::unique_ptr<packet_host> host_;
};

TEST_F(disk_test, belongs_to_one_board_at_a_time)
{
    // The fixture's own image still holds the file, so opening it again has to fail.
    EXPECT_THROW(disk_image(path_, 512, std::nullopt), std::runtime_error);
}

TEST_F(disk_test, sectors_of_both_sizes_and_speeds_reach_the_file_and_come_back)
{
    for (std::uint32_t size : {512u, 4096u}) {
        for (usb_speed speed : {usb_speed::full, usb_speed::high}) {
            plug(size, disk_transport::bulk_only, speed);
            bulk_only_client disk(*host_, 1);

            bytes capacity(8);
            ASSERT_EQ(disk.run({0x25, 0, 0, 0, 0, 0, 0, 0, 0, 0}, true, capacity).end,
                      disk_result::passed);
            // READ CAPACITY answers with the last sector, not with their number: 255 for sectors
            // of 512 bytes, 31 for 4096. Both fit into the one byte that is compared, and the
            // sector size differs only in its second lowest byte, 2 or 16.
            std::uint32_t last = 512 * sectors / size - 1;
            EXPECT_EQ(capacity,
                      (bytes{0, 0, 0, std::uint8_t(last), 0, 0, std::uint8_t(size >> 8), 0}));

            // Size and speed go into the seed, so data left in the file by the turn before cannot
            // pass for this one's.
            bytes written = pattern(3 * size, size + unsigned(speed)), read(3 * size);
            EXPECT_EQ(disk.write(last - 2, 3, written).end, disk_result::passed);
            EXPECT_EQ(disk.read(last - 2, 3, read),
                      (disk_result{disk_result::passed, read.size()}));
            EXPECT_EQ(read, written);
            // No flush was sent: a write is expected in the file at once, and only cut_power()
            // takes any of it back. The three sectors are the disk's last, so they are compared
            // with the end of the file.
            bytes all = file();
            EXPECT_TRUE(std::equal(written.begin(), written.end(), all.end() - written.size()));

            /* Half of a write is whole sectors, too. */
            disk_->rules = {parse_disk_fault("short-data,write")};
            bytes zeroes(3 * size);
            // Half of three sectors is one and a half, which is rounded down to one. The command
            // still passes, and only the count of moved bytes gives it away.
            EXPECT_EQ(disk.write(last - 2, 3, zeroes), (disk_result{disk_result::passed, size}));
            std::fill_n(written.begin(), size, 0);
            EXPECT_EQ(disk.read(last - 2, 3, read).end, disk_result::passed);
            EXPECT_EQ(read, written);

            // The second of these sectors is beyond the end, so the whole command is refused as an
            // address out of range.
            EXPECT_EQ(disk.read(last, 2, std::span(read).first(2 * size)).end, disk_result::failed);
            EXPECT_EQ(disk.sense(), std::pair(5u, 0x2100u));
        }
    }
}

/* What a fault makes of reading or writing eight sectors, and what the sense data says. */
struct fault_case {
    // The start of a rule, to which the test adds sectors and count. In the results, a missing
    // number of bytes is 0; in the sense pairs, the key comes first, then the additional code and
    // its qualifier as one number.
    const char *option;
    disk_result read, write;
    std::pair<unsigned, unsigned> read_sense, write_sense;
};

constexpr std::pair no_sense{0u, 0u}, was_reset{6u, 0x2900u};

// Bytes moved show when a fault strikes. A bad sector stops a read before its data, but a write
// only after all 4096 bytes have come, when the disk finishes it. A stall comes after half, 2048.
// `reset` means that the client had to recover the disk, `lost` that the disk was gone.
// `stalled-status` passes because the second try for the status succeeds.
const fault_case fault_cases[] = {
    {"io-error", {disk_result::failed}, {disk_result::failed, 4096}, {3, 0x1100}, {3, 0x0c00}},
    {"stall", {disk_result::failed, 2048}, {disk_result::failed, 2048}, {11, 0}, {11, 0}},
    {"stalled-status",
     {disk_result::passed, 4096},
     {disk_result::passed, 4096},
     no_sense,
     no_sense},
    {"phase-error", {disk_result::reset}, {disk_result::reset}, no_sense, no_sense},
    {"short-status", {disk_result::reset}, {disk_result::reset}, no_sense, no_sense},
    {"wrong-signature", {disk_result::reset}, {disk_result::reset}, no_sense, no_sense},
    {"wrong-tag", {disk_result::reset}, {disk_result::reset}, no_sense, no_sense},
    {"short-data", {disk_result::passed, 2049}, {disk_result::passed, 2048}, no_sense, no_sense},
    {"empty-sense", {disk_result::failed}, {disk_result::failed}, no_sense, no_sense},
    {"hang", {disk_result::reset}, {disk_result::reset}, no_sense, no_sense},
    {"no-data", {disk_result::passed}, {disk_result::passed}, no_sense, no_sense},
    {"no-answer", {disk_result::lost}, {disk_result::lost}, was_reset, was_reset},
    {"unplug", {disk_result::lost}, {disk_result::lost}, was_reset, was_reset},
    {"write-protected,times=1",
     {disk_result::passed, 4096},
     {disk_result::failed},
     no_sense,
     {7, 0x2700}},
    {"getting-ready,times=1",
     {disk_result::failed},
     {disk_result::failed},
     {2, 0x0401},
     {2, 0x0401}},
    {"no-medium,times=1", {disk_result::failed}, {disk_result::failed}, {2, 0x3a00}, {2, 0x3a00}},
};

TEST_F(disk_test, faults_strike_the_chosen_command_and_no_other)
{
    for (const fault_case &c : fault_cases) {
        for (bool writes : {false, true}) {
            SCOPED_TRACE(std::string(c.option) + (writes ? ", writing" : ", reading"));
            // Each case gets a disk of its own, so neither sense data nor counted commands carry
            // over from the last.
            plug(512);
            bulk_only_client disk(*host_, 1);
            bytes data = pattern(4096, writes), other(512);
            // Sectors 8 to 15, of which only the last is within the rule's range; touching one of
            // its sectors is enough.
            auto run = [&] { return writes ? disk.write(8, 8, data) : disk.read(8, 8, data); };
            const disk_result fine = {disk_result::passed, data.size()};

            /* The second command that touches sector 15, which is the third of all. */
            disk_->rules = {parse_disk_fault(std::string(c.option) + ",sectors=15-20,n=2")};
            EXPECT_EQ(run(), fine);
            // Sector 7 is outside the range, so this command must neither be struck nor count as
            // the second.
            EXPECT_EQ(disk.read(7, 1, other).end, disk_result::passed);
            disk_result struck = run();
            EXPECT_EQ(struck, writes ? c.write : c.read);

            if (struck.end == disk_result::lost) {
                // A lost disk has to be plugged in, reset and enumerated again before it can be
                // asked. That is why its sense data tells of a reset and not of the fault.
                port_.plug(*disk_);
                host_->reset_port();
                EXPECT_FALSE(host_->enumerate(1).empty());
            }
            EXPECT_EQ(disk.sense(), writes ? c.write_sense : c.read_sense);
            // The medium that returns counts as a new one, so one more command fails with that
            // news before the disk works again.
            if (disk_->rules[0].fault == disk_fault::no_medium) {
                EXPECT_EQ(run().end, disk_result::failed);
                EXPECT_EQ(disk.sense(), std::pair(6u, 0x2800u));
            }
            // The rule has struck and is used up: the same command passes once more.
            EXPECT_EQ(run(), fine);
        }
    }
}

TEST_F(disk_test, news_come_first_and_only_once)
{
    const auto ready = [](bulk_only_client &disk) { return disk.run({0, 0, 0, 0, 0, 0}).end; };
    const auto move_medium = [](bulk_only_client &disk, std::uint8_t order) {
        return disk.run({0x1b, 0, 0, 0, order, 0}).end;
    };
    bytes answer(36);
    bulk_only_client disk(*host_, 1);
    // The client exists before this reset, so the news of it is still waiting for the commands
    // below.
    host_->reset_port();
    EXPECT_FALSE(host_->enumerate(1).empty());
    // INQUIRY is answered although news is pending, and does not use it up: the next command still
    // fails with it.
    EXPECT_EQ(disk.run({0x12, 0, 0, 0, 36, 0}, true, answer).end, disk_result::passed);
    EXPECT_EQ(ready(disk), disk_result::failed);
    EXPECT_EQ(disk.sense(), was_reset);
    EXPECT_EQ(ready(disk), disk_result::passed);

    /* The medium stays while its removal is prevented, and comes back as another one. */
    EXPECT_EQ(disk.run({0x1e, 0, 0, 0, 1, 0}).end, disk_result::passed);
    // An order of 2 ejects the medium, and 3 loads it again.
    EXPECT_EQ(move_medium(disk, 2), disk_result::failed);
    EXPECT_EQ(disk.sense(), std::pair(5u, 0x5302u));
    EXPECT_EQ(ready(disk), disk_result::passed);
    EXPECT_EQ(disk.run({0x1e, 0, 0, 0, 0, 0}).end, disk_result::passed);
    EXPECT_EQ(move_medium(disk, 2), disk_result::passed);
    EXPECT_EQ(ready(disk), disk_result::failed);
    EXPECT_EQ(disk.sense(), std::pair(2u, 0x3a00u));
    EXPECT_EQ(move_medium(disk, 3), disk_result::passed);
    EXPECT_EQ(ready(disk), disk_result::failed);
    EXPECT_EQ(disk.sense(), std::pair(6u, 0x2800u));
    EXPECT_EQ(ready(disk), disk_result::passed);

    /* Whoever prevented it is gone after a reset. */
    EXPECT_EQ(disk.run({0x1e, 0, 0, 0, 1, 0}).end, disk_result::passed);
    host_->reset_port();
    EXPECT_FALSE(host_->enumerate(1).empty());
    // This failure is the news of the reset. It has to be taken first, or the ejection below would
    // fail with it.
    EXPECT_EQ(ready(disk), disk_result::failed);
    EXPECT_EQ(move_medium(disk, 2), disk_result::passed);
}

TEST_F(disk_test, sense_names_the_bad_sector_or_does_not_come)
{
    bulk_only_client disk(*host_, 1);
    // The second rule counts only REQUEST SENSE, opcode 3, and strikes the second one. The client
    // sends none by itself after a failed read, so the two sent below are numbers one and two.
    disk_->rules = {parse_disk_fault("io-error,sectors=20-30,times=always"),
                    parse_disk_fault("no-data,command=3,n=2")};
    bytes data(16 * 512), sense(18);
    EXPECT_EQ(disk.read(16, 16, data).end, disk_result::failed);
    EXPECT_EQ(disk.run({3, 0, 0, 0, 18, 0}, true, sense).moved, 18u);
    // The read covers sectors 16 to 31, and the first bad one is 20. Byte 2 holds the key, 3 for a
    // medium error; bytes 3 to 6 hold the sector, highest byte first; and the top bit of byte 0
    // says that they are valid.
    EXPECT_EQ(bytes(sense.begin(), sense.begin() + 7), (bytes{0xf0, 0, 3, 0, 0, 0, 20}));
    EXPECT_EQ(disk.read(25, 1, std::span(data).first(512)).end, disk_result::failed);
    EXPECT_EQ(disk.run({3, 0, 0, 0, 18, 0}, true, sense), (disk_result{disk_result::passed, 0}));
}

/* The same seed takes the same time, another seed another one; and no data is lost by it. */
TEST_F(disk_test, commands_take_time_by_their_seed)
{
    std::set<cycles> times;
    // Seed 3 comes twice: four runs must give exactly three different times.
    for (unsigned seed : {1, 2, 3, 3}) {
        plug(512);
        clock time(100'000'000);
        disk_->pace.emplace(time, seed);
        // Nothing else in this test moves the clock. Without it a busy disk would answer NAK for
        // ever.
        host_->meanwhile = [&] { time.advance_to(time.now() + 1000); };
        bulk_only_client disk(*host_, 1);
        bytes written = pattern(16384, seed), read(16384);
        EXPECT_EQ(disk.write(3, 32, written).end, disk_result::passed);
        EXPECT_EQ(disk.flush().end, disk_result::passed);
        EXPECT_EQ(disk.read(3, 32, read).end, disk_result::passed);
        EXPECT_EQ(read, written);
        EXPECT_GT(time.now(), time.from_microseconds(600));
        times.insert(time.now());
    }
    EXPECT_EQ(times.size(), 3u);
}

TEST_F(disk_test, a_malformed_command_block_halts_both_endpoints_until_the_class_reset)
{
    // One byte less than a wrapper has. The transfer itself succeeds, since the disk acknowledges
    // the packet before it halts.
    bytes wrapper(30, 0);
    EXPECT_EQ(host_->transfer(1, 2, wrapper).end, ending::done);
    for (std::uint8_t endpoint : {0x81, 2}) {
        // Clearing the halt is accepted, but the disk sets it again at once. The host's toggle has
        // to start over too, as it does after any cleared halt, so that the stall is the only
        // thing left to see.
        EXPECT_EQ(host_->order(1, 0x02, 1, 0, endpoint), ending::done);
        host_->clear_toggle(1, endpoint);
        EXPECT_EQ(host_->transfer(1, endpoint, wrapper).end, ending::stalled);
    }
    bulk_only_client disk(*host_, 1); /* recovers */
    EXPECT_EQ(disk.sense(), was_reset);
    EXPECT_EQ(disk.run({0, 0, 0, 0, 0, 0}).end, disk_result::passed);
}

TEST_F(disk_test, the_write_cache_is_a_changeable_mode)
{
    bulk_only_client disk(*host_, 1);
    auto caching = [&](std::uint8_t page) {
        bytes data(8 + 20);
        // The 8 in the second byte asks for no block descriptors, so the page follows the 8-byte
        // header directly. Byte 10 is then the page's third, where 0x04 is the write cache bit.
        EXPECT_EQ(disk.run({0x5a, 8, page, 0, 0, 0, 0, 0, 28, 0}, true, data).end,
                  disk_result::passed);
        EXPECT_EQ(data[3], 0x10) << "FUA and DPO are supported";
        EXPECT_EQ(data[8] & 0x3f, 8);
        return data;
    };
    bytes page = caching(0x08);
    EXPECT_EQ(page[10], 0x04);
    // Adding 0x40 to the page asks for a mask of what can be changed instead of the current
    // values.
    EXPECT_EQ(caching(0x48)[10], 0x04);

    // The first two bytes are the length of the data, which is reserved when sending it back and
    // has to be zero. Clearing byte 10 switches the cache off.
    page[0] = page[1] = page[10] = 0;
    EXPECT_EQ(disk.run({0x55, 0x10, 0, 0, 0, 0, 0, 0, 28, 0}, false, page).end,
              disk_result::passed);
    EXPECT_EQ(caching(0x08)[10], 0);
}

/*
 * Random writes and flushes against a model: after a power cut every sector holds what
 * was there at the last flush or something written to it since, and never less than
 * what was written through.
 */
TEST_F(disk_test, a_power_cut_loses_only_unflushed_writes_and_repeats_from_its_seed)
{
    for (unsigned seed = 0; seed < 40; seed++) {
        SCOPED_TRACE(seed);
        bytes survivors[2];
        for (bytes &left : survivors) {
            // A new file is all zeros, which is what the model starts with. Both runs of a seed
            // need the same start to be comparable.
            std::remove(path_.c_str());
            plug(512);
            bulk_only_client disk(*host_, 1);
            std::mt19937 next(seed);
            // For each sector, the values it may hold after a power cut, oldest first. Each write
            // has its own number `n` as contents. Plain writes of 4 and 7 make {0, 4, 7}; a flush
            // leaves {7}; writing 9 through leaves {9}, and a plain 10 after it {9, 10}.
            std::vector<std::vector<std::uint8_t>> possible(sectors, {0});

            for (unsigned n = 1; n <= 30; n++) {
                if (next() % 8 == 0) {
                    EXPECT_EQ(disk.flush().end, disk_result::passed);
                    for (auto &p : possible)
                        p = {p.back()};
                }
                // Writes stay within sectors 0 to 14, so that they often overlap and a sector gets
                // several candidates.
                unsigned first = next() % 12, count = 1 + next() % 4;
                bool through = next() % 6 == 0;
                bytes data(512 * count, n);
                EXPECT_EQ(disk.write(first, count, data, through).end, disk_result::passed);
                for (unsigned s = first; s < first + count; s++) {
                    if (through)
                        possible[s].clear();
                    possible[s].push_back(n);
                }
            }
            image_->cut_power({.seed = seed});
            left = file();
            for (unsigned s = 0; s < sectors; s++) {
                std::uint8_t value = left[512 * s];
                // Exactly one match, since no value is listed twice for a sector. The next check
                // wants that value in all 512 bytes: a sector is old or new, never a mixture.
                EXPECT_EQ(std::count(possible[s].begin(), possible[s].end(), value), 1) << s;
                EXPECT_EQ(std::count(left.begin() + 512 * s, left.begin() + 512 * (s + 1), value),
                          512);
            }
        }
        EXPECT_EQ(survivors[0], survivors[1]);
    }
}

TEST_F(disk_test, chosen_writes_survive_a_power_cut)
{
    bulk_only_client disk(*host_, 1);
    // `n` is the number of the write, its sector and its contents in one. The list counts writes
    // from 1, so sectors 2 and 4 keep their data and 1 and 3 are zero again.
    for (unsigned n = 1; n <= 4; n++) {
        bytes data(512, n);
        disk.write(n, 1, data);
    }
    image_->cut_power({.rule = surviving_writes::listed, .list = {2, 4}});
    bytes left = file();
    for (unsigned n = 1; n <= 4; n++)
        EXPECT_EQ(left[512 * n], n % 2 ? 0 : n);
}

TEST_F(disk_test, cbi_takes_commands_on_endpoint_0_and_reports_on_the_interrupt_endpoint)
{
    for (disk_transport transport : {disk_transport::cbi, disk_transport::cbi_plain}) {
        plug(512, transport);
        auto order = [&](bytes command) {
            // The command travels as the data of a class request, whose length is in the seventh
            // byte.
            request r = {0x21, 0, 0, 0, 0, 0, std::uint8_t(command.size()), 0};
            return host_->control(1, r, command).end;
        };
        // Plain CBI has no status to fetch, so nothing is checked there; the host would have to
        // ask for sense data.
        auto status = [&](std::uint8_t expected) {
            bytes block(2);
            if (transport == disk_transport::cbi) {
                EXPECT_EQ(host_->transfer(1, 0x83, block), (outcome{ending::done, 2}));
                EXPECT_EQ(block, (bytes{0, expected}));
            }
        };

        EXPECT_EQ(order({0, 0, 0, 0, 0, 0}), ending::stalled) << "it was reset";
        bytes written = pattern(1024, 3), read(1024);
        // Two sectors from sector 5 on. Commands are padded to 12 bytes here, though the disk
        // takes 6 to 16.
        EXPECT_EQ(order({0x2a, 0, 0, 0, 0, 5, 0, 0, 2, 0, 0, 0}), ending::done);
        EXPECT_EQ(host_->transfer(1, 2, written).end, ending::done);
        status(0);
        EXPECT_EQ(order({0x28, 0, 0, 0, 0, 5, 0, 0, 2, 0, 0, 0}), ending::done);
        EXPECT_EQ(host_->transfer(1, 0x81, read).end, ending::done);
        EXPECT_EQ(read, written);
        status(0);

        /* A command that cannot start is refused at once; one that fails later says so. */
        EXPECT_EQ(order({0xff, 0, 0, 0, 0, 0}), ending::stalled);
        disk_->rules = {parse_disk_fault("io-error,write")};
        // Accepted, because a bad sector shows only when the data is in. With plain CBI even the
        // data ends well, and only the sense data below tells of the error.
        EXPECT_EQ(order({0x2a, 0, 0, 0, 0, 5, 0, 0, 2, 0, 0, 0}), ending::done);
        EXPECT_EQ(host_->transfer(1, 2, written).end, ending::done);
        status(1);
        bytes sense(18);
        EXPECT_EQ(order({3, 0, 0, 0, 18, 0}), ending::done);
        EXPECT_EQ(host_->transfer(1, 0x81, sense).end, ending::done);
        EXPECT_EQ(sense[2], 3);
        status(0);
        // Not run as a SCSI command: accept_command() knows it by its first two bytes and restarts
        // the transport.
        EXPECT_EQ(order({0x1d, 4, 255, 255, 255, 255, 255, 255, 255, 255, 255, 255}), ending::done);
    }
}

TEST_F(disk_test, cbi_shows_faults_in_its_own_way)
{
    // All cases write eight sectors, 4096 bytes, so a fault at the halfway point shows after 2048.
    const outcome all = {ending::done, 4096}, half = {ending::stalled, 2048};
    const struct {
        const char *fault;
        outcome data, status;
        bytes block;
    } cases[] = {
        {"stall", half, {ending::done, 2}, {0, 1}},
        {"short-data", half, {ending::done, 2}, {0, 0}},
        {"stalled-status", all, {ending::stalled, 0}, {}},
        {"phase-error", all, {ending::done, 2}, {0, 2}},
        {"short-status", all, {ending::done, 1}, {0}},
        {"wrong-signature", all, {ending::done, 2}, {1, 0}},
        {"hang", {ending::timed_out, 2048}, {ending::timed_out, 0}, {}},
        {"no-answer", {ending::failed, 2048}, {ending::failed, 0}, {}},
    };
    for (const auto &c : cases) {
        SCOPED_TRACE(c.fault);
        plug(512, disk_transport::cbi);
        bytes question(12);
        // Takes the news of the reset, so that it cannot fail the write. The rule is set only
        // afterwards, or this command would meet it first.
        host_->control(1, {0x21, 0, 0, 0, 0, 0, 12, 0}, question); /* it was reset */
        disk_->rules = {parse_disk_fault(c.fault)};
        bytes command = {0x2a, 0, 0, 0, 0, 5, 0, 0, 8, 0, 0, 0}, data(4096), block(2);
        EXPECT_EQ(host_->control(1, {0x21, 0, 0, 0, 0, 0, 12, 0}, command).end, ending::done);
        // With `short-data` the disk wants 2048 of the 4096 bytes and stalls the rest as excess,
        // yet reports success. `stall` looks the same here and differs only in the status.
        EXPECT_EQ(host_->transfer(1, 2, data), c.data);
        const outcome status = host_->transfer(1, 0x83, block);
        EXPECT_EQ(status, c.status);
        // Only the bytes that came are compared; the rest of the block is still the zeros it was
        // made with.
        block.resize(status.moved);
        EXPECT_EQ(block, c.block);
    }
}

} // namespace
} // namespace board::test
