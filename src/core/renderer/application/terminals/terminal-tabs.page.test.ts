/*
 * Checks terminal tabs from the side of the code that launches them: the handle's states, events
 * and stop results, and what becomes of the tab. The tabs and groups come from a test window,
 * while a fake pty host replaces the shell, so a test decides itself when output arrives and when
 * a program ends. Most tests launch, wait for the running state, and only then send data or an
 * exit.
 */
import { afterEach, expect, it, vi } from 'vitest';
import { DEFAULT_SETTINGS } from '#core/shared/settings/defaults.ts';
import { BUILTIN_THEMES } from '#core/shared/themes/builtin.ts';
import { element } from '../../ui/kit/element.ts';
import type { Tab } from '../../workbench/tabs/contract.ts';
import { FakePtyHost } from '../../workbench/terminal/testing.ts';
import { closeTestWindows, openTestWindow } from '../tabs/testing.ts';
import { type TerminalRequest, TerminalTabs } from './terminal-tabs.ts';

afterEach(closeTestWindows);

function setUp() {
  const { groups, sessions, closeTab, lifecycles } = openTestWindow();
  const pty = new FakePtyHost();
  const terminals = new TerminalTabs({
    groups,
    sessions,
    closeTab,
    confirmsClose: () => true,
    window: {
      host: pty.host,
      settings: () => ({ ...DEFAULT_SETTINGS, terminalCursorBlink: false }),
      theme: () => BUILTIN_THEMES[0]!,
      showMenu() {},
      confirmPaste: async () => true,
      openLink() {},
      onScreenReader: () => () => {},
      reportClipboard() {},
    },
  });
  // The window looks a lifecycle up by the tab's kind, and would find none for terminals without
  // this.
  lifecycles.register(terminals.lifecycle());
  const launch = (request: TerminalRequest = {}) => {
    let tabId = '';
    // The id is returned by value, so `created` has to be called before `open` returns. The
    // request is spread last and can replace these defaults.
    const handle = terminals.open({ launch: { runToken: 't' }, created: (id) => (tabId = id), ...request });
    // Polls the snapshot rather than listening, so a state reached before the call counts as well.
    const reaches = (state: string) => vi.waitUntil(() => handle.snapshot().state === state, { timeout: 20_000 });
    return { handle, tabId, reaches };
  };
  return { pty, groups, closeTab, launch };
}

it('tells whoever launched a program its states, its titles and all its output', async () => {
  const { pty, launch } = setUp();
  const { handle, reaches } = launch({ title: 'Build' });
  const told: unknown[] = [];
  handle.onDidChange(({ state, exitCode }) => told.push(`${state} ${exitCode}`));
  handle.onDidMetadata(({ title }) => told.push(title));
  handle.onDidOutput((data) => told.push(data.length));
  await reaches('running');
  // This sequence sets the terminal's title. It is 14 characters long: four before the title, nine
  // of "half done" and the closing one. That is the 14 expected below, and it is told ahead of the
  // title read from it.
  pty.data('\u001B]0;half done\u0007');
  pty.exit(2);
  await reaches('exited');
  expect(told).toEqual(['running null', 14, 'half done', 'exited 2']);
  // Stopping a program that has already ended answers with its recorded end and kills nothing.
  expect(await handle.stop()).toEqual({ state: 'exited', exitCode: 2 });
  expect(pty.killed).toEqual([]);
});

it.each([
  [143, { state: 'exited', exitCode: 143, reason: 'stopped' }],
  [-1, { state: 'failed', exitCode: null, reason: 'stop_failed' }],
])('answers a stop with the end of the program: %i', async (exitCode, final) => {
  const { pty, launch } = setUp();
  const { handle, reaches } = launch();
  await reaches('running');
  // Not awaited yet: the answer needs the program's end, which the next line supplies.
  const stopped = handle.stop();
  pty.exit(exitCode);
  // The tab outlives its program here, so it can still be revealed.
  expect([await stopped, pty.killed, handle.reveal()]).toEqual([final, [pty.id], true]);
});

