import { monitorEventLoopDelay } from 'node:perf_hooks';
import type { Clone } from '#contracts/shared/shell/index.ts';
import { startTestDesktop } from '#shell/testing/test-desktop.ts';
import { startBareSocket } from './support/bare-socket.ts';
import type { Bench } from './support/harness.ts';

const LARGE = 256 * 1024 * 1024;
/** As few as the harness takes: each lasts seconds. */
const PASSAGES = 7;

/** Defines, in the page, `requests`: how long each small request takes until `isOver` answers true. */
const SMALL_REQUESTS = `
  const requests = async (isOver) => {
    const times = [];
    do {
      const start = performance.now();
      await host.invoke('bench:small', times.length);
      times.push(performance.now() - start);
    } while (!isOver(times.length));
    times.sort((left, right) => left - right);
    return { middle: times[times.length >> 1], slow: times[Math.floor(times.length * 0.99)] };
  };
`;

/** A large text on its way, and what small requests and the host's loop feel of it. */
interface Passage {
  readonly duration: number;
  readonly middle: number;
  readonly slow: number;
  /** The longest time for which the host did nothing else. */
  readonly held: number;
}

/** Requests between page and host, alone and while a text of 256 MiB travels either way. */
const bench: Bench = async (compare) => {
  const bare = await startBareSocket();
  const application = await startTestDesktop();
  const { ipc } = application.desktop;
  const { run } = await application.open();
  let text: Clone;
  ipc.handle('bench:small', (_, value) => value);
  ipc.handle('bench:in', (_, given) => {
    text = given;
  });
  ipc.handle('bench:out', () => text);

  const passage = async (invocation: string): Promise<Passage> => {
    const loop = monitorEventLoopDelay({ resolution: 1 });
    loop.enable();
    const times = (await run(`${SMALL_REQUESTS}
      globalThis.large ??= 'x'.repeat(${LARGE});
      large.charCodeAt(0);
      let isOver = false;
      const small = requests(() => isOver);
      const start = performance.now();
      await host.invokeBulk(${invocation});
      const duration = performance.now() - start;
      isOver = true;
      return { duration, ...(await small) };
    `)) as unknown as Passage;
    loop.disable();
    return { ...times, held: loop.max / 1e6 };
  };

  try {
    await compare({
      name: 'a small request',
      run: async () => {
        const { middle } = (await run(`${SMALL_REQUESTS} return requests((count) => count >= 500)`)) as {
          middle: number;
        };
        return middle;
      },
      peer: { name: 'a bare WebSocket', run: () => bare.echo(500) },
      atMost: { value: 1 },
    });
    for (const [way, invocation, more] of [
      [
        'from page to host',
        `'bench:in', large`,
        {
          // It takes seconds, and as long for each part of the text.
          peer: { name: 'a bare WebSocket', run: async () => 8 * (await bare.send(LARGE / 8)) },
          atMost: { value: 3000 },
        },
      ],
      ['from host to page', `'bench:out'`, {}],
    ] as const) {
      const passages: Passage[] = [];
      await compare({
        name: `256 MiB ${way}`,
        run: async () => {
          const one = await passage(invocation);
          passages.push(one);
          return one.duration;
        },
        rounds: PASSAGES,
        ...more,
      });
      // The same passages, seen from those who share the way.
      const seen = (name: string, pick: (one: Passage) => number, value: number): Promise<unknown> => {
        let next = 0;
        const run = (): number => pick(passages[next++] as Passage);
        return compare({ name: `${name} meanwhile`, run, rounds: PASSAGES, atMost: { value } });
      };
      await seen('a small request', ({ middle }) => middle, 1);
      await seen('one small request in 100', ({ slow }) => slow, 10);
      await seen('the host’s loop held at most', ({ held }) => held, 20);
    }
  } finally {
    await application.end();
    await bare.end();
  }
};
export default bench;
