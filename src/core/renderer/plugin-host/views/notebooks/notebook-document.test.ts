/*
 * Checks how a `NotebookDocument` keeps cells and text together, against a file in memory and a
 * plugin whose answers the test releases by hand. Cells change through `edit`, the text through
 * `write`, and each call of `answer` settles the oldest conversion still waiting. The debounce
 * runs on a test clock, so between calls of `clock.advance` a conversion starts only where a test
 * calls `notebook.write`.
 */
import { expect, test } from 'vitest';
import type { PluginNotebookModel } from '#contracts/plugin-api/views/notebook-model.ts';
import { createTestClock } from '#core/shared/lifecycle/testing.ts';
import type { HandledDocument } from '../../../application/documents/handled-document.ts';
import { NotebookDocument } from './notebook-document.ts';

/** A notebook of one line a cell. Its plugin answers when `answer` is called. */
async function openNotebook(text: string) {
  const clock = createTestClock();
  const listeners = new Set<() => void>();
  const file = { text, revision: 1, dirty: false };
  // Changes from elsewhere and the notebook's own edits both pass here, so its own writes reach
  // its listener too.
  const write = (next: string): void => {
    Object.assign(file, { text: next, revision: file.revision + 1 });
    for (const listener of listeners) listener();
  };
  const document: HandledDocument = {
    snapshot: () => ({ ...file, conflict: false }),
    showSource: () => true,
    reloadFromDisk: async () => ({ reloaded: true }),
    // Applies the first edit alone, so a change of the text has to come out as one edit. A stale
    // revision is refused, as the notebook must edit the text it has just looked at.
    applyEdits(revision, [edit]) {
      if (revision !== file.revision) return { applied: false, reason: 'stale' };
      write(file.text.slice(0, edit!.from) + edit!.text + file.text.slice(edit!.to));
      return { applied: true, revision: file.revision };
    },
    onDidChange: (listener) => (listeners.add(listener), () => void listeners.delete(listener)),
  };
  const asked: { readonly model: PluginNotebookModel; readonly answer: PromiseWithResolvers<string | null> }[] = [];
  const shown: (readonly string[] | undefined)[] = [];
  const failures: unknown[] = [];
  const notebook = new NotebookDocument({
    clock,
    document,
    setDirty: (dirty) => (file.dirty = dirty),
    // A leading '!' stands for a text that is no notebook.
    deserialize: async (source) =>
      source.startsWith('!') ? null : { cells: source.split('\n').map((line) => ({ source: line })) },
    serialize(model) {
      const answer = Promise.withResolvers<string | null>();
      asked.push({ model, answer });
      return answer.promise;
    },
    changed: () => undefined,
    replaced: (model) => shown.push(model?.cells.map(({ source }) => source)),
    written: (failure) => failures.push(failure),
  });
  await notebook.read();
  const edit = (...lines: string[]): void => notebook.edit(lines.map((source) => ({ source })));
  // The model is the one handed over when the plugin was asked, so cells edited since then are
  // missing from this answer.
  const answer = (failure?: string): void => {
    const { model, answer: promise } = asked.shift()!;
    if (failure) promise.reject(new Error(failure));
    else promise.resolve(model.cells.map(({ source }) => source).join('\n'));
  };
  return { notebook, clock, file, write, edit, answer, asked, shown, failures };
}

test('what is typed while the plugin writes is written too, and a save waits for it', async () => {
  const { notebook, file, edit, answer, asked } = await openNotebook('a\nb');
  edit('a', 'b1');
  const saved = notebook.write();
  // The plugin already holds the cells with 'b1'. This second edit makes two edits against one
  // written, so `write` has to go round again.
  edit('a', 'b12');
  answer();
  // The second request comes only after the first answer has passed through several promises,
  // hence the polling.
  await expect.poll(() => asked.length).toBe(1);
  // Putting the text in clears the dirty mark, and the edit still waiting sets it again.
  expect(file).toMatchObject({ text: 'a\nb1', dirty: true });
  answer();
  await saved;
  expect([file.text, notebook.hasUnwritten]).toEqual(['a\nb12', false]);
});

test('cells follow a text that changes elsewhere, except under what is being typed', async () => {
  const { notebook, clock, file, write, edit, answer, shown } = await openNotebook('a');
  for (const text of ['a\nc', '!']) {
    write(text);
    await clock.advance(1000);
  }
  expect(shown).toEqual([['a', 'c'], undefined]);
  // The text is '!' now, so there is no model and the edit is dropped without being counted.
  edit('nowhere');
  expect(notebook.hasUnwritten).toBe(false);

  write('d');
  await clock.advance(1000);
  edit('d1');
  // The unwritten 'd1' wins over this text. The last wait lets the follow timer fire, which finds
  // the text the cells stand for and shows nothing: `shown` stays at the three earlier entries.
  write('from elsewhere');
  const written = notebook.write();
  answer();
  await written;
  await clock.advance(1000);
  expect([file.text, shown.length]).toEqual(['d1', 3]);
});

test('cells that the plugin can’t write stay unsaved, and the next change tries again', async () => {
  const { notebook, file, edit, answer, failures } = await openNotebook('a');
  edit('bad');
  const saved = notebook.write();
  answer('no such cell');
  await expect(saved).rejects.toThrow('no such cell');
  expect([file.text, file.dirty, notebook.hasFailed]).toEqual(['a', true, true]);
  edit('good');
  const again = notebook.write();
  answer();
  await again;
  // One entry is the error, the other the undefined that reports the later success.
  expect([file.text, notebook.hasFailed, failures.length]).toEqual(['good', false, 2]);
});

test('a save of cells that were mended while the plugin still refuses the earlier ones writes them', async () => {
  const { notebook, file, edit, answer, asked } = await openNotebook('a');
  edit('bad');
  const refused = notebook.write();
  edit('good');
  // This save joins the conversion under way, swallows its failure and then asks for the newer
  // cells, while the first save rejects.
  const saved = notebook.write();
  answer('no such cell');
  await expect(refused).rejects.toThrow('no such cell');
  await expect.poll(() => asked.length).toBe(1);
  answer();
  await saved;
  expect(file.text).toBe('good');
});
