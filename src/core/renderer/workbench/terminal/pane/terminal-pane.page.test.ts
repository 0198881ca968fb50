/*
 * Drives a whole terminal pane in a real browser page, with a fake host in place of a process. A
 * test plays the program by handing output to the fake host, acts as the person through keyboard,
 * mouse and clipboard events, and then compares what was typed, copied, acknowledged or drawn. The
 * emulator works asynchronously, so tests wait for text or for an acknowledged length before they
 * rely on a terminal mode. Each opened terminal registers its own closing, which runs after the
 * test.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { setLanguage } from '#contracts/shared/i18n/translation.ts';
import type { SettingsSnapshot } from '#contracts/shared/settings/snapshot.ts';
import { failOnLeaks } from '#core/shared/lifecycle/testing.ts';
import { DEFAULT_SETTINGS } from '#core/shared/settings/defaults.ts';
import { BUILTIN_THEMES } from '#core/shared/themes/builtin.ts';
import '../../../ui/kit/styles.ts';
import type { TerminalLifecycle, TerminalMenuItem } from '../contract.ts';
import { ScreenReaderPresence } from '../screen-reader.ts';
import { FakePtyHost } from '../testing.ts';
import { isTakenByTerminal } from './keys.ts';
import { TerminalPane } from './terminal-pane.ts';

failOnLeaks();
// The tests find menu items and messages by their English words.
beforeEach(() => setLanguage('en'));

let closeTerminals: (() => Promise<void>)[] = [];
afterEach(async () => {
  await Promise.all(closeTerminals.map((close) => close()));
  // Emptied so that the next test does not close the same panes again.
  closeTerminals = [];
});

/** A terminal in the page, whose program the test plays. */
async function openTerminal(lifecycle?: TerminalLifecycle, automation = false) {
  const pty = new FakePtyHost();
  const openLink = vi.fn();
  let hasScreenReader = false;
  const screenReader = new ScreenReaderPresence(async () => hasScreenReader);
  const confirmPaste = vi.fn(async (_text: string) => true);
  // Replaced as a whole by change(); the pane reads it through a function and so sees the current
  // one.
  let settings: SettingsSnapshot = { ...DEFAULT_SETTINGS, terminalCursorBlink: false, terminalShellIntegration: 'off' };
  let theme = BUILTIN_THEMES[0]!;
  let menu: readonly (TerminalMenuItem | 'sep')[] = [];
  const pane = new TerminalPane({
    launch: {},
    lifecycle,
    window: {
      host: { ...pty.host, automation },
      settings: () => settings,
      theme: () => theme,
      // Draws no menu but keeps its items, from which choose() then picks.
      showMenu: (_x, _y, items) => (menu = items),
      confirmPaste,
      openLink,
      onScreenReader: (listener) => screenReader.observe(listener),
      reportClipboard: (error) => console.error(error),
    },
  });
  const box = document.createElement('div');
  box.style.cssText = 'width: 824px; height: 400px';
  box.append(pane.el);
  document.body.append(box);
  closeTerminals.push(async () => {
    // The disposal begins first and is awaited only after the program's exit, so that one that
    // waits for this exit can complete.
    const disposal = pane.dispose();
    pty.exit(0);
    await disposal;
    box.remove();
  });
  // The box is in the page with a fixed size by now, so the process is created with the columns
  // and rows that really fit.
  pane.setVisible(true);
  await pane.start();
  pane.focus();

  // The rows are joined without line breaks, so a text that wraps is still found as one.
  const screen = (): string => box.querySelector('.xterm-rows')!.textContent;
  // Hands the text to the emulator's input field as a browser would, without touching the system's
  // clipboard.
  const paste = (text: string): void => {
    const clipboardData = new DataTransfer();
    clipboardData.setData('text/plain', text);
    box.querySelector('textarea')!.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true }));
  };
  return {
    pty,
    pane,
    box,
    confirmPaste,
    openLink,
    screen,
    paste,
    /** Somebody switches a screen reader on or off and comes back to the window. */
    switchScreenReader(isOn: boolean) {
      // The answer has to change before the focus event, since that event is what makes the pane
      // ask again.
      hasScreenReader = isOn;
      window.dispatchEvent(new FocusEvent('focus'));
    },
    /** Waits until the terminal shows a text. */
    shows: (text: string) => vi.waitFor(() => expect(screen()).toContain(text)),
    change(next: Partial<SettingsSnapshot>, themeId = theme.id) {
      // The settings have to be in place before the pane is told to apply them. The theme stays as
      // it is unless an id is given.
      settings = { ...settings, ...next };
      theme = BUILTIN_THEMES.find(({ id }) => id === themeId)!;
      pane.applySettings();
    },
    choose(label: string) {
      // The menu is read right after this event, so the pane has to fill it synchronously. An
      // unknown label does nothing here and shows only in what the test expects later.
      box.querySelector('.terminal-box')!.dispatchEvent(new MouseEvent('contextmenu', { bubbles: true }));
      const item = menu.find((each) => each !== 'sep' && each.label === label);
      if (item && item !== 'sep') item.action();
    },
  };
}

