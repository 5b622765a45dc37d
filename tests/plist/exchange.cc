/*
 * Reads property lists, each with a NUL behind it, and writes them again: an empty text for what
 * the library refuses.
 */
#include "host_kernel.h"
#include "kern/alloc/kern_malloc.h"
#include "libprop/prop.h"
#include <iostream>
#include <string>

int main()
{
    prop_kern_init();
    for (std::string text; std::getline(std::cin, text, '\0');) {
        if (prop_dictionary *dictionary = prop_dictionary_internalize(text.c_str())) {
            char *written = prop_dictionary_externalize(dictionary);
            std::cout << written;
            kern_free(written);
            prop_object_release(dictionary);
        }
        std::cout << '\0';
    }
    return host_blocks_alive() != 0;
}
