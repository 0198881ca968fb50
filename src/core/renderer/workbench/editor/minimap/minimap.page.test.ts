/*
 * Runs the strip in a real page and judges it by what reaches the canvas: the drawn picture as a
 * data URL, or the rectangles given to a spied `fillRect`. Drawing waits for animation frames, so
 * the tests go through `picture`, or poll, before they compare. Two tests leave the editor out and
 * call `paintContent` and `changesBars` directly, with a height of their own, which makes the
 * expected rows exact.
 */
import { ChangeSet, Text } from '@codemirror/state';
import type { EditorView } from '@codemirror/view';
import { expect, test, vi } from 'vitest';
import { DEFAULT_SETTINGS } from '#core/shared/settings/defaults.ts';
import { pushCodeLayers } from '../layers/code-layers.ts';
import { codeLayersExtension, type CodeLayersCopy } from '../layers/layers-extension.ts';
import { openTestEditor } from '../testing.ts';
import { WIDTH_PX } from './limits.ts';
import { changesBars, paintContent, rowStep } from './line-bars.ts';

/** Once the drawing that is due has been made. */
async function picture(view: EditorView): Promise<string> {
  // CodeMirror measures in a frame of its own, and an update from there can request the strip's
  // drawing only for a later frame. One frame would therefore be too few.
  for (let frame = 0; frame < 3; frame++) await new Promise(requestAnimationFrame);
  return view.dom.querySelector<HTMLCanvasElement>('.cm-minimap canvas')!.toDataURL();
}

test('the strip follows a moved line, the theme and the layers', async () => {
  const layers = codeLayersExtension({ disable: '', labels: {} } as CodeLayersCopy, () => undefined);
  const editor = openTestEditor({ doc: 'a long line of text\n  b\nc', pluginExtensions: [layers] });
  const { view } = editor;
  const pictures = [await picture(view)];
  // Both texts have the same length and line count, so a strip that compared just those would keep
  // the old bars.
  editor.setDoc('  b\na long line of text\nc', { undoable: true });
  pictures.push(await picture(view));
  // The strip keeps the colours it has read, so the new foreground shows only after they are read
  // again.
  view.dom.parentElement!.style.setProperty('--editor-fg', 'red');
  editor.applySettings(DEFAULT_SETTINGS, { type: 'light' });
  pictures.push(await picture(view));
  const lines = [{ from: 1, to: 9, intensity: 1, label: '', source: null }];
  pushCodeLayers(view, [{ kind: 'cpu', legend: { label: '', minimum: 0, maximum: 1 }, lines }]);
  pictures.push(await picture(view));
  // Four different pictures mean that each step changed the pixels and none led back to an earlier
  // picture.
  expect(new Set(pictures).size).toBe(4);
});

test('the strip tints the lines that a layer is about, wherever they are by now', async () => {
  const layers = codeLayersExtension({ disable: '', labels: {} } as CodeLayersCopy, () => undefined);
  const { view } = openTestEditor({ doc: 'a\nb\n\nd', pluginExtensions: [layers] });
  const lines = [{ from: 2, to: 3, intensity: 1, label: '', source: null }];
  pushCodeLayers(view, [{ kind: 'cpu', legend: { label: '', minimum: 0, maximum: 1 }, lines }]);
  await picture(view);
  // The strip's canvas is made inside the plugin, so the spy sits on the prototype. It starts
  // after the first picture, so that just the drawing after the edit is recorded.
  const tints = vi.spyOn(CanvasRenderingContext2D.prototype, 'fillRect');
  // Four lines and the two inserted ones make six.
  const step = rowStep(view.dom.clientHeight, 6);
  view.dispatch({ changes: { from: 0, insert: 'new\nnewer\n' } });
  await picture(view);
  expect(tints.mock.calls).toContainEqual([0, 3 * step, WIDTH_PX, 2 * step]);
  tints.mockRestore();
});

test('what is typed within a line reaches the strip without a further key', async () => {
  const { view } = openTestEditor({ doc: 'a' });
  const before = await picture(view);
  // The user event and the unchanged line count make this typing, which is drawn after a pause.
  // Hence the polling: the bar grows from 1 pixel to 31 columns of 0.6, about 18.6 pixels.
  view.dispatch({ changes: { from: 1, insert: 'b'.repeat(30) }, userEvent: 'input.type' });
  await expect.poll(() => picture(view), { timeout: 20_000 }).not.toBe(before);
});

test('a long text costs one bar for each row of pixels', () => {
  const context = document.createElement('canvas').getContext('2d')!;
  const bars = vi.spyOn(context, 'fillRect');
  // 200,000 lines in 500 pixels give a step of 0.0025, so 500 rows are painted. The indent of 300
  // lies beyond the 100 columns that are shown, which would make the width negative; it is held at
  // 1.
  paintContent(context, Text.of(Array.from({ length: 200_000 }, () => `${' '.repeat(300)}deep`)), 500, 'red');
  expect(bars).toHaveBeenCalledTimes(500);
  expect(bars.mock.lastCall!.slice(1)).toEqual([499, 1, 1]);
});

test('an edit asks for a drawing exactly when its line has a bar', () => {
  const context = document.createElement('canvas').getContext('2d')!;
  const bars = vi.spyOn(context, 'fillRect');
  const doc = Text.of(Array.from({ length: 107 }, () => ''));
  for (let line = 1; line <= doc.lines; line++) {
    const changes = ChangeSet.of({ from: doc.line(line).from, insert: 'x' }, doc.length);
    bars.mockClear();
    paintContent(context, changes.apply(doc), 30, 'red');
    // All other lines are blank, so a bar is painted exactly when a row stands for the edited
    // line.
    expect(changesBars(doc, changes.apply(doc), changes, 30)).toBe(bars.mock.calls.length > 0);
  }
});

test('a press centres the line under it, and a drag goes on outside the strip until the release', async () => {
  const { view } = openTestEditor({ doc: 'line\n'.repeat(2000) });
  const strip = view.dom.querySelector('.cm-minimap')!;
  const { top, height } = strip.getBoundingClientRect();
  const share = (): number => view.scrollDOM.scrollTop / (view.scrollDOM.scrollHeight - view.scrollDOM.clientHeight);
  strip.dispatchEvent(new MouseEvent('mousedown', { clientY: top + height / 2 }));
  await expect.poll(share).toBeCloseTo(0.5, 1);
  // A place above the strip gives a negative line, which is held at the first.
  window.dispatchEvent(new MouseEvent('mousemove', { clientY: top - 50 }));
  await expect.poll(share).toBe(0);
  window.dispatchEvent(new MouseEvent('mouseup'));
  window.dispatchEvent(new MouseEvent('mousemove', { clientY: top + height }));
  // A scroll would come with a delay, so some frames pass before the test claims that nothing
  // moved.
  await picture(view);
  expect(share()).toBe(0);
});

test('a large file has no strip', () => {
  expect(openTestEditor({ largeFile: true }).view.dom.querySelector('.cm-minimap')).toBeNull();
});