describe('a terminal', () => {
  it('gives its program keys and size, and shows what it writes', async () => {
    const { pty, shows, box } = await openTerminal();
    const { cols, rows } = pty.created[0]!;
    expect(cols).toBeGreaterThan(80);
    expect(rows).toBeGreaterThan(15);
    await userEvent.keyboard('ls{Enter}');
    expect(pty.typed).toBe('ls\r');
    pty.data('\u001B[31mred\u001B[0m 你好 😀 end');
    await shows('red');
    const red = [...box.querySelectorAll('.xterm-rows span')].find(({ textContent }) => textContent === 'red')!;
    expect(getComputedStyle(red).color).not.toBe(getComputedStyle(box.querySelector('.xterm-rows')!).color);
    // Acknowledgements count the string's UTF-16 units, escape sequences included: 22 here, two of
    // them for the emoji.
    expect(pty.acknowledged).toBe('\u001B[31mred\u001B[0m 你好 😀 end'.length);
    box.style.width = '400px';
    // 400 of 824 pixels is a little less than half; the two extra columns leave room for rounding
    // and for space that is not text.
    await vi.waitFor(() => expect(pty.sizes.at(-1)![0]).toBeLessThan(cols / 2 + 2));
  });

  it('follows font, size and theme', async () => {
    const { pty, box, change, shows } = await openTerminal();
    pty.data('text');
    await shows('text');
    const background = () => getComputedStyle(box.querySelector('.xterm-scrollable-element')!).backgroundColor;
    const before = background();
    change(
      { terminalFontSize: 26, terminalFontFamily: 'serif' },
      BUILTIN_THEMES.find(({ type }) => type === 'light')!.id,
    );
    // Larger letters leave fewer columns in the same box, and the program has to hear of it.
    await vi.waitFor(() => expect(pty.sizes.at(-1)![0]).toBeLessThan(pty.created[0]!.cols * 0.7));
    expect(getComputedStyle(box.querySelector('.xterm-rows')!).fontFamily).toContain('serif');
    expect(background()).not.toBe(before);
  });

  it('keeps taking output while it is hidden', async () => {
    const { pty, pane, box, shows } = await openTerminal();
    pane.setVisible(false);
    box.style.display = 'none';
    pty.data('written unseen');
    // The 14 characters are acknowledged although nobody sees them. Otherwise a program in a
    // hidden terminal could come to a halt.
    await vi.waitFor(() => expect(pty.acknowledged).toBe(14));
    box.style.display = '';
    pane.setVisible(true);
    await shows('written unseen');
  });

  it('stays readable after its program ended, and starts it again with Enter', async () => {
    const exited = vi.fn();
    const { pty, shows, screen, box } = await openTerminal({ exited });
    const pressF6 = () => isTakenByTerminal(pressed('F6'), 'linux');
    const pressed = (key: string) =>
      Object.defineProperty(new KeyboardEvent('keydown', { key }), 'target', { value: box.querySelector('textarea') });
    expect(pressF6()).toBe(true);
    // The program enters its own screen, turns on mouse reports and ends without undoing either.
    // That "before" can be read afterwards shows that the pane went back to the normal screen.
    pty.data('before \u001B[?1049h\u001B[?1000hfull screen');
    pty.exit(7);
    await shows('code 7');
    expect(screen()).toContain('before');
    expect(exited).toHaveBeenCalledExactlyOnceWith(7);
    expect(pressF6()).toBe(false);
    // The x goes to no program, and Enter only starts the next one. That is why just the y has
    // been typed in the end.
    await userEvent.keyboard('x{Enter}');
    await pty.attachedTo('pty-2');
    await userEvent.keyboard('y');
    expect(pty.typed).toBe('y');
  });

  it('says why its program did not start', async () => {
    const failed = vi.fn();
    const { pty, shows } = await openTerminal({ failed });
    pty.exit(0);
    await shows('code 0');
    // Replaced only after the first program ran, so that the restart is what fails. The escape in
    // the message has to be drawn as a space; otherwise it would clear the screen.
    pty.create = () => Promise.reject(new Error('There is no\u001B[2J program vsh'));
    await userEvent.keyboard('{Enter}');
    await shows('There is no [2J program vsh');
    expect(failed).toHaveBeenCalledOnce();
  });
});

