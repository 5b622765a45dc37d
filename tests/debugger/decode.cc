/*
 * How the kernel's debugger reads code, for comparison with other tools:
 *
 *     decode instructions <WORDS       disassembles big-endian words
 *     decode frames CODE BASE <PLACES  "START PC" in hexadecimal, of the code that begins at BASE:
 *                                      prints the size of the frame there, and each register that
 *                                      is saved in it, with its offset from the stack pointer
 *
 * Runs on a processor like the kernel's.
 */
#include "arch/mips/ddb/machine.h"
#include "arch/mips/ddb/prologue.h"
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <fstream>
#include <iterator>
#include <vector>

/* The kernel around the disassembler: no symbols, and a nop in each delay slot. */

extern "C" void db_printf(const char *format, ...)
{
    va_list args;
    va_start(args, format);
    std::vprintf(format, args);
    va_end(args);
}

extern "C" void db_read_bytes(std::uintptr_t, std::size_t size, char *to)
{
    std::memset(to, 0, size);
}

std::uint32_t db_search_symbol(std::uint32_t, int, std::uint32_t *)
{
    return 0;
}

void db_symbol_values(std::uint32_t, const char **name, std::uint32_t *)
{
    *name = nullptr;
}

static void decode_instructions()
{
    std::uint32_t address = 0x80000000, word;
    for (; std::fread(&word, sizeof(word), 1, stdin) == 1; address += sizeof(word))
        db_disasm_insn(word, address, false);
}

static void decode_frames(const char *path, std::uint32_t base)
{
    std::ifstream file(path, std::ios::binary);
    const std::vector<char> code{std::istreambuf_iterator<char>(file), {}};
    unsigned start, pc;

    while (std::scanf("%x %x", &start, &pc) == 2) {
        function_frame frame;
        prologue_reader prologue;
        for (std::uint32_t at = start; at < pc; at += 4) {
            std::uint32_t word;
            std::memcpy(&word, &code.at(at - base), sizeof(word));
            if (!prologue.take(word, &frame))
                break;
        }
        std::uint32_t before = 0;
        if (pc > start)
            std::memcpy(&before, &code.at(pc - 4 - base), sizeof(before));
        if (is_end_of_frame(before, frame))
            frame = {};
        std::printf("%d", frame.size);
        for (int i = 0; i < 32; i++)
            if (frame.saved >> i & 1)
                std::printf(" %d:%d", i, frame.offset[i]);
        std::printf("\n");
    }
}

int main(int argc, char **argv)
{
    if (argc == 2 && std::strcmp(argv[1], "instructions") == 0)
        decode_instructions();
    else if (argc == 4 && std::strcmp(argv[1], "frames") == 0)
        decode_frames(argv[2], std::strtoul(argv[3], nullptr, 16));
    else
        return 2;
    return 0;
}
