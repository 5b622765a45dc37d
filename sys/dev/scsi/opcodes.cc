/* REPORT SUPPORTED OPERATION CODES: how long each command of a device may take. */
#include "dev/scsi/commands.h"
#include "dev/scsi/scsipi_impl.h"
#include "kern/alloc/kmem.h"
#include "lib/libkern/minmax.h"

namespace
{

constexpr int ANSWER_SIZE = 16384;
constexpr std::uint8_t WITH_TIMEOUTS = 0x02;

// The descriptors are laid straight over the answer's bytes, so the field order and sizes must
// match what the device sends.
struct command_descriptor {
    std::uint8_t opcode;
    std::uint8_t reserved;
    be16 service_action;
    std::uint8_t reserved2;
    std::uint8_t flags;
    be16 length;
};

struct timeouts_descriptor {
    be16 length;
    std::uint8_t reserved;
    std::uint8_t command_specific;
    be32 nominal;
    be32 recommended;
};
static_assert(sizeof(command_descriptor) == 8 && sizeof(timeouts_descriptor) == 12);

} // namespace

static bool ask_for_opcodes(scsipi_periph *periph, std::uint8_t *answer)
{
    // Bytes 6 to 9 hold the room for the answer, high byte first: 00 00 40 00 is 16384. The lowest
    // byte stays zero, so ANSWER_SIZE has to be a multiple of 256.
    std::uint8_t command[12] = {0xa3, 0x0c, 0x80, 0, 0, 0, 0, 0, ANSWER_SIZE >> 8};
    return scsipi_command(periph, command, sizeof(command), answer, ANSWER_SIZE, 0, 1000, nullptr,
                          XS_CTL_DATA_IN | XS_CTL_SILENT) == 0;
}

/* Whether the device tells any time at all. */
static bool parse_opcodes(const std::uint8_t *answer, scsipi_opcodes *opcodes)
{
    const auto told = std::uint32_t(*reinterpret_cast<const be32 *>(answer));
    // The told length leaves out its own four bytes. A list longer than the buffer is cut, so the
    // walk stays within it.
    std::size_t left = min(told, std::uint32_t{ANSWER_SIZE - 4});
    const std::uint8_t *at = answer + 4;
    bool found = false;

    while (left >= sizeof(command_descriptor)) {
        auto *command = reinterpret_cast<const command_descriptor *>(at);
        opinfo &info = opcodes->opcode_info[command->opcode];
        info.ti_valid = true;
        at += sizeof(*command);
        left -= sizeof(*command);
        if (!(command->flags & WITH_TIMEOUTS) || left < sizeof(timeouts_descriptor))
            continue;
        auto *times = reinterpret_cast<const timeouts_descriptor *>(at);
        const std::uint32_t longest =
            max(std::uint32_t(times->nominal), std::uint32_t(times->recommended));
        // Service actions of one opcode share a slot, and the longest time wins: 30 and then 10
        // leaves 30. Zero counts as no time told.
        if (longest > info.ti_timeout) {
            info.ti_timeout = longest;
            found = true;
        }
        at += sizeof(*times);
        left -= sizeof(*times);
    }
    return found;
}

void scsipi_free_opcodeinfo(scsipi_periph *periph)
{
    if (periph->periph_opcs)
        kmem_delete(periph->periph_opcs);
    periph->periph_opcs = nullptr;
}

void scsipi_get_opcodeinfo(scsipi_periph *periph)
{
    if ((periph->periph_quirks & PQUIRK_NOREPSUPPOPC) || periph->periph_type == T_PROCESSOR ||
        periph->periph_type == T_CDROM)
        return;
    // The old table goes first, so a device that no longer answers ends up with none rather than a
    // stale one.
    scsipi_free_opcodeinfo(periph);

    auto *answer = kmem_zalloc_array<std::uint8_t>(ANSWER_SIZE);
    if (ask_for_opcodes(periph, answer)) {
        auto *opcodes = kmem_new<scsipi_opcodes>();
        // The periph keeps the table only when it holds a time; else it is freed at once.
        if (parse_opcodes(answer, opcodes))
            periph->periph_opcs = opcodes;
        else
            kmem_delete(opcodes);
    }
    kmem_free_array(answer, ANSWER_SIZE);
}
