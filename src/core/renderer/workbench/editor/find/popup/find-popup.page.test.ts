/*
 * Checks the popup in a browser page with made-up ports and a real highlight worker. By default
 * setUp gives a search that finds one hit in each of three files, and a test replaces the ports it
 * needs. The cases cover late answers, keys pressed during a search, overlapping folders, failures
 * and the limits of a resize.
 */
import { beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import type { SearchAnswer, SearchHit } from '#contracts/shared/channels/search.ts';
import { setLanguage } from '#contracts/shared/i18n/translation.ts';
import '../../../../ui/kit/styles.ts';
import type { FilePreviewResult } from '../../contract.ts';
import { FindPopup, type FindPopupPorts } from './find-popup.ts';

beforeAll(() => setLanguage('en'));

const patient = { timeout: 20_000 };
const hit = (path: string, line: number): SearchHit => ({ path, line, column: 0, matchLength: 4, text: 'tide' });
const answer = (...hits: SearchHit[]): SearchAnswer => ({ hits, scannedFiles: 1, truncated: false });
const file = (content: string): FilePreviewResult => ({ ok: true, content, size: content.length });
const text = (selector: string): string | undefined => document.querySelector(selector)?.textContent;

function setUp(given: Partial<FindPopupPorts> = {}) {
  const ports = {
    workspaceFolders: () => ['/p'],
    search: vi.fn(async () => answer(hit('/p/a.txt', 0), hit('/p/b.txt', 0), hit('/p/c.txt', 0))),
    cancel: vi.fn(),
    displayPath: (path: string) => path.slice(3),
    readFile: async (path: string) => file(`text of ${path}`),
    open: vi.fn(),
    openPanel: vi.fn(),
    createHighlightWorker: () =>
      new Worker(new URL('../../highlight/code-highlight.worker.ts', import.meta.url), { type: 'module' }),
    ...given,
  };
  const popup = new FindPopup(ports);
  // Disposing takes the overlay out of the document, so the selectors of the next test can't meet
  // this popup.
  onTestFinished(() => popup.dispose());
  return { popup, ports };
}

test('a slow file never takes the place of the one chosen later, and one too large leaves the list usable', async () => {
  // Reading the first file stays pending until the test resolves it, after the third has been
  // chosen.
  const slow = Promise.withResolvers<FilePreviewResult>();
  const files: Record<string, Promise<FilePreviewResult> | FilePreviewResult> = {
    '/p/a.txt': slow.promise,
    '/p/b.txt': { ok: false, reason: 'too-large' },
    '/p/c.txt': file('the third'),
  };
  const { popup, ports } = setUp({ readFile: async (path) => files[path]! });
  popup.open('tide');
  await expect.poll(() => text('.find-popup-count')).toBe('3 matches in 3 files');
  await userEvent.keyboard('{ArrowDown}');
  await expect.poll(() => text('.find-popup-preview-message')).toContain('too large');
  // The second press goes past the last of three hits, and the third is expected to stay chosen.
  await userEvent.keyboard('{ArrowDown}{ArrowDown}');
  slow.resolve(file('the first'));
  await expect.poll(() => text('.find-popup-preview-text'), patient).toBe('the third');
  await userEvent.keyboard('{Enter}');
  expect(ports.open).toHaveBeenCalledExactlyOnceWith(hit('/p/c.txt', 0));
  expect(popup.isOpen).toBe(false);
});

test('Enter never opens a hit of an earlier query, and closing ends the search', async () => {
  // Only the first search is answered. Later ones stay pending, so the hit of the first query
  // remains listed while Enter is pressed.
  const search = vi.fn<FindPopupPorts['search']>(() => new Promise(() => undefined));
  search.mockResolvedValueOnce(answer(hit('/p/a.txt', 0)));
  const { popup, ports } = setUp({ search });
  popup.open('tide');
  await expect.poll(() => text('.find-popup-hit.selected')).toBe('1tide');
  // The popup is open already, so this text is not taken over: the query stays tide, and typing s
  // at its end makes tides.
  popup.open('ignored');
  await userEvent.keyboard('{End}s{Enter}{Enter}');
  expect(search.mock.lastCall?.[1]).toBe('tides');
  expect(ports.open).not.toHaveBeenCalled();
  vi.mocked(ports.cancel).mockClear();
  await userEvent.keyboard('{Escape}');
  expect(ports.cancel).toHaveBeenCalledExactlyOnceWith('/p');
});

test('a file that two folders find has one group, whose rows open their own hits', async () => {
  const found = { '/p': answer(hit('/p/s/a', 1), hit('/p/b', 2)), '/p/s': answer(hit('/p/s/a', 3)) };
  const { popup, ports } = setUp({
    workspaceFolders: () => Object.keys(found),
    search: async (folder) => found[folder as '/p'],
  });
  popup.open('tide');
  await expect.poll(() => text('.find-popup-count')).toBe('3 matches in 2 files');
  await userEvent.keyboard('{ArrowDown}{Enter}');
  expect(ports.open).toHaveBeenCalledWith(hit('/p/s/a', 3));
});

// One search answers with an error code beside a hit, the other rejects. Both must end in the
// banner, with the hit not listed.
test.each<[FindPopupPorts['search'], string]>([
  [async () => ({ ...answer(hit('/p/a', 0)), errorCode: 'invalid_pattern', error: 'open' }), 'Invalid pattern: open'],
  [() => Promise.reject(new Error('The host is gone')), 'The host is gone'],
])('a failed search shows its reason and no hits', async (search, reason) => {
  setUp({ search }).popup.open('(');
  await expect.poll(() => text('.find-popup .v-banner.v-err')).toBe(reason);
  expect([text('.find-popup-hit'), text('.find-popup-count')]).toEqual([undefined, '']);
});

test('a resize stays between the least size and the window', () => {
  setUp().popup.open();
  // The press has no coordinates and so counts as 0, which makes "by" the distance that the corner
  // is dragged.
  const dragCorner = (by: number): number[] => {
    document.querySelector('.find-popup-resize-se')!.dispatchEvent(new PointerEvent('pointerdown'));
    window.dispatchEvent(new PointerEvent('pointermove', { clientX: by, clientY: by }));
    window.dispatchEvent(new PointerEvent('pointerup'));
    const { width, height } = document.querySelector('.find-popup')!.getBoundingClientRect();
    return [width, height];
  };
  expect(dragCorner(9000)).toEqual([innerWidth - 24, innerHeight - 24]);
  // In a window narrower than 444 pixels the margin wins over the least width: 400 leaves 376, not
  // 420.
  expect(dragCorner(-9000)).toEqual([Math.min(420, innerWidth - 24), 260]);
});
