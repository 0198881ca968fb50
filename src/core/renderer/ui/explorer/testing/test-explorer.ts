/*
 * Composes the real explorer over a skeleton page, a disk in memory and a test clock, and returns
 * the handles a test needs. A test opens folders, acts on the page or the mocked ports, waits with
 * idle and then reads the rows as text. Text searches stay pending until the test answers them.
 */
import { vi } from 'vitest';
import type { SearchAnswer } from '#contracts/shared/channels/search.ts';
import { VORN_DARK } from '#core/shared/themes/builtin.ts';
import { createTestClock } from '#core/shared/lifecycle/testing.ts';
import { buildSkeleton } from '../../skeleton.ts';
import { composeExplorer, type ExplorerWindow } from '../compose-explorer.ts';
import { FakeDisk, listingOf } from './fake-disk.ts';

/** The explorer in a page of its own, over a disk in memory. */
export function openTestExplorer(paths: readonly string[], more: Partial<ExplorerWindow> = {}) {
  const disk = new FakeDisk(paths);
  const page = buildSkeleton();
  const clock = createTestClock();
  const settings = {
    current: {
      'files.exclude': { '**/.git': true } as Readonly<Record<string, boolean>>,
      'explorer.sortOrder': 'default' as string,
      'explorer.confirmDelete': true,
    },
    theme: VORN_DARK,
    listener: (() => undefined) as () => void,
    // Keeps the latest listener only. A test edits current and then calls listener, which reports
    // a change of neither theme nor language.
    onApplied(listener: (values: never, change: { themeChanged: boolean; languageChanged: boolean }) => void) {
      this.listener = () => listener(undefined as never, { themeChanged: false, languageChanged: false });
      return () => undefined;
    },
  };
  const searches: { root: string; query: string; answer: (answer: Partial<SearchAnswer>) => void }[] = [];
  const ports = {
    notify: vi.fn(),
    onFileOpen: vi.fn(async () => undefined),
    onFileRenamed: vi.fn(),
    onFileTrashed: vi.fn(),
    onCompare: vi.fn(async () => undefined),
    getFileTabState: vi.fn(() => ({ open: false, dirty: false })),
    writeClipboardText: vi.fn(async () => undefined),
    showPanel: vi.fn(() => page.explorer.panel.classList.remove('hidden')),
    // Answers true, as revealRoot goes no further otherwise.
    showPanelForFolders(): boolean {
      page.explorer.panel.classList.remove('hidden');
      return true;
    },
    openFolder: vi.fn(),
    closeFolder: vi.fn(),
    openFoldersChanged: vi.fn(),
    cancelSearchText: vi.fn(async () => undefined),
  };
  // The overrides in more are spread last and replace whole members: a host given there takes the
  // place of this one and is not merged with it.
  const explorer = composeExplorer({
    ...ports,
    clock,
    elements: page.explorer,
    settings: settings as unknown as ExplorerWindow['settings'],
    renderHitText: (target, { text }) => void (target.textContent = text),
    host: {
      platform: 'linux',
      onWatchUnavailable: () => () => undefined,
      // Goes through the host's text form, so the explorer's own parsing is exercised as well.
      readDir: async (folder) => listingOf(await disk.list(folder)),
      statFile: async (path) => (disk.has(path) ? {} : null),
      async rename(from, to) {
        // copy throws if the target exists, and then the source is still in place.
        disk.copy(from, to);
        disk.remove(from);
      },
      copyPath: async (from, to) => disk.copy(from, to),
      createFile: async (path) => disk.add(path),
      createDir: async (path) => disk.add(`${path}/`),
      trash: async (path) => disk.remove(path),
      openPath: async () => undefined,
      // Gives dropped files a path under /outside, apart from the folders a test usually opens.
      pathForFile: async (file) => `/outside/${file.name}`,
      searchText: (root, query) =>
        new Promise((resolve) => {
          // Fields that the test leaves out come from an empty, complete result, so answer({})
          // means no hits.
          const answer = (given: Partial<SearchAnswer>): void =>
            resolve({ hits: [], scannedFiles: 1, truncated: false, ...given });
          searches.push({ root, query, answer });
        }),
      cancelSearchText: ports.cancelSearchText,
    },
    ...more,
  });
  const { tree } = page.explorer;
  return {
    ...ports,
    clock,
    disk,
    explorer,
    page,
    searches,
    settings,
    tree,
    async open(...folders: readonly string[]): Promise<void> {
      explorer.workspacePorts.commitRoots({ folders });
      // commitRoots is not awaited, so the rows are given time to arrive.
      await idle();
    },
    /** The visible rows, indented; chosen ones with a star. */
    rows: (): readonly string[] =>
      Array.from(tree.querySelectorAll<HTMLElement>('.tree-row'), (row) => {
        // While a name is edited the row shows what is in the input.
        const text = row.querySelector<HTMLInputElement>('.tree-input')?.value ?? row.textContent;
        // A selected a.ts at depth 1 reads as two spaces, the name, a space and a star.
        return `${'  '.repeat(Number(row.style.getPropertyValue('--depth')))}${text}${row.classList.contains('selected') ? ' *' : ''}`;
      }),
    // Finds rendered rows only; a path without a row gives null in spite of the type.
    row: (path: string): HTMLElement => tree.querySelector<HTMLElement>(`[data-path="${path}"]`)!,
    close(): void {
      explorer.dispose();
      // Empties the page so that the next test does not find these elements.
      document.body.replaceChildren();
    },
  };
}

/** Lets the explorer finish what it does. */
export async function idle(): Promise<void> {
  // Four waits of 5 ms on the runtime's timers, each letting pending promises settle. Delays set
  // on the test clock are a separate matter.
  for (let turn = 0; turn < 4; turn += 1) await new Promise((resolve) => setTimeout(resolve, 5));
}
