/* What kinds of functions there are: the classes, their subclasses, and those' interfaces. */
#include "dev/pci/devinfo.h"

// The search stops at a null name, so the empty row must stay last here and in the tables below. A
// class register of 0x00010000 finds the second row and reads "VGA prehistoric".
static constexpr pci_class_name prehistoric_subclasses[] = {
    {"miscellaneous", 0x00},
    {"VGA", 0x01},
    {},
};

// An interface is looked up only after its class and subclass were found: 0x01002100 leads through
// mass storage and SCSI to 0x21 and reads "SCSI mass storage, NVME".
static constexpr pci_class_name mass_storage_scsi_interfaces[] = {
    {"vendor-specific", 0x00},
    {"PQI storage", 0x11},
    {"PQI controller", 0x12},
    {"PQI storage and controller", 0x13},
    {"NVME", 0x21},
    {},
};

// There is no row for 0x00, and none is needed: a zero interface without a row adds nothing to the
// text. Another value that is not listed, such as 0x10, is printed as ", interface 0x10".
static constexpr pci_class_name mass_storage_ata_interfaces[] = {
    {"with single DMA", 0x20},
    {"with chained DMA", 0x30},
    {},
};

// Interface numbers mean something only below their own subclass: 0x01 is AHCI here and UFSHCI in
// the table for UFS. Tables with equal numbers can therefore not be merged.
static constexpr pci_class_name mass_storage_sata_interfaces[] = {
    {"vendor-specific", 0x00},
    {"AHCI 1.0", 0x01},
    {"Serial Storage Bus Interface", 0x02},
    {},
};

// 0x01080200 reads "Flash mass storage, NVMe I/O".
static constexpr pci_class_name mass_storage_flash_interfaces[] = {
    {"vendor-specific", 0x00}, {"NVMHCI 1.0", 0x01}, {"NVMe I/O", 0x02}, {"NVMe admin", 0x03}, {},
};

static constexpr pci_class_name mass_storage_ufs_interfaces[] = {
    {"vendor-specific", 0x00},
    {"UFSHCI", 0x01},
    {},
};

// The third value points to the interface table, which has to be declared above. A row without it
// has a null pointer there, so any nonzero interface is shown as a number: 0x01018a00 reads "IDE
// mass storage, interface 0x8a".
static constexpr pci_class_name mass_storage_subclasses[] = {
    {"SCSI", 0x00, mass_storage_scsi_interfaces},
    {"IDE", 0x01},
    {"floppy", 0x02},
    {"IPI", 0x03},
    {"RAID", 0x04},
    {"ATA", 0x05, mass_storage_ata_interfaces},
    {"SATA", 0x06, mass_storage_sata_interfaces},
    {"SAS", 0x07},
    {"Flash", 0x08, mass_storage_flash_interfaces},
    {"UFS", 0x09, mass_storage_ufs_interfaces},
    {"miscellaneous", 0x80},
    {},
};

// The subclass name is printed before the class name, as in "ethernet network". A subclass without
// a row, such as 0x09, gives "network, subclass 0x09" instead.
static constexpr pci_class_name network_subclasses[] = {
    {"ethernet", 0x00},
    {"token ring", 0x01},
    {"FDDI", 0x02},
    {"ATM", 0x03},
    {"ISDN", 0x04},
    {"WorldFip", 0x05},
    {"PCMIG Multi Computing", 0x06},
    {"InfiniBand", 0x07},
    {"Host fabric", 0x08},
    {"miscellaneous", 0x80},
    {},
};

// An empty name is not the end of the table, only a null one is. The first row is found and adds
// nothing, so 0x03000000 reads just "VGA display", while 0x03000100 adds ", 8514-compat".
static constexpr pci_class_name display_vga_interfaces[] = {
    {"", 0x00},
    {"8514-compat", 0x01},
    {},
};

static constexpr pci_class_name display_subclasses[] = {
    {"VGA", 0x00, display_vga_interfaces}, {"XGA", 0x01}, {"3D", 0x02}, {"miscellaneous", 0x80}, {},
};

// Values are compared whole and not bit by bit, so 0x81 would find neither row and be printed as a
// number.
static constexpr pci_class_name multimedia_mixed_mode_interfaces[] = {
    {"HD Audio 1.0", 0x00},
    {"HD Audio 1.0 + vendor-ext", 0x80},
    {},
};

static constexpr pci_class_name multimedia_subclasses[] = {
    {"video", 0x00},         {"audio", 0x01},
    {"telephony", 0x02},     {"mixed mode", 0x03, multimedia_mixed_mode_interfaces},
    {"miscellaneous", 0x80}, {},
};

// This flash is a kind of memory, 0x0501; the one under mass storage is 0x0108 and has interfaces
// of its own.
static constexpr pci_class_name memory_subclasses[] = {
    {"RAM", 0x00},
    {"flash", 0x01},
    {"miscellaneous", 0x80},
    {},
};

// An ordinary bridge, 0x06040000, reads "PCI bridge"; with interface 0x01 the text goes on with ",
// subtractive decode".
static constexpr pci_class_name bridge_pci_interfaces[] = {
    {"", 0x00},
    {"subtractive decode", 0x01},
    {},
};

