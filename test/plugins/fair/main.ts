/** Contributes something of every kind. */
import { plugin } from '../client.ts';

export const activate = plugin(({ command, call, translate }) =>
  command('fair.open', () => call('ui.updateStatusBarItem', 'gate', translate('open'))),
);
