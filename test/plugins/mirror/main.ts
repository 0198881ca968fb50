/** Follows the active document, its caret and its revisions, and does nothing with them. */
import { plugin } from '../client.ts';

export const activate = plugin(async ({ call, on, send }) => {
  on('editor-doc', () => undefined);
  on('editor-caret', () => undefined);
  on('editor-active', async () => {
    if (await call('editor.activeDocument')) await call('ui.updateStatusBarItem', 'state', 'Mirroring');
  });
  await call('ui.addStatusBarItem', 'state', { text: '' });
  await call('editor.watchCaret', true);
  send({ type: 'subscription-control', kind: 'editorDoc', revision: 1, entries: [{ id: 'text' }] });
});
