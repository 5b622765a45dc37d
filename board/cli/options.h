/* What the command line asks for. */
#pragma once

#include "cli/script.h"
#include "machine/clock.h"
#include "pci/host.h"
#include "usb/options.h"

#include <optional>
#include <stdexcept>

namespace board
{

struct options {
    std::string image;
    std::string board;       /* empty: by the image's name */
    unsigned memory_mib = 0; /* 0: what the board usually has */
    cycles limit = never;
    std::uint64_t seed = 1;
    unsigned reboots = 0;
    std::optional<int> pulses; /* how many millionths the board's clock is ahead of them */
    bool real_line = false;
    bool incoherent_caches = false;
    std::vector<script_step> steps;
    usb_options usb;
    pci_options pci;
    std::string gdb;                  /* a port, or "stdio" */
    std::optional<std::string> trace; /* a file, or empty for the terminal */
    bool profile = false;
    bool help = false;
};

/* Throws std::runtime_error with one clear line when they cannot be understood. */
options parse_options(const std::vector<std::string> &arguments);

extern const char help_text[];

} // namespace board
