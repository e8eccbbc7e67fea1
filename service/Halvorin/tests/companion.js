// Drives the installed Halvorin from outside, with a WebSocket client that shares no code with it.
//
//   const service = await new Service().start();     in folders of its own, on a free port
//   const phone = await service.pair();
//   await phone.ask('DEVICE', 'GET_DEVICE_LIST');
//   await service.stop();
'use strict';
const assert = require('node:assert/strict');
const {spawn, spawnSync} = require('node:child_process');
const {once} = require('node:events');
const fs = require('node:fs');
const os = require('node:os');
const path = require('node:path');
const WebSocket = require('ws');

// The harness preloads the fake cameras and the sanitizer for the service alone. Node closes files behind
// umockdev's back, which overflows its table, so the script starts again without them.
const {LD_PRELOAD: preload, ...unloaded} = process.env;
if (preload) {
    const words = [...process.execArgv, ...process.argv.slice(1)];
    const env = {...unloaded, VC_SERVICE_PRELOAD: preload};
    process.exit(spawnSync(process.execPath, words, {env, stdio: 'inherit'}).status ?? 1);
}

const patience = 60000;
const sleep = ms => new Promise(resolve => setTimeout(resolve, ms));

// Resolves with the first truthy result of `check`.
async function eventually(check) {
    for (const deadline = Date.now() + patience; Date.now() < deadline; await sleep(5)) {
        const result = await check();
        if (result) return result;
    }
    assert.fail(`Timed out waiting for ${check}`);
}

class Phone {
    messages = []; // those that next() has not taken
    closeCode = null;

    static async connect(port, {host = '127.0.0.1', ...options} = {}) {
        const phone = new Phone();
        phone.socket = new WebSocket(`ws://${host}:${port}`, options);
        phone.socket.on('message', text => phone.messages.push(JSON.parse(text)));
        phone.socket.on('close', code => (phone.closeCode = code));
        phone.socket.on('error', () => {}); // a close follows
        await once(phone.socket, 'open');
        phone.hello = await phone.next(message => message.type === 'HELLO');
        return phone;
    }

    // Takes the first message that matches and returns its payload.
    async next(matches) {
        const found = await eventually(() => this.messages.find(matches));
        this.messages.splice(this.messages.indexOf(found), 1);
        return found.payload;
    }
    identify(password, deviceName = 'Phone', deviceId = 'phone-1') {
        this.send(undefined, 'IDENTIFY', {password, deviceName, deviceId});
        return this.next(message => message.type === 'IDENTIFIED');
    }
    send(category, type, payload = {}) {
        this.socket.send(JSON.stringify({category, type, payload}));
    }
    ask(category, type, payload) {
        this.send(category, type, payload);
        return this.next(message => message.type === `${type}_RESULT`);
    }
    async event(type, matches = () => true) {
        return (await this.next(({payload}) => payload.eventType === type && matches(payload.eventData))).eventData;
    }
    // Waits for subscribed data that arrives from now on.
    async update(topic, matches = () => true) {
        this.messages = this.messages.filter(({payload}) => payload.topic !== topic);
        return (await this.next(({payload}) => payload.topic === topic && matches(payload.data))).data;
    }
    async listApps(matches = apps => apps.length > 0) {
        this.send('SYSTEM', 'GET_APP_LIST');
        return (await this.event('APP_LIST_CHANGED', ({apps}) => matches(apps))).apps;
    }
    // All earlier requests have been handled when this resolves.
    async log(mask = false) {
        return (await this.ask('SYSTEM', 'GET_SERVICE_LOGS', {mask})).log_content;
    }
    closed() {
        return eventually(() => this.closeCode);
    }
}

class Service {
    password = 'Secret42';
    output = ''; // of the latest start

    constructor(settings = {}) {
        this.home = fs.mkdtempSync(path.join(os.tmpdir(), 'halvorin-'));
        fs.mkdirSync(this.file('run'), 0o700);
        this.environment = {
            ...process.env,
            LD_PRELOAD: process.env.VC_SERVICE_PRELOAD,
            PATH: `${this.file('bin')}:${process.env.PATH}`,
            QT_QPA_PLATFORM: process.env.VC_TEST_DISPLAY ? 'xcb' : 'offscreen',
            XDG_CONFIG_HOME: this.file('config'),
            XDG_DATA_HOME: this.file('data'),
            XDG_DATA_DIRS: this.file('share'),
            XDG_STATE_HOME: this.file('state'),
            XDG_RUNTIME_DIR: this.file('run'),
        };
        const values = {server_port: 0, enable_blackbox: true, app_password: this.password, ...settings};
        const lines = Object.entries(values).map(([key, value]) => `${key}=${value}\n`);
        this.write('config/Quorvane/Halvorin.conf', `[General]\n${lines.join('')}`);
        process.once('exit', () => this.remove());
    }

    file(name) {
        return path.join(this.home, name);
    }
    read(name) {
        return fs.existsSync(this.file(name)) ? fs.readFileSync(this.file(name), 'utf8') : '';
    }
    write(name, content, mode) {
        fs.mkdirSync(path.dirname(this.file(name)), {recursive: true});
        fs.writeFileSync(this.file(name), content, {mode});
    }
    addShortcut(name, exec, icon = '') {
        this.write(`share/applications/${name}.desktop`,
                   `[Desktop Entry]\nType=Application\nName=${name}\nExec=${exec}\nIcon=${icon}\n`);
    }

    launch(switches, stdio = ['ignore', 'ignore', 'pipe']) {
        return spawn(path.join(process.env.VC_DIST, 'Halvorin'), switches, {env: this.environment, stdio});
    }
    async start(switches = ['--minimum']) {
        this.output = '';
        this.process = this.launch(switches);
        this.process.stderr.on('data', text => (this.output += text));
        this.port = Number((await eventually(() => /listening on port (\d+)/.exec(this.output)))[1]);
        return this;
    }
    async pair(...identity) {
        const phone = await Phone.connect(this.port);
        assert.deepEqual(await phone.identify(this.password, ...identity), {status: 'ok'});
        return phone;
    }
    residentMegabytes() {
        return /VmRSS:\s*(\d+)/.exec(fs.readFileSync(`/proc/${this.process.pid}/status`, 'utf8'))[1] / 1024;
    }

    // Fails unless the service ends in order, which under a sanitizer also means without a report.
    async stop() {
        this.process.kill();
        await eventually(() => this.process.exitCode !== null || this.process.signalCode);
        const reports = this.output.split('\n').filter(line => !line.startsWith('\x1b'));
        assert.equal(this.process.exitCode, 0, reports.join('\n'));
    }
    remove() {
        this.process?.kill('SIGKILL');
        fs.rmSync(this.home, {recursive: true, force: true});
    }
}

// A test with a service of its own, which the body starts.
function serviceTest(name, settings, body) {
    require('node:test')(name, async () => {
        const service = new Service(settings);
        try {
            await body(service);
            await service.stop();
        } finally {
            service.remove();
        }
    });
}

module.exports = {Phone, Service, eventually, serviceTest, sleep};
