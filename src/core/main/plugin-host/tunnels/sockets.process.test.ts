/*
 * Tests the port helpers and the stopping of a process tree against real sockets and processes;
 * only the Windows lookup gets a fake tool with fixed tables. The test process itself serves as
 * the owner of the listeners. That lets the first test ask about a known pid, and the last one
 * keep a port open that the stopped program never held.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { createServer } from 'node:net';
import { expect, onTestFinished, test } from 'vitest';
import { createProcessExecution } from '../../platform/process/process-execution.ts';
import { program } from '#test/program.ts';
import { osListenerOwnership, probeFreePort, socketAccepts } from './sockets.ts';
import { stopSupervisedTree, superviseTree } from './supervised-tree.ts';

const LOOPBACK = '127.0.0.1';

test('only the program that listens on a port owns it', async () => {
  program('lsof');
  const { executeProcess } = createProcessExecution();
  const owns = osListenerOwnership(executeProcess);
  const port = await probeFreePort(LOOPBACK);
  // The probe has closed its own server by now, so nobody listens until the next line takes the
  // port.
  expect(await socketAccepts(LOOPBACK, port, 1000)).toBe(false);
  const server = createServer().listen(port, LOOPBACK);
  onTestFinished(() => void server.close());
  await once(server, 'listening');
  expect(await socketAccepts(LOOPBACK, port, 1000)).toBe(true);
  const own = [owns(process.pid, LOOPBACK, port), owns(process.pid, null, port), owns(process.pid, '::1', port)];
  expect(await Promise.all(own)).toEqual([true, true, false]);
  // The parent process does not hold the listener, and a pid of 0 is refused before any tool is
  // asked.
  expect(await Promise.all([owns(process.ppid, LOOPBACK, port), owns(0, null, port), owns(1, null, 0)])).toEqual([
    false,
    false,
    false,
  ]);
  // A name is not an address, even if it would resolve to one.
  await expect(probeFreePort('localhost')).rejects.toMatchObject({ code: 'listener_unavailable' });
});

test('on Windows the table of the address’s family tells it', async () => {
  // Port 15432 ends in the same digits as 5432, so the second table shows whether the colon before
  // the port is compared too.
  const tables: Record<string, string> = {
    TCP: '  Proto  Local Address  Foreign Address  State  PID\r\n  TCP  0.0.0.0:5432  0.0.0.0:0  LISTENING  77\r\n',
    TCPv6: '  TCP  [::1]:5432  [::]:0  LISTENING  78\r\n  TCP  [::1]:15432  [::]:0  LISTENING  79\r\n',
  };
  const asked: string[] = [];
  const owns = osListenerOwnership(async (_program, argv) => {
    asked.push(argv[2]!);
    return { code: 0, stdout: tables[argv[2]!]!, stderr: '' };
  }, 'win32');
  // `splice(0)` returns the questions asked so far and empties the list. An IPv6 address needs
  // only the one table.
  expect([await owns(78, '::1', 5432), asked.splice(0)]).toEqual([true, ['TCPv6']]);
  expect([await owns(77, null, 5432), await owns(77, '127.0.0.1', 5432), await owns(79, null, 5432)]).toEqual([
    true,
    false,
    false,
  ]);
});

test('a stop ends a stubborn program by force, and tells when something still listens', async () => {
  // The script prints only after its handler is in place. Waiting for that output makes sure that
  // SIGTERM is really ignored when the stop comes.
  const script = `process.on('SIGTERM', () => {}); console.log('up'); setInterval(() => {}, 1000)`;
  const child = spawn(process.execPath, ['-e', script], { detached: true, stdio: ['ignore', 'pipe', 'ignore'] });
  await once(child.stdout, 'data');
  const tree = superviseTree(child);
  const server = createServer().listen(0, LOOPBACK);
  await once(server, 'listening');
  const { port } = server.address() as { port: number };
  // The program is gone, but the port is still held by the test's own server, so closure cannot be
  // claimed. Once that server closes, the same call gives "closed".
  expect(await stopSupervisedTree(tree, { address: LOOPBACK, port })).toBe('closure-unknown');
  expect(tree.hasExited()).toBe(true);
  server.close();
  await once(server, 'close');
  expect(await stopSupervisedTree(tree, { address: LOOPBACK, port })).toBe('closed');

  // The spawn fails, so there is no pid, yet `exited` still settles and the stop has nothing left
  // to end.
  const absent = superviseTree(spawn('/nowhere/ssh'));
  await absent.exited;
  expect([absent.pid, await stopSupervisedTree(absent)]).toEqual([undefined, 'closed']);
}, 20_000);
