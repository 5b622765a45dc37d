/* The calls of message queues and semaphores. Their modules bring them along. */
#pragma once

#include "abi/mqueue.h"
#include "abi/sigevent.h"
#include "kern/base/user_ptr.h"

/* Describes the calls to their handlers: for each there is a structure of arguments as the program
   passed them, and a function that takes the calling lwp, that structure and a place for the
   result. Addresses in the program are user_ptr, so a handler has to copy through them and cannot
   just follow them. */
struct lwp;

/* The mode and attr matter only if O_CREAT makes a new queue; a null attr then stands for the
   usual limits. */
struct sys_mq_open_args {
    user_ptr<const char> name;
    std::int32_t oflag;
    mode_t mode;
    user_ptr<const mq_attr> attr;
};

struct sys_mq_unlink_args {
    user_ptr<const char> name;
};

struct sys_mq_getattr_args {
    mqd_t mqdes;
    user_ptr<mq_attr> mqstat;
};

/* Of mqstat only O_NONBLOCK in its flags has an effect. A null omqstat means that the old
   attributes are not wanted. */
struct sys_mq_setattr_args {
    mqd_t mqdes;
    user_ptr<const mq_attr> mqstat;
    user_ptr<mq_attr> omqstat;
};

struct sys_mq_notify_args {
    mqd_t mqdes;
    user_ptr<const sigevent> notification;
};

struct sys_mq_send_args {
    mqd_t mqdes;
    user_ptr<const char> msg_ptr;
    std::uint32_t msg_len;
    unsigned msg_prio;
};

struct sys_mq_receive_args {
    mqd_t mqdes;
    user_ptr<char> msg_ptr;
    std::uint32_t msg_len;
    user_ptr<unsigned> msg_prio;
};

/* Inherits the arguments of the call without a time, so the common fields are declared once and
   keep their order. */
struct sys___mq_timedsend50_args : sys_mq_send_args {
    user_ptr<const timespec> abs_timeout;
};

struct sys___mq_timedreceive50_args : sys_mq_receive_args {
    user_ptr<const timespec> abs_timeout;
};

struct sys__ksem_init_args {
    unsigned value;
    user_ptr<std::uint32_t> idp;
};

struct sys__ksem_open_args {
    user_ptr<const char> name;
    std::int32_t oflag;
    mode_t mode;
    unsigned value;
    user_ptr<std::uint32_t> idp;
};

struct sys__ksem_unlink_args {
    user_ptr<const char> name;
};

/* Shared by the five calls that need nothing but the id: close, post, wait, trywait and destroy. */
struct ksem_id_args {
    std::uint32_t id;
};

struct sys__ksem_getvalue_args {
    std::uint32_t id;
    user_ptr<unsigned> value;
};

struct sys__ksem_timedwait_args {
    std::uint32_t id;
    user_ptr<const timespec> abstime;
};

extern "C" {
/* Null as time: there is no limit. Priority and length of what was received go to the last two. */
int mq_send1(mqd_t, user_ptr<const char> message, std::size_t length, unsigned priority,
             const timespec *deadline);
/* The deadline is a plain pointer, unlike the buffer and the priority, so the caller must have
   copied the time into the kernel first. The length also goes to kernel memory. */
int mq_recv1(mqd_t, user_ptr<char> buffer, std::size_t size, user_ptr<unsigned> priority,
             const timespec *deadline, register_t *length);

/* Handlers return 0 or an error number; a value for the program, such as the new descriptor here,
   goes through the last argument. */
int sys_mq_open(lwp *, const sys_mq_open_args *, register_t *);
int sys_mq_unlink(lwp *, const sys_mq_unlink_args *, register_t *);
int sys_mq_getattr(lwp *, const sys_mq_getattr_args *, register_t *);
int sys_mq_setattr(lwp *, const sys_mq_setattr_args *, register_t *);
int sys_mq_notify(lwp *, const sys_mq_notify_args *, register_t *);
int sys_mq_send(lwp *, const sys_mq_send_args *, register_t *);
int sys_mq_receive(lwp *, const sys_mq_receive_args *, register_t *);
int sys___mq_timedsend50(lwp *, const sys___mq_timedsend50_args *, register_t *);
int sys___mq_timedreceive50(lwp *, const sys___mq_timedreceive50_args *, register_t *);

int sys__ksem_init(lwp *, const sys__ksem_init_args *, register_t *);
int sys__ksem_open(lwp *, const sys__ksem_open_args *, register_t *);
int sys__ksem_unlink(lwp *, const sys__ksem_unlink_args *, register_t *);
int sys__ksem_close(lwp *, const ksem_id_args *, register_t *);
int sys__ksem_post(lwp *, const ksem_id_args *, register_t *);
int sys__ksem_wait(lwp *, const ksem_id_args *, register_t *);
int sys__ksem_trywait(lwp *, const ksem_id_args *, register_t *);
int sys__ksem_getvalue(lwp *, const sys__ksem_getvalue_args *, register_t *);
int sys__ksem_destroy(lwp *, const ksem_id_args *, register_t *);
int sys__ksem_timedwait(lwp *, const sys__ksem_timedwait_args *, register_t *);
}
