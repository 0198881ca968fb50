/*
 * Opens a long Markdown document in a preview and types into an editor beside it. There is one
 * editor for the whole page and at most one preview, held in `pane` and shared by the actions.
 * Letters typed by one action stay in the editor, while a new preview starts from the unchanged
 * `source`.
 */
import { EditorView } from '@codemirror/view';
import { element } from '#core/renderer/ui/kit/element.ts';
import '#core/renderer/ui/kit/styles.ts';
import { MarkdownPreviewPane } from '#core/renderer/workbench/editor/preview/preview-pane.ts';
import { renderMarkdownDocument } from '#core/renderer/workbench/editor/preview/render/render-markdown.ts';
import { longDocument } from './long-document.ts';
import { editorWith, frame } from './scrolling.ts';

const KEYS = 60;
/** As the workbench refreshes a preview while its text changes. */
const REFRESH_MS = 250;

const source = longDocument();
const editor = editorWith(source.split('\n'));
const side = element('div');
const area = element('div', {}, editor.dom, side);
area.style.cssText = 'display: flex; width: 1400px; height: 800px';
side.style.cssText = 'display: flex; flex: 1';
document.body.append(area);

let pane: MarkdownPreviewPane | undefined;

function openPreview(): MarkdownPreviewPane {
  // The former pane is disposed before its successor is added, so two previews never share the
  // space.
  pane?.dispose();
  pane = new MarkdownPreviewPane({
    filePath: undefined,
    scrollSync: true,
    render: renderMarkdownDocument,
    sourceView: () => undefined,
  });
  pane.element.style.flex = '1';
  side.append(pane.element);
  pane.update(source);
  return pane;
}

/** Types at the start of the text, where everything after it moves. */
async function type(changed: () => void): Promise<void> {
  let refreshed = performance.now();
  for (let key = 0; key < KEYS; key++) {
    editor.dispatch({ changes: { from: 0, insert: 'a' }, effects: EditorView.scrollIntoView(0) });
    // Keys come faster than refreshes: `changed` runs only when 250 ms have passed since the last
    // refresh, so one call can cover many keys.
    if (performance.now() - refreshed >= REFRESH_MS) {
      refreshed = performance.now();
      changed();
    }
    // The second frame starts after the first has had its turn to render, which keeps the work of
    // one key apart from the next.
    await frame();
    await frame();
  }
}

Object.assign(window, {
  actions: {
    async firstScreen(): Promise<number> {
      const start = performance.now();
      const { element: preview } = openPreview();
      // The first screen counts as full once the article is at least as high as the pane, so the
      // document must be longer than one screen for this loop to end.
      while (preview.querySelector('article')!.clientHeight < preview.clientHeight) await frame();
      await frame();
      return performance.now() - start;
    },
    async layIn(): Promise<void> {
      await openPreview().whenReady();
      await frame();
    },
    async type(): Promise<void> {
      pane?.dispose();
      pane = undefined;
      await type(() => undefined);
    },
    async typeBesidePreview(): Promise<void> {
      // A pane that is already open is used again; a new one is awaited in full, so that its
      // opening does not overlap with the typing.
      if (!pane) await openPreview().whenReady();
      await type(() => pane?.update(editor.state.doc));
    },
  },
});
