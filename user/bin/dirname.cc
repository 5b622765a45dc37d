/* dirname PATH: the folder in which the path's last name stands */
#include "options.h"
#include "paths.h"

int main(int, char **words)
{
    const options none(words, "", "dirname PATH");
    none.need(words[1] && !words[2]);

    const char *const path = words[1];
    int length = int(last_name(path).at - path);
    while (length > 1 && path[length - 1] == '/')
        length--;
    if (length == 0)
        printf("%s\n", *path == '/' ? "/" : ".");
    else
        printf("%.*s\n", length, path);
    return 0;
}
