/** Makes the calls that are typed into its prompt, and shows their answers and the text that it mirrors. */
import { plugin } from '../client.ts';

export const activate = plugin(async ({ init, call: unasked, command, on, send }) => {
  // Spread into the report of each run, so an errand's effect on the active path and text can be
  // seen there.
  const seen = { path: null, mirror: '' };
  await unasked('ui.addStatusBarItem', 'state', { text: 'No errand yet' });

  on('editor-active', ({ path }) => void (seen.path = path));
  on('editor-doc', ({ text, from, to, insert }) => {
    seen.mirror = text ?? seen.mirror.slice(0, from) + insert + seen.mirror.slice(to);
  });
  // Bundled under another id, the sample doesn't ask for the text.
  if (init.plugin.id === 'sample.errands')
    send({ type: 'subscription-control', kind: 'editorDoc', revision: 1, entries: [{ id: 'text' }] });

  command('errands.run', async ({ call }) => {
    // Expects a list of calls, each with its method first, such as [["workspace.roots"]].
    const errands = JSON.parse(await call<string>('ui.prompt', 'Which errands?')) as [string, ...unknown[]][];
    const answers: unknown[] = [];
    // One after the other, so an errand can build on the previous one. A failed one leaves its
    // message in its place.
    for (const errand of errands) answers.push(await call(...errand).catch((error: Error) => error.message));
    await call('ui.confirm', 'Errands done', { details: JSON.stringify({ answers, ...seen }) });
  });
});
