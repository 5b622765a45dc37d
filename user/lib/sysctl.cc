/*
 * Finds kernel settings by their dotted names and reads values whose size is not known before.
 * find_setting() goes down one level for each part of the name and picks from the children that
 * list_settings() gets, which yields the path of numbers that sysctl() takes. read_setting()
 * returns memory that the caller has to free.
 */
#include <errno.h>
#include <stdlib.h>
#include <string.h>
#include <sys/sysctl.h>

int list_settings(const int *path, unsigned length, sysctlnode *children, unsigned room)
{
    int query[CTL_MAXNAME];
    sysctlnode version = {};
    std::size_t size = room * sizeof(sysctlnode);

    // CTL_QUERY needs a place behind the path.
    if (length + 1 > CTL_MAXNAME)
        return -1;
    memcpy(query, path, length * sizeof(int));
    query[length] = CTL_QUERY;
    version.sysctl_flags = SYSCTL_VERSION;
    if (sysctl(query, length + 1, children, &size, &version, sizeof(version)) != 0)
        return -1;
    return size / sizeof(sysctlnode);
}

int find_setting(const char *name, int *path, sysctlnode *found)
{
    static sysctlnode children[128];

    for (unsigned length = 0; length < CTL_MAXNAME - 1;) {
        const std::size_t part = strcspn(name, ".");
        const int count = list_settings(path, length, children, 128);
        int i = 0;
        // The NUL test refuses longer names: "proc" is a prefix of "proc2", but the character at 4
        // is '2'.
        while (i < count && (strncmp(children[i].sysctl_name, name, part) != 0 ||
                             children[i].sysctl_name[part] != '\0'))
            i++;
        // A failed listing gives -1 and ends here, too.
        if (i >= count)
            break;
        path[length++] = children[i].sysctl_num;
        *found = children[i];
        if (name[part] == '\0')
            return length;
        name += part + 1;
    }
    errno = ENOENT;
    return -1;
}

void *read_setting(const int *path, unsigned length, std::size_t *size)
{
    /* There may be more meanwhile than there is room for, or the system is short of memory. */
    for (int attempts = 10; attempts > 0; attempts--) {
        // Without a buffer the kernel only tells the size.
        if (sysctl(path, length, nullptr, size, nullptr, 0) != 0)
            break;
        void *value = malloc(*size);
        if (value && sysctl(path, length, value, size, nullptr, 0) == 0)
            return value;
        free(value);
        if (errno != ENOMEM)
            break;
    }
    *size = 0;
    // Callers can loop over the size without looking at the pointer, since it is 0 on failure.
    return nullptr;
}

void *read_setting(const char *name, std::size_t *size, std::initializer_list<int> more)
{
    int path[CTL_MAXNAME];
    sysctlnode node;
    int length = find_setting(name, path, &node);

    if (length == -1) {
        *size = 0;
        return nullptr;
    }
    for (int number : more)
        path[length++] = number;
    return read_setting(path, length, size);
}
