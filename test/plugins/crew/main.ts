/** Says in the status bar that it runs, and which commands it ran. Its id tells it how to misbehave. */
import { plugin } from '../client.ts';

export const activate = plugin(async ({ init, call, command, on }) => {
  const name = init.plugin.id.replace('sample.', '');
  if (name === 'thrower') throw new Error('The thrower throws');
  if (name === 'sleeper') await new Promise(() => undefined);
  await call('ui.addStatusBarItem', 'state', { text: `${name} runs` });
  if (name === 'spinner') on('deactivate', () => { for (;;); });
  for (const id of init.commands) command(id, () => call('ui.updateStatusBarItem', 'state', `${name} ran ${id}`));
});
