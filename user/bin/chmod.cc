/* chmod MODE PATH..., the mode being an octal number */
#include "each.h"
#include "numbers.h"
#include <sys/stat.h>

int main(int, char **words)
{
    const options none(words, "", "chmod MODE PATH...");
    long long mode = 0;

    none.need(words[1] && *words[1]);
    if (!read_number(words[1], 0, 07777, &mode, 8))
        none.refuse();
    return do_to_each(none, words + 1, [=](const char *path) { return chmod(path, mode_t(mode)); });
}
