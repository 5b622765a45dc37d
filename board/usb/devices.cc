/*
 * Builds the USB disks and the echo device that the options ask for, plugs them into a controller,
 * and carries out orders given during the run. After the constructor plug_into() must come first,
 * since it sets controller_ and gives each plug the port that obey() uses. Disks enter disks_ and
 * plugs_ in the same order, so disk n is entry n - 1 in both. Planned cuts and unplugging both end
 * in cut_power() of the images.
 */
#include "usb/devices.h"

#include "machine/option_fields.h"

#include <stdexcept>

namespace board
{

static constexpr unsigned hub_ports = 7;

usb_devices::plugged_disk::plugged_disk(const usb_disk_option &o, unsigned number)
    : image(o.path, o.sector_size, o.size),
      device(image, o.speed, o.transport, o.removable, std::to_string(number))
{
    if (!o.record.empty())
        image.record(o.record);
}

usb_devices::usb_devices(const usb_options &options, clock &clock)
    : options_(options), hub_(clock, hub_ports)
{
    for (const usb_disk_option &o : options_.disks) {
        disks_.push_back(std::make_unique<plugged_disk>(o, disks_.size() + 1));
        plugged_disk &d = *disks_.back();
        d.device.pace.emplace(clock, scatter(options_.seed) + disks_.size());
        // The reference stays good while disks_ grows, because the disk lives behind a unique_ptr.
        d.device.on_power_loss = [this, &d] { unplugged(d); };
        plugs_.push_back({d.device, o.behind_hub});
    }
    if (options_.echo) {
        echo_ = std::make_unique<usb_echo>(options_.echo->speed);
        // The echo device goes in after all disks: plug_of() finds it at the back and the disks by
        // their number.
        plugs_.push_back({*echo_, options_.echo->behind_hub});
    }
    for (const disk_fault_rule &rule : options_.faults)
        add_fault(rule);
    if (!options_.capture.empty())
        capture_ = std::make_unique<usb_capture>(options_.capture, clock);

    if (options_.power_cut)
        plan_power_cut(*options_.power_cut);
}

usb_devices::plugged_disk &usb_devices::disk(std::uint64_t number)
{
    if (number < 1 || number > disks_.size())
        throw std::runtime_error("there is no USB disk " + std::to_string(number));
    return *disks_[number - 1];
}

usb_devices::plug &usb_devices::plug_of(std::string_view name)
{
    if (name == "echo" && echo_)
        return plugs_.back();
    const std::uint64_t number = option_fields(name).number({"disk", name});
    // Called for its check alone: it throws if there is no such disk, before the number is used as
    // an index.
    disk(number);
    return plugs_[number - 1];
}

void usb_devices::add_fault(const disk_fault_rule &rule)
{
    usb_disk &device = disk(rule.disk).device;
    if (!device.knows(rule.fault))
        throw std::runtime_error("USB disk " + std::to_string(rule.disk) +
                                 " cannot have this fault: its transport knows no such thing");
    device.rules.push_back(rule);
}

void usb_devices::add_fault(controller_fault fault)
{
    // Needs controller_, which is why faults from the options wait for plug_into().
    if (!controller_->knows(fault))
        throw std::runtime_error("this board's USB controller cannot have this fault");
    controller_->fail(fault);
}

void usb_devices::plan_power_cut(power_cut_option cut)
{
    plugged_disk &watched = disk(cut.disk);
    if (cut.at_end) {
        cut_at_end_ = cut;
        return;
    }
    const std::uint64_t before = watched.image.writes();
    // Writes are counted from the moment of the order: after 40 writes, a cut at write 3 happens
    // at 43. The listed survivors move by the same amount.
    cut.write += before;
    for (std::uint64_t &survivor : cut.survivors.list)
        survivor += before;
    watched.device.scsi().on_write = [this, &watched, cut] {
        if (watched.image.writes() == cut.write)
            throw run_stopped(stop_reason::power_cut,
                              "power cut at write " + std::to_string(cut.write) + " of disk " +
                                  std::to_string(cut.disk) + cut_power(cut));
    };
}

/* Every disk loses its power; the list of survivors is about the one that was watched. */
std::string usb_devices::cut_power(const power_cut_option &cut)
{
    std::string report;
    for (std::size_t n = 1; n <= disks_.size(); n++) {
        surviving_writes survivors = cut.survivors;
        // Each disk gets its own seed, and the watched one keeps the seed given: if that is disk
        // 2, disk 1 has one less and disk 3 one more.
        survivors.seed += n - cut.disk;
        if (n != cut.disk && survivors.rule == surviving_writes::listed)
            survivors.rule = surviving_writes::by_seed;
        report += "\n" + disks_[n - 1]->image.cut_power(survivors);
    }
    return report;
}

void usb_devices::unplugged(plugged_disk &d)
{
    if (!d.image.unflushed_writes())
        return;
    // Counting the losses gives each one another seed, so pulling the same disk twice need not
    // lose the same writes.
    const std::string lost = d.image.cut_power({.seed = scatter(options_.seed) + ++unplugged_});
    if (report)
        report("unplugged: " + lost);
}

std::string usb_devices::switch_off()
{
    if (cut_at_end_)
        return "power cut at the end" + cut_power(*cut_at_end_);
    std::string text;
    for (const auto &d : disks_)
        if (const std::size_t writes = d->image.unflushed_writes())
            text += (text.empty() ? "" : "\n") + d->image.path() +
                    ": unflushed writes: " + std::to_string(writes) +
                    ". Without power, a real disk may lose them";
    return text;
}

void usb_devices::plug_into(usb_controller &controller)
{
    controller_ = &controller;
    controller.set_capture(capture_.get());
    for (controller_fault fault : options_.controller_faults)
        add_fault(fault);

    const unsigned ports = controller.port_count();
    bool needs_hub = plugs_.size() > ports;
    for (const plug &p : plugs_)
        needs_hub |= p.behind_hub;

    // The hub takes the last root port. With 4 ports and 5 devices, three go in directly, two go
    // behind the hub, and the hub sits on port 4.
    unsigned direct = ports - needs_hub, used = 0, behind = 0;
    for (plug &p : plugs_) {
        if (!p.behind_hub && used < direct)
            p.port = &controller.port_at(++used);
        else if (behind < hub_ports)
            p.port = &hub_.port_at(++behind);
        else
            throw std::runtime_error("more USB devices than ports");
        p.port->plug(p.device);
    }
    if (needs_hub)
        controller.port_at(ports).plug(hub_);
}

void usb_devices::obey(std::string_view order)
{
    std::size_t space = order.find(' ');
    std::string_view verb = order.substr(0, space);
    std::string_view rest = space == order.npos ? std::string_view() : order.substr(space + 1);
    // The words are tried as a controller fault first; if they name none, they are read as a disk
    // fault.
    if (auto fault = parse_controller_fault(rest); verb == "fault" && fault)
        add_fault(*fault);
    else if (verb == "fault")
        add_fault(parse_disk_fault(rest));
    else if (verb == "power-cut")
        plan_power_cut(parse_power_cut(rest));
    else if (verb == "unplug")
        plug_of(rest).port->unplug();
    else if (verb == "plug")
        plug_of(rest).port->plug(plug_of(rest).device);
    else
        throw std::runtime_error("USB: unknown order \"" + std::string(order) + "\"");
}

} // namespace board
