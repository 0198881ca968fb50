/** Commands that work, fail, never answer and crash. */
import { plugin } from '../client.ts';

export const activate = plugin(({ command, computePort, loadFeature, log, translate }) => {
  command('commands.greet', async ({ call }) => {
    log(translate('greeting'));
    await call('ui.notify', translate('greeting'));
    return translate('greeting');
  });

  // The port is asked for once the start has answered, and the worker is stopped only after its
  // sum is in: 1, 2 and 39 give 42.
  command('commands.sum', async ({ call }) => {
    await call('compute.start', 'sum');
    const port = await computePort('sum');
    const { data: sum } = await new Promise<MessageEvent<number>>((resolve) => {
      // Listens before it posts, so that the answer can't come unheard.
      port.onmessage = resolve;
      port.postMessage([1, 2, 39]);
    });
    await call('compute.stop', 'sum');
    log(`The sum is ${sum}`);
    return sum;
  });

  command('commands.feature', async () => (await loadFeature('shout')).shout(translate('greeting')));

  command('commands.fail', () => {
    throw new Error('The sample fails on purpose');
  });

  command('commands.hang', () => new Promise(() => {}));

  command('commands.crash', () => {
    // The command has returned by the time the timer throws, so no caller's catch gets this error.
    setTimeout(() => {
      throw new Error('The sample crashes on purpose');
    });
  });
});
