/*
 * A whole router board: processor, RAM and a table of devices at their addresses. A new
 * device joins with a line in the table of its board, in board.cc.
 */
#pragma once

#include "cpu/processor.h"
#include "machine/image.h"
#include "machine/terminal.h"
#include "net/packet_port.h"
#include "pci/host.h"
#include "soc/frequencies.h"
#include "soc/misc_interrupts.h"
#include "soc/reset_control.h"
#include "soc/uart.h"
#include "usb/controller/interface.h"

namespace board
{

struct board_model;

/* The model with this name ("ri120", "rb433uah"), or null. */
const board_model *find_model(std::string_view name);

struct board_options {
    unsigned memory_mib = 0; /* 0: what the model usually has */
    cpu_options cpu;
};

class router_board
{
public:
    router_board(const board_model &, const board_options & = {});

    /*
     * What the boot loader does after power-on and after every reset: put the image into
     * RAM and jump to its first byte. The rest of RAM keeps its contents.
     */
    void boot(const kernel_image &);

    /* Build a device that lives as long as the board. */
    template <class Device, class... Arguments>
    Device &add(Arguments &&...arguments)
    {
        auto made = std::make_unique<Device>(std::forward<Arguments>(arguments)...);
        Device &device = *made;
        devices_.push_back(std::move(made));
        return device;
    }

    const frequencies hz;
    clock time;
    memory_map memory;
    processor cpu;
    misc_interrupts misc;
    reset_control resets;
    uart console;
    terminal keyboard;
    packet_port wires[2];
    usb_controller *usb = nullptr;
    pci_host *pci = nullptr;

private:
    std::vector<std::unique_ptr<device>> devices_; /* go first: their events wait in `time` */
};

} // namespace board
