/*
 * Checks that a description is given only when its message has a value for each gap.
 */
import { expect, test } from 'vitest';
import { describeTunnelRoute } from './route-description.ts';

const described = (vars: object) => {
  const texts = { title: 'dialogs.tunnelConfirmTitle', message: 'dialogs.tunnelLocalMessage', detail: [] };
  return describeTunnelRoute({ description: { ...texts, vars } }).message;
};

test('a question that would not say where the tunnel leads is never asked', () => {
  // The value of `server` looks like a gap itself, yet it is shown as written and not filled a
  // second time.
  expect(described({ remote: 'box:22', server: '{{remote}}' })).toMatch(/box:22 .* \{\{remote\}\}/);
  // `remote` is missing, so there is no text at all rather than one with a hole.
  expect(() => described({ server: 'me@box' })).toThrow('tunnel_failed');
});
