/*
 * Drives the explorer in a real browser page, on a test disk and a test clock. Each test starts
 * with the same small project open at /p, acts through keys, mouse or pointer events and the
 * explorer's own ports, and reads the result from the drawn rows, the disk and the recorded
 * callbacks. Waiting is explicit: idle() lets the work after an action settle, and the typing and
 * reconcile delays run out when the clock is advanced. In the row texts two blanks stand for a
 * level, and a star marks a selected row.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { page as browser, userEvent } from 'vitest/browser';
import { setLanguage } from '#contracts/shared/i18n/translation.ts';
import { failOnLeaks } from '#core/shared/lifecycle/testing.ts';
import '../kit/styles.ts';
import '../frame/frame.css';
import { closeContextMenu } from '../menus/context-menu.ts';
import { RECONCILE_DELAY_MS, SEARCH_DELAY_MS } from './limits.ts';
import { idle, openTestExplorer } from './testing/test-explorer.ts';

failOnLeaks();

/**
 * A slash at the end makes a folder. The entries right below /p begin with different letters, so
 * the tests can pick one by typing its first letter.
 */
const PROJECT = [
  '/p/',
  '/p/docs/',
  '/p/docs/plan.md',
  '/p/src/',
  '/p/src/deep/',
  '/p/src/deep/x.ts',
  '/p/a.ts',
  '/p/b.ts',
];
let explorer: ReturnType<typeof openTestExplorer>;

beforeEach(async () => {
  setLanguage('en');
  // The folder /q is on the disk from the start but not open; tests that need a second root open
  // it themselves.
  explorer = openTestExplorer([...PROJECT, '/q/', '/q/z.txt']);
  await explorer.open('/p');
});
afterEach(() => {
  closeContextMenu();
  explorer.close();
});

/**
 * The keys of one call follow one another directly; idle() is awaited once, after the last.
 */
const press = async (...keys: readonly string[]) => {
  for (const key of keys) await userEvent.keyboard(key);
  await idle();
};
/**
 * Sends the event straight to the row, which doesn't move the focus as a real click might. Tests
 * that go on with keys focus the tree themselves.
 */
const click = async (path: string, init: MouseEventInit = {}) => {
  explorer.row(path).dispatchEvent(new MouseEvent('click', { bubbles: true, ...init }));
  await idle();
};
/**
 * Matches the exact English label. If there is no such button nothing is clicked, and the
 * expectations that follow have to notice it.
 */
const answerDialog = async (label: string) => {
  const button = [...document.querySelectorAll<HTMLElement>('.app-modal button')].find((b) => b.textContent === label);
  button?.click();
  await idle();
};

