/*
 * Checks the preview pane in a laid-out page: hostile documents, slow renders, scrolling with the
 * source, late pictures, heading links and keyboard stops. `openPane` mounts a pane of fixed size
 * beside a fake source view and renders in workers, unless a test passes `heldRenders` to decide
 * itself when each render ends. A test calls `update`, awaits `whenReady` for the text, and uses
 * `vi.waitFor` for what settles after it, such as scroll positions and observed sizes.
 */
import { beforeAll, expect, it, onTestFinished, vi } from 'vitest';
import { setLanguage } from '#contracts/shared/i18n/translation.ts';
import '../../../ui/kit/styles.ts';
import type { MarkdownWorkspacePort } from './contract.ts';
import { ComputeTimeoutError } from './render/compute-pool.ts';
import { MarkdownPreviewPane, type PreviewPaneOptions } from './preview-pane.ts';
import { renderMarkdownDocument } from './render/render-markdown.ts';
import { MarkdownRenderPool } from './render/render-pool.ts';
import type { MarkdownSource } from './render/render-request.ts';
import { setMarkdownWorkspacePort } from './registries.ts';
import { packDocument, type RenderedDocument } from './rendered-document.ts';

beforeAll(() => setLanguage('en'));

/**
 * Shared by the tests that render for real; those with held renders never reach it.
 */
const pool = new MarkdownRenderPool(
  () => new Worker(new URL('./render/markdown-render.worker.ts', import.meta.url), { type: 'module' }),
);

function openPane(options: Partial<PreviewPaneOptions> = {}) {
  // The pane reads this object through `sourceView`, so a test sets `lines` and `topLine` on it
  // before `update` to say where the source stands.
  const source = { lines: 1, topLine: 0, showLine: vi.fn<(line: number) => void>() };
  const pane = new MarkdownPreviewPane({
    filePath: '/project/a.md',
    scrollSync: true,
    render: (source, signal) => renderMarkdownDocument(source, signal, false, pool),
    sourceView: () => source,
    ...options,
  });
  // The pane starts at the top of the window, so the `top` of a heading's rectangle is also its
  // distance from the top of the pane. The small height makes documents scroll.
  pane.element.style.cssText = 'position: fixed; inset: 0 auto auto 0; width: 600px; height: 300px';
  document.body.append(pane.element);
  onTestFinished(() => pane.dispose());
  return {
    pane,
    source,
    text: () => pane.element.querySelector('article')!.textContent.trim(),
    // Undefined while the notice bar is hidden, even if it still holds text.
    notice: () => pane.element.querySelector('.preview-notice:not([hidden]) span')?.textContent,
  };
}

/** Renders that end when the test says so. */
function heldRenders() {
  // In the order in which the pane started them, so an index names the nth render.
  const held: {
    readonly source: MarkdownSource;
    readonly signal: AbortSignal;
    readonly outcome: PromiseWithResolvers<RenderedDocument>;
  }[] = [];
  const render = (source: MarkdownSource, signal: AbortSignal): Promise<RenderedDocument> => {
    const outcome = Promise.withResolvers<RenderedDocument>();
    // A render ends when it is aborted, as a real one should. Without this, an abandoned render
    // would never settle and `whenReady` would wait for it forever.
    signal.addEventListener('abort', () => outcome.reject(signal.reason));
    held.push({ source, signal, outcome });
    return outcome.promise;
  };
  return { held, render };
}

const paragraphs = (count: number): string =>
  Array.from({ length: count }, (_, index) => `## Part ${index}\n\ntext\n\n`).join('');

it('renders in a worker and shows a document that tries to attack', async () => {
  const attack = vi.fn<() => void>();
  // Inline handlers and `javascript:` links run in the global scope, so `attack` has to be there
  // for a failure to be noticed.
  Object.assign(window, { attack });
  const { pane, text } = openPane();
  pane.update(
    [
      '<script>attack()</script><img src=x onerror=attack()>',
      '[a](javascript:attack()) [b](data:text/html,x) <javascript:attack()> [c](vbscript:x)',
      '![d](x" onerror="attack())',
      '```"><img/src=x/onerror=attack()>\nx\n```',
      '$\\href{javascript:attack()}{x} \\htmlStyle{position:fixed}{y} \\rule{9999em}{9999em}$',
      '| <b onclick=attack()> |\n| --- |\n| x |',
    ].join('\n\n'),
  );
  await pane.whenReady();
  // Raw HTML has to appear as text, which also shows that the document was drawn at all and the
  // empty result below means something.
  expect(text()).toContain('<script>attack()</script>');
  const found = pane.element.querySelectorAll('script, img[src], a[href], [onerror], [onclick], [style*="position"]');
  expect([...found].map((element) => element.outerHTML)).toEqual([]);
  // Links may remain without an `href`, so they are clicked as well to prove that nothing happens.
  for (const link of pane.element.querySelectorAll('a')) link.click();
  expect(attack).not.toHaveBeenCalled();
  // The formula asks for a box of 9999em; it must not make the pane wider than its 600 pixels.
  expect(pane.element.scrollWidth).toBeLessThanOrEqual(600);
});

