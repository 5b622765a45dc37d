/*
 * Looks after what disk drivers have in common: labels, statistics, detaching and a description of
 * the geometry. A disk goes through disk_init(), disk_attach(), disk_detach() and disk_destroy()
 * in that order, and the statistics calls belong between attaching and detaching. The statistics
 * entry also serves as the register of names, since it points back to its disk. disk_set_info()
 * fills gaps in the geometry and publishes it as a property dictionary.
 */
#include "dev/disk/disk.h"
#include "abi/errno.h"
#include "dev/tree/autoconf.h"
#include "dev/tree/iostat.h"
#include "kern/alloc/kmem.h"
#include "kern/base/printf.h"
#include "libprop/prop.h"
#include "uvm/pager/buf.h"
#include <bit>

// The fields are set without taking the locks made here, so nobody else may reach the disk yet.
// The name is kept as a pointer and must outlive its use.
void disk_init(disk *dk, const char *name, const dkdriver *driver) HAS_IT_ALONE
{
    mutex_init(&dk->dk_rawlock, MUTEX_DEFAULT, IPL_NONE);
    mutex_init(&dk->dk_openlock, MUTEX_DEFAULT, IPL_NONE);
    dk->dk_nwedges = 0;
    dk->dk_wedges = {};
    dk->dk_labelsector = 0;
    dk->dk_blkshift = 0;
    dk->dk_byteshift = std::countr_zero(unsigned{DEV_BSIZE});
    dk->dk_name = name;
    dk->dk_driver = driver;
}

void disk_attach(disk *dk)
{
    dk->dk_label = kmem_new<disklabel>();
    dk->dk_cpulabel = kmem_new<cpu_disklabel>();
    // From here on disk_find() can find the disk by its name.
    dk->dk_stats = iostat_alloc(IOSTAT_DISK, dk, dk->dk_name);
}

int disk_begindetach(disk *dk, int (*lastclose)(device *), device *self, int flags)
{
    // The lock keeps the open mask from changing during the decision, and it is still held while
    // lastclose runs.
    mutex_guard guard(dk->dk_openlock);
    if (dk->dk_openmask == 0)
        return 0;
    if (!(flags & DETACH_FORCE))
        return EBUSY;
    return lastclose ? lastclose(self) : 0;
}

void disk_detach(disk *dk)
{
    iostat_free(dk->dk_stats);
    // There is no dictionary if disk_set_info() was never called.
    if (dk->dk_info) {
        prop_object_release(dk->dk_info);
        dk->dk_info = nullptr;
    }
    kmem_delete(dk->dk_label);
    kmem_delete(dk->dk_cpulabel);
    dk->dk_label = nullptr;
    dk->dk_cpulabel = nullptr;
}

void disk_destroy(disk *dk)
{
    mutex_destroy(&dk->dk_openlock);
    mutex_destroy(&dk->dk_rawlock);
}

void disk_rename(disk *dk, const char *name)
{
    // Only the pointer is stored, so the new name must last as long as the disk uses it.
    dk->dk_name = name;
    iostat_rename(dk->dk_stats, name);
}

disk *disk_find(const char *name)
{
    io_stats *stats = iostat_find(name);
    // Other kinds of statistics share the same names, and only for IOSTAT_DISK is the parent a
    // disk.
    return stats && stats->io_type == IOSTAT_DISK ? static_cast<disk *>(stats->io_parent) : nullptr;
}

void disk_wait(disk *dk)
{
    iostat_wait(dk->dk_stats);
}

// Each call needs its disk_unbusy() when the transfer is over.
void disk_busy(disk *dk)
{
    iostat_busy(dk->dk_stats);
}

void disk_unbusy(disk *dk, long bytes, int read)
{
    iostat_unbusy(dk->dk_stats, bytes, read);
}

bool disk_isbusy(disk *dk)
{
    return iostat_isbusy(dk->dk_stats);
}

int disklabel_dev_unit(dev_t dev)
{
    return DISKUNIT(dev);
}

/* Drivers leave out what their hardware does not tell. */
static void complete_geometry(disk *dk)
{
    disk_geom &dg = dk->dk_geom;
    if (dg.dg_secsize == 0) {
        printf("%s: fixing 0 sector size\n", dk->dk_name);
        dg.dg_secsize = DEV_BSIZE;
    }
    // Counting trailing zeros gives the logarithm only for a power of two. With DEV_BSIZE at 512,
    // sectors of 2048 bytes give a byte shift of 11 and a block shift of 2.
    dk->dk_byteshift = std::countr_zero(dg.dg_secsize);
    dk->dk_blkshift =
        dg.dg_secsize < DEV_BSIZE ? -1 : std::countr_zero(dg.dg_secsize / unsigned{DEV_BSIZE});

    // The product is taken in 64 bits, as two 32-bit factors could overflow.
    const std::uint64_t cylinder = std::uint64_t{dg.dg_nsectors} * dg.dg_ntracks;
    if (dg.dg_secperunit == 0) {
        if (dg.dg_ncylinders == 0)
            printf("%s: secperunit and ncylinders are zero\n", dk->dk_name);
        if (cylinder == 0)
            printf("%s: secperunit and (sectors or tracks) are zero\n", dk->dk_name);
        dg.dg_secperunit = std::int64_t(cylinder * dg.dg_ncylinders);
    }
    // With 63 sectors and 16 tracks a cylinder has 1008 sectors, so 1032192 sectors make 1024
    // cylinders. A remainder is dropped, and a cylinder of zero must not become the divisor.
    if (dg.dg_ncylinders == 0 && cylinder != 0)
        dg.dg_ncylinders = std::uint32_t(std::uint64_t(dg.dg_secperunit) / cylinder);
}

static prop_dictionary *describe_geometry(const disk_geom &dg)
{
    prop_dictionary *geometry = prop_dictionary_create();
    prop_dictionary_set_uint64(geometry, "sectors-per-unit", std::uint64_t(dg.dg_secperunit));
    prop_dictionary_set_uint32(geometry, "sector-size", dg.dg_secsize);
    // A value that is still unknown is left out, so that readers do not take a zero for a fact.
    if (dg.dg_nsectors != 0)
        prop_dictionary_set_uint16(geometry, "sectors-per-track", std::uint16_t(dg.dg_nsectors));
    if (dg.dg_ntracks != 0)
        prop_dictionary_set_uint16(geometry, "tracks-per-cylinder", std::uint16_t(dg.dg_ntracks));
    if (dg.dg_ncylinders != 0)
        prop_dictionary_set_uint64(geometry, "cylinders-per-unit", dg.dg_ncylinders);
    return geometry;
}

void disk_set_info(device *dev, disk *dk, const char *type)
{
    complete_geometry(dk);

    /* A wedge that grows has one already, which others may be reading. */
    prop_dictionary *info = dk->dk_info ? dk->dk_info : prop_dictionary_create();
    // The geometry is replaced as a whole by a new dictionary, and this call takes over the
    // reference to it.
    prop_dictionary_set_and_rel(info, "geometry", describe_geometry(dk->dk_geom));
    // The string is not copied and must outlive the dictionary. Without a type an earlier one
    // stays.
    if (type)
        prop_dictionary_set_string_nocopy(info, "type", type);
    if (dev)
        prop_dictionary_set(device_properties(dev), "disk-info", info);
    // The disk keeps the reference from the creation, which disk_detach() releases.
    dk->dk_info = info;
}
