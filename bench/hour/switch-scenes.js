// Puts the next scene on air every so many seconds, until it is killed:
//
//   node switch-scenes.js URL PASSWORD SECONDS
'use strict';
const OBSWebSocket = require('obs-websocket-js/json').default;

const [url, password, seconds] = process.argv.slice(2);

async function main() {
    const studio = new OBSWebSocket();
    await studio.connect(url, password);
    const {scenes} = await studio.call('GetSceneList');
    for (let next = 1; ; ++next) {
        await new Promise(resolve => setTimeout(resolve, seconds * 1000));
        await studio.call('SetCurrentProgramScene', {sceneName: scenes[next % scenes.length].sceneName});
    }
}

main().catch(error => {
    console.error(error);
    process.exit(1);
});
