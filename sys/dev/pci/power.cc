/*
 * Moves PCI functions between the power states D0 to D3 through the control word of their power
 * management capability. pci_get_powerstate and pci_set_powerstate look the capability up first
 * and give EOPNOTSUPP when there is none; pci_activate reads the state, runs the caller's wake
 * function and then asks for D0 by the same path. Nothing is kept between calls: the state is read
 * from the device each time.
 */
#include "dev/pci/power.h"
#include "abi/errno.h"
#include "dev/pci/capability.h"
#include "kern/base/printf.h"
#include "machine/machdep.h"

/* The register behind the capability's first word. */
static constexpr int PMCSR = 4;
static constexpr std::uint32_t PMCSR_STATE = 0x3, PMCSR_PME_STATUS = 0x8000;
static constexpr std::uint32_t D1_SUPPORTED = 1 << 25, D2_SUPPORTED = 1 << 26;

int pci_get_powerstate(const pci_chipset_tag *pc, pci_tag tag, int *state)
{
    int at;
    if (!pci_get_capability(pc, tag, PCI_CAP_POWER, &at, nullptr))
        return EOPNOTSUPP;
    *state = int(pci_conf_read(pc, tag, at + PMCSR) & PMCSR_STATE);
    return 0;
}

int pci_set_powerstate(const pci_chipset_tag *pc, pci_tag tag, int state)
{
    int at;
    std::uint32_t word;
    if (!pci_get_capability(pc, tag, PCI_CAP_POWER, &at, &word)) {
        printf("pci_set_powerstate not supported\n");
        return EOPNOTSUPP;
    }
    return pci_set_powerstate_int(pc, tag, state, at, word);
}

/* Only D0 is reached from everywhere; the others from lighter sleep alone. */
static int check_transition(int from, int to, std::uint32_t word)
{
    if (to == 0 || to == 3)
        return 0;
    // D3 to D1 ends here with EINVAL, while D1 to D2 goes on to the check of what the capability
    // word offers.
    if (from > to) {
        printf("invalid transition from %d to D%d\n", from, to);
        return EINVAL;
    }
    if (!(word & (to == 1 ? D1_SUPPORTED : D2_SUPPORTED))) {
        printf("D%d not supported\n", to);
        return EOPNOTSUPP;
    }
    return 0;
}

int pci_set_powerstate_int(const pci_chipset_tag *pc, pci_tag tag, int state, int capability,
                           std::uint32_t word)
{
    static constexpr unsigned settling[] = {0, 0, 200, 10000}; /* us, into and out of a state */

    if (state < 0 || state > 3)
        return EINVAL;
    const std::uint32_t control = pci_conf_read(pc, tag, capability + PMCSR);
    const int now = int(control & PMCSR_STATE);
    if (state == now)
        return 0;
    if (int error = check_transition(now, state, word))
        return error;
    pci_conf_write(pc, tag, capability + PMCSR, (control & ~PMCSR_STATE) | std::uint32_t(state));
    // The deeper end of the move sets the wait: D0 to D2 and D2 to D0 both take 200 us, D3 to D0
    // takes 10000, and D1 needs none.
    if (const unsigned wait = settling[state == 0 ? now : state])
        delay(wait);
    return 0;
}

int pci_activate_null(const pci_chipset_tag *, pci_tag, device *, int)
{
    return 0;
}

int pci_activate(const pci_chipset_tag *pc, pci_tag tag, device *dev, pci_wake_t wake)
{
    int state;
    if (int error = pci_get_powerstate(pc, tag, &state))
        return error;
    if (state == 0)
        return 0;
    // The wake function runs before D0 is requested, and its error ends the attempt there. Passing
    // pci_activate_null is enough to let D3 through.
    if (wake) {
        if (int error = wake(pc, tag, dev, state))
            return error;
    } else if (state == 3) {
        aprint_error_dev(dev, "unable to wake up from power state D3\n");
        return EOPNOTSUPP;
    }
    aprint_normal_dev(dev, "waking up from power state D%d\n", state);
    return pci_set_powerstate(pc, tag, 0);
}

void pci_pme_check_and_clear(device *dev, const pci_chipset_tag *pc, pci_tag tag, int capability)
{
    const std::uint32_t control = pci_conf_read(pc, tag, capability + PMCSR);
    if (!(control & PMCSR_PME_STATUS))
        return;
    // The status bit is cleared by writing a one to it, so the word goes back just as it was read,
    // which also keeps the other settings.
    pci_conf_write(pc, tag, capability + PMCSR, control);
    aprint_verbose_dev(dev, "Clear PME# now\n");
}