it('tells of a start that failed, a stop before the start, and a closed tab', async () => {
  const { pty, launch, closeTab } = setUp();
  // Stopped right after the launch, without waiting for the running state.
  expect(await launch().handle.stop()).toMatchObject({ state: 'disposed', reason: 'stopped' });
  const closed = launch();
  await closed.reaches('running');
  closeTab(closed.tabId);
  expect([closed.handle.snapshot().state, closed.handle.reveal(), pty.killed]).toEqual(['disposed', false, ['pty-1']]);
  // From here on the fake refuses to create a terminal, so the next launch goes to failed.
  pty.create = () => Promise.reject(new Error('expired'));
  await launch().reaches('failed');
  expect(pty.created).toHaveLength(2);
});

it('lets a background program go on without its tab, until it ends', async () => {
  const { pty, launch, closeTab, groups } = setUp();
  const { handle, tabId, reaches } = launch({ backgroundOnClose: true });
  await reaches('running');
  closeTab(tabId);
  // Output sent while no tab is shown must not be lost; it is looked for after the reveal.
  pty.data('\u001B]0;half done\u0007meanwhile');
  // The array is evaluated from left to right: the tab is gone at first, then reveal brings it
  // back, under the same id as checked below.
  expect([groups.findTab(tabId), handle.reveal(), pty.killed]).toEqual([undefined, true, []]);
  await expect.poll(() => groups.activeTab?.pane.textContent).toContain('meanwhile');
  expect(groups.activeTab).toMatchObject({ id: tabId, title: 'half done' });
  closeTab(tabId);
  // This time the program ends while its tab is closed, so nothing is left to reveal.
  pty.exit(0);
  await reaches('exited');
  expect(handle.reveal()).toBe(false);
});

it('opens quiet terminals behind the tab in front, each in place of one that has ended', async () => {
  const { pty, launch, groups } = setUp();
  const front = launch({ run: 'ls' });
  await front.reaches('running');
  const first = launch({ quiet: true });
  await first.reaches('running');
  pty.exit(0);
  await first.reaches('exited');
  // Two launches at once with only one ended terminal to replace: the first tab goes, and both new
  // ones must have tabs of their own.
  const later = [launch({ quiet: true }), launch({ quiet: true })];
  await later[1]?.reaches('running');
  expect([first, ...later].map(({ tabId }) => Boolean(groups.findTab(tabId)))).toEqual([false, true, true]);
  // The terminal in front stays active, and only its command was typed, followed by a carriage
  // return.
  expect([groups.activeTab?.id, pty.typed]).toEqual([front.tabId, 'ls\r']);
});

it.each([
  ['not in the place of a text that has the keyboard', true],
  ['without the keyboard where nobody has it', false],
])('a terminal that the person has not asked for comes %s', async (_name, hasKeyboard) => {
  const { groups, launch } = setUp();
  const field = element('textarea');
  const text: Tab = { id: 'text', kind: 'file', title: 'text', dirty: false, pane: element('div', {}, field) };
  groups.active.tabManager.addTab(text);
  if (hasKeyboard) field.focus();
  // With the keyboard in the text field the new terminal stays behind it. Otherwise its tab comes
  // to the front, but focus remains on the body.
  const { tabId, reaches, handle } = launch({ isAsked: false });
  await reaches('running');
  expect(groups.activeTab?.id).toBe(hasKeyboard ? 'text' : tabId);
  expect(document.activeElement).toBe(hasKeyboard ? field : document.body);
  // Passing false leaves the focus where it is; the call without an argument below moves it into
  // the terminal.
  handle.reveal(false);
  expect(document.activeElement).toBe(hasKeyboard ? field : document.body);
  handle.reveal();
  expect(groups.activeTab?.pane.contains(document.activeElement)).toBe(true);
  expect(groups.activeTab?.id).toBe(tabId);
});
