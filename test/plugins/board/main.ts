/** Answers with an object, as only the product's own services may. The status bar shows what became of it. */
import { plugin } from '../client.ts';

export const activate = plugin(async ({ call, send, services }) => {
  let log = 'board';
  await call('ui.addStatusBarItem', 'log', { text: log });
  const note = (event: string) => call('ui.updateStatusBarItem', 'log', (log += ` ${event}`));
  await services.provide('sample.board', 2, {
    open: () => ({ '@builtinServiceApi': services.open(() => note('closed')) }),
    size: () => 3,
    watch(listener) {
      const callbackId = listener['@hostCallback'];
      setTimeout(() => send({ type: 'service-callback', requestId: 'moved', callbackId, args: ['moved'] }), 50);
      return { dispose: { '@workerCallback': services.open(() => note('unwatched')).handle } };
    },
  });
});
