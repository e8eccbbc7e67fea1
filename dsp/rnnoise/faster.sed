s/wasm_asm("" ::"r"(result));//
/^static void w2c_compute_gru(.*) {$/ {
i extern void runLayer(u8*, u32, u32, u32);
a runLayer(instance->w2c_c.data, w2c_p0, w2c_p1, w2c_p2); return;
}
