/** Draws into the active file's editor, answers its questions and changes its text. It says what it hears in the status bar. */
import { plugin } from '../client.ts';

export const activate = plugin(async ({ call, command, on, send }) => {
  // Set by the latest editor-active message and used by the commands below, which therefore act on
  // the file that was active last.
  let path = '';
  let mirror = '';
  const say = (text: string) => call('ui.updateStatusBarItem', 'heard', text);
  // Both items are added before any handler is registered, since the handlers only update them.
  await call('ui.addStatusBarItem', 'heard', { text: 'Editor sample runs' });
  await call('ui.addStatusBarItem', 'mirror', { text: '' });

  on('editor-active', (message) => void (path = message.path));
  on('editor-doc', ({ text, from, to, insert }) => {
    // A message carries either the whole text or one change. With "abcdef", from 1, to 3 and
    // insert "X", the mirror becomes "aXdef".
    mirror = text ?? mirror.slice(0, from) + insert + mirror.slice(to);
    // Shows only the start of the text but the length of all of it, so that a wrong change further
    // down is noticed as well.
    return call('ui.updateStatusBarItem', 'mirror', `Mirror: ${mirror.slice(0, 12).trim()}|${mirror.length}`);
  });
  // Sent after the handler for editor-doc is in place, so that the first full text isn't missed.
  // Later changes can only be applied on top of that text.
  send({ type: 'subscription-control', kind: 'editorDoc', revision: 1, entries: [{ id: 'text' }] });

  // The message also comes with open unset, and then there is nothing to mark.
  on('gutter-view', async ({ path: shown, open }) => {
    if (!open) return;
    // Uses the id that registerGutter gets below, as the decorations use the 'labels' of
    // registerDecorations.
    await call('editor.setGutterMarkers', 'marks', shown, [{ from: 2, to: 2, text: '◆' }]);
    await call('editor.setDecorations', 'labels', shown, [
      { from: 7, to: 7, kind: 'label', text: '<i>tag</i>', data: { 'a-b': 'kept' } },
    ]);
    const range = { start: { line: 1, character: 0 }, end: { line: 1, character: 3 } };
    await call('problems.publish', shown, [{ range, message: 'Two is too many', severity: 2 }]);
  });
  on('gutter-action', ({ action, line }) => say(`Gutter ${action} ${line}`));
  // The data comes back with the click. Reading 'a-b' shows that a key with a hyphen survives the
  // way there and back.
  on('decoration-click', ({ data, from }) => say(`Label ${data['a-b']} ${from}`));
  on('editor-hover-workbench', ({ requestId }) =>
    call('editor.hoverResult', requestId, { from: 0, to: 3, text: 'A number' }),
  );
  // Starts one character before the cursor, so the typed letter is replaced as well: at position 5
  // the completion covers 4 to 5.
  on('editor-complete-workbench', ({ requestId, pos }) =>
    call('editor.completeResult', requestId, { from: pos - 1, options: [{ label: 'zebra', apply: 'zebra(|)' }] }),
  );
  on('editor-paste', ({ files }) => say(`Pasted ${files[0].mime} ${files[0].bytes}`));
  await call('editor.registerDecorations', { id: 'labels', clickable: true });
  await call('editor.registerGutter', { id: 'marks', keys: ['Foo-x', 'Alt-m'], spacer: { text: '◆' } });
  await call('editor.watchHover', true);
  await call('editor.watchCompletions', true);
  await call('editor.watchPaste', { types: ['image/*'] });

  // Replaces the first three characters of the active file with text that contains a Windows line
  // break.
  command('editor.replace', () => call('editor.replaceRangeAt', path, 0, 3, 'ONE\r\n1'));
  command('editor.shout', async () => {
    const { document } = await call('editor.activeDocument');
    const { selection, from, to } = await call('editor.selection', document);
    // The selection gives offsets, and the text between them is taken from the mirror. This holds
    // only while the mirror matches the active document.
    await call('editor.replaceSelection', selection, mirror.slice(from, to).toUpperCase());
  });
  command('editor.write', () =>
    call('fs.writeText', path, 'written\r\n').then(
      () => say('Write done'),
      (error: Error) => say(error.message),
    ),
  );
  command('editor.tabs', async () => {
    const { document } = await call('editor.activeDocument');
    const snapshot = await call('editor.snapshot', document);
    const { root } = await call('workspace.locate', path);
    // The revision of the layout is read first and handed to the reconciliation, which so refers
    // to the tabs as they were listed.
    const { layoutRevision } = await call('tabs.listDocuments', root);
    const spec = { openRelativePaths: ['b.txt'], activeRelativePath: 'b.txt' };
    const { opened, kept } = await call('tabs.reconcileDocuments', root, layoutRevision, spec);
    await say(`Opened ${opened}, kept ${kept}, sealed ${typeof snapshot.handle}`);
  });
  command('editor.inline', async () => {
    // Watches completions again, now in inline mode, and reports only after the host has answered.
    await call('editor.watchCompletions', true, { mode: 'inline' });
    await say('Inline');
  });
});
