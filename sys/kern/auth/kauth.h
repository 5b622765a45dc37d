/*
 * Authorisation. Code that is about to do something privileged asks, with the credentials of
 * who wants it, in the scope that the action belongs to. The listeners of the scope answer:
 * one that denies decides, else one that allows. When nobody decides, it is allowed only
 * while no security model is loaded.
 *
 * Requests are made by threads and take no lock, but who makes them may hold some. For the process
 * and the credential scope that may be `proc_lock` and a process's `p_lock`: their listeners take
 * neither, and wait for nothing but locks that nobody keeps for long. Listeners of other scopes may
 * sleep where the one who asks may, but not for what he holds, such as the lock of the vnode.
 */
#pragma once

#include "kern/auth/actions.h"
#include "kern/auth/cred.h"
#include <initializer_list>

struct kauth_listener;
struct kauth_scope;
struct tty;
struct vnode;

enum kauth_result : int {
    KAUTH_RESULT_ALLOW = 0,
    KAUTH_RESULT_DENY = 1,
    KAUTH_RESULT_DEFER = 2,
};

/* The cookie is the scope's. */
using kauth_scope_callback = int(kauth_cred *, std::uint64_t action, void *cookie, void *, void *,
                                 void *, void *);

/* Actions of a scope, or requests of an action, by number: a bit each. */
constexpr std::uint64_t kauth_numbers(std::initializer_list<unsigned> numbers)
{
    std::uint64_t set = 0;
    for (unsigned number : numbers)
        set |= std::uint64_t{1} << number;
    return set;
}

/* A number in place of one of the pointers that an authorisation is asked with. */
inline void *KAUTH_ARG(unsigned long number)
{
    return reinterpret_cast<void *>(number);
}

extern "C" {
/* Security models that are in force. Without any, what nobody decides is allowed. */
extern volatile unsigned kauth_nsecmodels;

extern kauth_scope *kauth_builtin_scope_generic;
extern kauth_scope *kauth_builtin_scope_system;
extern kauth_scope *kauth_builtin_scope_process;
extern kauth_scope *kauth_builtin_scope_network;
extern kauth_scope *kauth_builtin_scope_machdep;
extern kauth_scope *kauth_builtin_scope_device;
extern kauth_scope *kauth_builtin_scope_cred;
extern kauth_scope *kauth_builtin_scope_vnode;

void kauth_init();

/* Null when the name is taken. The name is not copied; the first listener may be null. */
kauth_scope *kauth_register_scope(const char *identifier, kauth_scope_callback *, void *cookie);
/* Nobody may ask in the scope any more. Its listeners go with it. */
void kauth_deregister_scope(kauth_scope *);

/* Null when there is no such scope. */
kauth_listener *kauth_listen_scope(const char *identifier, kauth_scope_callback *, void *);
/* The listener is asked about these actions only. For any scope but that of vnodes. */
kauth_listener *kauth_listen_for(const char *identifier, kauth_scope_callback *,
                                 std::uint64_t actions);
/*
 * A listener of the vnode scope promises that it denies nothing but these actions. It is not asked
 * about others that are allowed anyway.
 */
void kauth_denies_only(kauth_listener *, std::uint64_t actions);
/* Returns once nobody is in the listener any more, so it must not be called from one. */
void kauth_unlisten_scope(kauth_listener *);

/* All of them: 0 or EPERM. */
int kauth_authorize_action(kauth_scope *, kauth_cred *, std::uint64_t action, void *, void *,
                           void *, void *);
int kauth_authorize_generic(kauth_cred *, int action, void *);
int kauth_authorize_system(kauth_cred *, int action, int request = 0, void * = nullptr,
                           void * = nullptr, void * = nullptr);
int kauth_authorize_process(kauth_cred *, int action, proc *, void * = nullptr, void * = nullptr,
                            void * = nullptr);
int kauth_authorize_network(kauth_cred *, int action, int request = 0, void * = nullptr,
                            void * = nullptr, void * = nullptr);
int kauth_authorize_machdep(kauth_cred *, int action, void * = nullptr, void * = nullptr,
                            void * = nullptr, void * = nullptr);
int kauth_authorize_device(kauth_cred *, int action, void * = nullptr, void * = nullptr,
                           void * = nullptr, void * = nullptr);
int kauth_authorize_device_tty(kauth_cred *, int action, tty *);
int kauth_authorize_device_spec(kauth_cred *, int access, vnode *);
int kauth_authorize_device_passthru(kauth_cred *, dev_t, unsigned long bits, void *data);

/*
 * 0, EACCES, or the file system's own decision, which stands when no listener has one; -1
 * there says that the file system decides when it does the work.
 */
int kauth_authorize_vnode(kauth_cred *, std::uint64_t action, vnode *, vnode *directory,
                          int fs_decision);
/* False: nobody objects to access that a file system allows, and there is no need to ask. */
bool kauth_vnode_has_deniers();

/* What a file system's access mode means as an action. */
std::uint64_t kauth_accmode_to_action(unsigned accmode);
std::uint64_t kauth_extattr_action(unsigned accmode);
}

/* Tell the listeners of the credential scope of an event; they have no say. */
enum kauth_cred_event : int {
    KAUTH_CRED_INIT = 1,
    KAUTH_CRED_FORK = 2,
    KAUTH_CRED_COPY = 3,
    KAUTH_CRED_FREE = 4,
    KAUTH_CRED_CHROOT = 5,
};
void kauth_cred_hook(kauth_cred *, kauth_cred_event, void *, void *);
