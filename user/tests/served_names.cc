/* Names on a server: files, links and folders are made, moved and removed. */
#include "on_server.h"
#include <dirent.h>
#include <fcntl.h>
#include <stdio.h>

static int first_steps()
{
    struct stat st;
    char text[20] = {};
    CHECK(stat(".", &st) == 0 && S_ISDIR(st.st_mode));
    print("root: ", st.st_ino);
    CHECK(mkdir("folder", 0755) == 0);
    // The mode 0640 has no bit that the common umask 022 would clear, so the stat below can expect
    // exactly this mode.
    int fd = open("folder/file", O_RDWR | O_CREAT | O_EXCL, 0640);
    print("open: ", fd, " ", errno);
    CHECK(write(fd, "hello", 5) == 5);
    CHECK(close(fd) == 0);
    CHECK(stat("folder/file", &st) == 0 && st.st_size == 5 && (st.st_mode & 07777) == 0640);
    fd = open("folder/file", O_RDONLY);
    // The zeros that text starts with end these five bytes as a string. The comparison comes
    // before readlink, which fills in 11 bytes and adds no null.
    CHECK(read(fd, text, 20) == 5 && strcmp(text, "hello") == 0);
    close(fd);
    CHECK(symlink("folder/file", "link") == 0);
    CHECK(readlink("link", text, sizeof(text)) == 11);
    CHECK(rename("folder/file", "file") == 0);
    CHECK(stat("folder/file", &st) == -1 && errno == ENOENT);
    DIR *directory = opendir(".");
    while (const dirent *entry = readdir(directory))
        print("name ", entry->d_name, " type ", entry->d_type);
    closedir(directory);
    // rmdir needs an empty folder. The rename has already moved the file out, so it is removed
    // here under its new name.
    CHECK(unlink("link") == 0 && unlink("file") == 0 && rmdir("folder") == 0);
    return 0;
}

int main()
{
    return run_on_server(first_steps);
}
