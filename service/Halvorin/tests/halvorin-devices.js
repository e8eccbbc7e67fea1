// A phone and a simulated TK690, through the real SDK. With VC_LONG=1 the device is plugged 200 times.
'use strict';
const assert = require('node:assert/strict');
const {execFileSync, spawn} = require('node:child_process');
const fs = require('node:fs');
const {eventually, serviceTest, sleep} = require('./companion.js');

const camera = (...words) => execFileSync('camera', words).toString();
const plug = (...outputs) => outputs.forEach(n => camera('plug', `port=3.${n},product=6d1${n - 1}`));
const unplug = (...outputs) => outputs.forEach(n => camera('unplug', `3.${n}`));
const subscribe = (phone, deviceId, frequency) =>
    phone.send('DEVICE', 'SUBSCRIBE', {topic: 'tk_status', frequency, params: {deviceId}});
const count = (text, part) => text.split(part).length - 1;

serviceTest('a phone finds the device, reads its state and sets its modes', {}, async service => {
    service.environment.TMPDIR = service.home;
    const phone = await (await service.start()).pair();
    assert.deepEqual(await phone.ask('DEVICE', 'GET_DEVICE_LIST'), {devices: []});
    plug(1, 2, 3);
    const {id, devices} = await phone.event('QVX_DEVICE_ATTACHED');
    assert.deepEqual(devices, [{id, type: 'TK690', name: 'Fernhollow Core'}]);

    for (const [name, mode, written] of [['SOURCE', '2', /83 02/], ['HDCP', 1, /89 01 01/], ['EDID_SPLITTER', 0, /91 02/]]) {
        camera('transcript', '3.1');
        assert.deepEqual(await phone.ask('DEVICE', `SET_DEVICE_${name}_MODE`, {id, mode}), {id, error: 0, message: 'success'});
        assert.match(camera('transcript', '3.1'), written);
        assert.deepEqual(await phone.ask('DEVICE', `GET_DEVICE_${name}_MODE`, {id}),
                         {id, mode: Number(mode), error: 0, message: 'success'});
    }
    assert.equal((await phone.ask('DEVICE', 'SET_DEVICE_SOURCE_MODE', {id, mode: 3})).error, -1);
    assert.deepEqual(await phone.ask('DEVICE', 'GET_DEVICE_HDCP_MODE', {id: 'x'}),
                     {id: 'x', mode: 0, error: -1, message: 'Device not found'});

    camera('signal', '3.1', '1920x1080p59.94');
    camera('signal', '3.2', 'none');
    await eventually(() => count(service.output, 'Device Arrival') === 3);
    const {state} = await phone.ask('DEVICE', 'GET_DEVICE_INFO', {id});
    assert.deepEqual(state.map(port => [port.usb, port.hdmi, port.status, port.resolution, port.framerate].join()), [
        'C1-1,HDMI-A,active,1920x1080p,59.94 Hz(FPS)', 'C1-2,HDMI-B,no_signal,,',
        'C2-1,HDMI-A,active,1920x1080p,59.94 Hz(FPS)', 'C2-2,N/A,no_signal,,']);
    const node = /video\d+/.exec(camera('state', '3.2'))[0];
    const holder = spawn('gst-launch-1.0', ['v4l2src', `device=/dev/${node}`, '!', 'fakesink'],
                         {env: service.environment, stdio: 'ignore'});
    try {
        await eventually(() => /streaming=1/.test(camera('state', '3.2')));
        await eventually(async () => (await phone.ask('DEVICE', 'GET_OCCUPY_APP')).occupys
            .map(({usb, occupy}) => `${usb} ${occupy}`).join() ===
                'USB C1-1 N/A,USB C1-2 gst-launch-1.0,USB C2-1 N/A,USB C2-2 N/A');
    } finally {
        holder.kill();
    }

    const topic = `tk_status:${id}`, lock = '65465432168465.lock';
    subscribe(phone, id, 'REALTIME');
    camera('signal', '3.2', '1280x720p60');
    await phone.update(topic, data => data.state?.[1].resolution === '1280x720p');
    assert.equal((await phone.ask('DEVICE', 'GET_DEVICE_INFO', {id: 'x'})).error, -1);
    await eventually(() => {
        try {
            fs.writeFileSync(service.file(lock), '', {flag: 'wx'});
            return true;
        } catch {
            return false; // the service is probing it
        }
    });
    assert.equal((await phone.update(topic, data => data.locked)).state, undefined);
    fs.rmSync(service.file(lock));
    await phone.update(topic, data => data.state);

    unplug(1, 2, 3);
    assert.equal((await phone.event('QVX_DEVICE_DETACHED')).id, id);
    await phone.update(topic, data => data.message === 'Device not found');
    assert.equal((await phone.ask('DEVICE', 'GET_DEVICE_INFO', {id})).error, -1);
});

