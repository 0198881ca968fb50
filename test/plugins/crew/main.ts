/** Says in the status bar that it runs, and which commands it ran. Its id tells it how to misbehave. */
import { plugin } from '../client.ts';

let name = '';

export function deactivate(): void {
  if (name === 'spinner') for (;;);
}

export const activate = plugin(async ({ init, call, command }) => {
  name = init.plugin.id.replace('sample.', '');
  if (name === 'thrower') throw new Error('The thrower throws');
  if (name === 'sleeper') await new Promise(() => undefined);
  await call('ui.addStatusBarItem', 'state', { text: `${name} runs` });
  for (const id of init.commands) command(id, () => call('ui.updateStatusBarItem', 'state', `${name} ran ${id}`));
});
