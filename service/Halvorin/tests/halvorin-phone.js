// Pairing, the system actions, hostile input and the single instance, on an X display.
'use strict';
const assert = require('node:assert/strict');
const {execFileSync, spawn, spawnSync} = require('node:child_process');
const {once} = require('node:events');
const fs = require('node:fs');
const net = require('node:net');
const {Phone, eventually, serviceTest} = require('./companion.js');

const marker = service => `touch ${service.file('touched')}`;

serviceTest('a phone pairs by the QR code and starts a program', {app_password: ''}, async service => {
    service.addShortcut('Marker', `sh -c "env > 'the file'" %U`, 'marker');
    fs.appendFileSync(service.file('share/applications/Marker.desktop'), `Path=${service.home}\n`);
    service.write('share/icons/hicolor/index.theme',
                  '[Icon Theme]\nName=Hicolor\nDirectories=scalable/apps\n[scalable/apps]\nSize=64\nType=Scalable\n');
    service.write('share/icons/hicolor/scalable/apps/marker.svg',
                  '<svg xmlns="http://www.w3.org/2000/svg" width="8" height="8"><circle cx="4" cy="4" r="4"/></svg>');
    await service.start([]);

    const {type, payload: pairing} = JSON.parse(await eventually(() => {
        execFileSync('import', ['-window', 'root', service.file('screen.png')]);
        return spawnSync('zbarimg', ['--quiet', '--raw', '-Sdisable', '-Sqrcode.enable', service.file('screen.png')])
            .stdout.toString();
    }));
    assert.equal(type, 'PAIRING_INFO');
    assert.match(pairing.password, /^[A-Za-z0-9]{8}$/);
    const phone = await Phone.connect(pairing.port, {host: pairing.ips[0]});
    assert.deepEqual([phone.hello.version, phone.hello.authRequired, pairing.authRequired], ['1.0.6', true, true]);
    assert.deepEqual(await phone.identify(pairing.password), {status: 'ok'});
    assert.deepEqual(await phone.event('CLIENT_CONNECTED'), {name: 'Phone', ip: pairing.ips[0] ?? '127.0.0.1'});

    const [app] = await phone.listApps(apps => apps[0]?.icon);
    assert.deepEqual([app.name, app.isManual, app.path], ['Marker', false, undefined]);
    assert.equal(Buffer.from(app.icon, 'base64').readUInt32BE(16), 128, 'the width of the PNG');
    phone.send('SYSTEM', 'LAUNCH_APP', {appId: app.id});
    assert.doesNotMatch(await eventually(() => service.read('the file')), /GIO_USE_PROXY_RESOLVER/);

    assert.ok(!service.read('config/Quorvane/Halvorin.conf').includes(pairing.password));
    assert.ok(!(await phone.log()).includes(pairing.password));
    assert.match(service.read('config/autostart/Halvorin.desktop'), /^Exec=".*\/Halvorin" --minimum$/m);
});

serviceTest('strangers are turned away', {}, async service => {
    await service.start();
    for (const password of ['secret42', 'Secret4', 'Secret42 ', '', undefined, true]) {
        const phone = await Phone.connect(service.port);
        assert.deepEqual(await phone.identify(password), {status: 'error', message: 'Unauthorized: Password incorrect'});
        assert.equal(await phone.closed(), 1000);
    }
    await assert.rejects(Phone.connect(service.port, {origin: 'https://example.com'}), /403/);
    (await Phone.connect(service.port, {origin: `http://127.0.0.1:${service.port}`})).socket.close();

    const waiting = await Phone.connect(service.port);
    const large = 'x'.repeat(70000);
    const piece = large.slice(0, 100);
    const floods = [socket => socket.send(piece, {fin: false}), socket => socket.send(piece), socket => socket.ping(piece)];
    for (const [times, send] of [[1, socket => socket.send(large)], ...floods.map(flood => [700, flood])]) {
        const stranger = await Phone.connect(service.port);
        for (let i = 0; i < times; ++i) send(stranger.socket);
        await stranger.closed();
        // Had it waited for the deadline, this earlier connection would have been closed too.
        assert.equal(waiting.closeCode, null);
    }

    const paired = await service.pair();
    paired.socket.send(large);
    await paired.listApps(() => true);
    waiting.socket.send('[]');
    assert.deepEqual(await waiting.identify(service.password), {status: 'ok'});
    await waiting.event('CLIENT_CONNECTED');
    assert.deepEqual(waiting.messages, [], 'events from before it identified');
});

