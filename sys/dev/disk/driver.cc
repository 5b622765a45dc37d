/* Drivers of disks: their beginning and end, and who has which partition open. */
#include "dev/disk/driver.h"
#include "abi/errno.h"
#include "abi/stat.h"
#include "dev/disk/label.h"
#include "dev/tree/device.h"
#include "io/descriptor/open_flags.h"
#include "kern/base/assert.h"
#include "kern/base/printf.h"
#include "kern/hook/module.h"
#include "lib/libkern/dkcksum.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"

// Clears the whole record, so whatever a driver sets in it, such as DKF_NOENTROPY, has to come
// later. The disk's name points into the record itself, which therefore must not be moved.
void dk_init(dk_softc *sc, device *dev, int type)
{
    *sc = {};
    sc->sc_dev = dev;
    sc->sc_dtype = type;
    strlcpy(sc->sc_xname, device_xname(dev), sizeof(sc->sc_xname));
    sc->sc_dkdev.dk_name = sc->sc_xname;
}

void dk_attach(dk_softc *sc)
{
    KASSERT(sc->sc_dev != NULL);
    mutex_init(&sc->sc_iolock, MUTEX_DEFAULT, IPL_VM);
    // Flags that the driver has set before are kept. DKF_READY comes after the lock exists, since
    // it lets dk_open() read the label, which sends transfers.
    sc->sc_flags |= DKF_READY | DKF_LABELWARN | DKF_LABELCHECK | DKF_DUMPREADY;
    if (!(sc->sc_flags & DKF_NOENTROPY))
        rnd_attach_source(&sc->sc_rnd_source, sc->sc_xname, RND_TYPE_DISK, RND_FLAG_DEFAULT);
}

void dk_detach(dk_softc *sc)
{
    // DKF_NOENTROPY must be as it was in dk_attach(), or a source is removed that was not added,
    // or one is left behind.
    if (!(sc->sc_flags & DKF_NOENTROPY))
        rnd_detach_source(&sc->sc_rnd_source);
    sc->sc_flags &= ~(DKF_READY | DKF_DUMPREADY);
    mutex_destroy(&sc->sc_iolock);
}

/* Nobody has it open, or could be let in. */
static void last_close(dk_softc *sc)
{
    if (sc->sc_dkdev.dk_driver->d_lastclose)
        sc->sc_dkdev.dk_driver->d_lastclose(sc->sc_dev);
    if (sc->sc_flags & DKF_KEEPLABEL)
        return;
    /* A crash dump goes by the label that was read last. */
    if (sc->sc_flags & DKF_REWRITTEN)
        for (partition &p : sc->sc_dkdev.dk_label->d_partitions)
            p = {};
    // The next open reads the label again. Its contents stay in memory, where dk_size() finds them
    // after a panic.
    sc->sc_flags &= ~(DKF_LABELVALID | DKF_REWRITTEN);
}

static bool partition_exists(const dk_softc *sc, int part)
{
    // The raw partition can be opened without a valid label, or a disk that has none could not be
    // given one.
    if (part == RAW_PART)
        return true;
    if (!(sc->sc_flags & DKF_LABELVALID))
        return false;
    const disklabel &label = *sc->sc_dkdev.dk_label;
    return part < label.d_npartitions && label.d_partitions[part].p_fstype != FS_UNUSED;
}

// The modes have separate masks because a partition may be open in both: when its block device is
// closed, the character device still keeps its bit in dk_openmask.
static std::uint32_t &mask_of(disk *dk, int mode)
{
    return mode == S_IFCHR ? dk->dk_copenmask : dk->dk_bopenmask;
}

