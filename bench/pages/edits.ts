/*
 * Opens a generated workspace edit, sized by the limits for files and changes, in a review tree
 * beside an editor of 100,000 lines. Every file is read as the same text in memory, and the host's
 * writing calls throw. One review is opened at load, before the actions are put on the window.
 */
import { element } from '#core/renderer/ui/kit/element.ts';
import '#core/renderer/ui/kit/styles.ts';
import { composeWorkspaceEdits } from '#core/renderer/workbench/editor/refactoring/compose-workspace-edits.ts';
import {
  MAX_WORKSPACE_EDIT_CHANGES,
  MAX_WORKSPACE_EDIT_FILES,
} from '#core/renderer/workbench/editor/refactoring/limits.ts';
import { systemClock } from '#core/shared/lifecycle/clock.ts';
import { editorWith, frame, scroll } from './scrolling.ts';

const CHANGES_PER_FILE = MAX_WORKSPACE_EDIT_CHANGES / MAX_WORKSPACE_EDIT_FILES;
const LINES_BETWEEN = 8;

const content = Array.from(
  { length: CHANGES_PER_FILE * LINES_BETWEEN },
  (_, line) => `const value${line} = ${line};\n`,
);
const disk = { content: content.join(''), encoding: 'utf8', eol: 'lf', revision: 'r', lossy: false } as const;
const refuse = (): never => {
  throw new Error('Nothing is written here');
};
const ignore = (): void => undefined;
const { review, preview } = composeWorkspaceEdits(
  {
    clock: systemClock,
    host: {
      platform: 'linux',
      readFileSnapshot: async () => disk,
      writeFile: refuse,
      mutateFileResource: refuse,
      statFile: refuse,
      rename: refuse,
      removeEntry: refuse,
      restoreEntry: refuse,
    },
    editorsForPath: () => [],
    loadUnsaved: async () => undefined,
    fileResourceApplied: ignore,
    whileFilesChange: (change) => change(),
    savedTextShown: ignore,
    comparablePath: (path) => path,
    defaultEol: () => 'lf',
    notify: ignore,
    displayPath: (path) => path,
  },
  { show: ignore, finished: ignore },
);

const edits = Array.from({ length: CHANGES_PER_FILE }, (_, index) => {
  const line = index * LINES_BETWEEN;
  return { range: { start: { line, character: 6 }, end: { line, character: 11 } }, newText: 'total' };
});
const edit = {
  documentChanges: Array.from({ length: MAX_WORKSPACE_EDIT_FILES }, (_, file) => ({
    textDocument: { uri: `/project/src/part-${file}.ts` },
    edits,
  })),
};

const editor = editorWith(Array.from({ length: 100_000 }, (_, line) => `const value${line} = ${line};`));
document.body.append(element('div', { class: 'bench-places' }, preview.el, editor.dom));
preview.el.style.cssText = 'width: 300px; height: 800px';
editor.dom.style.cssText = 'height: 800px';

/**
 * The promise of `review.review` is not awaited; `busy` tells when the review is ready. The loop
 * also goes on while there is no current review, since `undefined` is not `false` either. One more
 * frame lets the result be drawn.
 */
async function openReview(): Promise<void> {
  review.discard();
  void review.review(edit, { label: 'Replace' });
  while (review.current()?.busy !== false) await frame();
  await frame();
}
await openReview();

Object.assign(window, {
  actions: {
    openReview,
    async checkFile() {
      await frame();
      // Only the first file's checkbox is clicked, with a frame before it and one after it.
      preview.el.querySelector<HTMLInputElement>('.review-file input')?.click();
      await frame();
    },
    scrollReview: () => scroll(preview.el.querySelector<HTMLElement>('.review-tree')!),
    scrollEditor: () => scroll(editor.scrollDOM),
  },
});
