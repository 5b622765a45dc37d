/*
 * Checks the superuser model from outside, through the kauth calls and the registry, without
 * calling its functions directly. A table of requests is asked once with a privileged credential
 * and once with an ordinary one; the vnode requests and the questions by name use cred0. The last
 * test registers a model of its own and removes it again, so that the number of models ends as it
 * began.
 */
#include "abi/errno.h"
#include "kern/auth/kauth.h"
#include "kern/test/ktest.h"
#include "kern/thread/head.h"
#include "secmodel/secmodel.h"

static int ask_system(kauth_cred *c, int action, int request)
{
    return kauth_authorize_system(c, action, request);
}

// The request goes in behind the process, as argument 1, where the process callback of the model
// expects it.
static int ask_process(kauth_cred *c, int action, int request)
{
    return kauth_authorize_process(c, action, curproc(), KAUTH_ARG(request));
}

static int ask_network(kauth_cred *c, int action, int request)
{
    return kauth_authorize_network(c, action, request);
}

static int ask_device(kauth_cred *c, int action, int argument)
{
    return kauth_authorize_device(c, action, KAUTH_ARG(argument));
}

KTEST(the_effective_user_is_what_counts)
{
    // Most rows lie at an edge of a set: system action 14 takes 17 to 21, so 16 and 22 must fail.
    // System action 29 and process action 17 are one past the end of their tables.
    static constexpr struct {
        int (*ask)(kauth_cred *, int action, int request);
        int action, request;
        int superuser; /* what it gets */
    } cases[] = {
        {ask_system, 8, 5, 0},       {ask_system, 8, 3, EPERM},    {ask_system, 8, 6, 0},
        {ask_system, 14, 16, EPERM}, {ask_system, 14, 17, 0},      {ask_system, 14, 21, 0},
        {ask_system, 14, 22, EPERM}, {ask_system, 10, 77, 0},      {ask_system, 5, 1, EPERM},
        {ask_system, 28, 0, 0},      {ask_system, 29, 0, EPERM},   {ask_process, 9, 13, 0},
        {ask_process, 9, 14, EPERM}, {ask_process, 15, 9, 0},      {ask_process, 17, 0, EPERM},
        {ask_network, 18, 45, 0},    {ask_network, 18, 46, EPERM}, {ask_network, 11, 30, EPERM},
        {ask_network, 2, 43, 0},     {ask_network, 2, 109, EPERM}, {ask_device, 11, 5, 0},
        {ask_device, 11, 6, EPERM},  {ask_device, 16, 0, 0},
    };
    kauth_cred *root = kauth_cred_alloc();
    kauth_cred *user = kauth_cred_alloc();
    // One credential gets another user id and the other one another effective id. A model that
    // looked at the wrong one of the two would refuse the first and allow the second.
    kauth_cred_setuid(root, 1000);
    kauth_cred_seteuid(user, 1000);

    for (auto &c : cases) {
        KCHECK_EQ(c.ask(root, c.action, c.request), c.superuser);
        /* Other listeners may allow an ordinary user to signal or to see. */
        if (c.ask != ask_process)
            KCHECK_EQ(c.ask(user, c.action, c.request), EPERM);
    }
    kauth_cred_free(root);
    kauth_cred_free(user);
}

KTEST(the_superuser_runs_no_file_that_nobody_may_execute)
{
    auto ask = [](std::uint64_t action) {
        // The last argument is the error that comes back if no listener decides, so EACCES below
        // means that the model deferred.
        return kauth_authorize_vnode(cred0, action, nullptr, nullptr, EACCES);
    };

    KCHECK_EQ(ask(KAUTH_VNODE_WRITE_DATA), 0);
    KCHECK_EQ(ask(KAUTH_VNODE_EXECUTE), EACCES);
    KCHECK_EQ(ask(KAUTH_VNODE_EXECUTE | KAUTH_VNODE_IS_EXEC), 0);
}

KTEST(models_answer_by_name)
{
    bool root = false;

    // The sign tells who has answered. An unknown question gets -ENOENT from the model itself,
    // while the positive ENOENT for orq44 means that it has no evaluator. EFAULT and EINVAL come
    // from the registry before any model is asked.
    KCHECK_EQ(secmodel_eval("ORG.quarix.secmodel.SUSER", "Is-Root", cred0, &root), 0);
    KCHECK(root);
    KCHECK_EQ(secmodel_eval("org.quarix.secmodel.suser", "is-tired", cred0, &root), -ENOENT);
    KCHECK_EQ(secmodel_eval("org.quarix.secmodel.suser", "is-root", cred0, nullptr), EFAULT);
    KCHECK_EQ(secmodel_eval("org.quarix.secmodel.orq44", "is-root", cred0, &root), ENOENT);
    KCHECK_EQ(secmodel_eval("org.quarix.secmodel.none", "is-root", cred0, &root), EINVAL);
}

KTEST(a_model_is_registered_once)
{
    const unsigned before = secmodel_nsecmodels();
    secmodel *first, *second;

    KREQUIRE(secmodel_register(&first, "test.model", "Test", nullptr, nullptr, nullptr) == 0);
    // An identifier that differs only in case is taken as well. The failed attempt must set the
    // pointer to null and must not be counted.
    KCHECK_EQ(secmodel_register(&second, "TEST.model", "Test", nullptr, nullptr, nullptr), EEXIST);
    KCHECK_EQ(second, nullptr);
    KCHECK_EQ(secmodel_nsecmodels(), before + 1);
    KCHECK_EQ(secmodel_deregister(first), 0);
    KCHECK_EQ(secmodel_deregister(nullptr), EFAULT);
    KCHECK_EQ(secmodel_nsecmodels(), before);
}
