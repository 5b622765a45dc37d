/*
 * Drives the UART mostly through byte registers and plays the other end of the line with receive
 * and the sent callback. Each test starts with a fresh port and clock; since time stands still
 * until pass moves it, the state between two characters can be checked exactly.
 */
#include "soc/line_probe.h"
#include "soc/uart.h"

#include <gtest/gtest.h>

namespace board
{

namespace
{

/* A UART with byte accesses as the kernel's driver makes them. */
struct uart_test : testing::Test {
    enum { DATA, IER, IIR, LCR, MCR, LSR, MSR, SCRATCH };

    std::uint8_t get(unsigned n)
    {
        // The register's value sits in the last byte of its word, so register 5 is at offset 23.
        std::uint32_t value = 0;
        EXPECT_TRUE(port.read(4 * n + 3, 1, value));
        return value;
    }
    void put(unsigned n, std::uint8_t value) { EXPECT_TRUE(port.write(4 * n + 3, 1, value)); }
    void pass(unsigned characters)
    {
        time.advance_to(time.now() + characters * port.character_time());
    }

    clock time{200'000'000};
    line_probe cpu;
    uart port{time, 40'000'000, interrupt_line(cpu, 3)};
    std::string output;

    void SetUp() override
    {
        port.sent = [this](std::uint8_t byte) { output += char(byte); };
    }
};

} // namespace

TEST_F(uart_test, is_detected_as_16550a)
{
    put(IIR, 0);
    put(IER, 0);
    EXPECT_EQ(get(IIR), 0x01);
    put(IIR, 0xc7);
    EXPECT_EQ(get(IIR), 0xc1);
    put(LCR, 0xbf);
    // The FIFO control stays reachable while the divisor bit of 0xbf is set.
    put(IIR, 0);
    EXPECT_EQ(get(IIR), 0x01);
    EXPECT_EQ(get(MSR), 0xb0);
}

TEST_F(uart_test, words_and_bytes_reach_the_same_register)
{
    port.write(0, 4, 'a');
    port.receive('b');
    EXPECT_EQ(output, "a");
    EXPECT_EQ(read_word(port, 0x14) & 1, 1u);
    EXPECT_EQ(read_word(port, 0), unsigned('b'));

    std::uint32_t value = 1;
    port.receive('c');
    // The first byte of the word reads as 0 and must not take the 'c' out of the queue.
    EXPECT_TRUE(port.read(0, 1, value));
    EXPECT_EQ(value, 0u);
    EXPECT_EQ(get(DATA), 'c');
}

TEST_F(uart_test, holding_empty_is_raised_and_acknowledged)
{
    put(IIR, 0x01);
    // Nothing was sent yet: enabling the cause with an empty transmitter is enough to raise it.
    put(IER, 0x02);
    EXPECT_TRUE(cpu.high);
    EXPECT_EQ(get(IIR), 0xc2);
    EXPECT_FALSE(cpu.high);
    EXPECT_EQ(get(IIR), 0xc1);

    put(DATA, 'x'); /* goes straight to the line */
    put(DATA, 'y');
    EXPECT_FALSE(cpu.high);
    EXPECT_EQ(get(LSR), 0x00);
    // 'y' moves to the line, which empties the queue but not yet the transmitter.
    pass(1);
    EXPECT_TRUE(cpu.high);
    EXPECT_EQ(get(LSR), 0x20);
    pass(1);
    EXPECT_EQ(get(LSR), 0x60);
    put(DATA, 'z');
    put(DATA, '!');
    EXPECT_FALSE(cpu.high);
    pass(2);
    EXPECT_EQ(output, "xyz!");
}

TEST_F(uart_test, receive_interrupts_by_trigger_and_timeout)
{
    put(IIR, 0x41); /* four bytes */
    put(IER, 0x01);
    for (char c : {'1', '2', '3'})
        port.receive(c);
    EXPECT_FALSE(cpu.high);
    pass(4);
    EXPECT_EQ(get(IIR), 0xcc);
    // Taking a byte ends the timeout, and the two left are below the trigger of four.
    EXPECT_EQ(get(DATA), '1');
    EXPECT_FALSE(cpu.high);

    port.receive('4');
    port.receive('5');
    EXPECT_EQ(get(IIR), 0xc4);
    for (char c : {'2', '3', '4', '5'})
        EXPECT_EQ(get(DATA), c);
    EXPECT_FALSE(cpu.high);
    // An empty receiver starts no timeout.
    pass(10);
    EXPECT_EQ(get(IIR), 0xc1);
}

TEST_F(uart_test, a_break_is_a_zero_byte_with_its_own_status)
{
    put(IIR, 0x01);
    put(IER, 0x05);
    port.receive('a');
    port.receive_break();
    // The break waits behind the 'a', so its error does not show yet.
    EXPECT_EQ(get(LSR) & 0x1f, 0x01);
    EXPECT_EQ(get(IIR), 0xc4);
    EXPECT_EQ(get(DATA), 'a');
    EXPECT_EQ(get(IIR), 0xc6);
    EXPECT_EQ(get(LSR) & 0x1f, 0x11);
    // The read above cleared the error, but the zero byte is still queued.
    EXPECT_EQ(get(LSR) & 0x1f, 0x01);
    EXPECT_EQ(get(DATA), 0);
    EXPECT_EQ(get(LSR) & 0x1f, 0x00);
}

TEST_F(uart_test, a_full_receiver_overruns_and_can_be_emptied)
{
    put(IIR, 0x01);
    // Sixteen fit; the last one is lost and sets the overrun bit until the status is read.
    for (int i = 0; i < 17; i++)
        port.receive(i);
    EXPECT_FALSE(port.has_room());
    EXPECT_EQ(get(LSR) & 0x1f, 0x03);
    EXPECT_EQ(get(LSR) & 0x1f, 0x01);
    // The enable bit stays as it was, so it is the clear bit, 0x02, that empties the receiver.
    put(IIR, 0x03);
    EXPECT_EQ(get(LSR) & 0x1f, 0x00);
}

TEST_F(uart_test, a_real_line_takes_its_time)
{
    port.use_real_line();
    EXPECT_EQ(port.character_time(), 200'000'000u * 10 / 115200);
}

TEST_F(uart_test, writing_into_a_full_transmitter_is_a_kernel_bug)
{
    put(IIR, 0x01);
    for (int i = 0; i < 17; i++) /* one on the line, sixteen waiting */
        put(DATA, 'a');
    EXPECT_THROW(put(DATA, 'b'), run_stopped);
}

TEST_F(uart_test, a_wrong_divisor_is_reported_once)
{
    int reports = 0;
    port.report = [&](const std::string &) { reports++; };

    put(DATA, 'a'); /* as the boot loader left it */
    pass(2);
    EXPECT_EQ(reports, 0);

    // Bit 7 maps the divisor over registers 0 and 1, so the next two writes send nothing and
    // enable nothing.
    put(LCR, 0x83);
    put(DATA, 108); /* right for a 200 MHz clock */
    put(IER, 0);
    EXPECT_EQ(get(DATA), 108);
    put(LCR, 0x03);
    // Three bytes at the same wrong speed must give a single report.
    for (int i = 0; i < 3; i++) {
        put(DATA, 'b');
        pass(2);
    }
    EXPECT_EQ(reports, 1);
}

} // namespace board
