/*
 * Runs the plugin editor bridge and its neighbours against a real editor, with the workbench side
 * replaced by small fakes. Most editor tests start from `bridgeTo`, act through the bridge or the
 * view, and then read the document, the rendered lines or the log of posted messages. Time moves
 * only when a test advances the fake clock, while drawing is polled because lists reach a view in
 * a later microtask. The remaining tests drive the text writes, the document sync and the problems
 * bridge through callbacks of their own.
 */
import { CompletionContext } from '@codemirror/autocomplete';
import { expect, test } from 'vitest';
import type { PluginDecoration } from '#contracts/plugin-api/workers/argument-primitives/editor.ts';
import { PLUGIN_WORKER_EDITOR_LIMITS } from '#contracts/plugin-api/workers/limits.ts';
import { isPluginWorkerHostMessage } from '#contracts/plugin-api/workers/messages/table.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { createTestClock } from '#core/shared/lifecycle/testing/clock.ts';
import { fileTab } from '../../application/tabs/file-tabs.ts';
import { openTestEditor } from '../../workbench/editor/testing.ts';
import { Text, type Extension } from '@codemirror/state';
import { PluginEditorDocumentSync } from './document-sync.ts';
import { WorkerEditorBridge } from './editor-bridge.ts';
import { boundPluginDiagnostics, WorkerProblemsBridge } from './problems-bridge.ts';
import { persistPluginTextWrite } from './text-writes.ts';
import { writeTargetOf } from './write-target.ts';

/**
 * Opens an editor on `doc` and wires a bridge to it. `posted` is the log of what the plugin would
 * receive, and `extensions` holds what is registered at the moment, so its size shows whether
 * anything was left behind.
 */
function bridgeTo(doc: string, filePath = '/p/a.txt') {
  const editor = openTestEditor({ doc, fileName: filePath });
  const tab = fileTab(filePath);
  const target = writeTargetOf(tab, editor, async () => true);
  const extensions = new Set<Extension>();
  const posted: Record<string, unknown>[] = [];
  const clock = createTestClock();
  // The editor takes the whole set at once, so it is handed over again after each registration and
  // each disposal.
  const refresh = (): void => editor.setPluginExtensions([...extensions]);
  const bridge = new WorkerEditorBridge({
    pluginId: 'a',
    platform: 'linux',
    clock,
    previewRules: [],
    post: (message) => void posted.push(message),
    beginGesture: () => undefined,
    mintPaste: async () => [],
    // Logged among the messages, so that a test can count successes by filtering on the type.
    onWorkSucceeded: () => void posted.push({ type: 'worked' }),
    internals: {
      // The path is ignored: every lookup ends at the one open editor.
      writeTarget: () => target,
      bindMarkdownPreviewAnchor: () => undefined,
      registerEditorExtension(_id, factory) {
        const extension = factory({ tabId: tab.id, filePath }) ?? [];
        extensions.add(extension);
        refresh();
        return { dispose: () => (extensions.delete(extension), refresh()) };
      },
    },
  });
  return { bridge, view: editor.view, tab, target, extensions, posted, clock };
}

const label = (from: number, to: number): PluginDecoration => ({ from, to, kind: 'label', text: 'L' });
const hide = (from: number, to: number): PluginDecoration => ({ from, to, kind: 'hide' });

// In 'abcd\n01234' the second line starts at offset 5 and the text ends at 10. In the first case
// hide(5, 9) starts before label(6, 8), so the label is dropped, 0123 vanishes and label(9, 10)
// replaces the 4. In the second, the label at 7 is inserted, while the one at 50 lands at the end
// of the text. In the third, label(3, 6) crosses the break at 4 and is not drawn. In the last, the
// caret is at 0, so the first line stays as written.
test.each([
  ['overlaps go to the earliest', [label(6, 8), hide(5, 9), label(9, 10)], 'abcd|L'],
  ['empty and outlying ranges', [hide(6, 6), label(7, 7), hide(50, 60), label(50, 60)], 'abcd|01L234L'],
  ['a range over a line break', [hide(8, 12), label(3, 6)], 'abcd|012'],
  ["the caret's line", [hide(0, 2), hide(5, 7)], 'abcd|234'],
])('decorations: %s; an edit takes them away', async (_name, list, shown) => {
  const { bridge, view } = bridgeTo('abcd\n01234');
  const lines = (): string => Array.from(view.contentDOM.children, (line) => line.textContent).join('|');
  bridge.registerDecorations({ id: 's', revealOnCaret: true });
  bridge.decorations.get('s').publish('/p/a.txt', list);
  await expect.poll(lines).toBe(shown);
  // The insertion is outside most of the ranges, yet the whole set has to go: both lines must read
  // as plain text at once.
  view.dispatch({ changes: { from: 0, insert: '!' } });
  expect(lines()).toBe('!abcd|01234');
});

