// Drives the application with a standard client of the protocol, which shares no code with it:
//
//   node remote-client.js TASK URL PASSWORD [ARGUMENT]
//
// Each task ends the process with an error when the server does not do what it should.
'use strict';
const assert = require('node:assert/strict');
const {randomBytes} = require('node:crypto');
const {once} = require('node:events');
const {encode} = require('@msgpack/msgpack');
const WebSocket = require('ws');
const clients = {json: require('obs-websocket-js/json').default, msgpack: require('obs-websocket-js/msgpack').default};

const [task, url, password, argument] = process.argv.slice(2);
const sleep = ms => new Promise(resolve => setTimeout(resolve, ms));

async function eventually(check) {
    for (const deadline = Date.now() + 60000; Date.now() < deadline; await sleep(20)) {
        const result = await check();
        if (result) return result;
    }
    assert.fail(`Timed out waiting for ${check}`);
}

async function connect(encoding, secret = password) {
    const client = new clients[encoding]();
    await client.connect(url, secret);
    return client;
}

const events = ['SceneCreated', 'SceneRemoved', 'SceneListChanged', 'CurrentProgramSceneChanged',
    'CurrentPreviewSceneChanged', 'SceneItemCreated', 'SceneItemRemoved', 'InputCreated', 'InputRemoved',
    'InputVolumeChanged', 'InputMuteStateChanged', 'StreamStateChanged', 'RecordStateChanged'];

