/* The TCP connections of this machine's kernel, as `far_end.h` describes their services. */
#pragma once

#include <cstdint>
#include <netinet/in.h>
#include <vector>

namespace board
{

class host_streams
{
public:
    void listen();
    void open(const sockaddr_in &board); /* one that echoes */
    bool serve();                        /* false: there was nothing to do */

private:
    /* What came is sent back before more is read. */
    struct stream {
        int fd;
        std::vector<char> waiting;
        bool ended = false;
    };

    bool accept_all();
    static bool go_on(stream &);

    int echo_ = -1;
    int greeting_ = -1;
    std::vector<stream> streams_;
};

} // namespace board
