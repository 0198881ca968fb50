import { LOOPBACK } from './loopback.ts';

/** Answers what the Node program says whose inspector listens there, or undefined when there is none. */
export async function askNodeInspector(
  port: number,
  request: { readonly method: string; readonly params?: object },
  signal: AbortSignal,
): Promise<unknown> {
  const inspector = `${LOOPBACK}:${port}`;
  try {
    const answer = await fetch(`http://${inspector}/json/list`, { signal });
    const [program] = (await answer.json()) as { readonly id?: unknown }[];
    if (typeof program?.id !== 'string') return undefined;
    return await ask(new WebSocket(`ws://${inspector}/${encodeURIComponent(program.id)}`), request, signal);
  } catch {
    // It has ended, or whoever asked has, or it is no Node program.
    return undefined;
  }
}

async function ask(socket: WebSocket, request: object, signal: AbortSignal): Promise<unknown> {
  let answer: unknown;
  const closed = Promise.withResolvers<void>();
  const end = (): void => {
    socket.close();
    // Whoever says nothing may not answer the close either.
    closed.resolve();
  };
  socket.addEventListener('close', () => closed.resolve());
  socket.addEventListener('open', () => socket.send(JSON.stringify({ id: 1, ...request })));
  socket.addEventListener('message', ({ data }) => {
    answer = data;
    socket.close();
  });
  signal.addEventListener('abort', end);
  await closed.promise;
  signal.removeEventListener('abort', end);
  return answer === undefined ? undefined : JSON.parse(String(answer));
}

/** Under this address the inspector of a program on this machine is found. */
const ADDRESS = /^ws:\/\/127\.0\.0\.1:\d{1,5}\/[\da-f-]{36}$/;

/**
 * Keeps a Node program that has run to its end, or throws, until `ending` settles: debuggers can still ask it until
 * then. Answers how to let go of it, or undefined when it can't be held.
 */
export async function holdNodeEnd(address: string, ending: () => Promise<void>): Promise<(() => void) | undefined> {
  if (!ADDRESS.test(address)) return undefined;
  const socket = new WebSocket(address);
  const isOpen = await new Promise<boolean>((resolve) => {
    socket.addEventListener('open', () => resolve(true));
    socket.addEventListener('close', () => resolve(false));
  });
  if (!isOpen) return undefined;
  const letGo = (): void => socket.close();
  socket.addEventListener('message', ({ data }) => {
    if (String(data).includes('"NodeRuntime.waitingForDisconnect"')) void ending().finally(letGo);
  });
  socket.send(
    JSON.stringify({ id: 1, method: 'NodeRuntime.notifyWhenWaitingForDisconnect', params: { enabled: true } }),
  );
  return letGo;
}