// Makes each request once at least, while a second client writes down the events.
async function drive(encoding) {
    const studio = await connect(encoding);
    const watcher = await connect(encoding === 'json' ? 'msgpack' : 'json');
    const seen = [];
    for (const type of events) watcher.on(type, data => seen.push({type, data}));

    const made = new Set();
    const ask = (type, data) => (made.add(type), studio.call(type, data));
    const refuses = (code, type, data) => assert.rejects(ask(type, data), {code}, `${type} ${JSON.stringify(data)}`);
    // The events since the last call. A marker that all clients see shows that there are no more.
    let marks = 0;
    const reported = async () => {
        const {inputs: [{inputUuid}]} = await studio.call('GetInputList', {inputKind: 'audio'});
        const level = (90 + ++marks) / 100;
        await studio.call('SetInputVolume', {inputUuid, inputVolumeMul: level});
        const isMark = ({type, data}) => type === 'InputVolumeChanged' && data.inputVolumeMul === level;
        await eventually(() => seen.some(isMark));
        return seen.splice(0).filter(event => !isMark(event)).map(({type, data}) => [type, data]);
    };
    const reportedTypes = async () => (await reported()).map(([type]) => type);

    const {availableRequests, rpcVersion} = await ask('GetVersion');
    assert.equal(rpcVersion, 1);
    assert.equal((await ask('IsRunning')).isRunning, true);
    assert.equal((await ask('IsVireocast')).isVireocast, true);
    await ask('OpenAp');
    await refuses(204, 'Teleport');
    made.delete('Teleport');

    // Scenes
    const {scenes: [first], ...current} = await ask('GetSceneList');
    assert.equal(current.currentProgramSceneUuid, first.sceneUuid);
    assert.equal(current.currentPreviewSceneUuid, null);
    await refuses(701, 'RemoveScene', {sceneName: first.sceneName});
    const second = await ask('CreateScene', {sceneName: 'Guests'});
    assert.equal((await ask('GetCurrentProgramScene')).sceneUuid, second.sceneUuid);
    await ask('SetCurrentProgramScene', {sceneName: first.sceneName});
    assert.equal((await ask('GetCurrentProgramScene')).sceneName, first.sceneName);
    await refuses(600, 'SetCurrentProgramScene', {sceneName: 'Scene9'});
    await refuses(300, 'SetCurrentProgramScene', {});
    await refuses(506, 'GetCurrentPreviewScene');
    await refuses(506, 'SetCurrentPreviewScene', {sceneName: second.sceneName});
    await ask('RemoveScene', {sceneName: second.sceneName});
    assert.deepEqual(await reportedTypes(),
        ['SceneCreated', 'SceneListChanged', 'CurrentProgramSceneChanged', 'CurrentProgramSceneChanged',
            'SceneRemoved', 'SceneListChanged']);

    // Inputs and scene items
    const scene = {sceneName: first.sceneName};
    const {inputs: [camera]} = await ask('GetSupportInputList');
    const {sceneItemId} = await ask('CreateInput', {...scene, inputUuid: camera.inputUuid, inputKind: 'video'});
    await refuses(601, 'CreateInput', {...scene, inputName: camera.inputName});
    assert.deepEqual((await ask('GetInputList', {inputKind: 'video'})).inputs, [camera]);
    const [[created, input], [listed, source], ...others] = await reported();
    assert.deepEqual([created, listed, others], ['InputCreated', 'SceneItemCreated', []]);
    const {inputName: name, inputUuid: uuid, inputKind: kind} = input;
    assert.deepEqual([name, uuid, kind], [camera.inputName, camera.inputUuid, 'video']);
    assert.deepEqual([source.sceneName, source.sourceName, source.sceneItemId], [first.sceneName, name, sceneItemId]);

    const item = async () => {
        const {sceneItems} = await ask('GetSceneItemList', scene);
        return sceneItems.find(({sceneItemId: id}) => id === sceneItemId);
    };
    const {sceneItemIndex: front} = await item();
    assert(front > 0);
    await ask('SetSceneItemIndex', {...scene, sceneItemId, sceneItemIndex: 0});
    assert.equal((await item()).sceneItemIndex, 0);
    await refuses(400, 'SetSceneItemIndex', {...scene, sceneItemId, sceneItemIndex: front + 1});
    await ask('SetSceneItemIndex', {...scene, sceneItemId, sceneItemIndex: front});
    await ask('SetSceneItemEnabled', {...scene, sceneItemId, sceneItemEnabled: false});
    assert.equal((await item()).sceneItemEnabled, false);
    await ask('SetSceneItemEnabled', {...scene, sceneItemId, sceneItemEnabled: true});
    // Its own size is known once it is open.
    const {sceneItemTransform: before} = await eventually(
        async () => (await item()).sceneItemTransform.sourceWidth === 640 && item());
    await ask('SetSceneItemTransform',
        {...scene, sceneItemId, sceneItemTransform: {...before, positionX: 40, scaleX: 0.5, scaleY: 0.5}});
    const {sceneItemTransform: after} = await item();
    assert.deepEqual([after.positionX, after.width, after.height], [40, 320, 180]);
    await refuses(400, 'SetSceneItemTransform', {...scene, sceneItemId, sceneItemTransform: {scaleX: -1}});
    await refuses(400, 'SetSceneItemTransform', {...scene, sceneItemId, sceneItemTransform: {rotation: 90}});
    const [{requestStatus}] = await studio.callBatch([{
        requestType: 'SetSceneItemTransform',
        requestData: {...scene, sceneItemId, sceneItemTransform: {positionY: 30, rotation: 0, cropLeft: 0}},
    }]);
    assert.deepEqual(requestStatus, {result: true, code: 100, comment: 'unsupported: cropLeft, rotation'});
    assert.equal((await item()).sceneItemTransform.positionY, 30);

    // Effects
    const filter = {...scene, sourceUuid: camera.inputUuid, filterName: 'EffectBackgroundRemove'};
    const filterIsOn = async () => (await ask('GetSourceFilterList', filter)).filters[0].filterEnabled;
    await ask('SetSourceFilterEnabled', {...filter, filterEnabled: true});
    assert.equal(await filterIsOn(), true);
    assert.deepEqual((await ask('GetSourceFilterList', filter)).filters[0].filterSettings, {captureImage: false});
    await ask('SetSourceFilterEnabled', {...filter, filterEnabled: false});
    assert.equal(await filterIsOn(), false);
    await ask('SetSourceFilterSettings', {...filter, filterSettings: {}});
    await refuses(600, 'SetSourceFilterEnabled', {...filter, filterName: 'ColorLut', filterEnabled: true});
    await refuses(600, 'SetSourceFilterSettings', {...filter, sourceUuid: 'nobody', filterSettings: {}});

    await ask('RemoveInput', {inputName: camera.inputName});
    assert.deepEqual(await reportedTypes(), ['SceneItemRemoved', 'InputRemoved']);

    // Audio
    const {inputs: [{inputName, inputId}]} = await ask('GetInputList', {inputKind: 'audio'});
    await ask('SetInputVolume', {inputName, inputVolumeMul: 0.5});
    assert.deepEqual(await ask('GetInputVolume', {inputName}), {inputVolumeMul: 0.5, inputVolumeDb: -20});
    await ask('SetInputMute', {inputId, inputMuted: true});
    assert.equal((await ask('GetInputMute', {inputId})).inputMuted, true);
    await ask('SetInputMute', {inputId, inputMuted: false});
    await ask('SetInputVolume', {inputName, inputVolumeDb: -9.1});
    assert.deepEqual(await ask('GetInputVolume', {inputName}), {inputVolumeMul: 0.75, inputVolumeDb: -9});
    await refuses(400, 'SetInputVolume', {inputName, inputVolumeMul: 1.5});
    await refuses(400, 'SetInputVolume', {inputName, inputVolumeDb: 3});
    await refuses(300, 'SetInputVolume', {inputName});
    await refuses(600, 'SetInputMute', {inputName: 'nobody', inputMuted: true});
    assert.deepEqual(await reportedTypes(),
        ['InputVolumeChanged', 'InputMuteStateChanged', 'InputMuteStateChanged', 'InputVolumeChanged']);

    // Outputs
    await refuses(400, 'PauseRecord');
    assert.equal((await ask('StopRecord'))?.outputPath, undefined);
    await ask('StartRecord');
    await refuses(400, 'StartRecord');
    await eventually(async () => (await ask('GetRecordStatus')).outputDuration > 1500);
    await ask('PauseRecord');
    assert.equal((await ask('GetRecordStatus')).outputPaused, true);
    await ask('ResumeRecord');
    await eventually(async () => (await ask('GetRecordStatus')).outputDuration > 2500);
    const {outputPath} = await ask('StopRecord');
    assert.equal((await ask('GetRecordStatus')).outputActive, false);
    await ask('StartStream');
    await refuses(400, 'StartStream');
    await eventually(async () => (await ask('GetStreamStatus')).outputDuration > 1500);
    await ask('StopStream');
    const states = (await reported()).map(([type, {outputState}]) => `${type} ${outputState.split('_').at(-1)}`);
    assert.deepEqual(states,
        ['RecordStateChanged STARTED', 'RecordStateChanged PAUSED', 'RecordStateChanged STARTED',
            'RecordStateChanged STOPPED', 'StreamStateChanged STARTED', 'StreamStateChanged STOPPED']);

    const results = await studio.callBatch(
        [{requestType: 'IsRunning'}, {requestType: 'PauseRecord'}, {requestType: 'IsRunning'}], {haltOnFailure: true});
    assert.deepEqual(results.map(({requestStatus}) => requestStatus.code), [100, 400]);

    await ask('CloseAp');
    assert.deepEqual(availableRequests.filter(type => !made.has(type)), []);
    console.log(outputPath);
    await Promise.all([studio.disconnect(), watcher.disconnect()]);
}