serviceTest('guessing passwords is slow, and keeps no phone out', {}, async service => {
    await service.start();
    let attempts = 0;
    let answers = 0;
    const guess = async (patience, end) => {
        for (; !end.aborted; ++attempts) {
            const stranger = await Phone.connect(service.port);
            stranger.send(undefined, 'IDENTIFY', {password: 'guess'});
            await Promise.race([once(stranger.socket, 'close'), new Promise(resolve => setTimeout(resolve, patience).unref()),
                new Promise(resolve => end.addEventListener('abort', resolve, {once: true}))]);
            answers += stranger.messages.length;
            stranger.socket.terminate();
        }
    };
    // At first, each waits for its answer; then, each soon hangs up and tries again.
    for (const patience of [60000, 100]) {
        const end = new AbortController();
        const crowd = Array.from({length: 8}, () => guess(patience, end.signal));
        const start = Date.now();
        const before = attempts;
        await eventually(() => attempts >= before + 10);
        if (before === 0) assert.ok(Date.now() - start > 1000, 'ten guesses at once');
        for (let times = 0; times < 3; ++times) {
            // The worst moment: the strangers who were just answered return right behind the phone.
            const last = attempts;
            await eventually(() => attempts > last);
            const earlier = answers;
            const phone = await Phone.connect(service.port);
            assert.deepEqual(await phone.identify(service.password), {status: 'ok'});
            assert.ok(answers - earlier <= 6, `${answers - earlier} strangers were served first`);
            phone.socket.terminate();
        }
        end.abort();
        await Promise.all(crowd);
    }
    const log = await (await service.pair()).log();
    assert.ok(log.match(/wrong password/g).length < answers / 2, log);
});

serviceTest('neither a crowd of strangers nor a sleeping phone uses up the service', {}, async service => {
    service.write('data/Quorvane/Halvorin/custom_apps.json', JSON.stringify([{id: 'large', iconBase64: 'A'.repeat(4e6)}]));
    const phone = await (await service.start()).pair();
    const greeted = await Phone.connect(service.port);
    const crowd = [];
    while (crowd.length < 200) {
        crowd.push(net.connect(service.port, '127.0.0.1').on('error', () => {}).resume());
        await once(crowd.at(-1), 'connect');
    }
    const sleeper = await service.pair('Sleeper');
    assert.ok(fs.readdirSync(`/proc/${service.process.pid}/fd`).length < 150);
    await greeted.closed();
    crowd.forEach(stranger => stranger.destroy());

    sleeper.socket.pause();
    for (let i = 0; i < 20; ++i) await phone.listApps();
    await eventually(() => service.output.includes('Peer disconnected'));
    assert.equal(phone.closeCode, null);
    sleeper.socket.terminate();
});