serviceTest('two boxes that enumerate interleaved keep their own inputs', {}, async service => {
    const signals = {'4.1': '1920x1080p60', '5.1': '3840x2160p30', '5.2': 'none', '4.2': '1280x720p60'};
    for (const [port, signal] of Object.entries(signals)) {
        camera('plug', `port=${port},product=6d1${port[2] - 1},serial=Box${port[0]}`);
        camera('signal', port, signal);
    }
    try {
        const phone = await (await service.start()).pair();
        const {devices} = await phone.ask('DEVICE', 'GET_DEVICE_LIST');
        const inputs = [];
        for (const {id} of devices) {
            await phone.ask('DEVICE', 'SET_DEVICE_SOURCE_MODE', {id, mode: 2});
            const {state} = await phone.ask('DEVICE', 'GET_DEVICE_INFO', {id});
            inputs.push(`${state[0].resolution} ${state[1].resolution}`);
        }
        assert.deepEqual(inputs.sort(), ['1920x1080p 1280x720p', '3840x2160p ']);
    } finally {
        for (const port of Object.keys(signals)) camera('unplug', port);
    }
});

serviceTest('subscribers keep their own rates, and outlast each other and hot-plugging', {}, async service => {
    plug(1, 2);
    await service.start();
    // The same device id twice, as when a phone reconnects.
    const fast = await service.pair(), slow = await service.pair();
    const [{id}] = await eventually(async () => {
        const {devices} = await fast.ask('DEVICE', 'GET_DEVICE_LIST');
        return devices.length && devices;
    });
    const topic = `tk_status:${id}`;
    const received = phone => phone.messages.filter(({payload}) => payload.topic === topic).length;

    subscribe(fast, id, 'REALTIME');
    await fast.update(topic);
    subscribe(slow, id, 'BALANCED');
    await eventually(() => received(slow));
    await fast.log();
    assert.ok(received(fast) >= 10, 'ten updates for each one of the slow client');
    slow.socket.terminate();
    await eventually(() => service.output.includes('Peer disconnected'));
    camera('signal', '3.1', '3840x2160p30');
    await fast.update(topic, data => data.state?.[0].resolution === '3840x2160p');

    // The pauses vary, so that the device vanishes at every stage of the monitor's cycle.
    const cycles = process.env.VC_LONG ? 200 : 12;
    for (let i = 1; i <= cycles; ++i) {
        await sleep((i * 37) % 400);
        fast.send('DEVICE', i % 2 ? 'GET_DEVICE_INFO' : 'SET_DEVICE_HDCP_MODE', {id, mode: 1});
        i % 3 ? unplug(1, 2) : unplug(2, 1);
        await eventually(() => count(service.output, 'Monitoring stopped') === i);
        plug(1, 2);
        await eventually(() => count(service.output, 'Monitoring started') === i + 1);
    }
    camera('signal', '3.1', '1280x720p50');
    await fast.update(topic, data => data.error === 0 && data.state[0].resolution === '1280x720p');

    fast.socket.terminate();
    await eventually(() => count(service.output, 'Monitoring stopped') === cycles + 1);
    // The service is stopped while it monitors.
    const last = await service.pair();
    subscribe(last, id, 'REALTIME');
    await last.update(topic, data => data.state);
});
