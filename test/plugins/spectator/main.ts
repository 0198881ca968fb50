/** Uses an object that another plugin has answered with: calls it, watches it, and lets it go. */
import { plugin } from '../client.ts';

export const activate = plugin(async ({ call, services }) => {
  const ask = (operation: string, args: readonly unknown[], control = {}) =>
    call('services.call', 'board', 2, operation, args, control);
  const { ref: apiHandle } = (await ask('open', []))['@builtinServiceApi'];
  const size = await ask('size', [], { apiHandle });
  const { promise: event, resolve } = Promise.withResolvers();
  const listener = { '@workerCallback': services.open(resolve).handle };
  const { dispose } = await ask('watch', [listener], { apiHandle });
  const text = `spectator saw ${size} ${await event}`;
  await call('services.closeHandle', dispose['@serviceHandle']);
  await call('services.closeHandle', apiHandle);
  await call('ui.addStatusBarItem', 'seen', { text });
});
