/*
 * Joins two measurements by function address: the processor's instruction counts for pieces of
 * code, and the calls that the follower reports through a callback. The constructor starts both,
 * and report() merges them into a table sorted by each function's own instructions.
 */
#include "debug/profile.h"

#include <algorithm>
#include <cstdio>

namespace board
{

static constexpr std::size_t reported_functions = 50;

function_profile::function_profile(const kernel_image &image, processor &cpu,
                                   call_follower &follower)
    : image_(image), cpu_(cpu)
{
    cpu_.start_profile();
    // The callback holds `this`, so the profile must stay alive and in place while the follower
    // may still report calls.
    follower.left = [this](const call_follower::call &call, std::uint64_t instructions) {
        calls &of_function = calls_[call.function];
        of_function.count++;
        // In recursion the outer call already includes the inner ones: 100 instructions outside,
        // 40 of them inside, add 100 and not 140, while count rises by two.
        if (call.outermost)
            of_function.instructions += instructions;
    };
}

std::string function_profile::report() const
{
    struct row {
        std::string name;
        std::uint64_t own = 0;
        calls all;
    };
    std::map<std::uint32_t, row> functions;
    std::uint64_t sum = 0;

    for (const profile_entry &piece : cpu_.profile()) {
        const symbol *function = image_.function_at(piece.address);
        // Pieces that belong to no function share the row at address 0.
        row &r = functions[function ? function->address : 0];
        r.name = function ? function->name : "(user programs and vectors)";
        r.own += piece.instructions;
        sum += piece.instructions;
    }
    for (const auto &[address, called] : calls_) {
        const auto found = functions.find(address);
        // A function that was called but has no row from the profile is left out.
        if (found != functions.end())
            found->second.all = called;
    }

    std::vector<row> rows;
    for (auto &[address, r] : functions)
        rows.push_back(std::move(r));
    std::ranges::sort(rows, std::greater(), &row::own);
    rows.resize(std::min(rows.size(), reported_functions));

    std::string text = "     own instructions       with callees       calls  function\n";
    for (const row &r : rows) {
        char line[256];
        std::snprintf(line, sizeof(line), "%14llu %5.1f%% %18llu %11llu  %s\n",
                      static_cast<unsigned long long>(r.own), sum ? 100.0 * r.own / sum : 0,
                      static_cast<unsigned long long>(r.all.instructions),
                      static_cast<unsigned long long>(r.all.count), r.name.c_str());
        text += line;
    }
    return text;
}

} // namespace board
