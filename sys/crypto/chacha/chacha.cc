/*
 * Passes each ChaCha call on through one pointer to the implementation in use, at first the
 * portable one. Machine setup may offer another while the system is still cold; the module's init
 * command tests that one and moves the pointer only if it passes. A sysctl node reports the name
 * of the current choice.
 */
#include "crypto/chacha/chacha.h"

#include "abi/errno.h"
#include "crypto/selected.h"
#include "kern/base/assert.h"
#include "kern/base/printf.h"
#include "kern/base/system.h"
#include "kern/sysctl/functions.h"

// Set at compile time, so the functions below work before the module command has run. From here on
// the name means this pointer and hides the type, which must be written `struct chacha_impl`.
static constinit const chacha_impl *chacha_impl = &chacha_ref_impl;
// The machine's offer, or null if there was none. No caller's data goes through it before the
// self-test.
static constinit const struct chacha_impl *chacha_md_impl = nullptr;

void chacha_core(std::uint8_t output[64], const std::uint8_t input[16], const std::uint8_t key[32],
                 const std::uint8_t constant[16], unsigned rounds)
{
    chacha_impl->ci_chacha_core(output, input, key, constant, rounds);
}

void hchacha(std::uint8_t output[32], const std::uint8_t input[16], const std::uint8_t key[32],
             const std::uint8_t constant[16], unsigned rounds)
{
    chacha_impl->ci_hchacha(output, input, key, constant, rounds);
}

void chacha_stream(std::uint8_t *output, std::size_t length, std::uint32_t block,
                   const std::uint8_t nonce[12], const std::uint8_t key[32], unsigned rounds)
{
    chacha_impl->ci_chacha_stream(output, length, block, nonce, key, rounds);
}

void chacha_stream_xor(std::uint8_t *output, const std::uint8_t *input, std::size_t length,
                       std::uint32_t block, const std::uint8_t nonce[12],
                       const std::uint8_t key[32], unsigned rounds)
{
    chacha_impl->ci_chacha_stream_xor(output, input, length, block, nonce, key, rounds);
}

void xchacha_stream(std::uint8_t *output, std::size_t length, std::uint32_t block,
                    const std::uint8_t nonce[24], const std::uint8_t key[32], unsigned rounds)
{
    chacha_impl->ci_xchacha_stream(output, length, block, nonce, key, rounds);
}

void xchacha_stream_xor(std::uint8_t *output, const std::uint8_t *input, std::size_t length,
                        std::uint32_t block, const std::uint8_t nonce[24],
                        const std::uint8_t key[32], unsigned rounds)
{
    chacha_impl->ci_xchacha_stream_xor(output, input, length, block, nonce, key, rounds);
}

// Only records the offer; testing and switching wait for `chacha_modcmd`. The assertion's message
// reads the name of the earlier offer, which is non-null exactly when the assertion fails.
void chacha_md_init(const struct chacha_impl *impl)
{
    KASSERT(cold);
    KASSERTMSG(chacha_md_impl == NULL,
               "ChaCha implementation `%s' already offered, can't offer `%s'",
               chacha_md_impl->ci_name, impl->ci_name);
    chacha_md_impl = impl;
}

// A failed self-test is reported but is not an error of the module: the pointer stays on the
// portable implementation and the command still returns 0.
int chacha_modcmd(modcmd_t command, void *)
{
    switch (command) {
    case MODULE_CMD_INIT:
        if (chacha_md_impl) {
            // The candidate is handed over as an argument, so it is tested before `chacha_impl`
            // can lead anyone to it.
            if (chacha_selftest(chacha_md_impl) == 0)
                chacha_impl = chacha_md_impl;
            else
                aprint_error("chacha: self-test failed: %s\n", chacha_md_impl->ci_name);
        }
        aprint_debug("chacha: %s\n", chacha_impl->ci_name);
        return 0;
    case MODULE_CMD_FINI:
        return 0;
    default:
        return ENOTTY;
    }
}

constinit const modinfo chacha_modinfo = {
    .mi_version = MODULE_VERSION,
    .mi_class = MODULE_CLASS_MISC,
    .mi_modcmd = chacha_modcmd,
    .mi_name = "chacha",
    .mi_required = nullptr,
};

static int chacha_report_selected(const sysctl_request *r, const sysctlnode *node)
{
    // Read at each request, so the answer follows a switch made after the node was created.
    return crypto_report_selected(r, node, chacha_impl->ci_name);
}

void sysctl_kern_crypto_chacha_setup(sysctllog **)
{
    crypto_create_selected("chacha", chacha_report_selected);
}