// In director mode, with two scenes: prepares the one that is not on air, and puts it there. The speaker is muted
// in that one.
async function direct() {
    const studio = await connect('json');
    const reported = [];
    for (const which of ['Preview', 'Program'])
        studio.on(`Current${which}SceneChanged`, ({sceneName}) => reported.push(`${which} ${sceneName}`));
    studio.on('InputMuteStateChanged', ({inputMuted}) => reported.push(`Muted ${inputMuted}`));
    const isMuted = async () => (await studio.call('GetInputMute', {inputName: 'Default Audio Output'})).inputMuted;
    assert.equal(await isMuted(), false);
    const {currentProgramSceneName: live, scenes} = await studio.call('GetSceneList');
    const {sceneName: next} = scenes.find(({sceneName}) => sceneName !== live);
    await studio.call('SetCurrentPreviewScene', {sceneName: next});
    assert.equal((await studio.call('GetCurrentPreviewScene')).sceneName, next);
    assert.equal((await studio.call('GetCurrentProgramScene')).sceneName, live);
    await studio.call('SetCurrentProgramScene', {sceneName: next});
    assert.equal((await studio.call('GetCurrentPreviewScene')).sceneName, live);
    await eventually(() => reported.length === 4);
    assert.deepEqual(reported, [`Preview ${next}`, `Program ${next}`, `Preview ${live}`, 'Muted true']);
    assert.equal(await isMuted(), true);
    await studio.disconnect();
}

