import { Console } from 'node:console';
import { Readable, Writable } from 'node:stream';
import { ndJsonStream } from '@agentclientprotocol/sdk/unstable';
import { honourProxyVariables } from '../../../common/proxy.ts';
import { allowSlowAnswers } from '../../../common/slow-answers.ts';
import { createEngine } from './engine.ts';

// One message holds a prompt with all its images.
const MAX_MESSAGE_BYTES = 256 * 1024 * 1024;

const [folder] = process.argv.slice(2);
if (!folder) throw new Error('Name the folder in which the sessions are kept');

// Libraries print notices, and standard output belongs to the protocol.
globalThis.console = new Console(process.stderr);
// At each request the library's warnings would quote every thought that another provider does not take.
globalThis.AI_SDK_LOG_WARNINGS = false;
// One forgotten promise must not end every conversation that this process serves.
process.on('unhandledRejection', (error) => console.error('[kestrix] Unhandled rejection:', error));

honourProxyVariables(process);
// How long a model may think is the user's to say, and the backend counts it.
allowSlowAnswers();

const engine = createEngine(folder);
const connection = engine.app.connect(
  ndJsonStream(Writable.toWeb(process.stdout), Readable.toWeb(process.stdin), { maxMessageBytes: MAX_MESSAGE_BYTES }),
);
for (const signal of ['SIGTERM', 'SIGINT', 'SIGHUP']) process.on(signal, () => connection.close());

await connection.closed;
await engine.stop();
process.exit();