int dk_open(dk_softc *sc, dev_t dev, int flags, int mode, lwp *)
{
    disk *dk = &sc->sc_dkdev;
    const int part = DISKPART(dev);

    mutex_guard guard(dk->dk_openlock);
    if (dk->dk_nwedges != 0 && part != RAW_PART)
        return EBUSY;
    if (!dk->dk_driver)
        return ENXIO;
    if (dk->dk_openmask == 0 && dk->dk_driver->d_firstopen)
        if (int error = dk->dk_driver->d_firstopen(sc->sc_dev, dev, flags, mode))
            return error;
    // True if the disk is ready and its label is not valid yet. The flag can be set before
    // reading, because dk_getdisklabel() reports no failure: it makes up a label instead.
    if ((sc->sc_flags & (DKF_READY | DKF_LABELVALID)) == DKF_READY) {
        sc->sc_flags |= DKF_LABELVALID;
        dk_getdisklabel(sc, dev);
    }
    if (!partition_exists(sc, part)) {
        // This open was to be the first, so what d_firstopen did is undone and the label is
        // dropped.
        if (dk->dk_openmask == 0)
            last_close(sc);
        return ENXIO;
    }
    if (part == RAW_PART && flags & FWRITE)
        sc->sc_flags |= DKF_REWRITTEN;
    // A bit and not a count: a second open of partition 3 in the same mode sets 0x8 again, and a
    // single close clears it.
    mask_of(dk, mode) |= 1u << part;
    dk->dk_openmask = dk->dk_copenmask | dk->dk_bopenmask;
    return 0;
}

int dk_close(dk_softc *sc, dev_t dev, int, int mode, lwp *)
{
    disk *dk = &sc->sc_dkdev;
    mutex_guard guard(dk->dk_openlock);
    mask_of(dk, mode) &= ~(1u << DISKPART(dev));
    dk->dk_openmask = dk->dk_copenmask | dk->dk_bopenmask;
    if (dk->dk_openmask == 0)
        last_close(sc);
    return 0;
}

// The sum covers its own field, which has to be zero while it is computed. This comes after the
// last change to a label.
static void seal(disklabel *label)
{
    label->d_checksum = 0;
    label->d_checksum = dkcksum(label);
}

void dk_getdefaultlabel(dk_softc *sc, disklabel *label)
{
    const disk *dk = &sc->sc_dkdev;
    const disk_geom &dg = dk->dk_geom;

    *label = {};
    // The field has 32 bits. A disk of 5000000000 sectors gets 0xffffffff, for which check_label()
    // does not report trailing sectors.
    label->d_secperunit =
        dg.dg_secperunit > std::int64_t{0xffffffff} ? 0xffffffff : std::uint32_t(dg.dg_secperunit);
    label->d_secsize = dg.dg_secsize;
    label->d_nsectors = dg.dg_nsectors;
    label->d_ntracks = dg.dg_ntracks;
    label->d_ncylinders = dg.dg_ncylinders;
    label->d_secpercyl = dg.dg_nsectors * dg.dg_ntracks;
    strlcpy(label->d_typename, sc->sc_xname, sizeof(label->d_typename));
    label->d_type = std::uint16_t(sc->sc_dtype);
    strlcpy(label->d_packname, "fictitious", sizeof(label->d_packname));
    label->d_rpm = 3600;
    label->d_interleave = 1;
    label->d_partitions[RAW_PART] = {.p_size = label->d_secperunit};
    label->d_npartitions = RAW_PART + 1;
    label->d_magic = label->d_magic2 = DISKMAGIC;
    // The driver may change anything in the label, so it is sealed only afterwards. A wedge has no
    // driver to ask.
    if (dk->dk_driver && dk->dk_driver->d_label)
        dk->dk_driver->d_label(sc->sc_dev, label);
    seal(label);
}

