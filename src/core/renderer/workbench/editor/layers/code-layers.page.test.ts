/*
 * Checks code layers from the push to what the page shows: which entries are accepted, how tints
 * and markers follow edits, and what the legend says and does. The tests share a four-line text
 * whose third line is empty, since an empty line gives a run without length.
 */
import type { EditorView } from '@codemirror/view';
import { expect, test, vi } from 'vitest';
import { openTestEditor } from '../testing.ts';
import { codeLayersIn, pushCodeLayers, type CodeLayer, type CodeLayerKind } from './code-layers.ts';
import { codeLayersExtension } from './layers-extension.ts';
import { MAX_LAYER_ENTRIES } from './limits.ts';

const labels = { coverage: 'Tests', cpu: 'CPU', failure: 'Failures', owner: 'Owner', review: 'Review', churn: 'Churn' };

function open(): { view: EditorView; disable: () => void; openSource: (source: unknown) => void } {
  const [disable, openSource] = [vi.fn(), vi.fn()];
  const pluginExtensions = [codeLayersExtension({ disable: 'Hide', labels }, disable, openSource)];
  return { view: openTestEditor({ doc: 'a\nb\n\nd', pluginExtensions }).view, disable, openSource };
}

/**
 * Each run's first line is also its `source`, so a click on a marker shows which entry it came
 * from.
 */
function layer(kind: CodeLayerKind, ...runs: [from: number, to: number, intensity?: number][]): CodeLayer {
  const lines = runs.map(([from, to, intensity = 1]) => ({ from, to, intensity, label: kind, source: from }));
  return { kind, legend: { label: '', minimum: 0, maximum: 100 }, lines };
}

function tinted(view: EditorView): string[] {
  const lines = [...view.contentDOM.querySelectorAll<HTMLElement>('.cm-line')];
  return lines.filter(({ style }) => style.backgroundColor).map(({ textContent }) => textContent);
}

test('a push keeps the entries that fit the text, and the same again changes nothing', () => {
  const { view } = open();
  const invalid = Array.from({ length: MAX_LAYER_ENTRIES - 4 }, (): [number, number] => [0, 1]);
  const layers = [layer('cpu', ...invalid, [5, 5], [2, 1], [1, 1, 1.5], [3, 99], [1, 1])];
  expect([pushCodeLayers(view, layers), pushCodeLayers(view, layers)]).toEqual([true, false]);
  expect(tinted(view)).toEqual(['', 'd']);
  // This editor lacks the extension, so it can't take layers.
  expect(pushCodeLayers(openTestEditor().view, layers)).toBe(false);
});

test('tints and markers stay with their lines, and the first layer has the marker', () => {
  const { view, openSource } = open();
  pushCodeLayers(view, [layer('failure', [2, 2]), layer('owner', [2, 3])]);
  view.dispatch({ changes: { from: 0, insert: 'new\nnewer\n' } });
  expect(tinted(view)).toEqual(['b', '']);
  const markers = [...view.dom.querySelectorAll<HTMLElement>('.cm-code-layer-marker')];
  // Both layers cover 'b', where the earlier one wins; the empty line has only the owner.
  expect(markers.map(({ title }) => title)).toEqual(['failure', 'owner']);
  markers[0]!.click();
  // The source is still 2, although the line is now the fourth.
  expect(openSource).toHaveBeenCalledWith(2);
});

test('the legend tells each scale, and its button takes the layers away at once', () => {
  const { view, disable } = open();
  const legend = view.dom.querySelector<HTMLElement>('.cm-code-layers-legend')!;
  pushCodeLayers(view, [layer('coverage', [1, 1]), layer('owner'), layer('review')]);
  const texts = [...legend.children].map(({ textContent }) => textContent);
  expect(texts).toEqual(['Tests: 0–100%', 'Owner: 0–100', 'Review: info · warning · critical', 'Hide']);
  legend.querySelector('button')!.click();
  // `disable` is a mock that does nothing, so the layers were taken away by the legend itself.
  expect(disable).toHaveBeenCalledOnce();
  expect([codeLayersIn(view), tinted(view), legend.checkVisibility()]).toEqual([[], [], false]);
});
