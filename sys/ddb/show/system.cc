/* Devices, event counters, open files and messages. */
#include "kern/base/system.h"
#include "ddb/access.h"
#include "ddb/show/show.h"
#include "dev/tree/device_impl.h"
#include "io/descriptor/file.h"
#include "io/descriptor/filedesc.h"
#include "kern/base/evcnt.h"
#include "kern/base/printf.h"
#include "kern/print/msgbuf.h"
#include "kern/process/proc.h"
#include "lib/libkern/string.h"
#include "machine/ipl.h"
#include "vfs/vnode/print.h"

// Walks the list of all devices and prints a row for each. The names of the classes are indexed by
// dv_class, so their order has to follow its numbers.
void db_show_all_devices(std::uint32_t, bool, std::uint32_t, const char *)
{
    static constexpr const char *classes[] = {"dull", "cpu",      "disk",       "ifnet", "tape",
                                              "tty",  "audiodev", "displaydev", "bus",   "virtual"};

    db_printf("%-16s %10s %4s %18s %18s\n", "NAME", "CLASS", "UNIT", "DEVICE_T", "PRIVATE");
    for (const device *dev = db_first(alldevs); dev; dev = db_read(&dev->dv_list.next)) {
        const unsigned kind = db_read(&dev->dv_class);
        char name[sizeof(dev->dv_xname)];
        // The name is copied as raw bytes, and the precision in %-16.16s keeps the printing to 16
        // of them even if no zero is among them.
        db_read_bytes(reinterpret_cast<std::uintptr_t>(dev->dv_xname), sizeof(name), name);
        db_printf("%-16.16s", name);
        // As kind is unsigned, one comparison catches every number outside the table, also a
        // negative one.
        db_printf(" %10s", kind < sizeof(classes) / sizeof(classes[0]) ? classes[kind] : "????");
        db_printf(" %4u", unsigned(db_read(&dev->dv_unit)));
        db_printf(" %18x", unsigned(reinterpret_cast<std::uintptr_t>(dev)));
        db_printf(" %18x", unsigned(reinterpret_cast<std::uintptr_t>(db_read(&dev->dv_private))));
        db_printf("\n");
    }
}

// Prints the event counters that are not zero, or with f those too. The letters m, i and t pick
// the types 0, 1 and 2, and can be combined; with none of them all types are shown.
void db_event_print_cmd(std::uint32_t, bool, std::uint32_t, const char *modifier)
{
    const bool zeroes = strchr(modifier, 'f');
    const bool shown[] = {strchr(modifier, 'm') != nullptr, strchr(modifier, 'i') != nullptr,
                          strchr(modifier, 't') != nullptr};
    const bool all = !shown[0] && !shown[1] && !shown[2];

    for (const evcnt *ev = db_first(allevents); ev; ev = db_read(&ev->ev_list.next)) {
        const unsigned kind = db_read(&ev->ev_type);
        const std::uint64_t count = db_read(&ev->ev_count);
        // A bool takes one byte here, so sizeof(shown) is also the number of entries, 3. With /i
        // type 1 passes and types 0 and 2 are left out. A type of 3 or more has no letter and
        // passes in any case.
        if ((count == 0 && !zeroes) || (!all && kind < sizeof(shown) && !shown[kind]))
            continue;
        db_printf("evcnt type %d: %s ", int(kind), db_read(&ev->ev_group));
        db_printf("%s = %lld\n", db_read(&ev->ev_name), static_cast<long long>(count));
    }
}

void db_show_files_cmd(std::uint32_t address, bool have_address, std::uint32_t,
                       const char *modifier)
{
    if (!have_address) {
        db_printf("usage: show files address\n\taddress == an address of a proc structure\n");
        return;
    }
    const auto *p = reinterpret_cast<const proc *>(address);
    const filedesc *fdp = db_read(&p->p_fd);
    // A missing descriptor table gives a count of 0, and the loop does nothing.
    const fdtab *table = fdp ? db_read(&fdp->fd_dt) : nullptr;
    const unsigned count = table ? unsigned(db_read(&table->dt_nfiles)) : 0;

    for (unsigned i = 0; i < count; i++) {
        const fdfile *ff = db_read(&table->dt_ff[i]);
        const file *fp = ff ? db_read(&ff->ff_file) : nullptr;
        // Empty slots are passed over, and so are files of other types, whose f_data does not
        // point to a vnode.
        if (!fp || db_read(&fp->f_type) != DTYPE_VNODE)
            continue;
        if (auto *vp = static_cast<vnode *>(db_read(&fp->f_data)))
            vfs_vnode_print(vp, modifier[0] == 'f', db_printf);
    }
}

void db_show_panic(std::uint32_t, bool, std::uint32_t, const char *)
{
    // Holds interrupts off until the function returns.
    spl_guard closed(IPL_HIGH);
    db_printf("Panic string: ");
    db_printf("%s", panicstr);
    db_printf("\n");
}

/* Without the priorities, which stand between < and > at the start of a line. */
void db_dmesg(std::uint32_t address, bool have_address, std::uint32_t, const char *)
{
    const msgbuf *buffer = db_read(&msgbufp);
    bool new_line = true, in_priority = false;

    if (!db_read(&msgbufenabled) || !buffer || db_read(&buffer->mb_magic) != MSG_MAGIC) {
        db_printf("message buffer not available\n");
        return;
    }
    const auto size = std::uint32_t(db_read(&buffer->mb_size));
    const auto start = std::uint32_t(db_read(&buffer->mb_write));
    // The argument is the number of characters wanted from the end. None, or more than there are,
    // means the whole buffer.
    const std::uint32_t wanted = have_address && address <= size ? address : size;

    // The buffer is a ring and its oldest character stands at the write position. With size 100,
    // start 30 and 10 wanted, i runs from 90 to 99 and the index from 20 to 29: the ten just
    // before the write position.
    for (std::uint32_t i = size - wanted; i < size; i++) {
        const char c = db_read(&buffer->mb_text[(start + i) % size]);
        // Places not yet written hold zeroes. They are skipped and do not change the state of the
        // line.
        if (c == '\0')
            continue;
        if (in_priority) {
            in_priority = c != '>';
        } else if (c == '<' && new_line) {
            in_priority = true;
        } else {
            db_printf("%c", c);
            new_line = c == '\n';
        }
    }
    // Ends a last line that was cut off. With 0 wanted the loop does not run and new_line is still
    // true, so that case needs its own test.
    if (!new_line || wanted == 0)
        db_printf("\n");
}
