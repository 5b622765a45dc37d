/*
 * Finds the node of two ciphers name by name from CTL_KERN down, and compares the string read
 * there.
 */
#include "kern/test/ktest.h"
#include "kern/test/sysctl_path.h"

KTEST(names_of_the_selected_ciphers)
{
    constexpr struct {
        const char *cipher, *name;
    } cases[] = {{"aes", "BearSSL aes_ct"}, {"chacha", "Portable C ChaCha"}};

    for (const auto &c : cases) {
        int path[4] = {CTL_KERN};
        path[1] = sysctl_child_number(path, 1, "crypto");
        path[2] = sysctl_child_number(path, 2, c.cipher);
        path[3] = sysctl_child_number(path, 3, "selected");

        char name[40] = {};
        std::size_t length = sizeof(name);
        KCHECK_EQ(old_sysctl(path, 4, name, &length, nullptr, 0, nullptr), 0);
        // The length includes the terminating zero: 15 for "BearSSL aes_ct".
        KCHECK_EQ(length, strlen(c.name) + 1);
        KCHECK_EQ(strcmp(name, c.name), 0);
    }
}
