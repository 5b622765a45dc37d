/* Where a UART's registers are, and how they are accessed. */
#include "dev/ic/com.h"
#include "kern/base/assert.h"

// Turns a register's number into a bus access, so that the driver need not know how a board wires
// its UART. This table gives the offset of each register in a plain layout; several share one,
// because direction or LCR decides which is meant. Setup scales the offsets by a shift and picks
// access functions of one or four bytes, and the probes work through the result.
static constexpr bus_size_t com_std_map[COM_REG_COUNT] = {0, 0, 0, 1, 1, 2,  2,  2,  2, 2,
                                                          3, 4, 5, 6, 8, 31, 32, 33, 41};

static std::uint8_t com_read_1(const com_regs *r, unsigned which)
{
    return bus_space_read_1(r->cr_iot, r->cr_ioh, r->cr_map[which]);
}

static void com_write_1(const com_regs *r, unsigned which, std::uint8_t value)
{
    bus_space_write_1(r->cr_iot, r->cr_ioh, r->cr_map[which], value);
}

static void com_write_multi_1(const com_regs *r, unsigned which, const std::uint8_t *from,
                              std::uint32_t count)
{
    r->cr_iot->write_multi_1(r->cr_iot->bs_cookie, r->cr_ioh, r->cr_map[which], from, count);
}

static std::uint8_t com_read_4(const com_regs *r, unsigned which)
{
    // The register is in the low byte of the word; the other bits are dropped.
    return std::uint8_t(bus_space_read_4(r->cr_iot, r->cr_ioh, r->cr_map[which]));
}

static void com_write_4(const com_regs *r, unsigned which, std::uint8_t value)
{
    bus_space_write_4(r->cr_iot, r->cr_ioh, r->cr_map[which], value);
}

static void com_write_multi_4(const com_regs *r, unsigned which, const std::uint8_t *from,
                              std::uint32_t count)
{
    for (; count > 0; count--)
        com_write_4(r, which, *from++);
}

void com_init_regs_stride(com_regs *r, const bus_space_tag *tag, bus_space_handle handle,
                          bus_addr_t base, unsigned shift)
{
    *r = {.cr_iot = tag,
          .cr_ioh = handle,
          .cr_iobase = base,
          .cr_nports = bus_size_t{8} << shift,
          .cr_read = com_read_1,
          .cr_write = com_write_1,
          .cr_write_multi = com_write_multi_1};
    // A shift of 2 puts the registers four bytes apart: offset 3 becomes 12, and the eight ports
    // cover 32 bytes.
    for (unsigned i = 0; i < COM_REG_COUNT; i++)
        r->cr_map[i] = com_std_map[i] << shift;
}

void com_init_regs(com_regs *r, const bus_space_tag *tag, bus_space_handle handle, bus_addr_t base)
{
    com_init_regs_stride(r, tag, handle, base, 0);
}

void com_init_regs_stride_width(com_regs *r, const bus_space_tag *tag, bus_space_handle handle,
                                bus_addr_t base, unsigned shift, unsigned width)
{
    com_init_regs_stride(r, tag, handle, base, shift);
    // The stride setup has already chosen byte access, so a width of 1 needs nothing more.
    if (width == 4) {
        r->cr_read = com_read_4;
        r->cr_write = com_write_4;
        r->cr_write_multi = com_write_multi_4;
    } else if (width != 1) {
        panic("com: unsupported I/O width %d", width);
    }
}

bool com_probe_subr(const com_regs *r)
{
    // A chip must give back what was written to LCR and show the tested IIR bits as 0 with its
    // FIFO off. A bus that reads as all ones fails. The probe leaves both registers changed.
    r->cr_write(r, COM_REG_LCR, LCR_8BITS);
    r->cr_write(r, COM_REG_FIFO, 0);
    return r->cr_read(r, COM_REG_LCR) == LCR_8BITS && (r->cr_read(r, COM_REG_IIR) & 0x38) == 0;
}

bool comprobe1(const bus_space_tag *tag, bus_space_handle handle)
{
    com_regs regs;
    // The base is 0 because the accesses go through the handle alone.
    com_init_regs(&regs, tag, handle, 0);
    return com_probe_subr(&regs);
}
