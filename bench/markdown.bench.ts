/*
 * Measures Markdown of 1 MB in two settings: first the rendering to a program in this process,
 * beside a plain markdown-it, then the preview's work in a bench page. The page is opened after
 * the first contest and shared by the others.
 */
import MarkdownIt from 'markdown-it';
import { highlightCodeReady } from '#core/renderer/workbench/editor/highlight/code-highlight.ts';
import { renderMarkdownProgram } from '#core/renderer/workbench/editor/preview/render/render-program.ts';
import type { Bench } from './support/harness.ts';
import { openBenchPage } from './support/page-tasks.ts';
import { longDocument } from './pages/long-document.ts';

/** A document of 1 MB: rendering, its first screen, laying in the rest, and typing beside it. */
const bench: Bench = async (compare) => {
  const source = longDocument();
  const highlight = (code: string, language: string): string => highlightCodeReady(code, language) ?? '';
  // Gets the application's highlighter too, so highlighting code is part of what the peer costs.
  const bare = new MarkdownIt({ linkify: true, highlight });
  await compare({
    name: 'rendering 1 MB of Markdown',
    async run() {
      await renderMarkdownProgram({ source, plain: false, claimed: [] });
    },
    peer: { name: 'the bare parser', run: () => void bare.render(source) },
    atMost: { ratio: 1.5 },
  });
  const page = await openBenchPage('markdown');
  try {
    await compare({
      name: 'first screen of a preview of 1 MB',
      run: () => page.measure('firstScreen'),
      atMost: { value: 400 },
    });
    await compare({
      name: 'laying in a preview of 1 MB, longest task',
      run: () => page.longestTask('layIn'),
      atMost: { value: 50 },
      counts: 'worst',
    });
    // Names no limit: its figure merely stands beside the one for typing without the preview.
    await compare({
      name: 'typing beside a preview of 1 MB, longest task',
      run: () => page.longestTask('typeBesidePreview'),
      peer: { name: 'without the preview', run: () => page.longestTask('type') },
    });
  } finally {
    await page.close();
  }
};
export default bench;