static constexpr pci_class_name bridge_semi_transparent_pci_interfaces[] = {
    {"primary side facing host", 0x40},
    {"secondary side facing host", 0x80},
    {},
};

// Zero has a name here, so it is printed, unlike the zero of a PCI bridge: 0x060b0000 reads
// "advanced switching bridge, custom interface".
static constexpr pci_class_name bridge_advanced_switching_interfaces[] = {
    {"custom interface", 0x00},
    {"ASI-SIG", 0x01},
    {},
};

static constexpr pci_class_name bridge_subclasses[] = {
    {"host", 0x00},
    {"ISA", 0x01},
    {"EISA", 0x02},
    {"MicroChannel", 0x03},
    {"PCI", 0x04, bridge_pci_interfaces},
    {"PCMCIA", 0x05},
    {"NuBus", 0x06},
    {"CardBus", 0x07},
    {"RACEway", 0x08},
    {"Semi-transparent PCI", 0x09, bridge_semi_transparent_pci_interfaces},
    {"InfiniBand", 0x0a},
    {"advanced switching", 0x0b, bridge_advanced_switching_interfaces},
    {"miscellaneous", 0x80},
    {},
};

// 0x07000200 reads "serial communications, 16550-compat".
static constexpr pci_class_name communications_serial_interfaces[] = {
    {"generic XT-compat", 0x00}, {"16450-compat", 0x01},
    {"16550-compat", 0x02},      {"16650-compat", 0x03},
    {"16750-compat", 0x04},      {"16850-compat", 0x05},
    {"16950-compat", 0x06},      {},
};

// The numbers may have gaps, as the one before 0xfe, because the search compares row by row and
// does not index. The order of rows matters only if two had the same value: the first would win.
static constexpr pci_class_name communications_parallel_interfaces[] = {
    {"", 0x00},
    {"bi-directional", 0x01},
    {"ECP 1.X-compat", 0x02},
    {"IEEE1284 controller", 0x03},
    {"IEEE1284 target", 0xfe},
    {},
};

static constexpr pci_class_name communications_modem_interfaces[] = {
    {"", 0x00},
    {"Hayes&16450-compat", 0x01},
    {"Hayes&16550-compat", 0x02},
    {"Hayes&16650-compat", 0x03},
    {"Hayes&16750-compat", 0x04},
    {},
};

// The multi-port row has no interface table, so its interface 0x02 stays a number although the
// plain serial table has a name for 0x02.
static constexpr pci_class_name communications_subclasses[] = {
    {"serial", 0x00, communications_serial_interfaces},
    {"parallel", 0x01, communications_parallel_interfaces},
    {"multi-port serial", 0x02},
    {"modem", 0x03, communications_modem_interfaces},
    {"GPIB", 0x04},
    {"smartcard", 0x05},
    {"miscellaneous", 0x80},
    {},
};

// 0x08001000 reads "interrupt system, IO APIC".
static constexpr pci_class_name system_interrupt_interfaces[] = {
    {"generic 8259", 0x00}, {"ISA PIC", 0x01},    {"EISA PIC", 0x02},
    {"IO APIC", 0x10},      {"IO(x) APIC", 0x20}, {},
};

static constexpr pci_class_name system_dma_interfaces[] = {
    {"generic 8237", 0x00},
    {"ISA", 0x01},
    {"EISA", 0x02},
    {},
};

static constexpr pci_class_name system_timer_interfaces[] = {
    {"generic 8254", 0x00}, {"ISA", 0x01}, {"EISA", 0x02}, {"HPET", 0x03}, {},
};

static constexpr pci_class_name system_rtc_interfaces[] = {
    {"generic", 0x00},
    {"ISA", 0x01},
    {},
};

// Only the first four rows lead on to interfaces. An SD host controller with interface 0x01
// therefore reads "SD Host Controller system, interface 0x01".
static constexpr pci_class_name system_subclasses[] = {
    {"interrupt", 0x00, system_interrupt_interfaces},
    {"DMA", 0x01, system_dma_interfaces},
    {"timer", 0x02, system_timer_interfaces},
    {"RTC", 0x03, system_rtc_interfaces},
    {"PCI Hot-Plug", 0x04},
    {"SD Host Controller", 0x05},
    {"IOMMU", 0x06},
    {"Root Complex Event Collector", 0x07},
    {"miscellaneous", 0x80},
    {},
};

static constexpr pci_class_name input_game_port_interfaces[] = {
    {"generic", 0x00},
    {"legacy", 0x10},
    {},
};

static constexpr pci_class_name input_subclasses[] = {
    {"keyboard", 0x00},
    {"digitizer", 0x01},
    {"mouse", 0x02},
    {"scanner", 0x03},
    {"game port", 0x04, input_game_port_interfaces},
    {"miscellaneous", 0x80},
    {},
};

static constexpr pci_class_name dock_subclasses[] = {
    {"generic", 0x00},
    {"miscellaneous", 0x80},
    {},
};