describe('the tree', () => {
  test('opens and closes folders, and opens files beside the keyboard', async () => {
    expect(explorer.rows()).toEqual(['p', '  docs', '  src', '  a.ts', '  b.ts']);
    explorer.tree.focus();
    await click('/p/src');
    await click('/p/src/deep');
    await click('/p/src/deep/x.ts');
    expect(explorer.rows()).toEqual(['p', '  docs', '  src', '    deep', '      x.ts *', '  a.ts', '  b.ts']);
    expect(explorer.onFileOpen).toHaveBeenCalledWith('/p/src/deep/x.ts', { focus: false });
    // Closed and opened again, src still has deep open within it: the seven rows include deep and
    // x.ts.
    await click('/p/src');
    await click('/p/src');
    expect(explorer.rows()).toHaveLength(7);
  });

  test('is walked by keys alone', async () => {
    explorer.tree.focus();
    // The first ArrowDown goes to p and the second to docs, which ArrowRight then opens.
    await press('{ArrowDown}', '{ArrowDown}', '{ArrowRight}');
    expect(explorer.rows()).toEqual(['p', '  docs *', '    plan.md', '  src', '  a.ts', '  b.ts']);
    // In an open folder ArrowRight steps to the first child. The first ArrowLeft goes back to the
    // folder, and the second closes it.
    await press('{ArrowRight}', '{ArrowLeft}', '{ArrowLeft}');
    expect(explorer.rows()[1]).toBe('  docs *');
    expect(explorer.rows()).toHaveLength(5);
    await press('b');
    expect(explorer.rows()[4]).toBe('  b.ts *');
    // Extends the selection from b.ts up to a.ts. The active row is the end that moved, so
    // aria-activedescendant has to lead to a.ts.
    await press('{Shift>}{ArrowUp}{/Shift}');
    expect(explorer.rows().filter((row) => row.endsWith('*'))).toEqual(['  a.ts *', '  b.ts *']);
    const active = explorer.tree.getAttribute('aria-activedescendant')!;
    expect(document.getElementById(active)?.dataset['path']).toBe('/p/a.ts');
    // Enter hands the keyboard to the opened file, unlike a click, which opens with focus: false.
    await press('{End}', '{Enter}');
    expect(explorer.onFileOpen).toHaveBeenLastCalledWith('/p/b.ts', { focus: true });
  });

  test('opens the folders that were open before', async () => {
    await click('/p/src');
    await click('/p/src/deep');
    expect(explorer.openFoldersChanged).toHaveBeenCalled();
    const { sidebar } = explorer.explorer;
    const open = sidebar.openFolders();
    // The list lacks src, so src closes, and /elsewhere lies in no open root and adds nothing. The
    // selection was on deep, which is out of sight now, and moves up to src.
    await sidebar.restoreOpenFolders(['/p', '/elsewhere']);
    expect(explorer.rows()).toEqual(['p', '  docs', '  src *', '  a.ts', '  b.ts']);
    await sidebar.restoreOpenFolders(open);
    expect(explorer.rows()[4]).toBe('      x.ts');
  });

  test('reads again only what changed on disk', async () => {
    await click('/p/docs');
    explorer.disk.add('/p/docs/new.md');
    explorer.disk.remove('/p/a.ts');
    // Forgets the reads made so far, so that the expectation below sees just those that the
    // changes cause.
    explorer.disk.listed.length = 0;
    // The folder src is closed, so the change in it needs no read. The removal of a.ts isn't
    // reported here, which is why its row stays until the bulk change.
    const changes = { path: '/p', paths: ['/p/docs/new.md', '/p/src/unseen.ts'], bulk: false };
    explorer.explorer.workspacePorts.applyFolderChanges(changes);
    // The same changes twice within the delay lead to a single read of docs.
    explorer.explorer.workspacePorts.applyFolderChanges(changes);
    await explorer.clock.advance(RECONCILE_DELAY_MS);
    await idle();
    expect(explorer.disk.listed).toEqual(['/p/docs']);
    expect(explorer.rows()).toEqual(['p', '  docs *', '    new.md', '    plan.md', '  src', '  a.ts', '  b.ts']);
    // A bulk change names no paths, so the open folders are read again and the row of a.ts goes.
    explorer.explorer.workspacePorts.applyFolderChanges({ path: '/p', paths: [], bulk: true });
    await explorer.clock.advance(RECONCILE_DELAY_MS);
    await idle();
    expect(explorer.rows()).not.toContain('  a.ts');
  });

  test('opens all folders, and closes all but the roots', async () => {
    explorer.page.explorer.expandAll.click();
    await idle();
    // Eight rows are the whole project; the five after closing are the root and its four direct
    // entries.
    expect(explorer.rows()).toHaveLength(8);
    explorer.page.explorer.collapseAll.click();
    await idle();
    expect(explorer.rows()).toHaveLength(5);
  });

  test('shows the file of the active tab, however deep it lies and new it is', async () => {
    // Added after the project was opened, in a folder not yet open: revealing it has to open src
    // and deep on the way.
    explorer.disk.add('/p/src/deep/new.ts');
    await explorer.explorer.workspacePorts.revealPath('/p/src/deep/new.ts');
    expect(explorer.rows()).toContain('      new.ts *');
    // A path outside the open folders leaves the selection where it was.
    await explorer.explorer.workspacePorts.revealPath('/elsewhere/x');
    expect(explorer.rows()).toContain('      new.ts *');
  });

  test('shows several folders, and says so when there is none', async () => {
    await explorer.open('/p', '/q');
    expect(explorer.rows().slice(-2)).toEqual(['q', '  z.txt']);
    await explorer.open();
    expect(explorer.tree.innerText).toMatch(/^No folder is open\s+Open a folder to see its files here.\s+Open folder$/);
    explorer.tree.querySelector('button')?.click();
    expect(explorer.openFolder).toHaveBeenCalledOnce();
    expect(explorer.page.explorer.refresh.classList).toContain('hidden');
    // The notice changes its language in place, without another call to open.
    setLanguage('ru');
    expect(explorer.tree.innerText).toMatch(/^Папка не открыта/);
  });

  test('lists anew when the person hides other files', async () => {
    // Puts a new settings object in place of the old one, since the directory source notices
    // changed patterns by the identity of files.exclude.
    explorer.settings.current = { ...explorer.settings.current, 'files.exclude': { '**/*.ts': true } };
    explorer.settings.listener();
    await idle();
    expect(explorer.rows()).toEqual(['p', '  docs', '  src']);
  });

  test('marks a folder that can’t be read', async () => {
    // The row of docs still stands, as no change was reported; it is the read on opening that
    // fails.
    explorer.disk.remove('/p/docs');
    await click('/p/docs');
    expect(explorer.row('/p/docs').title).toBe('/p/docs can’t be read');
  });
});

