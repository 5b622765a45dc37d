/*
 * The smallest machine that a bare-metal image needs: RAM, a serial port to print on and a
 * register that ends the run, both where qemu's malta has them.
 */
#pragma once

#include "cpu/processor.h"

#include <functional>
#include <string>

namespace board
{

struct bare_run {
    std::uint64_t instructions;
    std::string trouble; /* empty when the image ended the run itself */
};

/* How to let the processor go on until the image throws run_stopped; run(never) if empty. */
using bare_driver = std::function<void(processor &, const clock &)>;

/* The image is a flat file that starts at its first byte. */
bare_run run_bare(const std::string &image, const cpu_identity &, const cpu_options &,
                  std::function<void(char)> print, const bare_driver & = {});

/* The same image as an ELF file in qemu; false when it cannot be started. */
bool run_qemu(const std::string &image, const std::string &cpu, std::function<void(char)> print);

} // namespace board