describe('pasted text', () => {
  it('goes in at once when it is one line, or when the program can tell it from typing', async () => {
    const { pty, paste, confirmPaste } = await openTerminal();
    // A line break at the end still makes this a single line, and it reaches the program as a
    // carriage return.
    paste('make test\n');
    await vi.waitFor(() => expect(pty.typed).toBe('make test\r'));
    pty.data('\u001B[?2004h');
    // The sequence is 8 characters long. Once they are acknowledged, bracketed paste is on, and
    // the next paste depends on that.
    await vi.waitFor(() => expect(pty.acknowledged).toBe(8));
    // The text contains the mark that ends a bracketed paste. It has to lose its escape, or the
    // program would take "three" for typed keys.
    paste('one\ntwo\u001B[201~\nthree');
    await vi.waitFor(() => expect(pty.typed).toBe('make test\r\u001B[200~one\rtwo[201~\rthree\u001B[201~'));
    expect(confirmPaste).not.toHaveBeenCalled();
  });

  it('of several lines is asked about when each would run at once', async () => {
    const { pty, paste, confirmPaste } = await openTerminal();
    // Only the first question is answered with no. The second paste gets the default yes, and the
    // typed text shows that nothing of the first went through.
    confirmPaste.mockResolvedValueOnce(false);
    paste('rm a\nrm b');
    await vi.waitFor(() => expect(confirmPaste).toHaveBeenCalledExactlyOnceWith('rm a\nrm b'));
    paste('rm c\nrm d');
    await vi.waitFor(() => expect(pty.typed).toBe('rm c\rrm d'));
  });
});

describe('the clipboard', () => {
  it('gets the selection by key, by the menu and, if wanted, by selecting', async () => {
    const { pty, shows, choose, change } = await openTerminal();
    pty.data('some output');
    await shows('some output');
    choose('Select all');
    // Selecting alone copies nothing until the setting for it is on.
    expect(pty.copied).toEqual([]);
    await userEvent.keyboard('{Control>}{Shift>}C{/Shift}{/Control}');
    expect(pty.copied.map((text) => text.trim())).toEqual(['some output']);
    change({ terminalCopyOnSelect: true });
    choose('Select all');
    await vi.waitFor(() => expect(pty.copied).toHaveLength(2));
    // The key for copying was not passed on to the program as input.
    expect(pty.typed).toBe('');
  });

  it('takes what a program offers, and shows it nothing', async () => {
    const { pty } = await openTerminal();
    pty.copied.push('secret');
    // The first OSC 52 sequence asks for the clipboard, the second sets it. The answer must not
    // contain "secret", while "offered" has to arrive.
    pty.data(`\u001B]52;c;?\u0007\u001B]52;c;${btoa('offered')}\u0007`);
    await vi.waitFor(() => expect(pty.copied).toEqual(['secret', 'offered']));
    expect(pty.typed).toBe('\u001B]52;c;\u0007');
  });
});

it('finds text from the latest line upwards and leaves the keys to the program afterwards', async () => {
  const { pty, box, shows } = await openTerminal();
  pty.data('apple 1\r\npear\r\nApple 2');
  await shows('Apple 2');
  await userEvent.keyboard('{Control>}{Shift>}F{/Shift}{/Control}apple');
  const count = () => box.querySelector('.search-count')!.textContent;
  // Case does not matter at first, so both apples match, and the search starts at the later one.
  // Enter moves up to the first.
  await vi.waitFor(() => expect(count()).toBe('2 of 2'));
  await userEvent.keyboard('{Enter}');
  expect(count()).toBe('1 of 2');
  await userEvent.click(box.querySelector('.search-toggle')!);
  // With case respected only "apple 1" is left.
  expect(count()).toBe('1 of 1');
  await userEvent.click(box.querySelectorAll('.search-toggle')[2]!);
  // An open parenthesis is an incomplete regular expression, which has to be reported instead of
  // thrown.
  await userEvent.fill(box.querySelector('.terminal-find input')!, 'a(');
  expect(count()).toBe('Invalid pattern');
  await userEvent.keyboard('{Escape}q');
  // Neither the searched text nor Escape reached the program, only the key after the search was
  // closed.
  expect(pty.typed).toBe('q');
});

it('takes titles from the program and from what was typed in sight, never from a password', async () => {
  const sessionTitle = vi.fn();
  const { pty, shows } = await openTerminal({ sessionTitle });
  pty.data('\u001B]0;vim\u0007Password: ');
  await shows('Password');
  // Several words would make a title, but these never appear on the screen. They must not use up
  // the one title that a typed line may give, either.
  await userEvent.keyboard('correct horse battery{Enter}');
  // The program breaks and frames the line. Compared by letters and digits alone, both sides read
  // "fixtheloginpage".
  pty.data('\r\n> fix the\r\n  login page');
  await shows('login');
  // Four times Backspace turns "fix tthe" into "fix ", and "the" completes it. The arrow's escape
  // sequence must leave no letters in the title.
  await userEvent.keyboard('fix tthe{Backspace}{Backspace}{Backspace}{Backspace}the{ArrowLeft} login page{Enter}');
  pty.data('\r\n> /rename  Login  work');
  await shows('work');
  // A rename counts even after a title was found in a typed line, and its double spaces shrink to
  // one.
  await userEvent.keyboard('/rename  Login  work{Enter}');
  expect(sessionTitle.mock.calls).toEqual([
    ['vim', 'terminal-title'],
    ['fix the login page', 'submitted-prompt'],
    ['Login work', 'user-rename'],
  ]);
});