describe('a hundred thousand rows', () => {
  test.each([900, 1440])('keep a handful of elements at %i px', async (width) => {
    await browser.viewport(width, 900);
    const files = Array.from({ length: 100_000 }, (_, at) => ({
      name: `f${at}`,
      path: `/p/f${at}`,
      type: 'file' as const,
    }));
    vi.spyOn(explorer.disk, 'list').mockResolvedValue(files);
    await explorer.explorer.sidebar.refresh();
    const { tree } = explorer;
    // The root and 100,000 files make 100,001 rows of 24 px, and the scroll height has to cover
    // them although few are drawn.
    expect(tree.scrollHeight).toBe(100_001 * 24 + 8);
    tree.scrollTop = 1_200_000;
    await vi.waitFor(() => expect(explorer.row('/p/f50000')).not.toBeNull());
    // The root is row 0, so f50000 is row 50,001 and begins at 50,001 × 24 = 1,200,024 px, which
    // is 24 px below the scrolled edge.
    const { top } = explorer.row('/p/f50000').getBoundingClientRect();
    expect(top - tree.getBoundingClientRect().top).toBe(24);
    // The 26 elements beyond those that fit leave room for the 10 overscan rows at both edges.
    expect(tree.childElementCount).toBeLessThan(tree.clientHeight / 24 + 26);
    tree.focus();
    await press('{End}');
    expect(explorer.rows().at(-1)).toBe('  f99999 *');
    expect(explorer.row('/p/f99999').getBoundingClientRect().bottom).toBeLessThanOrEqual(
      tree.getBoundingClientRect().bottom,
    );
  });
});

test.each([
  ['en', 900],
  ['en', 1440],
  ['ru', 900],
  ['ru', 1440],
] as const)('in %s at %i px no text of the explorer is cut', async (language, width) => {
  await browser.viewport(width, 700);
  setLanguage(language);
  // A text counts as cut when it is wider than its box. One pixel of tolerance allows for
  // rounding, and elements without width are left out.
  const cut = (): readonly string[] =>
    [...document.querySelectorAll<HTMLElement>('#sidebar :is(h2, h3, p, button), .ctx-menu :is(button, span)')]
      .filter((each) => each.scrollWidth > each.clientWidth + 1 && each.clientWidth > 0)
      .map((each) => each.innerText);
  explorer.tree.focus();
  await press('a', '{Shift>}{F10}{/Shift}');
  // Without this a menu that failed to open would pass the next check, having no texts to cut.
  expect(document.querySelectorAll('.ctx-item').length).toBeGreaterThan(8);
  expect(cut()).toEqual([]);
  const menu = document.querySelector('.ctx-menu')!.getBoundingClientRect();
  expect(menu.bottom).toBeLessThanOrEqual(700);
  await press('{Escape}');
  // With no folder open the notice takes the place of the rows, and its texts are measured too.
  await explorer.open();
  expect(cut()).toEqual([]);
});

