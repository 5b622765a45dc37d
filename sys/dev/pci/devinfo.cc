/*
 * Turns the identification and class registers of a function into text, and finds a function in a
 * driver's table. Names of vendors and products come through the two hooks, with numbers as the
 * fallback; names of classes come from the static tables. pci_devinfo puts both together in one
 * buffer by way of snappendf, whose cursor moves along with each piece. The lookups all end in
 * pci_compatible_lookup_id and differ in which identification they pass.
 */
#include "dev/pci/devinfo.h"
#include "kern/base/printf.h"
#include "kern/hook/module.h"

constinit module_hook<const char *(char *, std::size_t, unsigned)> pci_findvendor_hook = {};
constinit module_hook<const char *(char *, std::size_t, unsigned, unsigned)> pci_findproduct_hook =
    {};
constinit int pciverbose_loaded = 0;

// While the flag is zero, each lookup of a name asks for the module again.
static void load_names()
{
    if (!pciverbose_loaded)
        module_autoload("pciverbose", MODULE_CLASS_DRIVER);
}

const char *pci_findvendor(char *buffer, std::size_t size, unsigned vendor)
{
    load_names();
    // The number is written first, so the buffer holds a usable text even when no name is found:
    // 0x8086 gives "vendor 8086", and 5 gives "vendor 0005". pci_devinfo relies on this and
    // ignores the result.
    snprintf(buffer, size, "vendor %4.4x", vendor);
    return pci_findvendor_hook.call(nullptr, buffer, size, vendor);
}

const char *pci_findproduct(char *buffer, std::size_t size, unsigned vendor, unsigned product)
{
    load_names();
    snprintf(buffer, size, "product %4.4x", product);
    return pci_findproduct_hook.call(nullptr, buffer, size, vendor, product);
}

int snappendf(snappendf_buffer *buffer, const char *format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    const int length = vsnprintf(buffer->next, buffer->size, format, arguments);
    va_end(arguments);
    // With no room at all, size - 1 below would wrap around. After a failure the cursor stays
    // where it was.
    if (length < 0 || buffer->size == 0)
        return length;
    // vsnprintf answers the length the whole text would have had. With 10 bytes left, "abc" moves
    // the cursor by 3 and leaves 7. With 4 left, "abcdef" is cut to "abc" and leaves 1, the byte
    // of the terminating null, which the next piece overwrites.
    const bool cut = std::size_t(length) >= buffer->size;
    const std::size_t written = cut ? buffer->size - 1 : std::size_t(length);
    buffer->next += written;
    buffer->size -= written;
    return cut;
}

// The table may be null, as it is below a row that has no further division.
static const pci_class_name *find_row(const pci_class_name *table, unsigned value)
{
    for (; table && table->name; table++)
        if (unsigned(table->value) == value)
            return table;
    return nullptr;
}

pci_class_rows pci_find_class(std::uint32_t reg)
{
    pci_class_rows rows = {};
    rows.class_row = find_row(pci_classes, reg >> 24);
    // Each level is searched only below the row found above it, so an unknown class leaves all
    // three rows null.
    if (rows.class_row)
        rows.subclass = find_row(rows.class_row->below, reg >> 16 & 0xff);
    if (rows.subclass)
        rows.interface = find_row(rows.subclass->below, reg >> 8 & 0xff);
    return rows;
}

// 0x0c033002 becomes "USB serial bus, xHCI, revision 0x02"; a class without a row, as in
// 0x20010000, becomes "class 0x20, subclass 0x01".
static void append_class(snappendf_buffer *text, std::uint32_t reg)
{
    const pci_class_rows rows = pci_find_class(reg);
    const unsigned subclass = reg >> 16 & 0xff, interface = reg >> 8 & 0xff, revision = reg & 0xff;

    if (!rows.class_row)
        snappendf(text, "class 0x%02x, subclass 0x%02x", unsigned(reg >> 24), subclass);
    else if (rows.subclass)
        snappendf(text, "%s %s", rows.subclass->name, rows.class_row->name);
    else
        snappendf(text, "%s, subclass 0x%02x", rows.class_row->name, subclass);

    // A row with an empty name matches neither branch and prints nothing. A number is shown only
    // where no row was found and the value is not zero.
    if (rows.interface && rows.interface->name[0])
        snappendf(text, ", %s", rows.interface->name);
    else if (!rows.interface && interface)
        snappendf(text, ", interface 0x%02x", interface);
    if (revision)
        snappendf(text, ", revision 0x%02x", revision);
}

void pci_devinfo(std::uint32_t id, std::uint32_t class_register, bool show_class, char *buffer,
                 std::size_t size)
{
    char vendor[PCI_VENDORSTR_LEN], product[PCI_PRODUCTSTR_LEN];
    snappendf_buffer text = {buffer, size};

    pci_findvendor(vendor, sizeof(vendor), pci_vendor(id));
    pci_findproduct(product, sizeof(product), pci_vendor(id), pci_product(id));
    snappendf(&text, "%s %s", vendor, product);
    if (!show_class)
        return;
    snappendf(&text, " (");
    append_class(&text, class_register);
    snappendf(&text, ")");
}

void pci_aprint_devinfo_fancy(const pci_child_args *pa, const char *naive, const char *known,
                              bool show_revision)
{
    const unsigned revision = pa->pa_class & 0xff;
    if (known) {
        aprint_normal(": %s", known);
        if (show_revision)
            aprint_normal(" (rev. 0x%02x)", revision);
        aprint_normal("\n");
    } else {
        // Without a name from the driver the revision is printed whatever show_revision says.
        char text[256];
        pci_devinfo(pa->pa_id, pa->pa_class, false, text, sizeof(text));
        aprint_normal(": %s (rev. 0x%02x)\n", text, revision);
    }
    if (naive)
        aprint_naive(": %s\n", naive);
    else
        aprint_naive("\n");
}

const device_compatible_entry *pci_compatible_lookup_id(std::uint32_t id,
                                                        const device_compatible_entry *table)
{
    // The end marker has all bits set, which is also what a read from an absent function gives, so
    // it cannot hide a real entry.
    return device_compatible_lookup_id(id, PCI_COMPAT_EOL_VALUE, table);
}

const device_compatible_entry *pci_compatible_lookup(const pci_child_args *pa,
                                                     const device_compatible_entry *table)
{
    return pci_compatible_lookup_id(pa->pa_id, table);
}

const device_compatible_entry *pci_compatible_lookup_subsys(const pci_child_args *pa,
                                                            const device_compatible_entry *table)
{
    // The subsystem's identification is not among the arguments, so each call reads it from
    // configuration space.
    return pci_compatible_lookup_id(pci_conf_read(pa->pa_pc, pa->pa_tag, PCI_SUBSYSTEM), table);
}

int pci_compatible_match(const pci_child_args *pa, const device_compatible_entry *table)
{
    return pci_compatible_lookup(pa, table) != nullptr;
}

int pci_compatible_match_subsys(const pci_child_args *pa, const device_compatible_entry *table)
{
    return pci_compatible_lookup_subsys(pa, table) != nullptr;
}
