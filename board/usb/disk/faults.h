/*
 * Faults that a disk shows on command. A fault names the commands that it is about,
 * which of them is the first to suffer, and how many do.
 */
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>
#include <vector>

namespace board
{

enum class disk_fault : unsigned {
    io_error,        /* the command fails with a medium error, nothing is transferred */
    stall,           /* the endpoint halts in the middle of the data */
    stalled_status,  /* the endpoint halts once instead of sending the status */
    phase_error,     /* the status reports a phase error */
    short_status,    /* the status misses its last byte */
    wrong_signature, /* the status has another signature */
    wrong_tag,       /* the status has the tag of another command */
    short_data,      /* only half of the data moves, and the status reports success */
    no_data,         /* none of it does */
    empty_sense,     /* the command fails, and the sense data says nothing about it */
    hang,            /* nothing but NAK until the device is reset */
    no_answer,       /* not even that, on any endpoint, until the port is reset */
    unplug,          /* the device leaves its port in the middle of the data */
    write_protected, /* writes are refused */
    no_medium,       /* there is no medium */
    getting_ready,   /* the medium will be ready soon, as the disk says again and again */
    false_residue,   /* the status says that nothing has moved */
    empty_packet,    /* one ends data that are whole packets, though the host has them all */
    shy,             /* questions that few systems ask get no answer, as with `hang` */
};

/* A set of faults. */
class disk_faults
{
public:
    bool has(disk_fault f) const { return bits_ >> unsigned(f) & 1; }
    void add(disk_fault f) { bits_ |= 1u << unsigned(f); }
    void remove(disk_fault f) { bits_ &= ~(1u << unsigned(f)); }

    /* The first sector that cannot be read or written, when a rule names some. */
    std::optional<std::uint64_t> bad_sector = {};

private:
    std::uint32_t bits_ = 0;
};

/* What a command is about, as far as rules distinguish commands. */
struct disk_access {
    enum { other, read, write } kind = other;
    std::uint8_t opcode = 0;
    std::uint64_t first = 0; /* sectors, of reads and writes */
    std::uint64_t count = 0;
};

struct disk_fault_rule {
    disk_fault fault;
    unsigned disk = 1;
    std::optional<bool> write = {};          /* writes only, or reads only */
    std::optional<std::uint8_t> opcode = {}; /* commands with this code only */
    std::optional<std::uint64_t> first = {},
                                 last = {};  /* reads and writes that touch these sectors */
    std::uint64_t nth = 1;                   /* the first of the matching commands that suffers */
    std::optional<std::uint64_t> times = {}; /* how many do; without it, all that follow */
    std::uint64_t seen = 0;

    bool matches(const disk_access &) const;
};

/* Counts the command for every rule and tells which faults it suffers. */
disk_faults faults_of(std::vector<disk_fault_rule> &, const disk_access &);

/* NAME[,disk=N][,read|write|command=CODE][,sectors=A-B][,n=N][,times=N|always] */
disk_fault_rule parse_disk_fault(std::string_view);

} // namespace board
