/* All of `crowd` in the folder of a server. */
#define main crowd
#include "crowd.cc"
#undef main

#include "on_server.h"

static char **arguments;

int main(int, char **argv)
{
    arguments = argv;
    return run_on_server([] { return crowd(2, arguments); });
}