it('keeps the last good state beside a notice when a document hangs, and goes on after it', async () => {
  const { held, render } = heldRenders();
  const { pane, text, notice } = openPane({ render });
  // The pane asks plugins for the document before it renders, so a render starts some time after
  // `update`. Waiting for the count keeps the indexes of `held` reliable.
  const begin = async (source: string, count: number) => {
    pane.update(source);
    await vi.waitFor(() => expect(held).toHaveLength(count));
  };
  await begin('good', 1);
  held[0]!.outcome.resolve(packDocument('<p>good</p>'));
  await pane.whenReady();

  await begin('hangs', 2);
  held[1]!.outcome.reject(new ComputeTimeoutError());
  await pane.whenReady();
  expect(text()).toBe('good');
  expect(notice()).toBe('This document took too long to draw.');

  // One that hangs holds up neither the next text nor, of those that wait, the latest.
  await begin('hangs again', 3);
  await begin('second', 4);
  // Two renders are running, so both texts wait. The pane keeps only the latest source, and
  // `fourth` becomes the fifth render while `third` never starts.
  pane.update('third');
  pane.update('fourth');
  held[3]!.outcome.resolve(packDocument('<p>second</p>'));
  await vi.waitFor(() => expect(held.map(({ source }) => source).slice(3)).toEqual(['second', 'fourth']));
  // `second` is revision 4 and `hangs again` revision 3. Showing a revision aborts the older ones
  // that still run.
  expect(held[2]!.signal.aborted).toBe(true);
  expect(notice()).toBeUndefined();
  held[4]!.outcome.resolve(packDocument('<p>fourth</p>'));
  await pane.whenReady();
  expect(text()).toBe('fourth');
});

it('scrolls with its source, and leads while a person scrolls it', async () => {
  const { pane, source } = openPane();
  const { element } = pane;
  const range = () => element.scrollHeight - element.clientHeight;
  // The last third of the lines makes nearly all of the preview.
  const section = (index: number) => `## Part ${index}\n\n${'text '.repeat(index < 80 ? 1 : 600)}\n\n`;
  const text = Array.from({ length: 120 }, (_, index) => section(index)).join('');
  const heading = () => [...element.querySelectorAll('h2')].find(({ textContent }) => textContent === 'Part 100')!;
  Object.assign(source, { lines: 481, topLine: 400 });
  pane.update(text);
  await pane.whenReady();
  await vi.waitFor(() => expect(Math.abs(heading().getBoundingClientRect().top)).toBeLessThan(30));

  // A wheel event over the pane makes the preview lead, so the scrolling that follows is reported
  // to the source.
  element.dispatchEvent(new WheelEvent('wheel', { clientX: 10, clientY: 10, bubbles: true }));
  element.scrollTop += heading().getBoundingClientRect().top + 1;
  await vi.waitFor(() => expect(Math.abs(source.showLine.mock.lastCall![0] - 400)).toBeLessThan(8));
  // At the very end the last line is reported, whatever the headings would give.
  element.scrollTop = range();
  await vi.waitFor(() => expect(source.showLine).toHaveBeenLastCalledWith(481));
  source.topLine = 0;
  pane.syncScroll(0);
  // While the preview leads, a call to follow the source must not pull it back to the top.
  expect(element.scrollTop).toBeGreaterThan(0);

  // At x = 900 the pointer is outside the pane, which is 600 wide, so the source leads again.
  document.body.dispatchEvent(new WheelEvent('wheel', { clientX: 900, clientY: 10, bubbles: true }));
  // Cleared so that the last check covers only what follows: a preview that follows its source
  // must not report back to it.
  source.showLine.mockClear();
  pane.syncScroll(0);
  expect(element.scrollTop).toBe(0);
  pane.scrollSync = false;
  pane.syncScroll(1);
  expect(element.scrollTop).toBe(0);
  expect(source.showLine).not.toHaveBeenCalled();
});

