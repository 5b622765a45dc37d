/*
 * Runs a bare-metal image either on the board's processor, with just RAM, a serial port and an end
 * register around it, or in a qemu child process read through a pipe. Both ways hand the printed
 * characters to the caller's function one at a time. A run on the board ends by exception:
 * run_stopped leaves cpu.run, and its text becomes the trouble in the result.
 */
#include "cpu/compare/bare_board.h"

#include "machine/shell_word.h"

#include <cstdio>
#include <fstream>
#include <iterator>
#include <vector>

namespace board
{

static constexpr std::uint32_t load_address = 0x80100000, ram_size = 32 << 20;

class serial_port final : public device
{
public:
    explicit serial_port(std::function<void(char)> print) : print_(std::move(print)) {}

    bool read(std::uint32_t offset, unsigned, std::uint32_t &value) override
    {
        // The image waits for 0x20 at offset 5 before it prints, so this answer never holds it up.
        value = offset == 5 ? 0x60 : 0;
        return true;
    }
    bool write(std::uint32_t offset, unsigned, std::uint32_t value) override
    {
        if (offset == 0)
            print_(value);
        return true;
    }
    void reset() override {}

private:
    std::function<void(char)> print_;
};

class reset_register final : public device
{
public:
    bool read(std::uint32_t, unsigned, std::uint32_t &) override { return false; }
    bool write(std::uint32_t, unsigned, std::uint32_t) override
    {
        // The empty text marks an end that the image asked for.
        throw run_stopped(stop_reason::reset, "");
    }
    void reset() override {}
};

bare_run run_bare(const std::string &image, const cpu_identity &identity,
                  const cpu_options &options, std::function<void(char)> print,
                  const bare_driver &drive)
{
    std::ifstream file(image, std::ios::binary);
    const std::vector<char> bytes(std::istreambuf_iterator<char>(file), {});
    // A missing file and an empty one both end up here.
    if (bytes.empty())
        return {0, "cannot read " + image};

    serial_port port(std::move(print));
    reset_register end;
    memory_map memory(ram_size);
    // Devices sit at physical addresses: the image reaches this one as 0xb80003f8.
    memory.attach(0x180003f8, 8, port);
    memory.attach(0x1f000500, 4, end);
    // The mask turns 0x80100000 into the physical 0x00100000.
    memory.load(load_address & 0x1fffffff,
                {reinterpret_cast<const std::uint8_t *>(bytes.data()), bytes.size()});

    clock time(200'000'000);
    processor cpu(identity, memory, time, options);
    cpu.reset(load_address, 0x80000000 + ram_size);
    std::string trouble;
    try {
        if (drive)
            drive(cpu, time);
        // Reached only if the driver returns before the image has ended.
        cpu.run(never);
    } catch (const run_stopped &stop) {
        trouble = stop.what();
    }
    return {cpu.statistics().instructions, trouble};
}

bool run_qemu(const std::string &image, const std::string &cpu, std::function<void(char)> print)
{
    // exec puts qemu in the shell's place, so pclose gets qemu's own status. With -no-reboot a
    // reset by the image ends qemu.
    const std::string command =
        "exec qemu-system-mips -M malta -nic none -vga none -cpu " + cpu + " -kernel " +
        shell_word(image) + " -nographic -no-reboot -monitor none -serial stdio" + " </dev/null";
    std::FILE *output = popen(command.c_str(), "r");
    if (!output)
        return false;
    for (int c; (c = std::fgetc(output)) != EOF;)
        print(c);
    return pclose(output) == 0;
}

} // namespace board
