/** The program that holds a tunnel open, with whatever it has started. */
import type { KillableChild } from '../../platform/process/process-tree.ts';
import { signalProcessGroup } from '../../platform/process/process-group.ts';
import { TUNNEL_SOCKET_TIMINGS as TIMINGS } from './limits.ts';
import { socketAccepts } from './sockets.ts';

type Signal = 'SIGTERM' | 'SIGKILL';

export interface EndingProgram extends KillableChild {
  on(event: 'exit' | 'error', listener: () => void): unknown;
}

export interface SupervisedTree {
  /** Absent when it could not be started. */
  readonly pid: number | undefined;
  readonly exited: Promise<void>;
  hasExited(): boolean;
  signal(name: Signal): void;
  /** Whether it has exited by then. */
  joined(ms: number): Promise<boolean>;
}

export type TunnelStopOutcome = 'closed' | 'closure-unknown';

/** Outside Windows the child must lead a process group of its own. */
export function superviseTree(
  child: EndingProgram,
  platform: NodeJS.Platform = process.platform,
  onExit: () => void = () => undefined,
): SupervisedTree {
  const { promise: exited, resolve } = Promise.withResolvers<void>();
  let hasExited = false;
  const exit = (): void => {
    if (hasExited) return;
    hasExited = true;
    onExit();
    resolve();
  };
  child.on('exit', exit);
  child.on('error', exit);
  return {
    get pid() {
      return child.pid;
    },
    exited,
    hasExited: () => hasExited,
    signal(name) {
      const { pid } = child;
      if (hasExited || pid === undefined) return;
      try {
        if (platform === 'win32') child.kill(name);
        else signalProcessGroup(pid, name);
      } catch {
        try {
          child.kill(name);
        } catch {
          // Whether it ends shows in the time that it gets.
        }
      }
    },
    async joined(ms) {
      if (hasExited) return true;
      const { promise: late, resolve: elapse } = Promise.withResolvers<void>();
      const timer = setTimeout(elapse, ms);
      await Promise.race([exited, late]);
      clearTimeout(timer);
      return hasExited;
    },
  };
}

/** Politely, then by force. Whoever still answers on the probed port keeps the tunnel from counting as closed. */
export async function stopSupervisedTree(
  tree: SupervisedTree,
  probe?: { readonly address: string; readonly port: number },
): Promise<TunnelStopOutcome> {
  tree.signal('SIGTERM');
  if (!(await tree.joined(TIMINGS.stopGraceMs))) {
    tree.signal('SIGKILL');
    if (!(await tree.joined(TIMINGS.killGraceMs))) return 'closure-unknown';
  }
  if (!probe) return 'closed';
  return (await socketAccepts(probe.address, probe.port, TIMINGS.connectTimeoutMs)) ? 'closure-unknown' : 'closed';
}
