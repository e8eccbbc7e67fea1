// The records behind the pointer properties "window-list" and "monitor-list" of qvxscsrc. Each is a
// GQueue that belongs to the element and stays as it is until the same property is read again.
#pragma once
#include <glib.h>

struct GstQvxScWindowItem {
    guint64 handle;
    gunichar2 owner[128]; // the file name of the window's program
    gunichar2 name[256];  // the title
    gint32 width, height; // without decoration and shadow
};

struct GstQvxScMonitorItem {
    gint32 index = -1;
    gchar name[128]; // the device name
    gint32 width, height;
    gfloat scaling;
    gunichar2 friendly_name[128];
};
