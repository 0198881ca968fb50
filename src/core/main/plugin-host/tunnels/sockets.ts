/** Ports on this computer: a free one, whether somebody listens on it, and whose listener that is. */
import { existsSync } from 'node:fs';
import { connect, createServer, isIP } from 'node:net';
import { windowsSystemProgram } from '../../platform/process/environment.ts';
import type { ExecuteProcess } from '../../platform/process/process-execution.ts';
import { isTunnelPort } from './catalogue.ts';
import { TunnelError } from './errors.ts';
import { TUNNEL_SOCKET_TIMINGS as TIMINGS } from './limits.ts';

/**
 * Fixed absolute places, tried in this order.
 */
const LSOF_PLACES = ['/usr/sbin/lsof', '/usr/bin/lsof', '/sbin/lsof'];

export function listenerUnavailable(cause?: unknown): TunnelError {
  return new TunnelError('listener_unavailable', 'listener_unavailable', cause === undefined ? {} : { cause });
}

/** Free only at this moment. Who has taken it by the time it is used, `osListenerOwnership` tells. */
export async function probeFreePort(address: string): Promise<number> {
  // Only literal addresses are taken, so no name lookup decides where the port is probed.
  if (isIP(address) === 0) throw listenerUnavailable();
  const server = createServer();
  const { promise, resolve, reject } = Promise.withResolvers<number>();
  server.once('error', (error) => reject(listenerUnavailable(error)));
  // Port 0 lets the system choose a free port. With `exclusive`, a cluster worker would not share
  // the handle with others.
  server.listen({ host: address, port: 0, exclusive: true }, () => {
    const bound = server.address();
    const port = typeof bound === 'object' ? bound?.port : undefined;
    // The port is handed out only after the server has closed, as the caller's program could not
    // bind it before.
    server.close(() => (port ? resolve(port) : reject(listenerUnavailable())));
  });
  return promise;
}

/** It connects and says nothing. */
export function socketAccepts(address: string, port: number, timeoutMs: number): Promise<boolean> {
  return new Promise((resolve) => {
    const socket = connect({ host: address, port });
    // Connection, error and timeout all end here. The listeners are removed first, so that no
    // second event can settle again.
    const settle = (accepts: boolean): void => {
      socket.removeAllListeners();
      // A late error of a destroyed socket would end the process.
      socket.on('error', () => undefined);
      socket.destroy();
      resolve(accepts);
    };
    // Without a limit of its own, an attempt that gets no answer would last as long as the system
    // lets it.
    socket.setTimeout(timeoutMs);
    socket.once('connect', () => settle(true));
    socket.once('error', () => settle(false));
    socket.once('timeout', () => settle(false));
  });
}

/** An address of null means any. */
export type ListenerOwnership = (pid: number | undefined, address: string | null, port: number) => Promise<boolean>;

/**
 * IPv6 addresses get brackets, as in [::1]:5432, because their own colons would run into the port.
 */
const written = (address: string): string => (isIP(address) === 6 ? `[${address}]` : address);

/** Asks the system's own tools, never one from the search path. Without them nothing is proved. */
export function osListenerOwnership(
  execute: ExecuteProcess,
  platform: NodeJS.Platform = process.platform,
): ListenerOwnership {
  const lsof = LSOF_PLACES.find((place) => existsSync(place));
  const netstat = windowsSystemProgram('NETSTAT.EXE');
  // A tool that fails to run or takes too long gives empty output, so ownership is denied rather
  // than the error passed on. Output with another exit code is still read.
  const outputOf = async (program: string, argv: readonly string[]): Promise<string> => {
    const { code, stdout } = await execute(program, argv, { timeoutMs: TIMINGS.ownershipTimeoutMs }).catch(() => ({
      code: -1,
      stdout: '',
    }));
    return code === -1 ? '' : stdout;
  };

  async function inNetstat(pid: number, address: string | null, port: number): Promise<boolean> {
    // Each family has its own table. A null address needs both, and the search stops at the first
    // match.
    const families = address === null ? ['TCP', 'TCPv6'] : [address.includes(':') ? 'TCPv6' : 'TCP'];
    for (const family of families) {
      const lines = (await outputOf(netstat, ['-ano', '-p', family])).split(/\r?\n/);
      const isOwn = lines.some((line) => {
        const [, local = '', , state, owner] = line.trim().split(/\s+/);
        const isThere = address === null ? local.endsWith(`:${port}`) : local === `${written(address)}:${port}`;
        return isThere && state === 'LISTENING' && owner === String(pid);
      });
      if (isOwn) return true;
    }
    return false;
  }

  return async (pid, address, port) => {
    // Checked before anything is put into arguments. A missing, zero or negative pid owns nothing.
    if (!Number.isSafeInteger(pid) || pid === undefined || pid <= 0 || !isTunnelPort(port)) return false;
    if (platform === 'win32') return inNetstat(pid, address, port);
    if (lsof === undefined) return false;
    const selector = address === null ? `-iTCP:${port}` : `-iTCP@${written(address)}:${port}`;
    // `-a` joins the conditions; without it lsof would list whatever meets any one of them. `-nP`
    // keeps addresses and ports as numbers, and `-Fp` prints each process as a line of "p" and its
    // pid.
    const listed = await outputOf(lsof, ['-nP', '-a', '-p', String(pid), selector, '-sTCP:LISTEN', '-Fp']);
    // Whole lines are compared, so pid 123 is not found in "p1234".
    return listed.split('\n').includes(`p${pid}`);
  };
}
