/*
 * Fills a list with 100,000 problems and an output view with 1,000,000 lines, and places them on
 * the page with an editor of 100,000 lines. All of this happens at load, so the actions work on
 * full views. The counter `written` is shared by the first filling and by `writeOutput`, which
 * carries on with its numbers.
 */
import { element } from '#core/renderer/ui/kit/element.ts';
import '#core/renderer/ui/kit/styles.ts';
import '#core/renderer/ui/panels/panels.css';
import { OutputStore } from '#core/renderer/ui/panels/output/output-store.ts';
import { OutputView } from '#core/renderer/ui/panels/output/output-view.ts';
import { ProblemsView } from '#core/renderer/ui/panels/problems/problems-view.ts';
import { problemAt, TestProblemStore } from '#core/renderer/ui/panels/problems/testing.ts';
import { editorWith, frame, scroll } from './scrolling.ts';

const FILES = 2000;
const PROBLEMS_PER_FILE = 50;
const OUTPUT_LINES = 1_000_000;
const LINES_PER_FRAME = 2000;
const FRAMES = 40;

/** Every view in a place of its own, all of the same size. */
function place(el: HTMLElement): void {
  const panel = element('div', {}, el);
  panel.style.cssText = 'display: flex; flex: none; width: 1000px; height: 280px';
  document.body.append(panel);
}

const store = new TestProblemStore();
const counts = { errors: FILES * PROBLEMS_PER_FILE, warnings: 0 };
// The store answers with fixed counts, 2,000 times 50 errors, so the two constants must describe
// the problems set below.
store.counts = () => counts;
const problems = new ProblemsView(store, { displayPath: (path) => path, open: () => undefined });
place(problems.el);
const problemOf = (file: number, at: number) =>
  problemAt(at + 1, `Name ${at} of file ${file} is declared but never read`, { source: 'ts', code: 6133 });
store.set(
  Object.fromEntries(
    Array.from({ length: FILES }, (_, file) => [
      `/project/src/file-${String(file).padStart(5, '0')}.ts`,
      Array.from({ length: PROBLEMS_PER_FILE }, (_, at) => problemOf(file, at)),
    ]),
  ),
);
// The list finishes its own work before the output is filled, so that the two do not overlap.
await problems.whenReady();

const output = new OutputStore(() => OUTPUT_LINES);
const outputView = new OutputView(output);
place(outputView.el);
output.open('server', 'Server');
let written = 0;
const write = (count: number): void => {
  for (let line = 0; line < count; line += 1) {
    // Counting before the append starts the requests at 1; request 78 reads "took 1 ms".
    written += 1;
    output.append('server', `[12:00:00] request ${written} took ${written % 77} ms`);
  }
};
write(OUTPUT_LINES);

/**
 * The editor shows one message for each problem, so its length equals that of the list; line index
 * 2001 names file 1.
 */
const lines = Array.from({ length: FILES * PROBLEMS_PER_FILE }, (_, at) => problemOf(at % FILES, at).message);
const editor = editorWith(lines);
place(editor.dom);

const elementAt = (selector: string): HTMLElement => document.querySelector(selector) as HTMLElement;

Object.assign(window, {
  actions: {
    scrollProblems: () => scroll(elementAt('.problems-list')),
    async filterProblems() {
      const input = elementAt('.problems-filter') as HTMLInputElement;
      // The query grows as it would under someone's hands and ends empty, so the next action finds
      // the whole list again.
      for (const text of ['n', 'na', 'nam', 'name 4', '']) {
        input.value = text;
        // Setting `value` from code fires no event, so the view has to be told of the new text.
        input.dispatchEvent(new Event('input'));
        await frame();
        await frame();
      }
      await problems.whenReady();
    },
    scrollOutput: () => scroll(elementAt('.output-body')),
    async writeOutput() {
      // One run adds 40 times 2,000 lines, 80,000 in all, and leaves them in the store.
      for (let step = 0; step < FRAMES; step += 1) {
        write(LINES_PER_FRAME);
        await frame();
      }
    },
    scrollEditor: () => scroll(editor.scrollDOM),
  },
});
