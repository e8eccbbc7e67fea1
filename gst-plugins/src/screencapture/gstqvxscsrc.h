#pragma once
#include <gst/base/gstpushsrc.h>

G_DECLARE_FINAL_TYPE(GstQvxScSrc, gst_qvx_sc_src, GST, QVX_SC_SRC, GstPushSrc)
GST_ELEMENT_REGISTER_DECLARE(qvxscsrc)
