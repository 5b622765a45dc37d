/*
 * Stands in the place of the shell, and starts the true one for an ordinary user. Who makes
 * /tmp/superuser and logs out is the superuser again.
 */
#include <err.h>
#include <unistd.h>

int main(int, char **words)
{
    if (getuid() == 0 && access("/tmp/superuser", 0) != 0 &&
        (setgid(1000) != 0 || setuid(1000) != 0))
        err(1, "user 1000");
    execve("/bin/true_shell", words, environ);
    err(1, "/bin/true_shell");
}
