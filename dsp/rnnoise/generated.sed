# Two changes for speed. layer.cpp replaces the GRU layers:
s/^.*void w2c_\(rnnoise_\)\?compute_gru(.*instance, u32 \(.*\), u32 \(.*\), u32 \(.*\)) {$/extern void runLayer(u8*, u32, u32, u32);\n&\nrunLayer(instance->w2c_c.data, \2, \3, \4); return;/
# The empty asm statement after each load only preserves unused loads:
s/wasm_asm("" ::"r"(result));//
s/force_read(result);//

# Debian 12's wasm2c has other names than later ones, and a function to be called first.
s/^void Z_rnnoise_init_module(void) {/__attribute__((constructor)) &/
s/Z_rnnoise_\(instantiate\|free\)\b/wasm2c_rnnoise_\1/g
s/Z_rnnoise_instance_t/w2c_rnnoise/g
s/Z_rnnoiseZ_/w2c_rnnoise_/g
s/Z_a_instance_t/w2c_a/g
s/Z_aZ_/w2c_a_/g
