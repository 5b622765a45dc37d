/* Where the instructions went, function by function. */
#pragma once

#include "debug/call_follower.h"
#include "machine/image.h"

#include <map>

namespace board
{

class function_profile
{
public:
    /* Starts counting; the follower tells of calls from now on. */
    function_profile(const kernel_image &, processor &, call_follower &);

    /* The busiest functions, as a table. */
    std::string report() const;

private:
    struct calls {
        std::uint64_t count = 0;
        std::uint64_t instructions = 0; /* with all that the function called */
    };

    const kernel_image &image_;
    processor &cpu_;
    std::map<std::uint32_t, calls> calls_;
};

} // namespace board
