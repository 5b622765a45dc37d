/*
 * Honest customers of a server on the board: each says how many bytes he wants, and takes all of
 * them, in the way of his group. What overtakes something that got lost has to come again. All of
 * it happens on the board's time.
 */
#pragma once

#include "far_end.h"
#include "packets.h"

#include <map>
#include <vector>

namespace board
{

struct reading_habits {
    unsigned port;       /* of the server */
    unsigned count;      /* of customers */
    unsigned per_second; /* so many of them come */
    unsigned distance;   /* milliseconds there and back */
    unsigned bytes;      /* that each wants */
    unsigned speed;      /* bytes that he reads in a second; 0: none at all, he is not honest */
    unsigned pause;      /* seconds that he rests halfway */
};

class readers
{
public:
    /* `calm`: the board has taken all packets, and will also take an answer. */
    readers(clock &, std::function<void(const packet &)> send, std::function<bool()> calm);

    /* The answer is how many got all that they wanted, or of those who do not read, an answer. */
    void come(const reading_habits &, far_end::answer);
    /* False: it is not for one of them. */
    bool take(const packet &datagram);

private:
    struct group {
        reading_habits habits;
        far_end::answer done;
        cycles start = 0;
        unsigned came = 0, left = 0, good = 0;
    };
    struct reader {
        group *of;
        std::uint32_t seq;           /* of what he says next */
        std::uint32_t next = 0;      /* what he expects */
        unsigned got = 0, read = 0;  /* bytes */
        unsigned room = 0;           /* that the server knows of */
        cycles looked = 0;           /* when he read, */
        cycles heard = 0, asked = 0; /* something came, and he asked for that */
        bool over = false;
    };

    void look();
    void arrive(group &);
    void look_after(std::uint16_t port, reader &);
    void read(reader &);
    void say(std::uint16_t port, reader &, std::uint8_t flags, std::string_view = {});
    void leave(reader &, bool content);
    unsigned room_of(const reader &) const;

    clock &time_;
    const std::function<void(const packet &)> send_;
    const std::function<bool()> calm_;
    event look_;
    std::vector<std::unique_ptr<group>> groups_;
    std::map<std::uint16_t, reader> readers_; /* by port, */
    std::vector<std::uint16_t> here_;         /* of those who are not content yet */
    std::multimap<cycles, packet> on_their_way_;
    unsigned came_ = 0;
};

} // namespace board
