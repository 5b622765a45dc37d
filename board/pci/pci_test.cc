/*
 * Drives whole boards through the registers of their PCI host block and looks at the card from
 * there: its identity, address registers, memories, capabilities and faults. start() must come
 * first, since the helpers use the board it makes. After that read() and write() hide which cycles
 * the model needs: local ones on the ri120, address, command and data on the other. Memory is
 * reached through the board's own address space.
 */
#include "machine/board.h"

#include <gtest/gtest.h>

#include <map>

namespace board
{
namespace
{

/* Configuration cycles as a kernel makes them, on one of the boards. */
class pci_test : public ::testing::Test
{
protected:
    // Makes a new board each time, so nothing written earlier in a test remains.
    void start(const char *model, const char *options)
    {
        board_ = std::make_unique<router_board>(*find_model(model));
        pci_options wanted;
        wanted.take(options);
        board_->pci->plug(wanted);
        local_ = std::string_view(model) == "ri120";
        block_ = local_ ? 0x180c0000 : 0x17001000;
    }

    void put(std::uint32_t offset, std::uint32_t value)
    {
        ASSERT_TRUE(board_->memory.device_write(block_ + offset, 4, value));
    }
    // A refused access is kept in answered_ and does not fail the test, since one case expects it.
    std::uint32_t get(std::uint32_t offset)
    {
        std::uint32_t value = 0;
        answered_ = board_->memory.device_read(block_ + offset, 4, value);
        return value;
    }

    // `device` counts only on the board with address cycles; a local address has no room for it.
    std::uint32_t read(unsigned at, unsigned function = 0, unsigned device = 17)
    {
        const std::uint32_t address = at | function << 8;
        if (local_) {
            put(0x00, address);
            return get(0x08);
        }
        // Device 17 is bit 28, so its function 1 is reached with 0x10000100.
        put(0x0c, address | 1u << (11 + device));
        put(0x10, 0x0a);
        return get(0x18);
    }
    void write(unsigned at, std::uint32_t value, unsigned function = 0)
    {
        const std::uint32_t address = at | function << 8;
        if (local_) {
            put(0x00, address | 0x10000);
            return put(0x04, value);
        }
        put(0x0c, address | 1u << (11 + 17));
        put(0x10, 0x0b);
        put(0x14, value);
    }
    void delay(unsigned us)
    {
        board_->time.advance_to(board_->time.now() + board_->time.from_microseconds(us));
    }

    /* Capabilities by their identities, up to the end of the list or a broken link. */
    std::map<unsigned, unsigned> capabilities(unsigned function, unsigned &end)
    {
        // `end` tells where the walk stopped: 0 after a proper list, the entry met again in a
        // loop, or a link that is below 0x40 or no multiple of 4.
        std::map<unsigned, unsigned> found;
        end = read(0x34, function) & 0xff;
        while (end >= 0x40 && end % 4 == 0) {
            const std::uint32_t entry = read(end, function);
            // emplace() fails on an identity already found, which keeps a looping list from being
            // walked for ever.
            if (!found.emplace(entry & 0xff, end).second)
                break;
            end = entry >> 8 & 0xff;
        }
        return found;
    }

