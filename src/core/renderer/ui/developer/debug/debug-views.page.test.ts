/*
 * The debugger's panel and console run here in a real browser page against a test debugger whose
 * host, values and events each test controls. `openPanel` and `openConsole` build a view, tie the
 * controller's change events to its `refresh`, and hand back the helpers that `show` makes for
 * reading and pressing elements. Views paint at the next frame and read values asynchronously, so
 * the tests poll, wait with `settled`, or call `paint` directly where they need the result at
 * once. Two tests of listings and one of noted values check plain functions without a view.
 */
import { describe, expect, onTestFinished, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import type { DebugCapabilities } from '#contracts/shared/debug/features.ts';
import { setLanguage } from '#contracts/shared/i18n/translation.ts';
import { CONSOLE_LIMITS } from '../../../model/developer/debug/limits.ts';
import { MAIN, openTestDebugger, settled, variable } from '../../../model/developer/debug/testing.ts';
import '../../kit/styles.ts';
import type { DebugHost } from '../../../model/developer/debug/contract.ts';
import { LiveProfiles } from '../../../model/developer/debug/features/live-profiles.ts';
import type { WorkbenchView } from '../../panels/contract.ts';
import type { DebugPanelAdditions } from './contract.ts';
import { DebugConsoleView } from './debug-console.ts';
import { DebugPanelView } from './debug-panel.ts';
import { instructionListing, memoryListing } from './feature-sections.ts';
import { VARIABLE_PAGE_ROWS } from './limits.ts';
import { debugValueAnomaly } from './session-status.ts';

// The expected texts below are English, so the language is fixed before a view is made.
setLanguage('en');

/**
 * Puts the view into the page, because a view off screen does not paint on `refresh`, and disposes
 * of it after the test. The helpers search anew at each call, as paints replace elements.
 */
function show(view: WorkbenchView) {
  document.body.append(view.el);
  onTestFinished(() => view.dispose());
  const all = (selector: string) => [...view.el.querySelectorAll<HTMLElement>(selector)];
  return {
    all,
    texts: (selector: string) => all(selector).map(({ textContent }) => textContent),
    // Presses the first match whose text begins so. Without a match nothing happens, and the
    // expectation that follows has to notice.
    press: (selector: string, text: string) =>
      all(selector)
        .find((each) => each.textContent.startsWith(text))
        ?.click(),
  };
}

describe('the panel', () => {
  function openPanel(capabilities?: DebugCapabilities, additions: DebugPanelAdditions = {}) {
    const opened = openTestDebugger(capabilities);
    const ports = {
      openFile: vi.fn(),
      displayPath: String,
      editBreakpoint: vi.fn(),
      copy: vi.fn(),
      additions: () => additions,
      profiles: new LiveProfiles({
        host: opened.host as unknown as DebugHost,
        session: () => opened.controller.state,
        show: async () => undefined,
        changed: () => undefined,
        failed: () => undefined,
      }),
    };
    const compact = { start: vi.fn(), openConsole: vi.fn(), createLaunchFile: vi.fn() };
    const panel = new DebugPanelView(opened.controller, opened.store, ports, compact);
    // Without this a change in the controller would not reach the page, and polling would wait in
    // vain.
    opened.ui.onChange.mockImplementation(() => panel.refresh());
    return { ...opened, ...show(panel), panel, ports, compact };
  }

  test('keeps over a step what was opened and typed, and reads no expensive scope unasked', async () => {
    // The first stop has `point` with values of its own under reference 7. While the program runs
    // on, x changes from 1 to 2, so the second stop must read it anew and still show `point`
    // unfolded.
    const { all, texts, press, host, world, start, stop, run } = openPanel();
    world.variables = { 1: [variable('point', 'Point', 7)], 7: [variable('x', '1')] };
    await start();
    await stop();
    await expect.poll(() => texts('.debug-variable')).toEqual(['pointPoint']);
    expect(texts('.debug-frame')).toEqual([`add${MAIN}:3`, 'load<runtime>']);
    expect(all('.debug-frame').map(({ tabIndex }) => tabIndex)).toEqual([0, -1]);
    press('.debug-variable', 'point');
    const input = all('[data-debug-focus=watch-input]')[0] as HTMLInputElement;
    await userEvent.type(input, 'half');
    run();
    world.variables[7] = [variable('x', '2')];
    await stop();
    await expect.poll(() => texts('.debug-variable')).toEqual(['pointPoint', 'x2']);
    // The input is the same element with the same text, so the paints between the two stops did
    // not replace it.
    expect([document.activeElement, input.value]).toEqual([input, 'half']);
    // Reference 3 belongs to the scope that must wait until somebody opens it.
    expect(host.debugVariables).not.toHaveBeenCalledWith('a', 3);
    run();
    // Polled, because the panel keeps the last stop for a short while before it shows that the
    // program runs.
    await expect.poll(() => texts('.debug-status')).toEqual(['a · Running']);
    // In the order stack, variables, watch, breakpoints: the first two are folded while the
    // program runs.
    expect(all('.debug-section').map((section) => section.hasAttribute('open'))).toEqual([false, false, true, true]);
  });

  test('a value that the program refuses stays in its field with the reason, and another is taken', async () => {
    const { all, texts, host, world, start, stop } = openPanel({ supportsSetVariable: true });
    await start();
    await stop();
    await expect.poll(() => texts('.debug-variable')).toEqual(['total1']);
    all('.debug-variable')[0]?.focus();
    // Rejects one request only, so the second attempt goes through.
    host.debugFeatureRequest.mockRejectedValueOnce(new Error('no is not defined'));
    // F2 selects the old value, so "no" replaces it and is not added to it.
    await userEvent.keyboard('{F2}no{Enter}');
    await expect.poll(() => texts('[role=alert]')).toEqual(['no is not defined']);
    world.variables[1] = [variable('total', '5')];
    // The refused text is still in the field: two Backspaces remove "no", and 5 takes its place.
    await userEvent.keyboard('{Backspace}{Backspace}5{Enter}');
    await expect.poll(() => texts('.debug-variable')).toEqual(['total5']);
    expect(host.debugFeatureRequest.mock.lastCall?.[1].args).toEqual({
      variablesReference: 1,
      name: 'total',
      value: '5',
    });
    // After saving, the keyboard is back on the value, even if its row was drawn anew.
    expect(document.activeElement).toBe(all('.debug-variable')[0]);
  });

  test('the footer counts the breakpoints that are on, the badge all; a failed start outweighs the rest', async () => {
    const { texts, all, store, panel, host, start } = openPanel();
    for (const line of [1, 2]) store.toggle(MAIN, line);
    panel.paint();
    // Switches the first of two breakpoints off: the badge still says 2, the footer says 1.
    await userEvent.click(all('.debug-breakpoint input')[0] as HTMLElement);
    host.debugStart.mockResolvedValue({ ok: false, error: 'no adapter' });
    await start();
    panel.paint();
    // The selector answers in the order of the page, so the badge comes before the footer.
    expect(texts('.debug-footer > span, .debug-breakpoints-section .v-count')).toEqual(['2', '1 active breakpoint']);
    expect(texts('.debug-status')).toEqual(['Debugging failed: no adapter']);
    // The paint replaced the row, so this is a new checkbox that got the keyboard through its key.
    expect(document.activeElement).toBe(all('.debug-breakpoint input')[0]);
  });

  test('Tab passes each list in one row, and the arrows lead from row to row', async () => {
    const { all, store, panel, start, stop, world } = openPanel();
    world.variables = { 1: [variable('a', '1'), variable('b', '2')] };
    for (const line of [1, 2, 3]) store.toggle(MAIN, line);
    await start();
    await stop();
    await expect.poll(() => all('.debug-variable')).toHaveLength(2);
    panel.paint();
    // Collects what Tab can reach within the given part.
    const stops = (rows: string) =>
      all(`${rows} :is(button, input, [tabindex])`).filter(({ tabIndex }) => tabIndex === 0);
    expect(stops('.debug-variables')).toEqual([all('.debug-scope')[0]]);
    // Four controls of a single row; those of the two other rows are skipped.
    expect(stops('.debug-breakpoints-section')).toHaveLength(4);
    // Starts on the second control of the first row. Both arrows keep that position, so Tab goes
    // on to the third control of the last row, which is its second button.
    stops('.debug-breakpoints-section')[1]?.focus();
    await userEvent.keyboard('{ArrowDown}{ArrowDown}{Tab}');
    const last = all('.debug-breakpoint').at(-1);
    expect(document.activeElement).toBe(last?.querySelectorAll('button')[1]);
    // The stop moved along with the keyboard: now the last row alone can be reached by Tab.
    expect(stops('.debug-breakpoints-section').every((each) => last?.contains(each))).toBe(true);
  });

  test('the variables stay within reach of Tab when more of them are shown', async () => {
    const { all, texts, start, stop, world } = openPanel();
    // One more than a page, so exactly one button for more is needed.
    const count = VARIABLE_PAGE_ROWS + 1;
    // The last one on the first page has a body of its own.
    world.variables = { 1: Array.from({ length: count }, (_, index) => variable(`v${index}`, '1', index && 7)) };
    await start();
    await stop();
    await expect.poll(() => texts('.debug-more')).toHaveLength(1);
    all('.debug-more')[0]?.focus();
    await userEvent.keyboard('{Enter}');
    await expect.poll(() => all('.debug-variable')).toHaveLength(count);
    // The button has gone, and the keyboard moved to the last row of the first page instead of
    // being lost.
    expect(document.activeElement).toBe(all('.debug-variable')[VARIABLE_PAGE_ROWS - 1]);
  });

  test('the arrows choose a thread while the keyboard is in that choice', async () => {
    const { all, host, start, stop } = openPanel();
    host.debugThreads.mockResolvedValue([
      { id: 0, name: 'main' },
      { id: 1, name: 'worker' },
    ]);
    await start();
    await stop();
    await expect.poll(() => all('.debug-threads')).toHaveLength(1);
    const arrow = new KeyboardEvent('keydown', { key: 'ArrowDown', bubbles: true, cancelable: true });
    // For a cancelable event `dispatchEvent` answers false once a listener prevents the default.
    // True means that the list of rows left the key to the choice.
    expect(all('.debug-threads')[0]?.dispatchEvent(arrow)).toBe(true);
  });

  test('loaded sources open as files or as text, and stay over a paint', async () => {
    const { texts, press, panel, ports, host, start } = openPanel({ supportsLoadedSourcesRequest: true });
    await start();
    panel.paint();
    // Queued before the press, since the click sends the request at once. The first source has a
    // path, the second only a reference.
    host.debugFeatureRequest.mockResolvedValueOnce({ sources: [{ path: MAIN }, { name: 'eval', sourceReference: 4 }] });
    press('.debug-feature button', 'Load');
    await settled();
    // Meant for `eval`, whose content has to be asked for; the source with a path is opened as a
    // file.
    host.debugFeatureRequest.mockResolvedValueOnce({ content: '1 + 1' });
    for (const name of [MAIN, 'eval']) press('.debug-list button', name);
    await settled();
    panel.paint();
    // Lines count from zero here, so 0 is the top of the file.
    expect(ports.openFile).toHaveBeenCalledExactlyOnceWith(MAIN, 0);
    expect(texts('.debug-listing')).toEqual(['1 + 1']);
  });

  test('a button keeps its click when the panel is drawn anew beneath the press', async () => {
    const { all, store, compact, panel } = openPanel();
    const [create] = all('.debug-guide button');
    // Asks for a paint in the middle of the press, which would replace the button if the panel did
    // not wait.
    create?.addEventListener('pointerdown', () => {
      store.toggle(MAIN, 1);
      panel.refresh();
    });
    // The delay keeps the button down for 300 ms, long enough for several frames to come and be
    // put off.
    await userEvent.click(create!, { delay: 300 });
    // The paint was put off and not lost: the breakpoint appears after the release.
    await expect.poll(() => all('.debug-breakpoint')).toHaveLength(1);
    expect(compact.createLaunchFile).toHaveBeenCalledOnce();
  });

  test('a recording shows its size and its chosen step', () => {
    const step = {
      index: 0,
      filePath: 'a.js',
      line: 2,
      stack: [{ name: 'f', filePath: 'a.js', line: 2 }],
      variables: [{ name: 'n', value: '-1' }],
    };
    const recording = { available: true, active: false, recording: { steps: [step], truncated: true }, selected: step };
    // Handed in from the start, so the constructor's own paint draws it and no polling is needed.
    const { texts } = openPanel({}, { recording: { ...recording, recordAndRun: vi.fn(), cancel: vi.fn() } });
    expect(texts('.debug-recording > *')).toEqual([
      'Record and run',
      'Recorded steps · 1 · limited by the size budget',
      'Step 0 · a.js:2',
      'f a.js:2\n\nn = -1',
    ]);
  });

  test('memory and instructions are listed in columns', () => {
    // Eighteen bytes make two rows: sixteen zeros, then ff and 41, the code of A, at offset 10 in
    // hexadecimal, which is 16.
    expect(memoryListing({ data: btoa(`${'\0'.repeat(16)}\xffA`), unreadableBytes: 3 }, '0x10').split('\n')).toEqual([
      '0x10',
      `00000000 ${' 00'.repeat(16)}`,
      '00000010  ff 41',
      '3 unreadable bytes',
    ]);
    const instructions = [
      { address: '0x1', instruction: 'nop' },
      { address: '0x2', instructionBytes: 'c3', instruction: 'ret', symbol: 'f' },
    ];
    // The mark stands at the instruction whose address equals the reference. Missing bytes leave
    // their column empty, hence two tabs in a row.
    expect(instructionListing({ reference: '0x2', instructions })).toBe('  0x1\t\tnop\n▶ 0x2\tc3\tret · f');
  });

  // A name counts by its parts: `identity` starts with "id" and `grid` ends with it, yet neither
  // is taken for an identifier. NaN is noted under a name that says nothing.
  test.each([
    ['any', 'NaN', 'The value is not a number'],
    ['itemCount', '-3', 'A quantity or size is negative'],
    ['userId', 'None', 'The identifier is empty'],
    ['identity', '""', undefined],
    ['grid', 'null', undefined],
  ])('%s = %s is noted as: %s', (name, value, note) => {
    expect(debugValueAnomaly({ name, value }, true)).toBe(note);
  });
});

describe('the console', () => {
  // Starts a session and puts the keyboard into the field, so the tests can type at once. `print`
  // acts as the program's output.
  async function openConsole(capabilities?: DebugCapabilities) {
    const opened = openTestDebugger(capabilities);
    const view = new DebugConsoleView(opened.controller);
    opened.ui.onConsoleChange.mockImplementation(() => view.refresh());
    const shown = show(view);
    await opened.start();
    view.focus();
    const print = (text: string) => opened.emit({ kind: 'output', sessionId: 'a', category: 'stdout', text });
    return { ...opened, ...shown, view, print, field: view.input.inputEl };
  }

  test('drops as many rows as lines went, and keeps the others as they are', async () => {
    const { view, print, all } = await openConsole();
    // Fills the console exactly to its limit, each line beginning with a colour code that the rows
    // must not show.
    for (let line = 0; line < CONSOLE_LIMITS.lines; line++) print(`\x1b[31m${line}\n`);
    view.paint();
    const third = all('.debug-console-line')[2];
    // Two lines more push two out at the front, so the row that was third is now the first.
    print('a\n');
    print('b');
    view.paint();
    const rows = all('.debug-console-line');
    // Comparing the elements themselves shows that the row was kept, where equal text would also
    // fit a new one.
    expect([rows.length, rows[0] === third, third?.textContent, rows.at(-1)?.textContent]).toEqual([
      CONSOLE_LIMITS.lines,
      true,
      '2',
      'b',
    ]);
  });

  test('joins what a program prints in pieces', async () => {
    const { view, print, texts } = await openConsole();
    // The colour code is cut between the second and the third piece, so it can be removed only if
    // the whole line is read again. Painting after each piece makes the last row grow twice.
    for (const piece of ['a\ntot', 'al \x1b[3', '1m5\nnext']) {
      print(piece);
      view.paint();
    }
    expect(texts('.debug-console-line')).toEqual(['a', 'total 5', 'next']);
  });

  test('lays out only the end of a flood, which stays in sight', async () => {
    const { view, print, all } = await openConsole();
    // Without a fixed height the output could grow with its rows and would have nothing to scroll.
    view.el.style.height = '200px';
    for (let line = 0; line < 10_000; line++) print(`${line}\n`);
    view.onShow();
    const rows = all('.debug-console-line');
    // Rows in a group that may skip its layout have a parent with another value; what remains are
    // the rows at the end.
    const laidOut = rows.filter((row) => getComputedStyle(row.parentElement!).contentVisibility === 'visible');
    expect(laidOut.length).toBeLessThan(300);
    expect(laidOut.at(-1)).toBe(rows.at(-1));
    const [end, bottom] = [rows.at(-1), view.outputEl].map((el) => el?.getBoundingClientRect().bottom ?? 0);
    // The last row ends within 10 px of the output's lower edge, so the view did scroll to the
    // end.
    expect(Math.abs(bottom! - end!)).toBeLessThan(10);
  });

  test('remembers an expression once, and gives the unsent one back', async () => {
    const { field, host } = await openConsole();
    // Three expressions are sent, but the history holds only a and b. The blank is not sent and
    // stays in the field, so c makes it " c". Up twice passes b and reaches a.
    await userEvent.keyboard('a{Enter}b{Enter}b{Enter} {Enter}c{ArrowUp}{ArrowUp}');
    expect([field.value, host.debugEvaluate.mock.calls.length]).toEqual(['a', 3]);
    // Back past b to the draft, with its leading blank.
    await userEvent.keyboard('{ArrowDown}{ArrowDown}');
    expect(field.value).toBe(' c');
  });

  // "x + tot" is typed each time. A whole name replaces the typed beginning, a mere ending such as
  // "al" is put behind it, and a range of 4 and length 3 is replaced as given.
  test.each([
    [{ label: 'total' }, 'x + total'],
    [{ label: 'total', text: 'al' }, 'x + total'],
    [{ label: 'total', text: '["total"]', start: 4, length: 3 }, 'x + ["total"]'],
  ])('completes by %j', async (target, completed) => {
    const { field, host, texts } = await openConsole({ supportsCompletionsRequest: true });
    host.debugFeatureRequest.mockResolvedValue({ targets: [{ label: 'Array' }, target] });
    await userEvent.keyboard('x + tot');
    // `Array` does not contain "tot" and is left out. With one choice remaining, Tab takes it
    // without a detour through the list.
    await expect.poll(() => texts('[role=option]')).toEqual(['total']);
    await userEvent.keyboard('{Tab}');
    expect(field.value).toBe(completed);
  });

  test('unfolds a result only while the program is stopped', async () => {
    const { all, texts, host, stop, run } = await openConsole();
    await stop();
    host.debugEvaluate.mockResolvedValue({ result: '{…}', truncated: false, variablesReference: 1 });
    // The same expression twice gives two results to unfold, although the history keeps it once.
    await userEvent.keyboard('a{Enter}a{Enter}');
    await expect.poll(() => all('summary')).toHaveLength(2);
    all('summary')[0]?.click();
    await expect.poll(() => texts('.debug-console-value')).toEqual(['total: 1']);
    run();
    await userEvent.click(all('summary')[1] as HTMLElement);
    // Gives a read the time to arrive, so that the missing second value means something.
    await settled();
    // The value read while the program was stopped stays; opening the other result during the run
    // adds none.
    expect(texts('.debug-console-value')).toHaveLength(1);
  });
});
