import { LOOPBACK } from '../protocol/loopback.ts';

/** Lets a Node program go on that waits for a debugger at its start. One that runs, or has ended, takes no notice. */
export async function releaseWaitingNode(port: number, signal: AbortSignal): Promise<void> {
  const inspector = `${LOOPBACK}:${port}`;
  try {
    const answer = await fetch(`http://${inspector}/json/list`, { signal });
    const [program] = (await answer.json()) as { readonly id?: unknown }[];
    if (typeof program?.id !== 'string') return;
    await tell(new WebSocket(`ws://${inspector}/${encodeURIComponent(program.id)}`), signal);
  } catch {
    // It has ended, or the recording has.
  }
}

async function tell(socket: WebSocket, signal: AbortSignal): Promise<void> {
  const closed = new Promise((resolve) => socket.addEventListener('close', resolve));
  const close = (): void => socket.close();
  socket.addEventListener('open', () =>
    socket.send(JSON.stringify({ id: 1, method: 'Runtime.runIfWaitingForDebugger' })),
  );
  socket.addEventListener('message', close);
  signal.addEventListener('abort', close);
  await closed;
  signal.removeEventListener('abort', close);
}
