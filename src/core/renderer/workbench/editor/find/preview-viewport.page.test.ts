/*
 * Checks the file preview in a real page, since its results depend on layout, scrolling and
 * animation frames. The first two tests open a viewport in a host of fixed size, show a hit, and
 * wait until the expected text stands inside the visible area. The last one checks only the
 * measurements of the preview model, which the viewport uses to size its content.
 */
import { beforeAll, expect, it, onTestFinished, vi } from 'vitest';
import { setLanguage } from '#contracts/shared/i18n/translation.ts';
import '../../../ui/kit/styles.ts';
import { buildCodePreview } from '../highlight/preview-model.ts';
import { FindPreviewViewport } from './preview-viewport.ts';

beforeAll(() => setLanguage('en'));

function openPreview() {
  const host = document.createElement('div');
  host.style.cssText = 'display: flex; flex-direction: column; width: 600px; height: 300px';
  document.body.append(host);
  const failed = vi.fn();
  const preview = new FindPreviewViewport(host, failed);
  // Runs after each test that opened a preview, so a paint error reported at any point fails that
  // test too.
  onTestFinished(() => {
    preview.dispose();
    host.remove();
    expect(failed).not.toHaveBeenCalled();
  });
  // Rows are also painted a little beyond the view, so being in the document is not enough: the
  // text must lie wholly within the host.
  const visible = () =>
    [...host.querySelectorAll<HTMLElement>('.find-popup-preview-text')].filter((text) => {
      const { top, bottom } = text.getBoundingClientRect();
      const view = host.getBoundingClientRect();
      return top >= view.top && bottom <= view.bottom;
    });
  return { preview, host, visible };
}

it('shows a coloured file around its hit', async () => {
  const { preview, host, visible } = openPreview();
  const source = Array.from({ length: 6000 }, (_, line) => `const a${line} = "😀";`).join('\n');
  preview.show({ line: 3000, column: 6 }, { source, model: await buildCodePreview(source, 'a.ts') });
  // Painting goes on after show has returned, hence the wait.
  await vi.waitFor(() => expect(visible().some((text) => text.textContent === 'const a3000 = "😀";')).toBe(true));
  expect(host.querySelector('.selected .find-popup-line')!.textContent).toBe('3001');
  expect(host.querySelector('.selected .tok-keyword')!.textContent).toBe('const');
  // At 22 pixels a row, 300 pixels hold about 14 rows. The bound leaves room for the extra rows
  // but fails if all 6000 were painted.
  expect(host.querySelectorAll('.find-popup-preview-row').length).toBeLessThan(40);
});

it('shows the middle of lines and files that no browser could scroll', async () => {
  const { preview, visible } = openPreview();
  const source = `${'\n'.repeat(500_000)}${'x'.repeat(2_000_000)}hit${'y'.repeat(2_000_000)}${'\n'.repeat(500_000)}`;
  preview.show({ line: 500_000, column: 2_000_000 }, { source, model: await buildCodePreview(source, 'a.txt') });
  await vi.waitFor(() => expect(visible().some((text) => text.textContent!.includes('xhity'))).toBe(true));
});

it('measures a source once', async () => {
  const empty = await buildCodePreview('', 'a.ts');
  expect([[...empty.starts], empty.maxLine, empty.unitWidth]).toEqual([[0], 0, 1]);
  // The longest line has 3 units, as "ab" is counted with its carriage return. The line feed at
  // the end opens an empty third line at 7.
  const model = await buildCodePreview('ab\r\n\tж\n', 'a.unknown');
  expect([[...model.starts], model.maxLine, model.unitWidth, model.spans.length]).toEqual([[0, 4, 7], 3, 8, 0]);
});
