/*
 * Matching devices by name or number. A device has names, the most exact one first; a driver
 * has a table of those that it knows, with data of its own. The earlier the device's name that
 * fits, the higher the score. 0 and null: none fits.
 */
#pragma once

#include <cstddef>
#include <cstdint>

struct device_compatible_entry {
    union {
        const char *compat; /* null ends a table of names */
        std::uintptr_t id;  /* a value that the caller names ends one of numbers */
    };
    union {
        const void *data;
        std::uintptr_t value;
    };
};

extern "C" {
int device_compatible_match(const char **names, int count, const device_compatible_entry *);
int device_compatible_pmatch(const char **names, int count, const device_compatible_entry *);
const device_compatible_entry *device_compatible_lookup(const char **names, int count,
                                                        const device_compatible_entry *);
const device_compatible_entry *device_compatible_plookup(const char **names, int count,
                                                         const device_compatible_entry *);

/* The names as a list of strings in one piece of memory. */
int device_compatible_match_strlist(const char *names, std::size_t size,
                                    const device_compatible_entry *);
int device_compatible_pmatch_strlist(const char *names, std::size_t size,
                                     const device_compatible_entry *);
const device_compatible_entry *device_compatible_lookup_strlist(const char *names, std::size_t size,
                                                                const device_compatible_entry *);
const device_compatible_entry *device_compatible_plookup_strlist(const char *names,
                                                                 std::size_t size,
                                                                 const device_compatible_entry *);

int device_compatible_match_id(std::uintptr_t id, std::uintptr_t sentinel,
                               const device_compatible_entry *);
const device_compatible_entry *device_compatible_lookup_id(std::uintptr_t id,
                                                           std::uintptr_t sentinel,
                                                           const device_compatible_entry *);
}