    std::unique_ptr<router_board> board_;
    std::uint32_t block_ = 0;
    bool local_ = false;
    bool answered_ = false;
};

TEST_F(pci_test, a_card_is_found_and_sized_on_both_boards)
{
    for (const char *model : {"ri120", "rb433uah"}) {
        SCOPED_TRACE(model);
        start(model, "card");
        EXPECT_EQ(read(0x00), 0x00031209u);
        EXPECT_EQ(read(0x00, 1), 0x00041209u);
        EXPECT_EQ(read(0x00, 2), 0xffffffffu);
        if (!local_) {
            EXPECT_EQ(read(0x00, 0, 5), 0xffffffffu);
        }
        EXPECT_TRUE(read(0x0c) & 0x00800000);

        const std::pair<unsigned, std::uint32_t> masks[] = {
            {0x10, 0xfff0000c}, {0x14, 0xffffffff}, {0x18, 0x0000ff01}, {0x1c, 0xfffff000},
            {0x20, 0},          {0x24, 0},          {0x30, 0xffff0001},
        };
        // All ones are written to learn which bits a register keeps; the two that the card does
        // not have read as 0. The old values must go back, because the accesses below rely on
        // these addresses.
        for (auto [at, mask] : masks) {
            const std::uint32_t before = read(at);
            write(at, 0xffffffff);
            EXPECT_EQ(read(at), mask) << at;
            write(at, before);
            EXPECT_EQ(read(at), before) << at;
        }

        /* Its memory answers once it is switched on, in the order of its bytes. */
        std::uint32_t value;
        // The address is right, but bit 1 of the command register is still clear.
        EXPECT_FALSE(board_->memory.device_read(0x10000004, 4, value));
        write(0x04, 2);
        EXPECT_TRUE(board_->memory.device_write(0x10000004, 4, 0x11223344));
        EXPECT_TRUE(board_->memory.device_read(0x10000005, 1, value));
        EXPECT_EQ(value, 0x22u);
        // The bytes move with the register: 33 44 are now at 0x10200006, and the old address falls
        // silent.
        write(0x1c, 0x10200000);
        EXPECT_TRUE(board_->memory.device_read(0x10200006, 2, value));
        EXPECT_EQ(value, 0x3344u);
        EXPECT_FALSE(board_->memory.device_read(0x10000004, 4, value));

        /* The ROM needs a switch of its own. It has two images, the second one for us. */
        const auto rom = [&](unsigned at, unsigned size) {
            EXPECT_TRUE(board_->memory.device_read(0x10300000 + at, size, value)) << at;
            return value;
        };
        write(0x30, 0x10300000);
        EXPECT_FALSE(board_->memory.device_read(0x10300000, 4, value));
        write(0x30, 0x10300001);
        for (unsigned image : {0, 512}) {
            EXPECT_EQ(rom(image, 2), 0x55aau);
            const unsigned about = image + rom(image + 0x18, 1);
            EXPECT_EQ(rom(about, 4), 0x50434952u) << "PCIR";
            // The window gives bytes in their order, so the little-endian 0x1209 and 3 appear as
            // 09 12 03 00.
            EXPECT_EQ(rom(about + 4, 4), 0x09120300u) << "vendor and product";
            EXPECT_EQ(rom(about + 16, 2), 0x0100u) << "of 512 bytes";
            EXPECT_EQ(rom(about + 20, 2), image ? 0x0180u : 0x0000u) << "type, and whether last";
        }
        EXPECT_FALSE(board_->memory.device_write(0x10300000, 4, 0));
    }
}

TEST_F(pci_test, capabilities_can_be_used)
{
    start("rb433uah", "card");
    unsigned end;
    auto found = capabilities(0, end);
    EXPECT_EQ(end, 0u);
    ASSERT_EQ(found.size(), 4u);

    // The one in bit 15 clears an event, and the low two bits ask for state 3.
    write(found[0x01] + 4, 0x8003);
    EXPECT_EQ(read(found[0x01] + 4) & 3, 3u) << "power state D3";
    EXPECT_EQ(1 << (read(found[0x05]) >> 17 & 7), 8);
    write(found[0x05], 0xffffffff);
    // This is the fixed 0x0186 with all of the writable 0x0071 set. The 7 in bits 4 to 6 means 128
    // messages, and the register keeps it although the function offers 8.
    EXPECT_EQ(read(found[0x05]) >> 16, 0x01f7u) << "enabled, and more messages than there are";
    EXPECT_EQ((read(found[0x11]) >> 16 & 0x7ff) + 1, 16u);

    /* Product data, as a driver polls for it: up to 20 times after 4 or 1 microseconds. */
    auto poll = [&, at = found[0x03]](unsigned us, bool flag) {
        // Twenty waits of 4 or 1 microseconds make 80 or 20, both longer than the 10 that the card
        // takes.
        for (unsigned n = 0; n < 20; n++) {
            delay(us);
            if (bool(read(at) >> 31) == flag)
                return true;
        }
        return false;
    };
    // The address counts bytes, so 4 is the second word, and the clear flag asks for a read.
    write(found[0x03], 4 << 16);
    EXPECT_TRUE(poll(4, true));
    EXPECT_EQ(read(found[0x03] + 4), 0x69726175u) << "uari";
    // The data goes in first, because the write to the address word starts the transfer.
    write(found[0x03] + 4, 0x12345678);
    write(found[0x03], 0x80000000 | 64 << 16);
    EXPECT_TRUE(poll(1, false));
    write(found[0x03], 64 << 16);
    EXPECT_TRUE(poll(4, true));
    EXPECT_EQ(read(found[0x03] + 4), 0x12345678u);

    /* Fixed addresses: a 64-bit entry, a 32-bit one, and a ROM that can be switched on. */
    found = capabilities(1, end);
    unsigned entry = found.at(0x14) + 4;
    for (unsigned replaced : {0u, 2u, 8u}) {
        const std::uint32_t first = read(entry, 1);
        EXPECT_EQ(first >> 4 & 15, replaced);
        EXPECT_EQ(first >> 31, replaced != 8u);
        // Bit 1 of the base says that it has 64 bits, and then 4 words follow the header instead
        // of 2.
        EXPECT_EQ(first & 7, read(entry + 4, 1) & 2 ? 4u : 2u);
        if (replaced == 8) {
            write(entry, first | 0x80000000, 1);
            EXPECT_EQ(read(entry, 1), first | 0x80000000);
        }
        // Steps over the header and the words it counts: 0x44 + 20 is 0x58, and 0x58 + 12 is 0x64,
        // the ROM's entry.
        entry += 4 + 4 * (first & 7);
    }

    std::uint32_t value;
    write(0x04, 2, 1);
    EXPECT_TRUE(board_->memory.device_write(0x12000000, 4, 1));
    EXPECT_TRUE(board_->memory.device_write(0x12100ffc, 4, 1));
    EXPECT_TRUE(board_->memory.device_read(0x12200000, 2, value));
    EXPECT_EQ(value, 0x55aau);

    /* The reset register's pulse brings everything back. */
    board_->memory.device_write(0x18060024, 4, 1);
    board_->memory.device_write(0x18060024, 4, 0);
    // `found` is still function 1's list, where 0x14 stands at 0x40. In function 0 the power
    // capability has that place, so this reads its state, which was 3 before the reset.
    EXPECT_EQ(read(found.at(0x14) + 4, 0) & 3, 0u) << "power state D0";
}

TEST_F(pci_test, faults_on_command)
{
    unsigned end;
    start("ri120", "looping-list");
    // A fault alone brings the card with it. The walk comes round to 0x40, where it began.
    capabilities(0, end);
    EXPECT_EQ(end, 0x40u);
    start("ri120", "odd-list");
    auto found = capabilities(0, end);
    EXPECT_EQ(end, 0x3du);
    start("ri120", "no-product-data");
    // The place found on the board before holds here too, since the faults move no capability.
    write(found.at(3), 0);
    // A hundred times as long as a transfer takes, and the flag must still be clear.
    delay(1000);
    EXPECT_EQ(read(found.at(3)) >> 31, 0u);

    start("rb433uah", "bus-errors");
    // No card was asked for, so the slot is empty and the read is refused.
    read(0x00);
    EXPECT_FALSE(answered_);
    start("rb433uah", "card,bus-errors");
    EXPECT_EQ(read(0x00), 0x00031209u);
    EXPECT_TRUE(answered_);
    EXPECT_THROW(pci_options().take("card,typo"), std::runtime_error);
}

} // namespace
} // namespace board