it('scrolls a program that fills the screen by three lines with a notch of the wheel', async () => {
  const { pty, box } = await openTerminal();
  pty.data('\u001B[?1049h');
  await vi.waitFor(() => expect(pty.acknowledged).toBe(8));
  const turn = (deltaY: number) =>
    box.querySelector('.xterm-screen')!.dispatchEvent(new WheelEvent('wheel', { deltaY, bubbles: true }));
  turn(120);
  turn(-120);
  // A full-screen program has no scrollback to move through, so each notch becomes three arrow
  // keys: down for a positive delta, up for a negative one.
  expect(pty.typed).toBe('\u001B[B'.repeat(3) + '\u001B[A'.repeat(3));
});

it('tells a program in bytes where the mouse was pressed, also far to the right', async () => {
  const { pty, box } = await openTerminal();
  pty.data('\u001B[?1000h');
  await vi.waitFor(() => expect(pty.acknowledged).toBe(8));
  const cellWidth = box.querySelector('.xterm-screen')!.clientWidth / pty.created[0]!.cols;
  await userEvent.click(box.querySelector('.xterm-scrollable-element')!, { position: { x: 99.5 * cellWidth, y: 5 } });
  // A press and a release around column 100, whose sign takes one byte as a report and two in a text.
  const report = (kind: number): unknown => expect.stringMatching(`^27 91 77 ${kind} 1[34]\\d 33$`);
  // The old mouse report adds 32 to every value: a press is 32, a release 35, row 1 is 33 and
  // column 100 is 132. As UTF-8 text 132 would become two bytes, so the report has to go out as
  // raw bytes.
  expect(pty.written).toEqual([report(32), report(35)]);
});

it('can be read out from when a screen reader is switched on', async () => {
  const { pty, shows, box, switchScreenReader } = await openTerminal();
  pty.data('done in 3 s');
  await shows('done in 3 s');
  const readOut = () => box.querySelector('.xterm-accessibility-tree')?.textContent ?? '';
  expect(readOut()).toBe('');
  switchScreenReader(true);
  // The text was written before the screen reader came on, so what is already on the screen has to
  // be read out too, not just new output.
  await vi.waitFor(() => expect(readOut()).toContain('done in 3 s'));
  switchScreenReader(false);
  await vi.waitFor(() => expect(readOut()).toBe(''));
});

it('opens a web address when it is clicked with the command key', async () => {
  const { pty, shows, box, openLink } = await openTerminal();
  pty.data('https://example.org/a, \u001B]8;;https://example.org/b\u001B\\there\u001B]8;;\u001B\\');
  await shows('there');
  const screen = box.querySelector('.xterm-screen')!;
  const widthOf = (letters: number): number => (letters * screen.clientWidth) / pty.created[0]!.cols;
  // Cell 5 lies in the address that is written out, cell 27 in the word "there", whose address is
  // hidden behind it.
  for (const x of [widthOf(5), widthOf(27)]) {
    await userEvent.hover(screen, { position: { x, y: 5 } });
    await vi.waitFor(() => expect(box.querySelector('.terminal-box')!.getAttribute('title')).toContain('Ctrl+click'));
    // The click without Control must open nothing: four clicks lead to two opened addresses.
    await userEvent.click(screen, { position: { x, y: 5 } });
    await userEvent.click(screen, { position: { x, y: 5 }, modifiers: ['Control'] });
  }
  expect(openLink.mock.calls).toEqual([['https://example.org/a'], ['https://example.org/b']]);
});

it('takes commands by an event in automated runs only', async () => {
  const send = (detail: unknown) => window.dispatchEvent(new CustomEvent('vorn:terminal-benchmark-input', { detail }));
  const person = await openTerminal();
  send({ id: 'pty-1', command: 'make' });
  // A pane outside an automated run ignores the event even though its id and command are right.
  expect(person.pty.typed).toBe('');
  const driver = await openTerminal({}, true);
  // No detail, another terminal's id, a command with a line break and a missing command are all
  // ignored. If one got through, it would stand before "make" in the typed text.
  for (const detail of [null, { id: 'pty-2', command: 'a' }, { id: 'pty-1', command: 'a\nb' }, { id: 'pty-1' }])
    send(detail);
  send({ id: 'pty-1', command: 'make' });
  expect(driver.pty.typed).toBe('make\r');
});