serviceTest('hotkeys arrive with their modifiers in order', {}, async service => {
    const phone = await (await service.start()).pair();
    const xev = spawn('stdbuf', ['-oL', 'xev', '-event', 'keyboard', '-event', 'focus']);
    let events = '';
    xev.stdout.on('data', text => (events += text));
    try {
        await eventually(() => events.includes('FocusIn'));
        const cases = [
            [{key: 'a', ctrl: true}, 'Control_L a'],
            [{key: 'F25', ctrl: true}, ''],
            [{key: 'del', win: 2, alt: 'YES', ctrl: '1', shift: true}, 'Shift_L Control_L Alt_L Super_L Delete'],
            [{key: 'F05', shift: 'on', alt: 0, ctrl: null}, 'F5'],
            [{key: 'NUM_12'}, ''],
            [{key: 'f'}, 'f'],
            [{key: 'F13'}, 'F13'],
            [{key: 'num_add'}, 'KP_Add'],
            [{key: 'NUM_7', ctrl: true}, 'Control_L KP_7'],
            [{key: 'NUM_DECIMAL'}, 'KP_Decimal'],
            [{key: 'MEDIA_PLAY_PAUSE'}, 'XF86AudioPlay'],
        ];
        // With Shift held, the Alt key reports its second symbol.
        const typed = () => [...events.matchAll(/Key(Press|Release) event[^]*?keysym \w+, (\w+)/g)]
            .map(([, action, key]) => `${action} ${key.replace('Meta', 'Alt')}`)
            .filter(event => !event.endsWith('Num_Lock'));
        const expected = [];
        for (const [payload, names] of cases) {
            const keys = names.split(' ').filter(Boolean);
            expected.push(...keys.map(key => `Press ${key}`), ...keys.reverse().map(key => `Release ${key}`));
            phone.send('SYSTEM', 'SEND_HOTKEY', payload);
            await eventually(() => typed().length >= expected.length);
            assert.deepEqual(typed(), expected);
        }
        assert.match(events, /state 0x0, keycode \d+ \(keysym \w+, XF86AudioPlay/, 'Num Lock is off again');
    } finally {
        xev.kill();
    }
});

serviceTest('addresses open, files do not, and the log is masked on request', {}, async service => {
    service.write('bin/xdg-open', `#!/bin/sh\necho "$@" >> ${service.file('opened')}\n`, 0o755);
    const phone = await (await service.start()).pair();
    const refused = ['file:///home/alice/run.desktop', 'FILE:/etc/passwd', '/bin/sh', '../x', '--help', 'C:/x.exe'];
    const opened = {'http://192.168.1.20/a b': 'http://192.168.1.20/a%20b', 'Www.example.com ': 'https://www.example.com',
                    'example.com:80/x': 'http://example.com:80/x', '10.0.0.1': 'http://10.0.0.1'};
    for (const url of [...refused, ...Object.keys(opened)]) phone.send('SYSTEM', 'OPEN_URL', {url});
    phone.send('system', 'IDENTIFY', {list: [{password: 'hunter2'}]});
    const plain = await phone.log(), masked = await phone.log(true);

    const lines = () => service.read('opened').split('\n').filter(Boolean).sort();
    await eventually(() => lines().length === 4);
    assert.deepEqual(lines(), Object.values(opened).sort());
    for (const url of refused) assert.ok(plain.includes(`[Phone] Failed to open URL: ${url}`), url);
    assert.match(plain, /Rejected action: Category 'system' not registered/);
    assert.doesNotMatch(plain, /hunter2/);
    assert.doesNotMatch(masked, /alice|192\.168/);
    assert.match(masked, /\/home\/\*\*\*\/run[^]*http:\/\/xxx\.xxx\.xxx\.xxx/);
});

// A reproducible stream of broken texts and of requests with members of the wrong type.
function* malformed(count, seed) {
    const pick = list => list[(seed = (seed * 48271) % 2147483647) % list.length];
    const junk = () => pick([null, true, -1, 1e308, 0.5, '', '%1%2%s', '\0\n', '\ud800', 'é'.repeat(999), [], [[{}]], {}]);
    const types = ['OPEN_URL', 'LAUNCH_APP', 'SEND_HOTKEY', 'SUBSCRIBE', 'UNSUBSCRIBE', 'IDENTIFY', 'GET_DEVICE_INFO',
                   'SET_DEVICE_SOURCE_MODE', 'GET_DEVICE_HDCP_MODE'];
    const request = () => JSON.stringify({
        category: pick(['SYSTEM', 'SYSTEM', 'DEVICE', 'DEVICE', junk()]),
        type: pick([...types, junk()]),
        payload: pick([junk(), Object.fromEntries(
            ['url', 'appId', 'key', 'ctrl', 'topic', 'frequency', 'params', 'id', 'mode', 'password'].map(key => [key, junk()]))]),
    });
    while (count--)
        yield pick([request, request, request, () => request().slice(0, pick([1, 9, 30, -1])), () => Buffer.from(request()),
                    () => '['.repeat(5000), () => '{"a":'.repeat(900) + '1' + '}'.repeat(900), () => String(junk())])();
}

serviceTest('malformed messages neither run anything nor use up memory', {}, async service => {
    service.addShortcut('Marker', marker(service));
    const phone = await (await service.start()).pair();
    const [{id: appId}] = await phone.listApps();

    const perRound = process.env.VC_LONG ? 2500 : 500; // before IDENTIFY, and again after it
    const round = async seed => {
        const texts = [...malformed(perRound, seed)];
        const meetStrangers = async () => {
            while (texts.length) {
                const some = texts.splice(0, 5);
                const stranger = await Phone.connect(service.port);
                for (const text of some) stranger.socket.send(text);
                stranger.send('SYSTEM', 'LAUNCH_APP', {appId});
                await stranger.closed();
                assert.ok(stranger.messages.every(({payload}) => payload.status === 'error'));
            }
        };
        // Some of the texts are wrong passwords, which are answered late, so several strangers come at once.
        await Promise.all(Array.from({length: 8}, meetStrangers));
        let sent = 0;
        for (const text of malformed(perRound, seed)) {
            phone.socket.send(text);
            if (++sent % 100) continue;
            await phone.ask('DEVICE', 'GET_DEVICE_SOURCE_MODE');
            phone.messages = [];
        }
        return service.residentMegabytes();
    };
    const memory = [];
    for (const seed of [1, 2, 3, 4]) memory.push(await round(seed));
    console.log(`Resident MB after each ${2 * perRound} messages: ${memory.map(Math.round)}`);
    // AddressSanitizer holds freed memory back.
    if (!process.env.ASAN_OPTIONS) assert.ok(memory.at(-1) - memory[0] < 10);
    assert.doesNotMatch(service.output, /\[Unknown\]|LAUNCH_APP: Marker/);
    assert.ok(!fs.existsSync(service.file('touched')));
    phone.send('SYSTEM', 'LAUNCH_APP', {appId});
    await eventually(() => fs.existsSync(service.file('touched')));
});

serviceTest('a second start exits, and a start after kill -9 works', {}, async service => {
    service.addShortcut('Lasting', `sh -c "${marker(service)}; while [ -d ${service.home} ]; do sleep 0.2; done"`);
    const phone = await (await service.start()).pair();
    const second = service.launch(['--silent']);
    assert.deepEqual(await once(second, 'exit'), [0, null]);
    assert.match(service.read('state/Quorvane/Halvorin/logs/collision_events.log'),
                 new RegExp(`^\\[[-\\d]+ [:.\\d]+\\] Collision detected. PID: ${second.pid}. Args: .*Halvorin --silent\n$`));

    // A program that it started must hold neither the instance mark nor the port.
    phone.send('SYSTEM', 'LAUNCH_APP', {appId: (await phone.listApps())[0].id});
    await eventually(() => fs.existsSync(service.file('touched')));
    service.process.kill('SIGKILL');
    await once(service.process, 'exit');
    const config = 'config/Quorvane/Halvorin.conf';
    service.write(config, service.read(config).replace('server_port=0', `server_port=${service.port}`));
    await (await service.start()).pair();
});
