/*
 * A PCI card that has nothing to do but to be found: function 0 with address registers and
 * capabilities of many kinds, function 1 with fixed addresses (Enhanced Allocation).
 */
#pragma once

#include "machine/clock.h"
#include "pci/function.h"

namespace board
{

/* What may be wrong with the card's function 0. */
struct pci_card_faults {
    bool looping = false;    /* its list of capabilities has no end */
    bool misaligned = false; /* its list leads to an odd address */
    bool silent = false;     /* its product data never comes */
};

class pci_card_function final : public pci_function
{
public:
    pci_card_function(clock &, pci_card_faults);

    void write(unsigned at, std::uint32_t value) override;
    void reset() override;

private:
    void finish_product_data();

    clock &clock_;
    pci_card_faults faults_;
    std::array<std::uint32_t, 64> product_data_{}; /* little-endian */
    event product_data_done_;
};

class pci_fixed_function final : public pci_function
{
public:
    pci_fixed_function();
};

} // namespace board
