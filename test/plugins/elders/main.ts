/** Knows of a project what its team does: who owns a symbol, what was decided and reviewed, and earlier failures. */
import { plugin } from '../client.ts';

const SAID = [
  { id: 'owner', revision: '1', title: 'Ada', text: 'Ask her about wax.', kind: 'owner', value: 80 },
  { id: 'review', revision: '1', title: 'Too much wax', text: 'Half of it would do.', kind: 'review' },
  { id: 'decision', revision: '1', title: 'Letters are sealed', text: 'Since the flood.', kind: 'decision' },
];

export const activate = plugin(async ({ services }) => {
  await services.provide('symbol-knowledge', 1, {
    lookup: ({ symbol }) => (symbol === 'seal' ? SAID : []),
  });
  await services.provide('knowledge', 1, {
    recall: ({ signature }) => [
      { id: 'ebb', revision: '1', title: 'No water at ebb', cause: signature.slice(0, 100), fix: 'Wait for the flood' },
    ],
    capture: ({ cause, fix }) => ({ id: 'new', revision: '1', title: 'Kept', cause, fix }),
  });
});
