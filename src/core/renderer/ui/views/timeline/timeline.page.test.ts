/*
 * Runs the timeline view in a page against ports made of mocks. The mocks read `activePath`,
 * `content` and `versions` when called, so a test switches tabs or types by assigning a variable,
 * often while a question is open or a promise pending. Most of the cases check what must not
 * happen after such a switch. `beforeEach` builds a new view and new data, and the helpers find
 * rows by index and buttons by their text.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { setLanguage } from '#contracts/shared/i18n/translation.ts';
import { failOnLeaks } from '#core/shared/lifecycle/testing.ts';
import type { HistoryEntry, ImagePreview, RefactoringReview } from './contract.ts';
import { TimelineView } from './timeline-view.ts';

failOnLeaks();

let activePath: string | undefined;
let content: string;
let view: TimelineView;
let versions: Record<string, readonly HistoryEntry[]>;
const image: ImagePreview = { historyId: 'image-1', token: 'secret', restores: 'bytes' };
const images = { preview: vi.fn(async () => image as ImagePreview | null), restore: vi.fn(async () => undefined) };
const ports = {
  activeFilePath: () => activePath,
  activeContent: () => content,
  list: vi.fn(async (path: string) => versions[path] ?? []),
  read: vi.fn(async (_path: string, id: string) => (id === 'gone' ? null : `text of ${id}`)),
  compare: vi.fn(),
  restore: vi.fn(),
  notify: vi.fn(),
  historyImages: images,
};

beforeEach(() => {
  setLanguage('en');
  activePath = 'C:\\p\\notes.md';
  content = 'now';
  const time = Date.UTC(2026, 0, 2, 3, 4, 5);
  // The order gives the row numbers used below: 0 is a text that can be read, 1 is answered with
  // null, 2 is a checkpoint by its id.
  versions = {
    'C:\\p\\notes.md': ['v2', 'gone', 'image-1'].map((id) => ({ id, time, size: 2048 })),
    '/p/other.md': [{ id: 'o1', time, size: 5 }],
  };
  view = new TimelineView(ports);
  document.body.append(view.el);
});
afterEach(() => {
  view.dispose();
  // Forgets the calls but keeps the implementations, which all tests share.
  vi.clearAllMocks();
});

const rows = () => Array.from(view.el.querySelectorAll<HTMLElement>('.timeline-row'));
/**
 * A row or button that isn't there is passed over in silence; the expectation after it is what
 * fails.
 */
const press = (row: number, action: string) =>
  [...(rows()[row]?.querySelectorAll('button') ?? [])].find(({ textContent }) => textContent === action)?.click();
const dialog = () => document.querySelector<HTMLElement>('[role="dialog"], [role="alertdialog"]');
/**
 * Waits for the question to open and then to go, so the next step doesn't meet the old dialog.
 */
const answer = async (label: string) => {
  await vi.waitFor(() => expect(dialog()).not.toBeNull());
  [...(dialog()?.querySelectorAll('button') ?? [])].find(({ textContent }) => textContent === label)?.click();
  await vi.waitFor(() => expect(dialog()).toBeNull());
};
/**
 * A timer runs after the promise callbacks already queued, so an expectation that something was
 * not called comes late enough to mean something.
 */
const settled = () => new Promise((resolve) => setTimeout(resolve, 0));

test('the versions of the active file are listed, and only those', async () => {
  await view.load();
  expect(view.el.querySelector('.timeline-title')?.textContent).toBe('notes.md');
  expect(rows().map((row) => row.querySelector('.timeline-size')?.textContent)).toEqual(['2 kB', '2 kB', '2 kB']);
  // This load is generation 2 and asks for the three versions of notes.md. The next one,
  // generation 3, starts before it has its answer, so only the single row of other.md may remain.
  const late = view.load();
  activePath = '/p/other.md';
  await Promise.all([view.load(), late]);
  expect(rows().length).toBe(1);
  activePath = undefined;
  await view.load();
  expect(view.el.querySelector('.timeline-empty')?.textContent).toBe('Open a file to see its earlier versions');
});