describe('a typed name', () => {
  const type = async (text: string) => {
    const input = explorer.tree.querySelector<HTMLInputElement>('.tree-input')!;
    // Replaces the whole name at once; the Enter that follows goes to the input, which has the
    // focus.
    input.value = text;
    await press('{Enter}');
  };
  const error = () => explorer.tree.querySelector<HTMLElement>('.tree-error:not([hidden])')?.innerText;

  test('renames a file, once it is free', async () => {
    explorer.tree.focus();
    await press('a', '{F2}');
    const input = explorer.tree.querySelector<HTMLInputElement>('.tree-input')!;
    // The stem alone is selected: in a.ts that is the one character before the dot.
    expect([input.selectionStart, input.selectionEnd]).toEqual([0, 1]);
    // The disk holds b.ts, and a name that differs just in case counts as taken. A.ts gets through
    // all the same, as the entry in its way is the renamed file itself.
    await type('B.ts');
    expect(error()).toBe('This name is taken');
    await type('A.ts');
    expect(explorer.onFileRenamed).toHaveBeenCalledWith('/p/a.ts', '/p/A.ts');
    expect(explorer.rows()).toContain('  A.ts *');
    expect(document.activeElement).toBe(explorer.tree);
  });

  test('renames an open folder, which stays open', async () => {
    explorer.tree.focus();
    await press('d', '{ArrowRight}', '{F2}');
    await type('papers');
    // Finding plan.md right below papers shows that the open state went along with the new name.
    await expect.poll(() => explorer.rows().slice(1, 3)).toEqual(['  papers *', '    plan.md']);
  });

  test('is dropped with Escape', async () => {
    explorer.tree.focus();
    await press('a', '{F2}', 'zzz', '{Escape}');
    expect(explorer.rows()).toContain('  a.ts *');
    expect(explorer.disk.has('/p/a.ts')).toBe(true);
  });

  test('creates a file in a closed folder and opens it', async () => {
    explorer.tree.focus();
    await press('d', '{Shift>}{F10}{/Shift}', '{ArrowDown}', '{Enter}');
    // The row of four blanks is the input, drawn at the depth of the entries in docs.
    expect(explorer.rows().slice(0, 3)).toEqual(['p', '  docs *', '    ']);
    await type('plan.md');
    expect(error()).toBe('This name is taken');
    // The error kept the input open, so a second name can be entered without starting over.
    await type('new.md');
    expect(explorer.onFileOpen).toHaveBeenCalledWith('/p/docs/new.md');
    expect(explorer.rows().slice(1, 4)).toEqual(['  docs', '    new.md *', '    plan.md']);
  });

  test('is of no use when other folders open', async () => {
    explorer.tree.focus();
    await press('a', '{F2}');
    // Opening another folder in the middle of an edit has to take the input away with the old
    // rows.
    await explorer.open('/q');
    expect(explorer.rows()).toEqual(['q', '  z.txt']);
  });
});

test('compares two files by their menus', async () => {
  explorer.tree.focus();
  await press('a', '{Shift>}{F10}{/Shift}');
  await browser.getByText('Choose for comparison').click();
  explorer.tree.focus();
  await press('{ArrowDown}', '{Shift>}{F10}{/Shift}');
  await browser.getByText('Compare with “a.ts”').click();
  // The file chosen first comes first in the call.
  expect(explorer.onCompare).toHaveBeenCalledWith('/p/a.ts', '/p/b.ts');
});

