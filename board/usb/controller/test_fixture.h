/* What the tests of both host controllers share: disks to plug in, and the interrupt line. */
#pragma once

#include "machine/clock.h"
#include "usb/controller/test_host.h"
#include "usb/disk/device.h"

#include <gtest/gtest.h>

#include <functional>
#include <memory>

namespace board::test
{

/* Keeps what it hears, and sends numbered packets whose length grows by one. */
class isochronous_device : public usb_function
{
public:
    // The speed is the fastest that the device agrees to at a reset; 0x81 sends and 0x02 receives.
    explicit isochronous_device(usb_speed speed)
        : usb_function({.fastest = speed,
                        .endpoints = {{0x81, usb_endpoint_type::isochronous, 1023, 1024, 1, 1},
                                      {0x02, usb_endpoint_type::isochronous, 1023, 1024, 1, 1}}})
    {
    }
    bytes heard;
    std::uint32_t sent = 0;

private:
    bool special_request(const usb_request &, bytes &) override { return false; }
    usb_reply data_out(unsigned, std::span<const std::uint8_t> data) override
    {
        heard.insert(heard.end(), data.begin(), data.end());
        return usb_reply::ack;
    }
    usb_reply data_in(unsigned, std::uint32_t, bytes &to) override
    {
        // Packet n has 100 + n bytes of value n: the first is 101 bytes of 1, the second 102 bytes
        // of 2. A test can thus tell from length and content which packet it got.
        sent++;
        to.assign(100 + sent, sent);
        return usb_reply::ack;
    }
    void restart() override {}
};

class controller_test : public ::testing::Test, protected interrupt_sink
{
protected:
    // Suite and test name go into the path, so that different tests running at the same time do
    // not share an image file.
    controller_test()
        : path_(::testing::TempDir() + "quarix-" +
                ::testing::UnitTest::GetInstance()->current_test_info()->test_suite_name() + "-" +
                ::testing::UnitTest::GetInstance()->current_test_info()->name())
    {
        // A run that broke off may have left its file behind.
        std::remove((path_ + ".img").c_str());
        image_ = std::make_unique<disk_image>(path_ + ".img", 512, 1 << 20);
    }
    ~controller_test() override { std::remove((path_ + ".img").c_str()); }

    void set_line(unsigned line, bool high) override
    {
        EXPECT_EQ(line, 1u);
        interrupt_ = high;
    }

    // Each disk works on the same image. The vector holds pointers, so the returned reference
    // stays good when more disks are added.
    usb_disk &disk(usb_speed speed, disk_transport transport = disk_transport::bulk_only)
    {
        disks_.push_back(std::make_unique<usb_disk>(*image_, speed, transport, false, "7"));
        return *disks_.back();
    }

    /* What the strict checker says when software does something. */
    std::string complaint(const std::function<void()> &something)
    {
        // Gives the text of the report, or "nothing" if the run was not stopped. Other exceptions
        // pass through.
        try {
            something();
        } catch (const run_stopped &stop) {
            EXPECT_EQ(stop.why(), stop_reason::kernel_bug);
            return stop.what();
        }
        return "nothing";
    }

    /* A rule that real hardware would let pass, broken once. */
    struct broken_rule {
        // Text that must occur somewhere in the report.
        const char *report;
        std::function<void()> act;
    };
    template <class Host>
    void expect_complaints(std::span<const broken_rule> rules, Host &host, device &controller,
                           const std::function<void()> &start)
    {
        // Each rule gets a fresh start, because the one before left the controller stopped in the
        // middle of its work.
        for (const broken_rule &rule : rules) {
            start();
            // The mistake should be noticed soon; if it is not, the test should not wait long.
            host.patience_ms = 5;
            std::string report = complaint(rule.act);
            EXPECT_NE(report.find(rule.report), report.npos) << rule.report << ": " << report;
            // The action may have installed a hook, which must not run during the next rule.
            host.meanwhile = nullptr;
            host.patience_ms = 1000;
            controller.reset();
        }
    }

    /* The hub has nothing to tell until its ports have power; then it names the one in use. */
    template <class Host>
    void expect_news_from_hub(Host &host, std::uint8_t address, unsigned port_in_use)
    {
        // One byte holds the hub's change bits: bit 0 is for the hub itself and bit n for port n,
        // so a device at port 2 gives 0x04.
        bytes changed(1);
        host.poll_as_interrupt(address, 0x81);
        host.patience_ms = 20;
        // Without port power there is no change to report, so the transfer has to run out of time.
        EXPECT_EQ(host.transfer(address, 0x81, changed).end, ending::timed_out);
        host.patience_ms = 1000;
        // Request 3 with feature 8 switches on the power of a port.
        for (unsigned port = 1; port <= 4; port++)
            EXPECT_EQ(host.order(address, 0x23, 3, 8, port), ending::done);
        EXPECT_EQ(host.transfer(address, 0x81, changed).end, ending::done);
        EXPECT_EQ(changed[0], 1 << port_in_use);
    }

    /* Stalls, transfers given up in the middle, and a device that stops answering. */
    template <class Host>
    void expect_recovery(Host &host, usb_disk &d, std::uint8_t address)
    {
        bulk_only_client client(host, address);
        bytes data(32768, 1);
        // Some of these faults end only by timeout, so waiting is kept short.
        host.patience_ms = 50;
        // The reads ask for 64 sectors of 512 bytes, 32768 in all. A `reset` result has zero bytes
        // moved, because `recover` reports none.
        const std::pair<const char *, disk_result> cases[] = {
            {"stall", {disk_result::failed, 16384}},
            {"stalled-status", {disk_result::passed, 32768}},
            {"short-data", {disk_result::passed, 16385}},
            {"hang", {disk_result::reset}},
            {"short-status", {disk_result::reset}},
        };
        for (auto &[fault, expected] : cases) {
            SCOPED_TRACE(fault);
            // Replaces the rules left from the case before.
            d.rules = {parse_disk_fault(fault)};
            EXPECT_EQ(client.read(0, 64, data), expected);
            // The second read must pass in full: this shows that halts are cleared and both sides
            // agree on the toggles again.
            EXPECT_EQ(client.read(0, 64, data), (disk_result{disk_result::passed, 32768}));
        }
        // Here the recovery requests get no answer either, so `recover` gives up with `lost`.
        d.rules = {parse_disk_fault("no-answer")};
        EXPECT_EQ(client.read(0, 64, data).end, disk_result::lost);
    }

    std::string path_;
    bool interrupt_ = false;
    clock clock_{400000000};
    small_memory ram_;
    // Declared before the disks that refer to it, and so destroyed after them.
    std::unique_ptr<disk_image> image_;
    std::vector<std::unique_ptr<usb_disk>> disks_;
};

} // namespace board::test
