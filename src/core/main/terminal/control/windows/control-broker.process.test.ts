/*
 * Runs the broker class against a real child process: a Node script, written to a temporary folder
 * under the name of an executable. `setUp` builds the script, a test clock and the broker; tests
 * then open channels, say words that the script obeys, and compare what the handlers heard with
 * what the script logged. Timeouts pass only when the clock is advanced, while the traffic of the
 * process is awaited by polling.
 */
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import { createTestClock } from '#core/shared/lifecycle/testing.ts';
import { BROKER_SHUTDOWN_MS, BROKER_START_TIMEOUT_MS } from './broker-frames.ts';
import {
  defaultWindowsTerminalControlBrokerPath,
  WindowsTerminalControlBroker,
  windowsTerminalControlBrokerHolder,
} from './control-broker.ts';

/** Stands in for the broker: it logs what it hears, echoes what is written and obeys some words. It never shuts down. */
const standIn = (log: string, mood: string): string => `#!${process.execPath}
const log = (line) => require('node:fs').appendFileSync(${JSON.stringify(log)}, line + '\\n');
log('pid ' + process.pid + ' ' + Object.keys(process.env));
const send = (message) => {
  const body = Buffer.from(JSON.stringify(message));
  const frame = Buffer.concat([Buffer.from([0, 0, body.length >> 8, body.length & 255]), body]);
  for (const piece of [frame.subarray(0, 3), frame.subarray(3)]) process.stdout.write(piece);
};
let input = Buffer.alloc(0);
let creates = '${mood}' !== 'busy';
process.stdin.on('data', (chunk) => {
  input = Buffer.concat([input, chunk]);
  while (input.length >= 4 && input.length >= 4 + input.readUInt32BE()) {
    const { type, channelId, data = '' } = JSON.parse(input.subarray(4, 4 + input.readUInt32BE()));
    input = input.subarray(4 + input.readUInt32BE());
    const word = atob(data);
    log(type);
    if (type === 'hello' && '${mood}' !== 'mute') send({ type: 'ready', protocol: 1 });
    if (type === 'create' && creates) send({ type: '${mood}' === 'full' ? 'refused' : 'created', channelId, endpoint: 'pipe-' + channelId });
    if (word === 'stall') creates = false;
    if (word === 'garble') process.stdout.write(Buffer.from([0, 0, 0, 1]));
    if (word === 'crash') process.exit(1);
    if (type === 'write') send(word === 'leave' ? { type: 'closed', channelId } : { type: 'data', channelId, data });
  }
});`;

/**
 * The mood is pasted into the script: "mute" never answers the hello, "busy" leaves creates
 * unanswered, "full" refuses them, and the empty default answers both.
 */
function setUp(mood = '') {
  const folder = mkdtempSync(path.join(tmpdir(), 'vorn-broker-'));
  const [executable, log] = [path.join(folder, 'broker.exe'), path.join(folder, 'log')];
  writeFileSync(log, '');
  writeFileSync(executable, standIn(log, mood), { mode: 0o755 });
  const clock = createTestClock();
  const broker = new WindowsTerminalControlBroker(executable, clock);
  const logged = (): string[] => readFileSync(log, 'utf8').trim().split('\n');
  // Each started process logs one pid line, so restarts are counted too. A process counts as
  // running while its folder is in /proc.
  const running = (): number =>
    logged().filter((line) => line.startsWith('pid') && existsSync(`/proc/${line.split(' ')[1]}`)).length;
  onTestFinished(async () => {
    broker.dispose();
    // The kill hangs on the test clock, so this must come before the wait in real time. The folder
    // goes last, since a living script still writes its log there.
    await clock.advance(BROKER_SHUTDOWN_MS);
    await vi.waitUntil(() => running() === 0, { timeout: 20_000 });
    rmSync(folder, { recursive: true });
  });
  const open = async () => {
    const heard: string[] = [];
    const channel = await broker.transportFactory()({
      onData: (bytes) => heard.push(Buffer.from(bytes).toString()),
      onError: () => heard.push('(error)'),
      onClose: () => heard.push('(close)'),
    });
    return { channel, heard, say: (word: string) => channel.write(Buffer.from(word)) };
  };
  return { broker, clock, logged, running, open };
}