test('gutter marks stay with their lines', async () => {
  const { bridge, view } = bridgeTo('one\ntwo');
  bridge.registerGutter({ id: 'g' });
  const marked = (): string[] =>
    Array.from(view.dom.querySelectorAll('.mark'), (mark) => {
      // The middle of the mark is turned into a height within the document, and that into a line.
      // This checks where the mark is really drawn and not what the field holds.
      const { top, height } = mark.getBoundingClientRect();
      return view.state.doc.lineAt(view.lineBlockAtHeight(top + height / 2 - view.documentTop).from).text;
    });
  bridge.gutters.get('g').publish('/p/a.txt', [{ from: 2, to: 2, class: 'mark', text: 'M' }]);
  await expect.poll(marked).toEqual(['two']);
  view.dispatch({ changes: { from: 0, insert: 'new\n' } });
  await expect.poll(marked).toEqual(['two']);
});

// The emoji takes two UTF-16 units, at offsets 1 and 2, so offset 2 lies inside it. Both the caret
// and the insertion fall back to 1.
test('no caret or edit of a plugin cuts a character in two', () => {
  const { view, target } = bridgeTo('a😀b');
  target.select(2, 2);
  expect(view.state.selection.main.head).toBe(1);
  target.replaceRange(2, 2, '!');
  expect(view.state.doc.toString()).toBe('a!😀b');
});

test('an answer that comes late or lies past the caret is dropped, and the end leaves nothing', async () => {
  const { bridge, view, clock, extensions, posted } = bridgeTo('hello world');
  const { questions } = bridge;
  const complete = () => questions.completeWorkbench('/p/a.txt', new CompletionContext(view.state, 5, true));
  const [outlying, late] = [complete(), complete()];
  // The first question gets an answer that starts at 50, past the caret at 5, and so resolves to
  // null. The second gets none and has to end as null by itself once the clock has moved on a
  // minute.
  questions.completions.settle('workbench-complete:1', { from: 50, options: [{ label: 'x' }] });
  await clock.advance(60_000);
  expect([await outlying, await late]).toEqual([null, null]);

  bridge.watchCaret(true);
  bridge.watchRevisions();
  bridge.registerGutter({ id: 'g' });
  expect(() => bridge.registerGutter({ id: 'g' })).toThrow('Gutter g is already registered');
  view.dispatch({ selection: { anchor: 8 } });
  // The text has 11 characters. Replacing 0 to 1 succeeds, whereas a range that runs backwards and
  // one that ends at 12 are refused and leave the text alone.
  expect([
    bridge.replaceRangeAt('', 0, 1, 'H'),
    bridge.replaceRangeAt('', 3, 2, ''),
    bridge.replaceRangeAt('', 0, 12, ''),
  ]).toEqual([true, false, false]);
  // One edit gives revision 1, and the caret move plus that edit give selection revision 2. The
  // caret stays at 8 because 'H' is as long as what it replaced.
  expect([
    view.state.selection.main.head,
    bridge.revisionOf('/p/a.txt'),
    bridge.selectionRevisionOf('/p/a.txt'),
  ]).toEqual([8, 1, 2]);
  // The edit posts no caret message, so the one for the move to 8 is all there is.
  expect(posted.filter(({ type }) => type === 'editor-caret')).toMatchObject([{ cursor: { line: 0, col: 8 } }]);

  const answerWith = async (text: string): Promise<unknown> => {
    const asking = questions.hoverWorkbench('/p/a.txt', 0);
    // The question is posted synchronously, so the last message carries the id under which the
    // answer must be settled.
    questions.hovers.settle(posted.at(-1)!['requestId'] as string, { from: 0, to: 1, text });
    return (await asking)?.text;
  };
  expect([await answerWith(''), await answerWith('A number')]).toEqual([undefined, 'A number']);
  // The empty hover and the two dropped completions do not count as work that succeeded, but the
  // hover with text does.
  expect(posted.filter(({ type }) => type === 'worked')).toHaveLength(1);
  // Left open on purpose: disposal has to resolve it to null and also remove its timer.
  const hover = questions.hoverWorkbench('/p/a.txt', 0);
  bridge.dispose();
  expect([await hover, extensions.size, clock.pendingTimers, bridge.capacityHolds()]).toEqual([null, 0, 0, []]);
});

test.each([
  ['/p/a.txt', 1],
  ['/p/.env', 0],
])('typing in %s asks for %i inline completions', async (path, count) => {
  const { bridge, view, clock, posted } = bridgeTo('', path);
  bridge.watchCompletions(true, {});
  // Two keystrokes arrive within the pause, so 'ab' leads to one question. The .env path is
  // excluded and posts nothing, even after a second.
  for (const insert of 'ab') view.dispatch(view.state.replaceSelection(insert), { userEvent: 'input.type' });
  await clock.advance(1000);
  expect(posted).toHaveLength(count);
});

