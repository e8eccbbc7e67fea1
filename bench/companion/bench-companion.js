// How soon Halvorin listens with 300 programs in the menu, and its round trips against those of a bare Qt echo
// server. With VC_LONG=1 it fails above one second, or below 0.6 times the echo.
'use strict';
const {execFileSync, spawn} = require('node:child_process');
const {once} = require('node:events');
const net = require('node:net');
const WebSocket = require('ws');
const {Phone, Service, eventually} = require('../../service/Halvorin/tests/companion.js');

async function freePort() {
    const server = net.createServer().listen(0);
    await once(server, 'listening');
    const {port} = server.address();
    await once(server.close(), 'close');
    return port;
}

// Per second, with one request in flight.
function roundTrips(socket, text, milliseconds) {
    return new Promise(resolve => {
        const start = performance.now();
        let count = 0;
        socket.removeAllListeners('message').on('message', reply => {
            JSON.parse(reply);
            const elapsed = performance.now() - start;
            ++count;
            elapsed < milliseconds ? socket.send(text) : resolve((count * 1000) / elapsed);
        });
        socket.send(text);
    });
}

const median = values => values.sort((a, b) => a - b)[values.length >> 1];

async function main() {
    const port = await freePort();
    const service = new Service({server_port: port, enable_blackbox: false});
    execFileSync('convert', ['-size', '256x256', 'radial-gradient:red-blue', service.file('icon.png')]);
    for (let i = 0; i < 300; ++i) service.addShortcut(`Program ${i}`, `true ${i}`, service.file('icon.png'));

    const start = performance.now();
    service.process = service.launch(['--minimum'], 'ignore');
    const phone = await eventually(() => Phone.connect(port).catch(() => null));
    const greeted = performance.now() - start;
    await phone.identify(service.password);
    await phone.listApps(apps => apps.length === 300 && apps.every(app => app.icon));
    console.log(`Greets after ${greeted.toFixed(0)} ms; 300 icons after ${(performance.now() - start).toFixed(0)} ms`);
    await phone.ask('DEVICE', 'GET_DEVICE_LIST');

    const echoServer = spawn('echo-server');
    process.once('exit', () => echoServer.kill());
    const echo = new WebSocket(`ws://127.0.0.1:${Number(await once(echoServer.stdout, 'data'))}`);
    await once(echo, 'open');
    const request = JSON.stringify({category: 'DEVICE', type: 'GET_DEVICE_LIST', payload: {}});
    const bare = [], served = [];
    for (let i = 0; i < 9; ++i) {
        bare.push(await roundTrips(echo, request, 200));
        served.push(await roundTrips(phone.socket, request, 200));
    }
    const ratio = median(served.map((rate, i) => rate / bare[i]));
    console.log(`Round trips a second: ${median(served).toFixed(0)}, echo ${median(bare).toFixed(0)}; ratio ${ratio.toFixed(2)}`);
    await service.stop();
    process.exit(process.env.VC_LONG && (greeted > 1000 || ratio < 0.6) ? 1 : 0);
}

main();