// These are subclasses and not interfaces, so a nonzero interface of a processor is shown as a
// number.
static constexpr pci_class_name processor_subclasses[] = {
    {"386", 0x00},          {"486", 0x01},           {"Pentium", 0x02},
    {"Alpha", 0x10},        {"PowerPC", 0x20},       {"MIPS", 0x30},
    {"Co-processor", 0x40}, {"miscellaneous", 0x80}, {},
};

static constexpr pci_class_name serial_bus_ieee1394_interfaces[] = {
    {"Firewire", 0x00},
    {"OpenHCI", 0x10},
    {},
};

// 0x0c033000 reads "USB serial bus, xHCI". The value 0xfe is the device side of the bus and not a
// host controller.
static constexpr pci_class_name serial_bus_usb_interfaces[] = {
    {"UHCI", 0x00},     {"OHCI", 0x10},     {"EHCI", 0x20},   {"xHCI", 0x30},
    {"USB4 HCI", 0x40}, {"other HC", 0x80}, {"device", 0xfe}, {},
};

static constexpr pci_class_name serial_bus_ipmi_interfaces[] = {
    {"SMIC", 0x00},
    {"keyboard", 0x01},
    {"block transfer", 0x02},
    {},
};

// InfiniBand is 0x06 here, 0x07 under network and 0x0a under bridge: a subclass number says
// nothing without its class.
static constexpr pci_class_name serial_bus_subclasses[] = {
    {"IEEE1394", 0x00, serial_bus_ieee1394_interfaces},
    {"ACCESS.bus", 0x01},
    {"SSA", 0x02},
    {"USB", 0x03, serial_bus_usb_interfaces},
    {"Fiber Channel", 0x04},
    {"SMBus", 0x05},
    {"InfiniBand", 0x06},
    {"IPMI", 0x07, serial_bus_ipmi_interfaces},
    {"SERCOS", 0x08},
    {"CANbus", 0x09},
    {"MIPI I3C", 0x0a},
    {"miscellaneous", 0x80},
    {},
};

static constexpr pci_class_name wireless_subclasses[] = {
    {"IrDA", 0x00},
    {"Consumer IR", 0x01},
    {"RF", 0x10},
    {"bluetooth", 0x11},
    {"broadband", 0x12},
    {"802.11a (5 GHz)", 0x20},
    {"802.11b (2.4 GHz)", 0x21},
    {"Cellular", 0x40},
    {"Cellular + Ethernet", 0x41},
    {"miscellaneous", 0x80},
    {},
};

static constexpr pci_class_name i2o_standard_interfaces[] = {
    {"FIFO at offset 0x40", 0x00},
    {},
};

static constexpr pci_class_name i2o_subclasses[] = {
    {"standard", 0x00, i2o_standard_interfaces},
    {"miscellaneous", 0x80},
    {},
};

// There is no row for 0x00, and unlike an interface a subclass is printed even when it is zero:
// 0x0f000000 reads "satellite comm, subclass 0x00".
static constexpr pci_class_name satellite_comm_subclasses[] = {
    {"TV", 0x01}, {"audio", 0x02}, {"voice", 0x03}, {"data", 0x04}, {"miscellaneous", 0x80}, {},
};

static constexpr pci_class_name crypto_subclasses[] = {
    {"network/computing", 0x00},
    {"entertainment", 0x10},
    {"miscellaneous", 0x80},
    {},
};

static constexpr pci_class_name dasp_subclasses[] = {
    {"DPIO", 0x00},       {"performance counters", 0x01}, {"synchronization", 0x10},
    {"management", 0x20}, {"miscellaneous", 0x80},        {},
};

// The search begins here, with the top byte of the class register. The declaration in the header
// makes the table visible outside; a const object would otherwise be local to its source file. The
// last three named rows have no subclasses, so 0x12000000 reads "processing accelerators, subclass
// 0x00".
constinit const pci_class_name pci_classes[] = {
    {"prehistoric", 0x00, prehistoric_subclasses},
    {"mass storage", 0x01, mass_storage_subclasses},
    {"network", 0x02, network_subclasses},
    {"display", 0x03, display_subclasses},
    {"multimedia", 0x04, multimedia_subclasses},
    {"memory", 0x05, memory_subclasses},
    {"bridge", 0x06, bridge_subclasses},
    {"communications", 0x07, communications_subclasses},
    {"system", 0x08, system_subclasses},
    {"input", 0x09, input_subclasses},
    {"dock", 0x0a, dock_subclasses},
    {"processor", 0x0b, processor_subclasses},
    {"serial bus", 0x0c, serial_bus_subclasses},
    {"wireless", 0x0d, wireless_subclasses},
    {"I2O", 0x0e, i2o_subclasses},
    {"satellite comm", 0x0f, satellite_comm_subclasses},
    {"crypto", 0x10, crypto_subclasses},
    {"DASP", 0x11, dasp_subclasses},
    {"processing accelerators", 0x12},
    {"non-essential instrumentation", 0x13},
    {"undefined", 0xff},
    {},
};
