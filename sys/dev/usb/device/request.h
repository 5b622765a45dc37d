/*
 * Requests to a device on its default pipe. They wait for the answer, so they are for threads;
 * none is repeated, and a halt is not cleared.
 */
#pragma once

#include "dev/usb/status.h"
#include "dev/usb/wire.h"

struct usbd_device;
struct usbd_interface;
struct usbd_pipe;
struct usbd_xfer;

extern "C" {
usbd_status usbd_do_request(usbd_device *, const usb_device_request *, void *data);
/* `length`: bytes that moved; may be null. */
usbd_status usbd_do_request_flags(usbd_device *, const usb_device_request *, void *data,
                                  unsigned flags, int *length, std::uint32_t timeout);
usbd_status usbd_do_request_len(usbd_device *, const usb_device_request *, std::size_t size,
                                void *data, unsigned flags, int *length, std::uint32_t timeout);

/* Descriptors. */
usbd_status usbd_get_desc(usbd_device *, int type, int index, int length, void *);
usbd_status usbd_get_initial_ddesc(usbd_device *, usb_device_descriptor *); /* 8 bytes of it */
usbd_status usbd_get_device_desc(usbd_device *, usb_device_descriptor *);
usbd_status usbd_get_config_desc(usbd_device *, int index, usb_config_descriptor *);
usbd_status usbd_get_config_desc_full(usbd_device *, int index, void *, int size);
usbd_status usbd_get_bos_desc(usbd_device *, int index, usb_bos_descriptor *);
usbd_status usbd_get_bos_desc_full(usbd_device *, int index, void *, int size);
usbd_status usbd_get_string_desc(usbd_device *, int index, int language, usb_string_descriptor *,
                                 int *size);
/* As UTF-8, into a buffer of USB_MAX_ENCODED_STRING_LEN bytes. */
usbd_status usbd_get_string(usbd_device *, int index, char *);
usbd_status usbd_get_string0(usbd_device *, int index, char *, bool unicode);
void usb_text_of(const usb_string_descriptor *, int size, bool swapped, char *);

/* The device as a whole. */
usbd_status usbd_get_device_status(usbd_device *, usb_status *);
usbd_status usbd_set_address(usbd_device *, int address);
usbd_status usbd_get_config(usbd_device *, std::uint8_t *);
usbd_status usbd_set_config(usbd_device *, int value);
usbd_status usbd_clear_endpoint_feature(usbd_device *, int endpoint, int feature);

/* Interfaces. */
usbd_status usbd_get_interface(usbd_interface *, std::uint8_t *);
usbd_status usbd_set_interface(usbd_interface *, int altindex); /* USBD_IN_USE: it has pipes */

/* Hubs and their ports. */
usbd_status usbd_get_hub_status(usbd_device *, usb_hub_status *);
usbd_status usbd_set_hub_feature(usbd_device *, int feature);
usbd_status usbd_clear_hub_feature(usbd_device *, int feature);
usbd_status usbd_get_port_status(usbd_device *, int port, usb_port_status *);
usbd_status usbd_get_port_status_ext(usbd_device *, int port, usb_port_status_ext *);
usbd_status usbd_set_port_feature(usbd_device *, int port, int feature);
usbd_status usbd_clear_port_feature(usbd_device *, int port, int feature);
usbd_status usbd_set_port_u1_timeout(usbd_device *, int port, int timeout);
usbd_status usbd_set_port_u2_timeout(usbd_device *, int port, int timeout);

/* Human interface devices. */
usbd_status usbd_get_report_descriptor(usbd_device *, int interface, int size, void *);
usbd_status usbd_read_report_desc(usbd_interface *, void **, int *size); /* for kmem_free() */
usb_hid_descriptor *usbd_get_hid_descriptor(usbd_interface *);
usbd_status usbd_set_idle(usbd_interface *, int duration, int id);
usbd_status usbd_get_protocol(usbd_interface *, std::uint8_t *);
usbd_status usbd_set_protocol(usbd_interface *, int protocol);
usbd_status usbd_set_report(usbd_interface *, int type, int id, void *, int length);
usbd_status usbd_get_report(usbd_interface *, int type, int id, void *, int length);

/* Data, in and out of a buffer; a signal ends it. A halt is cleared after an error. */
usbd_status usbd_bulk_transfer(usbd_xfer *, usbd_pipe *, unsigned flags, std::uint32_t timeout,
                               void *buffer, std::uint32_t *size);
usbd_status usbd_intr_transfer(usbd_xfer *, usbd_pipe *, unsigned flags, std::uint32_t timeout,
                               void *buffer, std::uint32_t *size);
}
