/** Uses the lexicon, from its activation and from commands. The status bar shows what came of each. */
import { plugin } from '../client.ts';

export const activate = plugin(async ({ init, call, command, services }) => {
  const shown = new Set<string>();

  // Turns any outcome into text: Promise.try also catches a synchronous throw, and a failure shows
  // its code, or its message where it has none. A failing piece of work therefore does not reject
  // this call.
  async function show(item: string, work: () => unknown): Promise<void> {
    const text = await Promise.try(work).then(
      (answer) => JSON.stringify(answer),
      (error: { code?: string; message: string }) => `failed: ${error.code ?? error.message}`,
    );
    // For a plugin "sample.reader", the item "add" gives a line that begins with "reader add: ".
    const line = `${init.plugin.id.replace('sample.', '')} ${item}: ${text}`;
    if (shown.has(item)) await call('ui.updateStatusBarItem', item, line);
    else await call('ui.addStatusBarItem', item, { text: line });
    shown.add(item);
  }

  let timed = 0;
  /** How often it has timed something, and the milliseconds that each of 25 took: the host counts calls by the minute. */
  async function time(work: () => Promise<unknown>): Promise<readonly [number, number]> {
    const start = performance.now();
    for (let done = 0; done < 25; done += 1) await work();
    // The counter rises with each run, so the text changes even when the average stays the same.
    // The calls run one after another: 50 ms in total gives 2.
    return [++timed, (performance.now() - start) / 25];
  }

  services.on('words', 'looked-up', (word) => show('heard', () => word));

  let entry: unknown;
  const commands: Readonly<Record<string, () => unknown>> = {
    define: () => services.call('words', 'define', { word: 'ebb' }),
    async entry() {
      // The handle is opened once and kept for later reads. If opening fails, nothing is stored
      // and the next command tries again.
      entry ??= (await services.call('words', 'open', { word: 'flood' })).entry;
      return services.call('words', 'read', { entry });
    },
    wait: () => services.call('words', 'wait', null),
    async add() {
      const control = { idempotencyKey: 'once' };
      // Two calls at once share one idempotency key and a third goes without it, so the three
      // answers show side by side how the key matters.
      const twice = [1, 2].map(() => services.call('words', 'add', { word: 'neap' }, control));
      return [...(await Promise.all(twice)), await services.call('words', 'add', { word: 'neap' })];
    },
    stamp: () => services.call('words', 'stamp', null),
    calls: () => time(() => services.call('words', 'add', { word: 'neap' })),
    questions: () => time(() => call('services.status', 'words', 1)),
    unknown: () => services.call('words', 'define', { word: 'dune' }),
    everyone: async () => {
      // The bindings and the revision come from the same reading, so each call names the selection
      // in which its binding was found.
      const { bindings, selectionRevision } = services.known.get('everyone');
      return Promise.all(
        bindings.map((binding: string) => services.call('everyone', 'define', 'ebb', { binding, selectionRevision })),
      );
    },
  };
  for (const id of init.commands) {
    const name = id.replace('reader.', '');
    // The person's own click pays, so the call belongs to the command.
    command(id, ({ call: inCommand }) =>
      show(name, name === 'stamp' ? () => inCommand('services.call', 'words', 1, 'stamp', [null]) : commands[name]!),
    );
  }
  // Runs after the listener for "looked-up" is registered, so an event from these calls can be
  // heard. Activation waits for both.
  await show('activated', () => services.call('words', 'define', { word: 'ebb' }));
  await show('unknown', commands['unknown']!);
});
