/*
 * Functions in words: what is known of the class of each, and the names of vendors and products
 * where a module that knows them has set the hooks. Without it they are numbers.
 */
#pragma once

#include "dev/pci/pci.h"
#include "dev/tree/compatible.h"
#include "kern/module/hook.h"

/* A row of three tables: class, subclass, interface. A table ends with a null name. */
struct pci_class_name {
    const char *name; /* an empty one: there is nothing to say */
    int value;
    const pci_class_name *below;
};
extern const pci_class_name pci_classes[];

/* The rows for a class register; null where there is none. */
struct pci_class_rows {
    const pci_class_name *class_row;
    const pci_class_name *subclass;
    const pci_class_name *interface;
};

/* The end of a text that grows: the next free byte, and how many there are. */
struct snappendf_buffer {
    char *next;
    std::size_t size;
};

inline constexpr std::size_t PCI_VENDORSTR_LEN = 64, PCI_PRODUCTSTR_LEN = 128;

/* Ends a table of functions that a driver knows. */
inline constexpr std::uintptr_t PCI_COMPAT_EOL_VALUE = 0xffffffff;

extern module_hook<const char *(char *, std::size_t, unsigned vendor)> pci_findvendor_hook;
extern module_hook<const char *(char *, std::size_t, unsigned vendor, unsigned product)>
    pci_findproduct_hook;
extern int pciverbose_loaded;

extern "C" {
pci_class_rows pci_find_class(std::uint32_t class_register);

/* The name, or null when the buffer got a number instead. */
const char *pci_findvendor(char *buffer, std::size_t, unsigned vendor);
const char *pci_findproduct(char *buffer, std::size_t, unsigned vendor, unsigned product);

void pci_devinfo(std::uint32_t id, std::uint32_t class_register, bool show_class, char *buffer,
                 std::size_t);
/* How a driver's line begins. Both names may be null. */
void pci_aprint_devinfo_fancy(const pci_child_args *, const char *naive, const char *known,
                              bool show_revision);

/* 0: the text fitted. 1: it was cut, and so will be all that comes. */
int snappendf(snappendf_buffer *, const char *format, ...) __attribute__((format(printf, 2, 3)));

const device_compatible_entry *pci_compatible_lookup_id(std::uint32_t id,
                                                        const device_compatible_entry *);
const device_compatible_entry *pci_compatible_lookup(const pci_child_args *,
                                                     const device_compatible_entry *);
const device_compatible_entry *pci_compatible_lookup_subsys(const pci_child_args *,
                                                            const device_compatible_entry *);
int pci_compatible_match(const pci_child_args *, const device_compatible_entry *);
int pci_compatible_match_subsys(const pci_child_args *, const device_compatible_entry *);
}
