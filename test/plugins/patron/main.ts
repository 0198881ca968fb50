/** Uses services in every way that a manifest can ask for them. The status bar shows what came of it. */
import { plugin } from '../client.ts';

export const activate = plugin(({ init, call, command, services }) => {
  // Remembers which items the status bar already has, so that show adds an item once and updates
  // it from then on.
  const shown = new Set<string>();
  // Never rejects for failed work: a failure becomes text, with the error's code if it has one and
  // otherwise its message.
  const said = (work: unknown): Promise<string> =>
    Promise.resolve(work).then(
      (answer) => JSON.stringify(answer),
      (error: { code?: string; message: string }) => `failed: ${error.code ?? error.message}`,
    );
  async function show(item: string, work: unknown): Promise<void> {
    const text = `${item} ${init.plugin.version}: ${await said(work)}`;
    await (shown.has(item) ? call('ui.updateStatusBarItem', item, text) : call('ui.addStatusBarItem', item, { text }));
    // Noted only after the call succeeded, so an item that could not be added is added again next
    // time.
    shown.add(item);
  }

  command('patron.choose', () => show('chosen', services.call('chosen', 'define', 'ebb')));
  command('patron.everyone', () => {
    // The bindings and the revision come from one reading, and each call names both. One failing
    // provider makes the whole item show a failure, because Promise.all rejects.
    const { bindings, selectionRevision } = services.known.get('every');
    const answers = bindings.map((binding: string) =>
      services.call('every', 'define', 'ebb', { binding, selectionRevision }),
    );
    return show('everyone', Promise.all(answers));
  });
  command('patron.lend', async ({ call: inCommand }) => {
    const [root] = await inCommand('workspace.roots');
    const snapshot = await inCommand('resource.snapshot', root, 'a.txt');
    const stream = await inCommand('resource.openStream', snapshot);
    const { document } = await inCommand('editor.activeDocument');
    await show('lent', inCommand('services.call', 'archive', 1, 'study', [{ root, stream, document }]));
  });
  // The same call is made twice with the command's own call, then once with the plugin's call from
  // a timer that the command does not wait for.
  command('patron.stamp', async ({ call: inCommand }) => {
    const stamp = ['services.call', 'words', 1, 'stamp', [null]] as const;
    await show('clicked', inCommand(...stamp));
    await show('again', inCommand(...stamp));
    setTimeout(() => void show('timed', call(...stamp)), 50);
  });
});