// The recording, or the stream, cannot start.
async function fail(output = 'Record') {
    const studio = await connect('json');
    await assert.rejects(studio.call(`Start${output}`), {code: 400});
    assert.equal((await studio.call(`Get${output}Status`)).outputActive, false);
    await studio.disconnect();
}

// Streams until the service is gone, and then until the server ends the connection.
async function stay() {
    const studio = await connect('json');
    const closed = once(studio, 'ConnectionClosed');
    const isReconnecting = async () => (await studio.call('GetStreamStatus')).outputReconnecting;
    await studio.call('StartStream');
    assert.equal(await isReconnecting(), false);
    console.log('streaming');
    await eventually(isReconnecting);
    console.log('reconnecting');
    await studio.call('StopStream');
    const [{code, message}] = await closed;
    console.log(code, message);
}

// Stays connected until the server ends that, and prints the reason.
async function wait() {
    const client = await connect('json');
    const closed = once(client, 'ConnectionClosed');
    console.log('connected');
    const [{code, message}] = await closed;
    console.log(code, message);
}

async function refused() {
    for (const encoding of Object.keys(clients))
        for (const secret of [password, undefined]) await assert.rejects(connect(encoding, secret), {code: 4009});
}

const accepted = async () => (await connect('msgpack')).disconnect();

// Sends this many messages that are no correct Identify, from strangers and in both encodings. Only the first few
// guess the password, because the server delays the answers to more of them.
async function attack(count) {
    const encodings = {'obswebsocket.json': JSON.stringify, 'obswebsocket.msgpack': encode};
    const request = {op: 6, d: {requestType: 'CreateScene', requestId: '1'}};
    const identify = {op: 1, d: {rpcVersion: 1, authentication: 'AAAA'}};
    const messages = [
        request, {op: 8, d: {requestId: '1', requests: [request.d]}}, {op: 3, d: {}}, {op: 1, d: []},
        {op: 1, d: {}}, {op: 1, d: {rpcVersion: 'x'}}, {op: 1e300, d: {}}, {op: 6}, [], {}, '', '{'.repeat(999),
        '['.repeat(60000), Buffer.alloc(60000, 0x91), Buffer.from([0xdf, 255, 255, 255, 255]),
        Buffer.from([0xc6, 255, 255, 255, 255, 1]), Buffer.from([0x82, 0xa2, 0x6f, 0x70, 0x06, 0xa1, 0x64]),
        randomBytes(200), randomBytes(2),
    ];
    const codes = new Set();
    const send = async number => {
        const [protocol, encoded] = Object.entries(encodings)[number % 2];
        const socket = new WebSocket(url, protocol);
        socket.on('error', () => {});
        const closed = once(socket, 'close');
        await once(socket, 'open');
        const turn = Math.floor(number / 2);
        const message = turn === 0 ? identify : messages[turn % messages.length];
        socket.send(typeof message === 'string' || Buffer.isBuffer(message) ? message : encoded(message));
        codes.add((await closed)[0]);
    };
    for (let number = 0; number < count; number += 20)
        await Promise.all(Array.from({length: 20}, (_, index) => send(number + index)));
    console.log([...codes].sort().join(' '));
}

// Sends wrong values in each field of the requests that have any. All must be answered, without an effect.
async function misuse() {
    const fields = ['sceneName', 'sceneUuid', 'sceneItemId', 'sceneItemIndex', 'sceneItemEnabled', 'sceneItemTransform',
        'inputName', 'inputUuid', 'inputVolumeMul', 'inputMuted', 'sourceName', 'filterName', 'filterSettings'];
    const studio = await connect('msgpack');
    const {availableRequests} = await studio.call('GetVersion');
    for (const type of availableRequests.filter(name => !/^(Open|Close|Start|Stop|Create)/.test(name)))
        await Promise.all(fields.flatMap(field => [-1, [[]]].map(value =>
            studio.call(type, {sceneName: 'Scene1', [field]: value}).catch(({code}) => assert(code >= 300)))));
    await studio.disconnect();
}

const tasks = {drive: () => drive(argument), direct, fail: () => fail(argument), stay, wait, refused, accepted, misuse,
    attack: () => attack(Number(argument))};
tasks[task]().then(() => process.exit(0), error => {
    console.error(error);
    process.exit(1);
});
