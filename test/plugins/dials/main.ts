/** Tells what its settings are, and when one changes. */
import { plugin } from '../client.ts';

export const activate = plugin(({ command, on }) => {
  const heard: string[] = [];
  // Turning the level would be kept here as "level=8", and the next dials.read lists it after the
  // values.
  on('setting-changed', ({ key, value }) => void heard.push(`${key}=${value}`));

  command('dials.read', async ({ call }) => {
    // The values come back in the order of the keys, whichever call is answered first.
    const values = await Promise.all(['label', 'level', 'lit'].map((key) => call('settings.get', key)));
    await call('ui.notify', `Dials: ${values.join(', ')}; heard: ${heard.join(', ') || 'nothing'}`);
  });

  command('dials.turn', ({ call }) => call('settings.set', 'level', 8));
});
