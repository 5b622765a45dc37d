/*
 * Builds a router from a table. Each row pairs an address range with a function that picks a
 * member of the board or makes a new device; the constructor calls these in table order and
 * attaches the results to the memory map. find_model() supplies the table, so it comes first, and
 * boot() then loads a kernel into the finished board, as often as needed. Devices meet through the
 * board's clock, memory, interrupt lines and reset controller.
 */
#include "machine/board.h"

#include "soc/registers.h"
#include "soc/watchdog.h"
#include "usb/ehci/controller.h"
#include "usb/ohci/controller.h"

namespace board
{

/* A range of addresses and who answers there. */
struct placed_device {
    std::uint32_t base;
    std::uint32_t size;
    // Called once for each board built. The memory map goes on using the device, so it must be a
    // member of the board or come from add().
    device &(*make)(router_board &);
};

struct board_model {
    const char *name;
    const cpu_identity &cpu;
    unsigned memory_mib;
    frequencies hz;
    std::span<const placed_device> devices;
};

/* CPU lines. */
static constexpr unsigned first_wire_line = 2, misc_line = 4;

static device &console(router_board &b)
{
    return b.console;
}

static device &misc(router_board &b)
{
    return b.misc;
}

static device &resets(router_board &b)
{
    return b.resets;
}

static device &dog(router_board &b)
{
    return b.add<watchdog>(b.time, b.hz.bus);
}

/* Both boards have two ports, on CPU line 1. */
template <class Controller>
static device &usb(router_board &b)
{
    static constexpr unsigned line = 1, ports = 2;

    b.usb = &b.add<Controller>(b.time, b.memory, interrupt_line(b.cpu, line), ports);
    return *b.usb;
}

static device &usb_with_reset(router_board &b)
{
    static constexpr std::uint32_t reset_bits = 0x38;

    device &controller = usb<ehci>(b);
    b.resets.attach(reset_bits, controller);
    return controller;
}

/* On the RI120, device 0 is all that the port reaches. */
template <unsigned slot>
static device &pci(router_board &b)
{
    b.pci = &b.add<pci_host>(b.time, slot);
    return *b.pci;
}

static device &pci_with_reset(router_board &b)
{
    static constexpr unsigned slot = 17;
    static constexpr std::uint32_t reset_bit = 0x1;

    device &host = pci<slot>(b);
    b.resets.attach(reset_bit, host);
    return host;
}

/* No router has these ports; they stand where its chip has nothing. */
template <unsigned number>
static device &wire(router_board &b)
{
    return b.wires[number];
}

static device &pci_memory(router_board &b)
{
    // b.pci is null until a pci row has run, so both tables place the pci_host window before this
    // one.
    return b.pci->memory_window();
}

/* A word that is wired to its value. */
template <std::uint32_t value>
static device &fixed(router_board &b)
{
    return b.add<register_bank>(std::vector<word_register>{{.offset = 0, .initial = value}});
}

/* A word that keeps what is written. */
static device &storage(router_board &b)
{
    return b.add<register_bank>(
        std::vector<word_register>{{.offset = 0, .initial = 0, .writable = ~0u}});
}

/* The processor runs at 200 MHz rather than 560: a simulated second costs less. */
static constexpr ar9344_pll ri120_pll = {
    .cpu = 0x00001140,
    .ddr = 0x00012800,
    .clock_control = 0x01308000,
};

static device &ri120_clocks(router_board &b)
{
    // Three words fill the 12 bytes of the table row. Writing them changes what is read back, not
    // the speed of the board: its hz is const and was computed from ri120_pll.
    return b.add<register_bank>(std::vector<word_register>{
        {.offset = 0, .initial = ri120_pll.cpu, .writable = ~0u},
        {.offset = 4, .initial = ri120_pll.ddr, .writable = ~0u},
        {.offset = 8, .initial = ri120_pll.clock_control, .writable = ~0u},
    });
}

/* The probe word reads 0xff on boards with 128 MiB. */
static device &memory_probe(router_board &b)
{
    // This follows the RAM really fitted, not the model's default: with memory_mib = 64 the size
    // is 0x04000000, which shifts down to 64, and the word reads 0.
    const std::uint32_t value = b.memory.ram_size() >> 20 == 128 ? 0xff : 0;
    return b.add<register_bank>(std::vector<word_register>{{.offset = 0, .initial = value}});
}

static constexpr placed_device ri120_devices[] = {
    {0x18000018, 4, memory_probe},
    {0x18020000, 0x1000, console},
    {0x18030000, 4, storage}, /* USB configuration */
    {0x18050000, 12, ri120_clocks},
    {0x18060008, 8, dog},
    {0x18060010, 8, misc},
    {0x1806001c, 4, resets},
    {0x18060090, 4, fixed<0xc0>}, /* chip revision: AR9344 */
    {0x180600b0, 4, fixed<0x10>}, /* bootstrap: 40 MHz reference clock */
    {0x180c0000, pci_host::window_size, pci<0>},
    {pci_host::memory_base, pci_host::memory_size, pci_memory},
    {0x1b000100, ehci::window_size, usb_with_reset},
    {0x1e000000, packet_port::window_size, wire<0>},
    {0x1e004000, packet_port::window_size, wire<1>},
};

/* The simulated AR7161 runs at 200 MHz, a real one at 680. */
static constexpr std::uint32_t rb433uah_pll = 0x00000020;

// Unlike the RI120, this board has no probe word, keeps its reset word at 0x18060024 instead of
// 0x1806001c, and does not attach its USB controller to the reset control.
static constexpr placed_device rb433uah_devices[] = {
    {0x18020000, 0x1000, console},
    {0x18050000, 4, fixed<rb433uah_pll>},
    {0x18060008, 8, dog},
    {0x18060010, 8, misc},
    {0x18060024, 4, resets},
    {0x18060090, 4, fixed<0xa2>}, /* chip revision: AR7161 */
    {0x17001000, pci_host::window_size, pci_with_reset},
    {pci_host::memory_base, pci_host::memory_size, pci_memory},
    {0x1c000000, ohci::window_size, usb<ohci>},
    {0x1e000000, packet_port::window_size, wire<0>},
    {0x1e004000, packet_port::window_size, wire<1>},
};

// The PLL constants serve twice: here for the speeds, and in the device tables for the registers a
// kernel reads. Were the two to differ, a kernel would compute other clock rates than the board
// runs at.
static const board_model models[] = {
    {
        .name = "ri120",
        .cpu = ar9344_cpu,
        .memory_mib = 128,
        .hz = ar9344_frequencies(40'000'000, ri120_pll),
        .devices = ri120_devices,
    },
    {
        .name = "rb433uah",
        .cpu = ar7161_cpu,
        .memory_mib = 128,
        .hz = ar7161_frequencies(rb433uah_pll),
        .devices = rb433uah_devices,
    },
};

const board_model *find_model(std::string_view name)
{
    for (const board_model &model : models) {
        if (name == model.name)
            return &model;
    }
    return nullptr;
}

router_board::router_board(const board_model &model, const board_options &options)
    : hz(model.hz), time(hz.cpu),
      memory((options.memory_mib ? options.memory_mib : model.memory_mib) << 20),
      cpu(model.cpu, memory, time, options.cpu), misc(interrupt_line(cpu, misc_line)),
      console(time, hz.uart, interrupt_line(misc, misc_interrupts::uart)), keyboard(time, console),
      wires{{time, interrupt_line(cpu, first_wire_line)},
            {time, interrupt_line(cpu, first_wire_line + 1)}}
{
    for (const placed_device &place : model.devices)
        memory.attach(place.base, place.size, place.make(*this));
}

void router_board::boot(const kernel_image &image)
{
    static constexpr std::uint32_t unmapped = 0x1fffffff, cached_window = 0x80000000;

    memory.reset();
    // The mask turns a kernel address into a physical one: 0x80060000 loads at 0x00060000.
    for (const kernel_image::segment &segment : image.segments())
        memory.load(segment.address & unmapped, segment.bytes);
    // The second argument is the end of RAM in the cached window, 0x88000000 with 128 MiB.
    cpu.reset(kernel_start, cached_window + memory.ram_size());
}

} // namespace board
