/*
 * Turns the text of a fault rule into a `disk_fault_rule` and tells, for each command, which rules
 * strike. `parse_disk_fault` looks the name up in a table, sets the defaults that go with it and
 * lets the options after it override them. `faults_of` asks each rule whether it matches and
 * collects the faults of those whose turn it is. The count of matches lives in the rules
 * themselves, so it must run once per command and on the same vector.
 */
#include "usb/disk/faults.h"

#include "machine/option_fields.h"

#include <algorithm>
#include <tuple>

namespace board
{

namespace
{

struct fault_name {
    std::string_view name;
    disk_fault fault;
    bool lasting; /* a state rather than an incident: it stays when nothing else is said */
};

constexpr fault_name names[] = {
    {"io-error", disk_fault::io_error, false},
    {"stall", disk_fault::stall, false},
    {"stalled-status", disk_fault::stalled_status, false},
    {"phase-error", disk_fault::phase_error, false},
    {"short-status", disk_fault::short_status, false},
    {"wrong-signature", disk_fault::wrong_signature, false},
    {"wrong-tag", disk_fault::wrong_tag, false},
    {"short-data", disk_fault::short_data, false},
    {"no-data", disk_fault::no_data, false},
    {"empty-sense", disk_fault::empty_sense, false},
    {"hang", disk_fault::hang, false},
    {"no-answer", disk_fault::no_answer, false},
    {"unplug", disk_fault::unplug, false},
    {"write-protected", disk_fault::write_protected, true},
    {"no-medium", disk_fault::no_medium, true},
    {"getting-ready", disk_fault::getting_ready, true},
    {"false-residue", disk_fault::false_residue, true},
    {"empty-packet", disk_fault::empty_packet, true},
    {"shy", disk_fault::shy, true},
};

constexpr std::uint8_t request_sense = 0x03;

} // namespace

bool disk_fault_rule::matches(const disk_access &a) const
{
    // A command code decides alone: direction and sectors are not looked at, and this is the one
    // way for a rule to reach a request for sense data.
    if (opcode)
        return a.opcode == *opcode;
    /* The host asks for sense data because of an earlier command, not for its own sake. */
    if (a.opcode == request_sense)
        return false;
    // A rule with a direction or sectors cannot apply here, and a plain `io-error` is kept for
    // reads and writes.
    if (a.kind == disk_access::other)
        return !write && !first && fault != disk_fault::io_error;
    if (write && *write != (a.kind == disk_access::write))
        return false;
    // `last` belongs to the range, the end of the access does not. For sectors 10-20, an access to
    // 3 sectors from 8 matches (11 > 10), one to 2 sectors does not.
    return !first || (a.first <= *last && a.first + a.count > *first);
}

disk_faults faults_of(std::vector<disk_fault_rule> &rules, const disk_access &access)
{
    disk_faults faults;
    for (disk_fault_rule &rule : rules) {
        if (!rule.matches(access))
            continue;
        rule.seen++;
        // With nth 3 and times 2, the matches 3 and 4 suffer; at the fifth, 5 - 3 >= 2 ends it.
        // Testing `nth` first keeps the unsigned subtraction from wrapping.
        if (rule.seen < rule.nth || (rule.times && rule.seen - rule.nth >= *rule.times))
            continue;
        faults.add(rule.fault);
        if (rule.fault == disk_fault::io_error && access.kind != disk_access::other) {
            // The first sector that access and rule share: 10 if the access starts at 8 and the
            // rule at 10. Of several rules the lowest sector wins, as a transfer would meet it
            // first.
            const std::uint64_t bad = std::max(access.first, rule.first.value_or(0));
            faults.bad_sector = std::min(bad, faults.bad_sector.value_or(bad));
        }
    }
    return faults;
}

disk_fault_rule parse_disk_fault(std::string_view text)
{
    option_fields fields(text);
    std::string_view name = fields.next().name;
    auto known = std::find_if(std::begin(names), std::end(names),
                              [&](const fault_name &n) { return n.name == name; });
    if (known == std::end(names))
        fields.refuse("no such fault");

    disk_fault_rule rule{.fault = known->fault};
    // An incident strikes once unless `times` says otherwise; a lasting fault keeps `times` empty
    // and so has no end.
    if (!known->lasting)
        rule.times = 1;
    // Options may come in any order, and a repeated one replaces the earlier. "stall,write,n=3"
    // gives write = true, nth = 3 and times = 1: only the third write stalls.
    while (!fields.done()) {
        option_field f = fields.next();
        if (f.name == "disk")
            rule.disk = fields.number(f, 1);
        else if (f.name == "read" || f.name == "write")
            rule.write = f.name == "write";
        else if (f.name == "command")
            rule.opcode = fields.number(f, 0, 255);
        else if (f.name == "sectors")
            std::tie(rule.first, rule.last) = fields.range(f);
        else if (f.name == "n")
            rule.nth = fields.number(f, 1);
        else if (f.name == "times" && f.value == "always")
            rule.times.reset();
        else if (f.name == "times")
            rule.times = fields.number(f, 1);
        else
            fields.refuse("unknown part");
    }
    return rule;
}

} // namespace board
