/* How each scope is asked. */
#include "kern/auth/kauth.h"

// Like the other functions for a scope, this names the scope, fills the four argument slots and
// returns the answer unchanged. The slots it has no use for are null.
int kauth_authorize_generic(kauth_cred *cred, int action, void *arg0)
{
    return kauth_authorize_action(kauth_builtin_scope_generic, cred, action, arg0, nullptr, nullptr,
                                  nullptr);
}

int kauth_authorize_system(kauth_cred *cred, int action, int request, void *arg1, void *arg2,
                           void *arg3)
{
    // The request is a number carried in a pointer's slot. Whoever answers has to convert it back
    // and must not follow it.
    return kauth_authorize_action(kauth_builtin_scope_system, cred, action, KAUTH_ARG(request),
                                  arg1, arg2, arg3);
}

int kauth_authorize_process(kauth_cred *cred, int action, proc *p, void *arg1, void *arg2,
                            void *arg3)
{
    return kauth_authorize_action(kauth_builtin_scope_process, cred, action, p, arg1, arg2, arg3);
}

int kauth_authorize_network(kauth_cred *cred, int action, int request, void *arg1, void *arg2,
                            void *arg3)
{
    return kauth_authorize_action(kauth_builtin_scope_network, cred, action, KAUTH_ARG(request),
                                  arg1, arg2, arg3);
}

int kauth_authorize_machdep(kauth_cred *cred, int action, void *arg0, void *arg1, void *arg2,
                            void *arg3)
{
    return kauth_authorize_action(kauth_builtin_scope_machdep, cred, action, arg0, arg1, arg2,
                                  arg3);
}

int kauth_authorize_device(kauth_cred *cred, int action, void *arg0, void *arg1, void *arg2,
                           void *arg3)
{
    return kauth_authorize_action(kauth_builtin_scope_device, cred, action, arg0, arg1, arg2, arg3);
}

int kauth_authorize_device_tty(kauth_cred *cred, int action, tty *tp)
{
    // The remaining arguments come from the defaults in the declaration of kauth_authorize_device.
    return kauth_authorize_device(cred, action, tp);
}

int kauth_authorize_device_spec(kauth_cred *cred, int access, vnode *vp)
{
    return kauth_authorize_device(cred, KAUTH_DEVICE_RAWIO_SPEC, KAUTH_ARG(access), vp);
}

int kauth_authorize_device_passthru(kauth_cred *cred, dev_t dev, unsigned long bits, void *data)
{
    // The slots are, in order, the bits, the device number and the data. Only the low 32 bits of
    // the device number are passed on.
    return kauth_authorize_device(cred, KAUTH_DEVICE_RAWIO_PASSTHRU, KAUTH_ARG(bits),
                                  KAUTH_ARG(static_cast<std::uint32_t>(dev)), data);
}

/* The bits of an access mode by what they need: list a directory, append, change times... */
std::uint64_t kauth_accmode_to_action(unsigned accmode)
{
    // Many bits fall into three groups, and one bit of a group is enough to ask for its action. An
    // accmode of 0x180 has 0x100 from READ and 0x80 from WRITE, so it asks for reading and writing
    // data.
    constexpr unsigned EXECUTE = 0x40;
    constexpr unsigned READ = 0x100 | 0x80000 | 0x400000;
    constexpr unsigned WRITE =
        0x80 | 0x1000 | 0x4000 | 0x40000 | 0x100000 | 0x200000 | 0x800000 | 0x1000000;
    std::uint64_t action = 0;

    if (accmode & READ)
        action |= KAUTH_VNODE_READ_DATA;
    if (accmode & WRITE)
        action |= KAUTH_VNODE_WRITE_DATA;
    if (accmode & EXECUTE)
        action |= KAUTH_VNODE_EXECUTE;
    // A mode of 0, or one with none of the bits above, asks for KAUTH_VNODE_ACCESS rather than for
    // nothing.
    return action ? action : std::uint64_t{KAUTH_VNODE_ACCESS};
}

// Here only two bits count and nothing replaces an empty result: 0x40 gives 0, where
// kauth_accmode_to_action gives KAUTH_VNODE_EXECUTE. Callers have to expect 0.
std::uint64_t kauth_extattr_action(unsigned accmode)
{
    std::uint64_t action = 0;

    if (accmode & 0x100)
        action |= KAUTH_VNODE_READ_EXTATTR;
    if (accmode & 0x80)
        action |= KAUTH_VNODE_WRITE_EXTATTR;
    return action;
}