describe('the trash', () => {
  test('takes the chosen entries after one question', async () => {
    explorer.tree.focus();
    await press('a', '{Shift>}{ArrowDown}{/Shift}', '{Delete}');
    expect(document.querySelector('.app-modal')?.textContent).toContain('Move 2 items to the trash?');
    await answerDialog('Cancel');
    expect(explorer.disk.has('/p/a.ts')).toBe(true);
    // Cancelling kept both entries selected, so Delete asks about the same two again.
    await press('{Delete}');
    await answerDialog('Move to trash');
    // With both files gone, the selection moves to src, the row above them.
    expect(explorer.rows()).toEqual(['p', '  docs', '  src *']);
    expect(explorer.onFileTrashed.mock.calls).toEqual([['/p/a.ts'], ['/p/b.ts']]);
  });

  test('always asks about unsaved text', async () => {
    explorer.settings.current['explorer.confirmDelete'] = false;
    explorer.tree.focus();
    // The answer holds for one call: the first Delete meets unsaved text and asks although the
    // setting is off, and the second removes the file without a question.
    explorer.getFileTabState.mockReturnValueOnce({ open: true, dirty: true });
    await press('a', '{Delete}');
    await answerDialog('Cancel');
    expect(explorer.disk.has('/p/a.ts')).toBe(true);
    await press('{Delete}');
    expect(explorer.disk.has('/p/a.ts')).toBe(false);
  });
});

describe('the clipboard', () => {
  test('copies under numbered names, and moves what was cut once', async () => {
    explorer.tree.focus();
    // Pasting beside the original numbers the copies: the first becomes a (1).ts and the second a
    // (2).ts.
    await press('a', '{Control>}c{/Control}', '{Control>}v{/Control}', '{Control>}v{/Control}');
    expect(explorer.disk.paths.filter((path) => path.includes('a'))).toContain('/p/a (2).ts');
    // Here the selected folder is the copied one itself. The copy lands beside it, as the indent
    // of one level shows.
    await press('d', '{Control>}c{/Control}', '{Control>}v{/Control}');
    expect(explorer.rows()).toContain('  docs (1)');
    await press('b', '{Control>}x{/Control}');
    expect(explorer.row('/p/b.ts').classList).toContain('cut');
    // Pasted into the folder it was cut from, b.ts stays where it is.
    await press('{Control>}v{/Control}');
    expect(explorer.disk.has('/p/b.ts')).toBe(true);
    // The first paste into docs uses up the cut, so the second finds nothing. The single recorded
    // rename also shows that the earlier paste in place reported none.
    await press('b', '{Control>}x{/Control}', 'd', '{Control>}v{/Control}', '{Control>}v{/Control}');
    expect(explorer.onFileRenamed.mock.calls).toEqual([['/p/b.ts', '/p/docs/b.ts']]);
    expect(explorer.notify).toHaveBeenLastCalledWith('There is nothing to paste');
  });
});

describe('a drag', () => {
  const at = (path: string) => {
    const { left, top } = explorer.row(path).getBoundingClientRect();
    // The point lies 12 px down, in the middle of a row of 24 px.
    return { clientX: left + 40, clientY: top + 12, pointerId: 1, button: 0, bubbles: true, cancelable: true };
  };
  const drag = async (from: string, to: string) => {
    explorer.row(from).dispatchEvent(new PointerEvent('pointerdown', at(from)));
    // Moves and releases are sent to the document, so the row below the pointer has to be found
    // from the coordinates. The mark is read before the release, while the drag is still going on.
    document.dispatchEvent(new PointerEvent('pointermove', at(to)));
    const marked = explorer.tree.querySelector<HTMLElement>('.drop-target')?.dataset['path'];
    document.dispatchEvent(new PointerEvent('pointerup', at(to)));
    await idle();
    return marked;
  };

  test('moves entries onto a folder, never over anything', async () => {
    expect(await drag('/p/a.ts', '/p/docs')).toBe('/p/docs');
    expect(explorer.onFileRenamed).toHaveBeenCalledWith('/p/a.ts', '/p/docs/a.ts');
    // Puts a new a.ts where the moved one was, so that the second drag meets the first file in
    // docs.
    explorer.disk.add('/p/a.ts');
    await explorer.explorer.sidebar.refresh();
    await drag('/p/a.ts', '/p/docs');
    expect(explorer.notify).toHaveBeenLastCalledWith('“a.ts” was not moved: this name is taken there', true);
    expect(explorer.disk.has('/p/a.ts')).toBe(true);
  });

  test('finds no place in files, in the folder itself or below it', async () => {
    // Opens src, since deep needs a row before something can be dropped on it.
    await click('/p/src');
    expect(await drag('/p/a.ts', '/p/b.ts')).toBeUndefined();
    expect(await drag('/p/src', '/p/src/deep')).toBeUndefined();
    expect(await drag('/p', '/p/docs')).toBeUndefined();
    expect(explorer.onFileRenamed).not.toHaveBeenCalled();
    expect(document.querySelector('.tree-drag-preview')).toBeNull();
  });

  test('from outside copies the files', async () => {
    explorer.disk.add('/outside/a.ts');
    const data = new DataTransfer();
    data.items.add(new File(['x'], 'a.ts'));
    const init = { ...at('/p'), dataTransfer: data };
    // A result of false means that a handler called preventDefault, without which a browser
    // doesn't allow a drop there.
    expect(explorer.row('/p').dispatchEvent(new DragEvent('dragover', init))).toBe(false);
    explorer.row('/p').dispatchEvent(new DragEvent('drop', init));
    await idle();
    // The name a.ts is taken in /p, so the copy gets a number and the old file stays.
    expect(explorer.rows()).toContain('  a (1).ts');
  });
});