it('stays at its place when the pictures above come later', async () => {
  const canvas = new OffscreenCanvas(400, 350);
  canvas.getContext('2d')!.fillRect(0, 0, 400, 350);
  const bytes = new Uint8Array(await (await canvas.convertToBlob()).arrayBuffer());
  // Spreads the delays so that pictures arrive out of order: read 1 waits 40 + 61 = 101 ms, read 8
  // waits 528 ms and read 9 only 89 ms.
  let reads = 0;
  const port: Partial<MarkdownWorkspacePort> = {
    contains: () => true,
    pregrants: () => [],
    bindings: () => [],
    // One after another, some before the text is whole and some after.
    readBytes: () => new Promise((resolve) => setTimeout(resolve, 40 + ((++reads * 61) % 500), bytes)),
  };
  setMarkdownWorkspacePort(port as MarkdownWorkspacePort);
  onTestFinished(() => setMarkdownWorkspacePort(null));
  const { pane, source } = openPane();
  const section = (index: number) => `## Part ${index}\n\n${'text '.repeat(40)}\n\n![x](${index}.png)\n\n`;
  Object.assign(source, { lines: 1321, topLine: 186 });
  pane.update(Array.from({ length: 220 }, (_, index) => section(index)).join(''));
  await pane.whenReady();
  const isDrawn = '[data-md-image-state=drawn]';
  await vi.waitFor(() => expect(pane.element.querySelectorAll(isDrawn)).toHaveLength(220), { timeout: 20_000 });
  const heading = [...pane.element.querySelectorAll('h2')].find(({ textContent }) => textContent === 'Part 31')!;
  // Checked only after all pictures are drawn, so finding the place once is not enough; it has to
  // be found again as the content grows.
  await vi.waitFor(() => expect(Math.abs(heading.getBoundingClientRect().top)).toBeLessThan(30));
});

it('finds its place also when a person types while the document is drawn for the first time', async () => {
  const { held, render } = heldRenders();
  const { pane, source } = openPane({ render });
  Object.assign(source, { lines: 200, topLine: 100 });
  // The second text comes before the first is shown, so two renders run side by side.
  for (const text of ['text', 'text!']) pane.update(text);
  await vi.waitFor(() => expect(held).toHaveLength(2));
  // When both end together, the second can overtake the laying in of the first. The one that is
  // shown last then has to find the place.
  for (const { outcome } of held) outcome.resolve(packDocument('<p>text</p>'.repeat(200)));
  await pane.whenReady();
  await vi.waitFor(() => expect(pane.element.scrollTop).toBeGreaterThan(1000), 3000);
});

it('follows links to headings, also to the second of a name', async () => {
  const { pane } = openPane();
  // Punctuation and emphasis don't count in a heading's name, so both become `die-höhe` and the
  // second gets `-1`. The sections between and after them make scrolling necessary and leave room
  // to bring the heading to the top.
  pane.update(`[a](#die-höhe-1)\n\n# Die Höhe!\n\n${paragraphs(40)}\n\n# Die *Höhe*\n\n${paragraphs(40)}`);
  await pane.whenReady();
  pane.element.querySelector<HTMLElement>('a[href^="#"]')!.click();
  const heading = [...pane.element.querySelectorAll('h1')].at(-1)!;
  await vi.waitFor(() => expect(Math.abs(heading.getBoundingClientRect().top)).toBeLessThan(60));
});

it('lets the keyboard reach what scrolls, and nothing else', async () => {
  const { pane } = openPane();
  // 396 characters without a break, too wide for the pane both as code and in a table cell.
  const wide = 'word'.repeat(99);
  pane.update(`\`\`\`\n${wide}\n\`\`\`\n\n\`\`\`\nshort\n\`\`\`\n\n| a |\n| --- |\n| \`${wide}\` |`);
  await pane.whenReady();
  const stops = () =>
    [...pane.element.querySelectorAll<HTMLElement>('article [tabindex="0"]')].map(({ ariaLabel }) => ariaLabel);
  // The short block fits, so it gets no stop: only two of the three blocks can scroll.
  await vi.waitFor(() => expect(stops()).toEqual(['Code', 'Table']));
  setLanguage('ru');
  onTestFinished(() => setLanguage('en'));
  // Names of blocks that are already drawn change through this call, without a new render.
  pane.refreshLabels();
  expect(stops()).toEqual(['Код', 'Таблица']);
  pane.element.style.width = '9000px';
  // The article's own width limit has to go as well, so that it can use the wider pane. Once
  // nothing overflows, the stops must disappear.
  pane.element.querySelector('article')!.style.maxWidth = 'none';
  await vi.waitFor(() => expect(stops()).toEqual([]));
});
