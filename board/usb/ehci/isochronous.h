/* Isochronous descriptors: high speed (iTD), and full speed through a translator (siTD). */
#pragma once

#include "usb/ehci/wire.h"

namespace board
{

/* Each runs what the descriptor has for this microframe, 0 to 7, and returns its link. */
std::uint32_t ehci_run_itd(ehci_wire &, std::uint32_t address, unsigned microframe);
std::uint32_t ehci_run_sitd(ehci_wire &, std::uint32_t address, unsigned microframe);

} // namespace board
