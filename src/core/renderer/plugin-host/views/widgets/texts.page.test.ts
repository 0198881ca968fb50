/*
 * Runs the text log and the resource text in a real browser page, since scrolling, heights and
 * what is painted decide the results. The log tests share a scripted stream: a test writes chunks,
 * the widget reads them by cursor, and the counts that it emits tell when it has caught up. What
 * the person would see is read from the element at a point of the screen, not from the document's
 * content.
 */
import type { PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import { EditorView } from '@codemirror/view';
import { expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { child } from '../host/testing.ts';
import { component, createWidgetHost, listen, texts } from './testing.ts';

const patience = { timeout: 20_000 };
const ref = { handle: 'a'.repeat(43), revision: 'b'.repeat(43) } as PluginRef;

async function openLog() {
  // One entry is one chunk and its index is the cursor; an Error entry makes the read at that
  // place fail.
  const pages: (string | Error)[] = [];
  let arrival = Promise.withResolvers<void>();
  const streams = {
    async read(_stream: PluginRef, cursor: number) {
      // Past the last chunk the text is empty and the cursor stays, so the next read asks for the
      // same place again.
      const text = pages[cursor] ?? '';
      if (text instanceof Error) throw text;
      return {
        text,
        cursor: cursor + Number(text !== ''),
        dropped: 0,
        droppedBytes: 0,
        state: 'open',
        failure: null,
      } as const;
    },
    // Resolves at once when a chunk is already there, and otherwise with the next write.
    wait: async (_stream: PluginRef, cursor: number) => cursor < pages.length || arrival.promise,
  };
  const classes = { line: 'line', match: 'match', cut: 'cut', ansiPrefix: 'ansi-' };
  const spec = { ref, timestamps: true, query: '', follow: true, lineCap: 20_000, classes };
  const draw = (changes: object = {}) =>
    component(1, 'text-log', { ...spec, labels: { cut: 'Cut', empty: 'Empty' }, ...changes });
  const view = await createWidgetHost({ streams }).mount(...child(1, 'div'), draw(), ...listen(1, 'text-log'));
  const log = view.surface.element(1);
  function write(...more: (string | Error)[]): void {
    // The chunks are stored before the waiting reader wakes, so it finds them. The fresh promise
    // then makes the following wait block again.
    pages.push(...more);
    arrival.resolve();
    arrival = Promise.withResolvers();
  }
  // The text painted at a height `y` below the log's top edge. A row that is in the DOM but
  // scrolled away does not count.
  const inSight = (y: number) => document.elementFromPoint(20, log.getBoundingClientRect().top + y)?.textContent;
  // Compares the newest event only, so polling passes over the counts in between.
  const counts = (logMatches: number, logLines: number) =>
    expect.poll(() => view.events().at(-1)?.data, patience).toEqual({ logMatches, logLines });
  const editor = EditorView.findFromDOM(log)!;
  return { view, log, editor, draw, write, inSight, counts };
}

/**
 * `to` is excluded: `lines(0, 2)` holds row 0 and row 1. The word `row` is wrapped in the terminal
 * code for red.
 */
function lines(from: number, to: number): string {
  return Array.from({ length: to - from }, (_, at) => `2026-01-01T00:00:00Z \x1b[31mrow\x1b[m ${from + at}\n`).join('');
}

test('a log follows its end until the person scrolls up, and keeps its cap', async () => {
  const { view, log, editor, draw, write, inSight, counts } = await openLog();
  expect(log.innerText.trim()).toBe('Empty');
  // 9000 + 10 + 490 rows, and `pending`, which comes in two chunks without a line end and still
  // counts as one line: 9501.
  write(lines(0, 9000), lines(9000, 9010), lines(9010, 9500), 'pen', 'ding');
  await counts(0, 9501);
  await expect.poll(() => inSight(290), patience).toBe('pending');
  expect(texts(log, '.line .ansi-fg-1')[0]).toBe('row');

  // Nobody scrolls before the frame that shows the last rows.
  for (const _ of [1, 2]) await new Promise(requestAnimationFrame);
  log.scrollTop = 0;
  // The leading line end completes `pending` and adds no line: 9501 + 5000 + 5 = 14,506.
  write(`\n${lines(0, 5000)}`, lines(0, 5));
  await counts(0, 14_506);
  // Still at the top, although rows arrived at the end.
  await expect.poll(() => inSight(10), patience).toMatch(/row 0$/);
  // A smaller cap also cuts what is already held: the last three rows remain, below a mark for the
  // cut.
  await view.apply(draw({ lineCap: 3 }));
  await counts(0, 3);
  expect([editor.state.doc.toString().replaceAll(/^\S+ /gm, ''), texts(log, '.cut')]).toEqual([
    'row 2\nrow 3\nrow 4\n',
    ['Cut'],
  ]);
});

test('a log still follows its end after it became smaller or was hidden', async () => {
  const { log, write, inSight, counts } = await openLog();
  write(lines(0, 500));
  await counts(0, 500);
  await expect.poll(() => inSight(270), patience).toMatch(/row 499$/);
  log.style.maxHeight = '150px';
  write(lines(500, 501));
  await expect.poll(() => inSight(120), patience).toMatch(/row 500$/);
  // The word of a scrolling comes after the next height.
  log.scrollTop = 0;
  // Up and back to the end in one go, then a new height before the browser reports the scrolling.
  // The log must not take that late report for a person leaving the end.
  log.scrollTop = log.scrollHeight;
  log.style.maxHeight = '100px';
  await expect.poll(() => inSight(70), patience).toMatch(/row 500$/);
  log.hidden = true;
  // Rows that arrive while the log has no layout still count, and the end must be in sight once it
  // is shown again.
  write(lines(501, 900));
  await counts(0, 900);
  log.hidden = false;
  await expect.poll(() => inSight(70), patience).toMatch(/row 899$/);
});

test('a log is searched in slices, steps through its matches, and keeps the caret without the timestamps', async () => {
  const { view, log, editor, draw, write, counts } = await openLog();
  write(lines(0, 12_000));
  await counts(0, 12_000);
  await expect.poll(() => log.ariaBusy, patience).toBe('false');
  // One before the end of the third line puts the caret right in front of the `2` of `row 2`.
  // Without the timestamps it has to stand at the same character.
  editor.dispatch({ selection: { anchor: editor.state.doc.line(3).to - 1 } });
  await view.apply(draw({ query: 'ROW 777', timestamps: false, follow: false }));
  // Row 777 and rows 7770 to 7779 make 11 matches; the query's capitals do not matter.
  await counts(11, 12_000);
  await expect.poll(() => log.ariaBusy, patience).toBe('false');
  expect(editor.state.selection.main.head).toBe(editor.state.doc.line(3).from + 'row '.length);
  editor.focus();
  const current = () => texts(log, '.match[data-match=current]');
  // The caret stands above the first match, so a step back wraps to the last one, and the step
  // forward after it wraps to the first.
  await userEvent.keyboard('{Shift>}{Enter}{/Shift}');
  await expect.poll(current, patience).toEqual(['row 7779']);
  await userEvent.keyboard('{Enter}');
  await expect.poll(current, patience).toEqual(['row 777']);
});

test.each([
  ['text_stream_unknown', []],
  ['broken', ['Log presentation unavailable']],
])('a stream that fails with %s leaves the alerts %j', async (code, alerts) => {
  // `using` gives `console.error` back when the test ends, also when it fails.
  using _quiet = vi.spyOn(console, 'error').mockImplementation(() => undefined);
  const { log, write, counts } = await openLog();
  write('one\n', Object.assign(new Error('gone'), { code }));
  // The line that came before the failure stays counted.
  await counts(0, 1);
  await expect.poll(() => texts(log, '[role=alert]')).toEqual(alerts);
});

test('a resource text reaches the last of millions of lines, shows a failed read, and closes its resource', async () => {
  const total = 3_000_000;
  const close = vi.fn<() => void>();
  async function read(start: number, count: number): Promise<string[]> {
    // Only the first and last thousand or so lines can be read, so a jump to the middle hits the
    // failure.
    if (start > 1000 && start < total - 1000) throw new Error('the spool is gone');
    return Array.from({ length: Math.min(count, total - start) }, (_, at) => `+line ${start + at + 1}`);
  }
  const paging = async () => ({ lines: total, bytes: 1, read, readAll: async () => '', close });
  const bind = { op: 'resource-text', id: 1, ref, kind: 'diff' } as const;
  // The same binding is applied twice; the check further down that nothing was closed covers the
  // second one too.
  const view = await createWidgetHost({ paging }).mount(...child(1, 'div'), bind, bind);
  const text = view.surface.element(1);
  const inSight = (y: number) => document.elementFromPoint(20, text.getBoundingClientRect().top + y)?.textContent;
  await expect.poll(() => inSight(10), patience).toBe('+line 1');
  text.scrollTop = text.scrollHeight;
  await expect.poll(() => inSight(290), patience).toBe('+line 3000000');
  // Fewer than 300 rows are in the DOM for three million lines, so only a window of them is drawn.
  expect([texts(text, '.plugin-diff-added').length < 300, close.mock.calls.length]).toEqual([true, 0]);
  text.scrollTop = text.scrollHeight / 2;
  await expect.poll(() => texts(text, '[role=alert]'), patience).toEqual(['the spool is gone']);
  expect(close).toHaveBeenCalled();
});
