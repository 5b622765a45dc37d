/* sync: write back what is only in memory. */
#include <unistd.h>

int main()
{
    sync();
    return 0;
}
