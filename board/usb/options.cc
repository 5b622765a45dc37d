/*
 * Turns the USB options of the command line into the structs of usb_options. take() picks a parser
 * by the name of the option; the parser walks the comma-separated parts of the value, fills a
 * struct whose defaults stand for what is not given, and refuses a part that it does not know.
 * Repeated --disk and --fault options add up, while of the others the last one counts. Each value
 * is parsed by itself: whether the options fit together, or fit the files, shows only when devices
 * are made of them.
 */
#include "usb/options.h"

#include "machine/option_fields.h"

#include <stdexcept>

namespace board
{

static usb_disk_option parse_disk(std::string_view text)
{
    option_fields fields(text);
    // The first part is the file itself: for "a.img,size=1M" its name, "a.img", becomes the path.
    usb_disk_option disk{.path = std::string(fields.next().name)};
    if (disk.path.empty())
        fields.refuse("no file");
    // A part has to match in name and value: sector=1024 matches no branch and is refused just
    // like a misspelt name.
    while (!fields.done()) {
        option_field f = fields.next();
        if (f.name == "size")
            disk.size = fields.size(f);
        else if (f.name == "sector" && (f.value == "512" || f.value == "4096"))
            disk.sector_size = fields.number(f);
        else if (f.name == "speed" && (f.value == "full" || f.value == "high"))
            disk.speed = f.value == "full" ? usb_speed::full : usb_speed::high;
        else if (f.name == "cbi" && (f.value.empty() || f.value == "plain"))
            disk.transport = f.value.empty() ? disk_transport::cbi : disk_transport::cbi_plain;
        else if (f.name == "removable" && f.value.empty())
            disk.removable = true;
        else if (f.name == "behind-hub" && f.value.empty())
            disk.behind_hub = true;
        else if (f.name == "record" && !f.value.empty())
            disk.record = f.value;
        else
            fields.refuse("unknown part");
    }
    return disk;
}

static usb_echo_option parse_echo(std::string_view text)
{
    option_fields fields(text);
    usb_echo_option echo;
    while (!fields.done()) {
        option_field f = fields.next();
        if (f.name == "full" || f.name == "high")
            echo.speed = f.name == "full" ? usb_speed::full : usb_speed::high;
        else if (f.name == "behind-hub")
            echo.behind_hub = true;
        else
            fields.refuse("unknown part");
    }
    return echo;
}

/* all, none, or the numbers of writes: 3+5+6 */
static void parse_survivors(const option_fields &fields, const option_field &f,
                            surviving_writes &to)
{
    // Whatever is not one of the two words counts as a list, so a misspelt word goes to
    // fields.number() below.
    to.rule = f.value == "all"    ? surviving_writes::all
              : f.value == "none" ? surviving_writes::none
                                  : surviving_writes::listed;
    if (to.rule != surviving_writes::listed)
        return;
    // 3+5+6 gives 3, then 5, then 6. After the plus of "1+" an empty text is left and still read
    // as a number, so it is refused instead of overlooked.
    for (std::string_view rest = f.value;;) {
        std::size_t plus = rest.find('+');
        to.list.push_back(fields.number({f.name, rest.substr(0, plus)}, 1));
        if (plus == rest.npos)
            return;
        // Only after the check for npos: npos + 1 is 0, and the loop would never end.
        rest.remove_prefix(plus + 1);
    }
}

static constexpr std::pair<std::string_view, controller_fault> controller_fault_names[] = {
    {"controller-reset", controller_fault::reset},
    {"controller-start", controller_fault::start},
    {"controller-firmware", controller_fault::firmware},
    {"controller-error", controller_fault::error},
    {"controller-stray", controller_fault::stray},
};

power_cut_option parse_power_cut(std::string_view text)
{
    option_fields fields(text);
    power_cut_option cut;
    while (!fields.done()) {
        option_field f = fields.next();
        if (f.name == "write")
            cut.write = fields.number(f, 1);
        else if (f.name == "end" && f.value.empty())
            cut.at_end = true;
        else if (f.name == "disk")
            cut.disk = fields.number(f, 1);
        else if (f.name == "seed")
            cut.survivors.seed = fields.number(f);
        else if (f.name == "keep")
            parse_survivors(fields, f, cut.survivors);
        else
            fields.refuse("unknown part");
    }
    // A write of 0 means that none was given. With write=3 alone both sides are false, with end
    // alone both are true; with neither or both of them they differ.
    if (!cut.write != cut.at_end)
        fields.refuse("the power fails at a write or at the end: give one of them");
    return cut;
}

std::optional<controller_fault> parse_controller_fault(std::string_view text)
{
    // Only the whole text matches; no match is no error here, since take() then tries the value as
    // a fault of a disk.
    for (auto [name, fault] : controller_fault_names)
        if (name == text)
            return fault;
    return std::nullopt;
}

bool usb_options::take(std::string_view name, std::string_view value)
{
    if (name == "--disk")
        disks.push_back(parse_disk(value));
    else if (name == "--usb-echo")
        echo = parse_echo(value);
    else if (const auto fault = parse_controller_fault(value); name == "--fault" && fault)
        controller_faults.push_back(*fault);
    else if (name == "--fault")
        faults.push_back(parse_disk_fault(value));
    else if (name == "--power-cut")
        power_cut = parse_power_cut(value);
    else if (name == "--usb-capture")
        capture = value;
    else
        return false;
    return true;
}

} // namespace board
