/* All of another test once more, in the folder of a server. The build says which. */
#define main whole_test
#include TEST_SOURCE
#undef main

#include "on_server.h"

int main()
{
    return run_on_server(whole_test);
}
