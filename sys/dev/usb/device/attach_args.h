/* What drivers are told of a device, or of an interface, that they may take. */
#pragma once

struct usbd_device;
struct usbd_interface;

struct usb_devattach_args {
    int uaa_port;
    int uaa_vendor;
    int uaa_product;
    int uaa_release;
    usbd_device *uaa_device;
    int uaa_class;
    int uaa_subclass;
    int uaa_proto;
    bool uaa_usegeneric; /* nobody else wanted it */
};

struct usb_ifattach_args {
    int uiaa_port;
    int uiaa_configno;
    int uiaa_ifaceno;
    int uiaa_vendor;
    int uiaa_product;
    int uiaa_release;
    usbd_device *uiaa_device;
    usbd_interface *uiaa_iface;
    int uiaa_class;
    int uiaa_subclass;
    int uiaa_proto;
    /* All that are free. A driver that takes more than its own clears their entries. */
    usbd_interface **uiaa_ifaces;
    int uiaa_nifaces;
};