// The last column is the editor's text after the write. A refused write leaves 'a\nb', while a
// failed save rejects although the new text is already in the editor. Content that differs from
// the unsaved text only in line endings is no conflict.
test.each([
  ['may not write the path', { denied: true }, 'denied', 'a\nb'],
  ['meets unsaved edits', { dirty: true }, t('pluginWrite.dirtyConflict', { title: 'a.txt' }), 'a\nb'],
  [
    'meets edits in an editor that opened meanwhile',
    { dirty: true, late: true },
    t('pluginWrite.changedAfterDiskWrite', { title: 'a.txt' }),
    'a\nb',
  ],
  ['has the unsaved lines with other endings', { dirty: true, content: 'a\r\nb' }, null, 'a\nb'],
  ['is not saved', { saves: false }, t('pluginWrite.changedDuringSave', { title: 'a.txt' }), 'c\nd'],
])("a plugin's write that %s", async (_name, given, failure, text) => {
  // The defaults describe a write that succeeds, and each case overrides just what it is about.
  const { denied, dirty, late, saves, content } = {
    denied: false,
    dirty: false,
    late: false,
    saves: true,
    content: 'c\r\nd',
    ...given,
  };
  const { tab, target } = bridgeTo('a\nb');
  tab.dirty = dirty;
  target.save = async () => saves;
  const write = persistPluginTextWrite('/p/a.txt', content, {
    assertWritable: () => (denied ? Promise.reject(new Error('denied')) : Promise.resolve()),
    // Null means that no editor is open, which sends the write to the closed file. The target then
    // turns up in `resolveAfterClosedWrite`, with unsaved edits in it.
    resolve: () => (late ? null : target),
    writeClosedFile: async () => undefined,
    resolveAfterClosedWrite: async () => target,
  });
  await (failure ? expect(write).rejects.toThrow(failure) : write);
  expect(target.getText()).toBe(text);
});

test("a plugin's copy follows edits anywhere in a document that grows past the limit", () => {
  const { documentLength } = PLUGIN_WORKER_EDITOR_LIMITS;
  // Starts 40 characters below the limit. The steps insert about 200 characters and remove about
  // 100, so the text crosses the limit partway through the loop.
  let text = 'ab'.repeat(documentLength / 2 - 20);
  let [copy, wholeTexts] = ['', 0];
  const sync = new PluginEditorDocumentSync({
    current: () => true,
    identity: () => 'tab',
    read: () => Text.of([text]),
    subscribe: () => ({ dispose: () => undefined }),
    post(message) {
      expect(isPluginWorkerHostMessage({ protocol: 3, ...message })).toBe(true);
      const sent = message as { text?: string; from?: number; to?: number; insert?: string; type: string };
      // Plays the plugin's side: a message with `text` replaces the copy, and any other splices
      // `insert` in place of `from` to `to`.
      copy = sent.text ?? copy.slice(0, sent.from) + sent.insert + copy.slice(sent.to);
      if (sent.text !== undefined) wholeTexts++;
    },
  });
  sync.accept({ kind: 'editorDoc', revision: 2, entries: [{ id: 'a' }] } as never);
  // An older revision that arrives late must be ignored. If its empty list took effect, the copy
  // would stop following the text.
  sync.accept({ kind: 'editorDoc', revision: 1, entries: [] } as never);
  for (let step = 1; step <= 100; step++) {
    const at = (step * 104_729) % text.length;
    text = text.slice(0, at) + 'abab'.slice(0, step % 5) + text.slice(at + (step % 3));
    sync.publish(Text.of([text]));
    expect(copy === text.slice(0, documentLength)).toBe(true);
  }
  // The one whole text is the first; everything afterwards came as a range.
  expect(wholeTexts).toBe(1);

  // Unlike the repeated 'ab', this text doesn't look the same when shifted. Both edits are at its
  // very start and move everything behind them, and they still have to travel as ranges.
  text = Array.from({ length: 60_000 }, (_, index) => index).join(' ');
  sync.publish(Text.of([text]));
  wholeTexts = 0;
  for (const typed of [`xy${text}`, text.slice(1)]) {
    sync.publish(Text.of([typed]));
    expect([copy === typed.slice(0, documentLength), wholeTexts]).toEqual([true, 0]);
  }
});

test("problems get their shape and their plugin's name, and go with it", () => {
  const range = { start: { line: 3, character: 8 }, end: { line: 4, character: 0 } };
  const backwards = { start: { line: 2.7, character: 5 }, end: { line: 1, character: 1 } };
  expect(
    boundPluginDiagnostics('a', [
      { range, severity: 9, source: 'b', code: {} },
      { range: backwards, code: 42 },
    ]),
  ).toEqual([
    { range, severity: 1, source: 'a', message: '' },
    {
      range: { start: { line: 2, character: 5 }, end: { line: 2, character: 5 } },
      severity: 1,
      code: 42,
      source: 'a',
      message: '',
    },
  ]);
  const published: string[] = [];
  const bridge = new WorkerProblemsBridge({
    pluginId: 'a',
    publish: (_id, path, list) => published.push(path + list.length),
  });
  for (const [path, list] of [
    ['/a', [{}]],
    ['/b', [{}]],
    ['/b', []],
  ] as const)
    bridge.write(path, list);
  // Path '/b' was already emptied by its last write, so disposal clears '/a' alone.
  bridge.dispose();
  expect(published).toEqual(['/a1', '/b1', '/b0', '/a0']);
});