/* Sizes in blocks of 512 bytes: the label may count other sectors than the disk. */
static void check_label(const dk_softc *sc, const disklabel &label)
{
    const disk_geom &dg = sc->sc_dkdev.dk_geom;
    const char *name = sc->sc_xname;
    const unsigned long long label_unit = max(label.d_secsize / unsigned{DEV_BSIZE}, 1u);
    const unsigned long long disk_unit = max(dg.dg_secsize / unsigned{DEV_BSIZE}, 1u);
    const unsigned long long disk_size = std::uint64_t(dg.dg_secperunit) * disk_unit;
    const unsigned long long label_size = label.d_secperunit * label_unit;

    if (disk_size < label_size)
        printf("WARNING: %s: total unit size in disklabel (%llu) != the size of %s (%llu)\n", name,
               label_size, name, disk_size);
    else if (label.d_secperunit != 0xffffffff && disk_size > label_size)
        printf("%s: %llu trailing sectors not covered by disklabel\n", name,
               disk_size - label_size);

    for (int i = 0; i < label.d_npartitions; i++) {
        const partition &p = label.d_partitions[i];
        // Added in 64 bits, as the sum of two 32-bit fields could wrap and seem to fit. Offset 100
        // and size 50 in sectors of 4096 bytes end at block 1200.
        if ((std::uint64_t{p.p_offset} + p.p_size) * label_unit > disk_size)
            printf("WARNING: %s: end of partition `%c' exceeds the size of %s (%llu)\n", name,
                   'a' + i, name, disk_size);
    }
}

/*
 * The enclosure in which the label was written may have shown the disk in other sectors. A
 * partition that does not begin with one of these is not there.
 */
static void count_in_sectors_of(const disk_geom &dg, disklabel *label)
{
    constexpr std::uint64_t most = 0xffffffff;
    const std::uint64_t from = label->d_secsize, to = dg.dg_secsize;
    if (from == to)
        return;
    for (partition &p : label->d_partitions) {
        // In bytes. From sectors of 512 to 4096, offset 64 is byte 32768 and becomes 8, while
        // offset 63 falls inside a sector and the partition is emptied.
        const std::uint64_t begin = p.p_offset * from;
        if (begin % to != 0 || begin / to > most)
            p = {};
        else
            p.p_offset = std::uint32_t(begin / to);
        // Rounded down, so that the partition does not grow past its end: 100 sectors of 512 bytes
        // become 12 of 4096.
        p.p_size = std::uint32_t(min(p.p_size * from / to, most));
    }
    label->d_secperunit = std::uint32_t(min(label->d_secperunit * from / to, most));
    label->d_secsize = dg.dg_secsize;
    seal(label);
}

void dk_getdisklabel(dk_softc *sc, dev_t dev)
{
    const disk *dk = &sc->sc_dkdev;
    disklabel *label = dk->dk_label;

    *dk->dk_cpulabel = {};
    // Gives readdisklabel() a geometry and a raw partition to read by, before anything is known
    // from the disk.
    dk_getdefaultlabel(sc, label);
    const char *message = readdisklabel(MAKEDISKDEV(major(dev), DISKUNIT(dev), RAW_PART),
                                        dk->dk_driver->d_strategy, label, dk->dk_cpulabel);
    // Comes before the check and before the label is used, because partitions are counted in
    // sectors of the disk from here on.
    count_in_sectors_of(dk->dk_geom, label);
    if (!message) {
        if (sc->sc_flags & DKF_LABELCHECK)
            check_label(sc, *label);
        return;
    }
    strlcpy(label->d_packname, "default label", sizeof(label->d_packname));
    if (dk->dk_driver->d_label)
        dk->dk_driver->d_label(sc->sc_dev, label);
    else
        label->d_partitions[RAW_PART].p_fstype = FS_FFS;
    // The name and perhaps the partitions have changed since the label was last sealed.
    seal(label);
    if (sc->sc_flags & DKF_LABELWARN)
        printf("%s: %s\n", sc->sc_xname, message);
}

// There is nothing to set up or take down, so both commands just succeed.
static int dk_subr_modcmd(modcmd_t command, void *)
{
    return command == MODULE_CMD_INIT || command == MODULE_CMD_FINI ? 0 : ENOTTY;
}

constinit const modinfo dk_subr_modinfo = {.mi_version = MODULE_VERSION,
                                           .mi_class = MODULE_CLASS_MISC,
                                           .mi_modcmd = dk_subr_modcmd,
                                           .mi_name = "dk_subr",
                                           .mi_required = nullptr};
