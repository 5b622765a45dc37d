/* basename PATH [END]: the last name in the path, without that end */
#include "options.h"
#include "paths.h"

int main(int, char **words)
{
    const options none(words, "", "basename PATH [END]");
    none.need(words[1] && (!words[2] || !words[3]));

    last_name name(words[1]);
    const int end = words[2] ? int(strlen(words[2])) : 0;
    if (end < name.length && strncmp(name.at + name.length - end, words[2], end) == 0)
        name.length -= end;
    if (name.length == 0 && *name.at == '/')
        name.length = 1; /* the root */
    printf("%.*s\n", name.length, name.at);
    return 0;
}