it('relays several channels over one process, ends each once, and is killed if it stays after its shutdown', async () => {
  const { broker, clock, open, logged, running } = setUp();
  // The first call spawns and the other two await the same start, which is why the log holds a
  // single hello.
  const [first, second, third] = await Promise.all([open(), open(), open()]);
  first.say('one');
  second.say('leave');
  await expect.poll(() => [first.heard, second.heard]).toEqual([['one'], ['(close)']]);
  expect(() => first.say('')).toThrow('write is unavailable');
  expect(() => second.say('late')).toThrow('write is unavailable');
  // Only the first of these three sends a close: the next repeats it, and `second` was already
  // ended by the broker.
  for (const { channel } of [first, first, second]) channel.destroy();
  broker.dispose();
  await expect.poll(() => logged().slice(1).join(' ')).toBe('hello create create create write write close shutdown');
  // The first log line is "pid", the number and the names of the environment variables, so its
  // third word shows that SystemRoot is the only one. The third channel was open at the disposal
  // and hears an error.
  expect([logged()[0]?.split(' ')[2], third.heard, running()]).toEqual(['SystemRoot', ['(error)'], 1]);
  await clock.advance(BROKER_SHUTDOWN_MS);
  await expect.poll(running).toBe(0);
  await expect(open()).rejects.toThrow('is disposed');
});

// A crash is noticed by the exit. The garbled bytes announce a body of length 1, below the least
// size of 2, so the frame reader throws.
it.each(['crash', 'garble'])('fails all channels after a %s, and starts anew for the next', async (word) => {
  const { open, logged, running } = setUp();
  const [first, second] = await Promise.all([open(), open()]);
  first.say('stall');
  // After "stall" the script answers no create, so this one is still pending when the process is
  // lost. The catch is attached at once, or the rejection would count as unhandled.
  const pending = open().catch(String);
  await expect.poll(() => logged().filter((line) => line === 'create').length).toBe(3);
  first.say(word);
  // Pending opens and open channels fail in one synchronous pass, so `second` has heard its error
  // by the time `pending` settles.
  expect([await pending, second.heard]).toEqual([expect.stringContaining('broker is unavailable'), ['(error)']]);
  expect((await open()).channel.endpoint).toMatch(/^pipe-/);
  await expect.poll(running).toBe(1);
});

it.each([
  ['mute', 'hello', 'bootstrap timed out'],
  ['busy', 'create', 'channel timed out'],
])('gives up on a broker that is %s', async (mood, last, message) => {
  const { open, clock, logged } = setUp(mood);
  const opened = open().catch(String);
  // The timer under test is sure to be set once the script has logged this message; advancing the
  // clock earlier could miss it.
  await expect.poll(logged).toContain(last);
  await clock.advance(BROKER_START_TIMEOUT_MS);
  expect(await opened).toContain(message);
});

it('has no channel that is refused, without its executable, or off Windows', async () => {
  await expect(setUp('full').open()).rejects.toThrow('refused');
  // The upper-case extension passes the constructor's check, so the missing file shows only when
  // the process is started.
  const create = () => new WindowsTerminalControlBroker('/missing/broker.EXE');
  await expect(create().start()).rejects.toThrow('could not start');
  expect(() => new WindowsTerminalControlBroker('broker.exe')).toThrow('absolute executable path');
  expect(windowsTerminalControlBrokerHolder('linux', create).broker()).toBeUndefined();
  const places = { packaged: false, built: '/app/dist', applicationRoot: '/app' };
  expect(() => defaultWindowsTerminalControlBrokerPath(places, 'linux')).toThrow('off Windows');
});