describe('the search', () => {
  const type = (text: string) => {
    const input = document.querySelector<HTMLInputElement>('.tree-search-input')!;
    input.value = text;
    // Setting the value from code fires no event, so the input event that starts the wait is sent
    // by hand.
    input.dispatchEvent(new Event('input'));
  };
  const hit = (path: string, line: number) => ({ path, line, column: 0, matchLength: 1, text: `line ${line}` });

  test('waits for a pause, and shows only the answer to the last question', async () => {
    explorer.page.explorer.search.click();
    // Both texts fall within one pause, so the search asks for the second alone.
    type('o');
    type('on');
    await explorer.clock.advance(SEARCH_DELAY_MS);
    // Typing on while the question for on is still open cancels that search before the next pause
    // is over.
    type('one');
    expect(explorer.cancelSearchText).toHaveBeenCalledWith('/p');
    await explorer.clock.advance(SEARCH_DELAY_MS);
    expect(explorer.searches.map(({ query }) => query)).toEqual(['on', 'one']);
    expect(explorer.tree.innerText).toBe('Searching…');
    // The answers come in reverse order: the late one to the outdated question must not replace
    // the rows already shown.
    explorer.searches[1]?.answer({ hits: [hit('/p/src/a.ts', 0), hit('/p/src/a.ts', 4)] });
    explorer.searches[0]?.answer({ hits: [hit('/p/wrong.ts', 0)] });
    await idle();
    expect(explorer.tree.innerText.replaceAll(/\s+/g, ' ')).toBe('a.ts src 2 1 line 0 5 line 4');
    await press('{ArrowDown}', '{End}', '{Enter}');
    expect(explorer.onFileOpen).toHaveBeenCalledWith('/p/src/a.ts', { line: 5 });
  });

  test('asks once more after an interruption, then gives the tree back', async () => {
    explorer.explorer.sidebar.openSearch('/p/src');
    type('x');
    await explorer.clock.advance(SEARCH_DELAY_MS);
    // The first interruption makes the explorer ask again in the same folder; the second ends the
    // search, and the five rows of the tree return.
    explorer.searches[0]?.answer({ errorCode: 'cancelled' });
    await idle();
    explorer.searches[1]?.answer({ errorCode: 'cancelled' });
    await idle();
    expect(explorer.searches.map(({ root }) => root)).toEqual(['/p/src', '/p/src']);
    expect(explorer.rows()).toHaveLength(5);
  });

  test('says why it failed, in every language, and ends with Escape', async () => {
    explorer.page.explorer.search.click();
    type('x');
    // Enter starts the search at once: the clock isn't advanced in this test.
    await press('{Enter}');
    explorer.searches[0]?.answer({ errorCode: 'failed', error: 'disk on fire' });
    await idle();
    expect(explorer.tree.innerText).toBe('The search failed: disk on fire');
    // The sentence around the reason is translated in place, while the reason itself stays as the
    // host gave it.
    setLanguage('ru');
    expect(explorer.tree.innerText).toBe('Не удалось выполнить поиск: disk on fire');
    await press('{Escape}');
    expect(explorer.rows()).toHaveLength(5);
    expect(document.activeElement).toBe(explorer.tree);
  });
});
