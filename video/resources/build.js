// node build.js NODE_MODULES QVXCRYPTO_H DIST: writes DIST/EffectResource.
//
// A sticker is a folder in stickers/ with index.json (for the panel), effect.json (for the SDK) and one SVG
// drawing for each PNG file that these two name. A drawing becomes an animated PNG if it has elements whose
// first child is <animate attributeName values dur>; each of the values is one frame.
'use strict';
const {execFileSync} = require('child_process');
const crypto = require('crypto');
const fs = require('fs');
const path = require('path');

const [modules, cryptoHeader, dist] = process.argv.slice(2);
const passphrases = fs.readFileSync(path.join(dist, 'passphrases.ini'), 'utf8');
const passphrase = name => passphrases.match(new RegExp(`^${name}=(.+)$`, 'm'))[1];
const salt = Buffer.from(
    fs.readFileSync(cryptoHeader, 'utf8').match(/QVX_CRYPTO_SALT "(.+)"/)[1].replaceAll('\\x', ''), 'hex');

function write(file, content) {
    const target = path.join(dist, 'EffectResource', file);
    fs.mkdirSync(path.dirname(target), {recursive: true});
    fs.writeFileSync(target, content);
}

// The format of qvxcrypto.h: AES-256-CBC with a key from EVP_BytesToKey (SHA-1, 5 rounds).
function encrypt(content, secret) {
    let material = Buffer.alloc(0);
    while (material.length < 48) {
        let block = Buffer.concat([material.subarray(-20), Buffer.from(secret), salt]);
        for (let round = 0; round < 5; ++round) block = crypto.createHash('sha1').update(block).digest();
        material = Buffer.concat([material, block]);
    }
    const cipher = crypto.createCipheriv('aes-256-cbc', material.subarray(0, 32), material.subarray(32, 48));
    return Buffer.concat([cipher.update(content), cipher.final()]);
}

// --- Models ---

// These packages concatenate their files; the loader script beside the archive lists the offsets.
function packedFile(name, file) {
    const archive = path.join(modules, '@mediapipe', name, `${name}_solution_packed_assets`);
    const files = JSON.parse(fs.readFileSync(`${archive}_loader.js`, 'utf8').match(/"files": *(\[.*?\])/)[1]);
    const {start, end} = files.find(entry => path.basename(entry.filename) === file);
    return fs.readFileSync(`${archive}.data`).subarray(start, end);
}

const models = {
    FaceModels: {
        'param-afd-g': 'min_score=0.6\nmin_presence=0.5\nmax_overlap=0.3\n',
        'param-afd-m':
            fs.readFileSync(path.join(modules, '@mediapipe/face_detection/face_detection_full_range.tflite')),
        'param-amk-m': packedFile('face_mesh', 'face_landmark_with_attention.tflite'),
    },
    HumanModels: {
        'param-ahd-g': 'max_overlap=0.4\n',
        'param-ahd-m': packedFile('objectron', 'object_detection_ssd_mobilenetv2_oidv4_fp16.tflite'),
        'param-ahd-c': packedFile('objectron', 'object_detection_oidv4_labelmap.txt'),
    },
};
for (const [detector, files] of Object.entries(models))
    for (const [name, content] of Object.entries(files))
        write(`params/${name}`, encrypt(content, passphrase(detector)));

// --- Stickers ---

function integers(...values) {
    const bytes = Buffer.alloc(4 * values.length);
    values.forEach((value, i) => bytes.writeUInt32BE(value >>> 0, 4 * i));
    return bytes;
}

function chunk(type, ...parts) {
    const body = Buffer.concat([Buffer.from(type), ...parts]);
    let crc = ~0;
    for (const byte of body) {
        crc ^= byte;
        for (let bit = 0; bit < 8; ++bit) crc = crc >>> 1 ^ (crc & 1 ? 0xedb88320 : 0);
    }
    return Buffer.concat([integers(body.length - 4), body, integers(~crc)]);
}

function contentOf(png, type) {
    const parts = [];
    for (let at = 8; at < png.length; at += 12 + png.readUInt32BE(at))
        if (png.toString('latin1', at + 4, at + 8) === type)
            parts.push(png.subarray(at + 8, at + 8 + png.readUInt32BE(at)));
    return Buffer.concat(parts);
}

// Every frame replaces the whole canvas.
function animate(frames, milliseconds) {
    const header = contentOf(frames[0], 'IHDR');
    const chunks = [frames[0].subarray(0, 8), chunk('IHDR', header), chunk('acTL', integers(frames.length, 0))];
    let sequence = 0;
    for (const [index, frame] of frames.entries()) {
        const offsetsAndDelay = integers(0, 0, milliseconds << 16 | 1000), pixels = contentOf(frame, 'IDAT');
        chunks.push(chunk('fcTL', integers(sequence++), header.subarray(0, 8), offsetsAndDelay, Buffer.alloc(2)));
        chunks.push(index === 0 ? chunk('IDAT', pixels) : chunk('fdAT', integers(sequence++), pixels));
    }
    return Buffer.concat([...chunks, chunk('IEND')]);
}

function render(file) {
    const rasterise = input => execFileSync('rsvg-convert', {input});
    const drawing = fs.readFileSync(file.replace(/\.png$/, '.svg'), 'utf8');
    const animations = />\s*<animate attributeName="(.+?)" values="(.+?)" dur="(.+?)s".*?\/>/g;
    const [first] = drawing.matchAll(animations);
    if (!first) return rasterise(drawing);
    const frames = first[2].split(';').map((_, frame) => rasterise(
        drawing.replace(animations, (_, name, values) => ` ${name}="${values.split(';')[frame]}">`)));
    return animate(frames, 1000 * first[3] / frames.length);
}

function buildSticker(name) {
    const source = file => path.join(__dirname, 'stickers', name, file);
    const install = (file, content) => write(`OFFICIAL/${name}/${file}`, content);
    if (name === 'none') return install('ic_ar_none.svg', fs.readFileSync(source('ic_ar_none.svg')));

    const index = fs.readFileSync(source('index.json'));
    const {icon, 'effect-file': effectFile} = JSON.parse(index).effect;
    install('index.json', index);
    install(icon, render(source(icon)));

    const configuration = JSON.parse(fs.readFileSync(source('effect.json')));
    // The SDK halves each byte of "decrypt-key" to get the images' passphrase.
    const key = crypto.createHmac('sha256', passphrase('Stickers')).update(name).digest('base64').slice(0, 32);
    for (const effect of configuration.effect) {
        effect['decrypt-key'] = key;
        install(effect.file, encrypt(render(source(effect.file)), Buffer.from(key).map(byte => byte >> 1)));
    }
    // The format has one more byte after the JSON text.
    install(effectFile, encrypt(JSON.stringify(configuration) + '\n', passphrase('Stickers')));
}

fs.readdirSync(path.join(__dirname, 'stickers')).forEach(buildSticker);
