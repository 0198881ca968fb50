/*
 * Simulates a running terminal that a test drives by hand: what it writes or exits with reaches
 * the handle's subscribers synchronously. Exit and stop share one snapshot, which leaves `running`
 * at most once.
 */
import type { RunHandle, RunHandleSnapshot } from './run-handle.ts';

/** A terminal whose program does what the test says. It runs from the beginning. */
export function fakeRunHandle() {
  const onChange = new Set<(snapshot: RunHandleSnapshot) => void>();
  const onOutput = new Set<(text: string) => void>();
  let snapshot: RunHandleSnapshot = { state: 'running', exitCode: null };
  // The first end wins: after `exit(0)`, `stop()` resolves to the snapshot with code 0 and tells
  // nobody again. The snapshot is stored before the listeners run, so one that reads it sees the
  // end.
  const end = (next: RunHandleSnapshot): RunHandleSnapshot => {
    if (snapshot.state !== 'running') return snapshot;
    snapshot = next;
    for (const listener of onChange) listener(next);
    return next;
  };
  const eventOf =
    <Listener>(listeners: Set<Listener>) =>
    (listener: Listener) => {
      listeners.add(listener);
      return { dispose: () => void listeners.delete(listener) };
    };
  const handle: RunHandle = {
    snapshot: () => snapshot,
    onDidChange: eventOf(onChange),
    onDidOutput: eventOf(onOutput),
    reveal: () => true,
    stop: async () => end({ state: 'exited', exitCode: 129, reason: 'stopped' }),
    release: () => [onChange, onOutput].forEach((listeners) => listeners.clear()),
  };
  return {
    handle,
    exit: (exitCode: number) => void end({ state: 'exited', exitCode }),
    write: (text: string) => onOutput.forEach((listener) => listener(text)),
  };
}

export type FakeRunHandle = ReturnType<typeof fakeRunHandle>;