describe('a version of text', () => {
  // Runs after the outer `beforeEach`, which made the view, and is awaited, so the rows are there
  // when a test presses one.
  beforeEach(() => view.load());

  test('is compared, and restored after a question', async () => {
    press(0, 'Compare');
    await vi.waitFor(() => expect(ports.compare).toHaveBeenCalledWith(activePath, expect.any(String), 'text of v2'));
    press(0, 'Restore');
    await answer('Cancel');
    expect(ports.restore).not.toHaveBeenCalled();
    press(0, 'Restore');
    await answer('Restore');
    expect(ports.restore).toHaveBeenCalledWith(activePath, 'text of v2');
  });

  test('says so when it can’t be read or is there already', async () => {
    press(1, 'Restore');
    await vi.waitFor(() =>
      expect(ports.notify).toHaveBeenLastCalledWith('The history of this file could not be read', true),
    );
    // Equal to what `read` answers for v2, so the notice comes in place of the question.
    content = 'text of v2';
    press(0, 'Restore');
    await vi.waitFor(() => expect(ports.notify).toHaveBeenLastCalledWith('The file has this text already', false));
  });

  test('never reaches a file that was opened meanwhile', async () => {
    press(0, 'Restore');
    // The switch must wait for the dialog. Made earlier, it would already end the restore after
    // the read, and the check after the question would go untested.
    await vi.waitFor(() => expect(dialog()).not.toBeNull());
    activePath = '/p/other.md';
    await answer('Restore');
    await settled();
    expect(ports.restore).not.toHaveBeenCalled();
  });
});

describe('a checkpoint', () => {
  beforeEach(() => view.load());

  test('is restored by the host, unless the text changed during the question', async () => {
    press(2, 'Restore');
    await vi.waitFor(() => expect(dialog()).not.toBeNull());
    // Differs from the "now" that was noted at the press, so accepting has no effect. The second
    // press notes "typed" and goes through.
    content = 'typed';
    await answer('Restore');
    await settled();
    expect(images.restore).not.toHaveBeenCalled();
    press(2, 'Restore');
    await answer('Restore');
    await vi.waitFor(() => expect(images.restore).toHaveBeenCalledWith(image));
  });

  test.each([null, { ...image, historyId: 'image-2' }, { ...image, token: '' }])(
    'is refused without a question when the host answers %j',
    async (preview) => {
      // Replaces the answer for one call; later calls get the usual image again.
      images.preview.mockResolvedValueOnce(preview);
      press(2, 'Restore');
      await vi.waitFor(() => expect(ports.notify).toHaveBeenCalled());
      expect(dialog()).toBeNull();
    },
  );

  test('that could not be restored is told of by name, whatever is open by then', async () => {
    const log = vi.spyOn(console, 'error').mockImplementation(() => undefined);
    // Switches the tab from within the restore itself, after the last check, so the failure
    // arrives while another file is active. The notice must still name notes.md.
    images.restore.mockImplementationOnce(async () => {
      activePath = '/p/other.md';
      throw new Error('conflict');
    });
    press(2, 'Restore');
    await answer('Restore');
    await vi.waitFor(() =>
      expect(ports.notify).toHaveBeenCalledWith('“notes.md” could not be restored. The file is as it was.', true),
    );
    log.mockRestore();
  });
});

test('a refactoring can be taken back once at a time', async () => {
  // Keeps the undo pending until the test settles it, which leaves time to press twice.
  const undone = Promise.withResolvers<void>();
  const review = {
    history: () => [{ id: 1, label: 'Rename tide', time: 0, files: [{ filePath: '/a' }, { filePath: '/b' }] }],
    undo: vi.fn(() => undone.promise),
    onChange: () => () => undefined,
  } satisfies RefactoringReview;
  // With no file open, `load` finishes without waiting, so the refactoring's row can be read right
  // after connecting, and it is row 0.
  activePath = undefined;
  view.connectRefactoring(review);
  const revert = rows()[0]?.querySelector('button') as HTMLButtonElement;
  expect([rows()[0]?.title, rows()[0]?.textContent]).toEqual(['/a\n/b', expect.stringContaining('2 files')]);
  revert.click();
  // A disabled button ignores `click()`, so the undo is asked for once.
  revert.click();
  expect([revert.disabled, review.undo.mock.calls.length]).toEqual([true, 1]);
  const log = vi.spyOn(console, 'error').mockImplementation(() => undefined);
  // Takes the path of failure, where the button has to come back as well.
  undone.reject(new Error('failed'));
  await vi.waitFor(() => expect(revert.disabled).toBe(false));
  log.mockRestore();
});
