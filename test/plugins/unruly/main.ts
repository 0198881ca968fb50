/** A plugin that gives its container reasons to end it. */
import { plugin } from '../client.ts';

export const activate = plugin(({ command, send }) => {
  command('unruly.greet', ({ call }) => call('ui.notify', 'Unruly is here'));

  command('unruly.eat', () => {
    const eaten: Uint8Array[] = [];
    const eating = setInterval(() => {
      if (eaten.push(new Uint8Array(64 * 2 ** 20).fill(1)) === 18) clearInterval(eating);
    }, 50);
    Object.assign(globalThis, { eaten });
  });

  command('unruly.spin', () => {
    setTimeout(() => {
      for (;;);
    }, 100);
  });

  command('unruly.garble', () => send({ type: 'activated', extra: true }));
});
