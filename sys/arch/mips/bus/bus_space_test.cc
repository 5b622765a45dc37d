/* Registers by way of the chip's two tags. Plain memory stands for them. */
#include "abi/errno.h"
#include "arch/mips/atheros/arbus.h"
#include "arch/mips/cpu/cp0.h"
#include "kern/base/vm_param.h"
#include "kern/test/ktest.h"
#include "machine/bus_dma.h"
#include "machine/bus_space.h"

/* A page of memory, as each tag shows it. */
class fake_registers
{
public:
    fake_registers()
    {
        bus_dma_tag *memory = arbus_get_bus_dma_tag();
        int count = 0;
        KCHECK_EQ(bus_dmamem_alloc(memory, PAGE_SIZE, PAGE_SIZE, 0, &page_, 1, &count, 0), 0);
        // Mapped uncached, so that what goes through bytes() and what goes through a tag meet in
        // memory without care for the caches.
        KCHECK_EQ(bus_dmamem_map(memory, &page_, 1, PAGE_SIZE, &bytes_, BUS_DMA_COHERENT), 0);
        KCHECK_EQ(bus_space_map(tag, page_.ds_addr, PAGE_SIZE, 0, &handle), 0);
        KCHECK_EQ(handle, vaddr_t(bytes_));
        // A byte holds its own offset, so a value read shows which bytes it came from and in what
        // order.
        for (int i = 0; i < 16; i++)
            bytes()[i] = std::uint8_t(i);
    }
    ~fake_registers()
    {
        bus_space_unmap(tag, handle, PAGE_SIZE);
        bus_dmamem_free(arbus_get_bus_dma_tag(), &page_, 1);
    }
    fake_registers(const fake_registers &) = delete;
    fake_registers &operator=(const fake_registers &) = delete;

    volatile std::uint8_t *bytes() const { return static_cast<volatile std::uint8_t *>(bytes_); }

    const bus_space_tag *const tag = arbus_get_bus_space_tag();
    bus_space_handle handle = 0;

private:
    bus_dma_segment page_ = {};
    void *bytes_ = nullptr;
};

KTEST(values_have_the_byte_order_of_the_device)
{
    const bus_space_tag *little = &arbus_mbst_le;
    fake_registers r;

    KCHECK_EQ(r.tag->read_4(nullptr, r.handle, 4), 0x04050607);
    // Stream reads keep the order of the bytes in memory, so both tags give the same value here,
    // although their plain reads differ.
    KCHECK_EQ(r.tag->read_stream_4(nullptr, r.handle, 4), 0x04050607);
    KCHECK_EQ(little->read_4(nullptr, r.handle, 4), 0x07060504);
    KCHECK_EQ(little->read_2(nullptr, r.handle, 2), 0x0302);
    KCHECK_EQ(little->read_1(nullptr, r.handle, 3), 3);
    KCHECK_EQ(little->read_stream_4(nullptr, r.handle, 4), 0x04050607);
    // Lies in memory as b0 a0, which the chip's own big-endian tag then reads as 0xb0a0.
    little->write_2(nullptr, r.handle, 8, 0xa0b0);
    KCHECK_EQ(r.tag->read_2(nullptr, r.handle, 8), 0xb0a0);

    std::uint32_t values[2];
    // A region moves on through the registers, so the second value comes from offset 4.
    little->read_region_4(nullptr, r.handle, 0, values, 2);
    KCHECK_EQ(values[1], 0x07060504);
    // Reads one register repeatedly, so the second value is again that of offset 0.
    little->read_multi_4(nullptr, r.handle, 0, values, 2);
    KCHECK_EQ(values[1], 0x03020100);
    little->read_region_stream_4(nullptr, r.handle, 0, values, 2);
    KCHECK_EQ(values[1], 0x04050607);
}

KTEST(overlapping_registers_are_copied_whole)
{
    fake_registers r;
    // The target overlaps the end of the source. Copied upwards, bytes 0 and 1 would overwrite 2
    // and 3 before those were read.
    r.tag->copy_region_1(nullptr, r.handle, 0, r.handle, 2, 8);
    for (int i = 0; i < 8; i++)
        KCHECK_EQ(r.bytes()[i + 2], i);
    // Back again, with the target below the source, which needs the other direction. The count is
    // in units of two bytes: 4 make the same 8 bytes.
    r.tag->copy_region_2(nullptr, r.handle, 2, r.handle, 0, 4);
    for (int i = 0; i < 8; i++)
        KCHECK_EQ(r.bytes()[i], i);
    // Three bytes from offset 1 become 7. The zero at offset 0 must remain, hence the leading
    // zeros below.
    r.tag->set_region_1(nullptr, r.handle, 1, 7, 3);
    KCHECK_EQ(r.tag->read_4(nullptr, r.handle, 0), 0x00070707);
}

KTEST(only_the_window_can_be_mapped)
{
    // The window ends at 0x20000000. Ranges that stop short of it get a fixed address, uncached at
    // 0xa0000000 plus the address or cached at 0x80000000 plus it. One that reaches the end
    // exactly is mapped elsewhere, and one byte more is refused. In the last two, address plus
    // size wraps round to a small number, which must not pass for a valid end.
    static constexpr struct {
        bus_addr_t address;
        bus_size_t size;
        int flags;
        int error;
        bus_space_handle handle; /* 0: any mapped address */
    } cases[] = {
        {0x18020000, 0x100, 0, 0, 0xb8020000},
        {0x18020000, 0x100, BUS_SPACE_MAP_CACHEABLE, 0, 0x98020000},
        {0x1fffe000, 0x1fff, 0, 0, 0xbfffe000},
        {0x1fffe000, 0x2000, 0, 0, 0},
        {0x1fffe000, 0x2001, 0, EINVAL, 0},
        {0x20000000, 1, 0, EINVAL, 0},
        {0, 0, 0, EINVAL, 0},
        {0x10000000, ~bus_size_t{0}, 0, EINVAL, 0},
        {~bus_addr_t{0}, 2, 0, EINVAL, 0},
    };
    const bus_space_tag *tag = arbus_get_bus_space_tag();
    for (const auto &c : cases) {
        bus_space_handle handle = 0;
        KCHECK_EQ(bus_space_map(tag, c.address, c.size, c.flags, &handle), c.error);
        if (c.error)
            continue;
        if (c.handle)
            KCHECK_EQ(handle, c.handle);
        else
            KCHECK(handle >= VM_MIN_KERNEL_ADDRESS);
        bus_space_unmap(tag, handle, c.size);
    }
    // The third argument is an offset: one page of 0x2000 bytes further on.
    KCHECK_EQ(tag->mmap(nullptr, 0x18020000, PAGE_SIZE, 0, 0), 0x18022000 >> PAGE_SHIFT);
    // The same offset from the window's last page leads out of it.
    KCHECK_EQ(tag->mmap(nullptr, 0x1fffe000, PAGE_SIZE, 0, 0), -1);
}
