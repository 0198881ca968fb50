/*
 * Shows a large generated text and a changed copy of it in a diff pane, beside a plain editor that
 * holds the same lines. `compare` fills the pane and keeps the time in `duration`, which is read
 * by an action of its own.
 */
import '#core/renderer/ui/kit/styles.ts';
import { DiffJobs } from '#core/renderer/workbench/editor/diff/diff-jobs.ts';
import { DiffPane } from '#core/renderer/workbench/editor/diff/diff-pane.ts';
import { changedLines, programLines } from '../support/texts.ts';
import { editorWith, frame, scroll } from './scrolling.ts';

const lines = programLines(100_000);
const leftText = lines.join('\n');
const rightText = changedLines(lines).join('\n');

const { compute } = new DiffJobs(() => new Worker('workers/diff.js', { type: 'module' }));
const pane = new DiffPane(
  { leftText: '', rightText: '', titles: ['before', 'after'], fontFamily: 'monospace', fontSize: 13 },
  compute,
);
const editor = editorWith(lines);
document.body.append(pane.el, editor.dom);
pane.el.style.height = '400px';
editor.dom.style.height = '400px';
await pane.whenReady();

let duration = 0;
Object.assign(window, {
  actions: {
    async compare() {
      // Emptying the pane and waiting for it, before the clock starts, makes each run compare from
      // nothing.
      pane.update('', '');
      await pane.whenReady();
      const start = performance.now();
      pane.update(leftText, rightText);
      await pane.whenReady();
      await frame();
      duration = performance.now() - start;
      // Without this check, a pane that became ready with no rows would count as a quick
      // comparison.
      if (!pane.el.querySelector('.diff-row')) throw new Error('The comparison failed');
    },
    duration: () => duration,
    scrollDiff: () => scroll(pane.el.querySelector<HTMLElement>('.diff-scroller')!),
    scrollEditor: () => scroll(editor.scrollDOM),
  },
});
