/*
 * chmod [-R] MODE PATH..., the mode being an octal number or changes such as u+x,go-w; with -R also
 * for all that is in a folder
 */
#include "folder.h"
#include "numbers.h"
#include "options.h"
#include <sys/stat.h>

static const char *wanted;
static bool recursive;

/* False: there is no such mode. */
static bool change_mode(mode_t *mode)
{
    // The mask can only be read by setting it, so this happens once: a second umask(0) would
    // return the 0 of the first. chmod itself does not heed the mask.
    static const mode_t not_masked = 07777 & ~umask(0);
    const char *text = wanted;
    long long number;

    if (read_number(text, 0, 07777, &number, 8)) {
        *mode = (*mode & S_IFMT) | mode_t(number);
        return true;
    }
    do {
        mode_t whose = 0, bits = 0;
        // Each letter covers its special bit, too, so that u+s comes to 06000 & 04700 = 04000.
        for (; *text && strchr("ugoa", *text); text++)
            whose |= *text == 'u' ? 04700 : *text == 'g' ? 02070 : *text == 'o' ? 01007 : 07777;
        const char how = *text;
        if (how != '+' && how != '-' && how != '=')
            return false;
        while (*++text && *text != ',')
            if (*text == 'r')
                bits |= 0444;
            else if (*text == 'w')
                bits |= 0222;
            else if (*text == 'x' || (*text == 'X' && (S_ISDIR(*mode) || *mode & 0111)))
                bits |= 0111;
            else if (*text == 's')
                bits |= 06000;
            else if (*text == 't')
                bits |= 01000;
            else if (*text != 'X')
                return false;
        // Without a letter the umask decides: if it is 022, +w sets only 0200.
        bits &= whose ? whose : not_masked;
        // u=r turns 0755 into 0055 here and into 0455 below. The file's type lies outside these
        // bits and stays.
        if (how == '=')
            *mode &= ~(whose ? whose : 07777);
        *mode = how == '-' ? *mode & ~bits : *mode | bits;
    } while (*text++ == ',');
    return true;
}

static bool change(const char *path)
{
    struct stat status;

    if (stat(path, &status) != 0 || !change_mode(&status.st_mode) ||
        chmod(path, status.st_mode & 07777) != 0) {
        warn("%s", path);
        return false;
    }
    return !recursive || !S_ISDIR(status.st_mode) ||
           for_each_inside(path, [](const char *inside, const char *) {
               struct stat link; /* which may lead elsewhere */
               // A link counts as done. If lstat fails, change tries the path all the same and
               // reports it.
               return (lstat(inside, &link) == 0 && S_ISLNK(link.st_mode)) || change(inside);
           });
}

int main(int, char **words)
{
    mode_t any = 0;
    bool all = true;

    /* What begins with a dash may be a mode, too. */
    const bool minus =
        words[1] && words[1][0] == '-' && words[1][strspn(words[1], "-rwxst")] == '\0';
    // A mode such as -w would look like an option, so options then gets the words from the mode
    // on, which stands where the command's name otherwise does.
    const options given(words + minus, "R", "chmod [-R] MODE PATH...");
    recursive = given['R'];
    wanted = words[1];
    // Tried on an empty mode, so that a wrong one is refused before any file is changed.
    given.need(wanted && words[2] && change_mode(&any));
    for (char **path = words + 2; *path; path++)
        all = change(*path) && all;
    return !all;
}
