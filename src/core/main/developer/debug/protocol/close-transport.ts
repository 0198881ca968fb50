/*
 * Ends a socket, an adapter process or both, and gathers what goes wrong in one list instead of
 * stopping at the first failure. The socket is destroyed first, then the child is asked to end and
 * killed, and then the socket's close is awaited. Each wait goes through a close barrier, which
 * the caller may have made earlier, so that a close that came before this call still counts.
 * Whatever was gathered is thrown at the end as a single AggregateError.
 */
import type { Socket } from 'node:net';
import { errorCode } from '../../../filesystem/file-errors.ts';
import { CloseBarrier, observeProcessClose } from '../../../language-services/protocol/closing.ts';
import { CLOSE_LAST_WAIT_MS } from '../../../language-services/protocol/limits.ts';
import { hasEnded } from '../../../platform/process/process-group.ts';
import { killSessionMembers } from '../../../platform/process/thread/process-session.ts';
import { killProcessTree } from '../../../platform/process/process-tree.ts';
import type { AdapterProcess } from '../../../language-services/plugins/debug-adapter.ts';

export interface OwnedDapResources {
  readonly socket?: Socket | undefined;
  readonly socketClose?: CloseBarrier | undefined;
  readonly child?: AdapterProcess | undefined;
  readonly childClose?: CloseBarrier | undefined;
}

type Attempt = (step: () => unknown) => Promise<void>;

/** Releases a socket, an adapter and all that it started, within bounded waits. Every step is tried, whatever failed. */
export async function closeDapTransport({ socket, socketClose, child, childClose }: OwnedDapResources): Promise<void> {
  const failures: unknown[] = [];
  // `Promise.try` turns a synchronous throw into a rejection as well, so the promise of an attempt
  // always fulfils and may be left unawaited.
  const attempt: Attempt = (step) =>
    Promise.try(step).then(undefined, (error: unknown) => void failures.push(error)) as Promise<void>;
  const collect = (error: Error): void => {
    const code = errorCode(error);
    // The other side went first, or never was there: what is to be closed is closed.
    const isGone = code === 'EPIPE' || code === 'ECONNRESET' || (code === 'ENOENT' && child?.pid === undefined);
    if (!isGone) failures.push(error);
  };
  const sources = [socket, child, child?.stdin, child?.stdout, child?.stderr].filter((source) => source !== undefined);
  const socketBarrier = socket && (socketClose ?? new CloseBarrier(socket, socket.closed));
  // An 'error' event without a listener would be thrown as an uncaught exception, so these stay on
  // until the last wait is over.
  for (const source of sources as Pick<AdapterProcess, 'on'>[]) source.on('error', collect);

  void attempt(() => socket?.destroy());
  if (child && !(await endChild(child, childClose ?? observeProcessClose(child), attempt))) {
    failures.push(new Error('Debug adapter did not close after bounded cleanup'));
  }
  if (socketBarrier && !(await socketBarrier.wait())) {
    void attempt(() => socket.destroy());
    if (!(await socketBarrier.wait(CLOSE_LAST_WAIT_MS))) failures.push(new Error('Debug adapter socket did not close'));
  }

  for (const source of sources as Pick<AdapterProcess, 'off'>[]) source.off('error', collect);
  if (failures.length > 0) throw new AggregateError(failures, 'Debug transport cleanup failed');
}

/** Answers whether it closed. */
async function endChild(child: AdapterProcess, barrier: CloseBarrier, attempt: Attempt): Promise<boolean> {
  // A child's 'close' event waits for its pipes, which a surviving grandchild can hold open.
  // Destroying this end lets the event come.
  const dropOutput = () => Promise.all([attempt(() => child.stdout.destroy()), attempt(() => child.stderr.destroy())]);
  void attempt(() => child.stdin.end());
  await dropOutput();
  if (!hasEnded(child)) await attempt(() => killProcessTree(child));

  let isClosed = await barrier.wait();
  if (!isClosed) {
    if (!hasEnded(child)) {
      await attempt(() => (process.platform === 'win32' ? child.kill('SIGKILL') : killProcessTree(child, 'SIGKILL')));
    }
    await dropOutput();
    isClosed = (await barrier.wait()) || (await barrier.wait(CLOSE_LAST_WAIT_MS));
  }
  // An adapter that died or hung has not ended its program.
  const { pid } = child;
  // This runs even when the child has closed.
  if (pid !== undefined && process.platform !== 'win32') {
    await attempt(() => killProcessTree(child, 'SIGKILL'));
    await attempt(() => killSessionMembers(pid));
  }
  return isClosed;
}
