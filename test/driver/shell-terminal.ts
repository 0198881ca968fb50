import { expect } from 'vitest';
import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import { program } from '../program.ts';
import { startApplication } from './application.ts';
import { makeFolder } from './fixture.ts';

export const SHELLS = ['bash', 'zsh', 'fish'] as const;
export const patience = { timeout: 60_000 };

/** A home whose start-up files give each shell a prompt of two lines, an alias and a prompt hook. */
export function shellHome(files: Readonly<Record<string, string>> = {}): string {
  const alias = `alias greet='echo hello there'`;
  return makeFolder({
    '.bashrc': `PS1='upper line\\n> '\n${alias}\nPROMPT_COMMAND='echo hooked'\n`,
    '.zshrc': `PROMPT=$'upper line\\n> '\n${alias}\nprecmd() { echo hooked }\n`,
    '.config/fish/config.fish': `set fish_greeting; set fish_autosuggestion_enabled 0; ${alias}
      function fish_prompt; printf 'upper line\\n> '; end
      function hook --on-event fish_prompt; echo hooked; end\n`,
    // Else fish would start reading all manual pages.
    '.local/share/fish/generated_completions/none': '',
    ...files,
  });
}

/** Runs in the page. */
function countPrompts(): void {
  const page = globalThis as unknown as { vorn: HostApi; prompts: number };
  page.prompts = 0;
  page.vorn.onPtyControl((message) => {
    if (message.type === 'event' && message.kind === 'prompt.ready') page.prompts += 1;
  });
}

/** The application with one terminal, in which a real shell stands at its first prompt. */
export async function openShell(
  shell: (typeof SHELLS)[number],
  { folder = makeFolder(), home = shellHome(), variables = {} } = {},
) {
  const environment = { SHELL: program(shell), HISTFILE: undefined, ZDOTDIR: undefined, LC_ALL: 'C.UTF-8' };
  const application = await startApplication({ folder, home, environment: { ...environment, ...variables } });
  const { page } = application;
  const rowElements = page.locator('.xterm-rows > div');
  const markElements = page.locator('.terminal-block-mark:visible');
  const rows = async () => (await rowElements.allTextContents()).map((row) => row.replaceAll('\u00A0', ' ').trimEnd());
  const prompts = () => page.evaluate<number>('prompts');
  const cardPart = async (name: string) =>
    (await page.locator(`.terminal-hint-${name}:visible`).allTextContents()).join();

  async function untilPrompt(act: () => Promise<unknown>): Promise<void> {
    const before = await prompts();
    await act();
    await expect.poll(prompts, { timeout: 120_000 }).toBeGreaterThan(before);
    await expect.poll(async () => (await rows()).findLast(Boolean), patience).toBe('>');
  }

  /** Marks are in the page in the order in which they were first drawn; this is the order on the screen. */
  async function placedMarks() {
    const placed = (await markElements.all()).map(async (mark) => ({ mark, box: (await mark.boundingBox())! }));
    return (await Promise.all(placed)).toSorted((one, other) => one.box.y - other.box.y);
  }

  async function openHistory(): Promise<void> {
    await page.locator('.xterm-screen').click({ button: 'right' });
    await page.getByRole('menuitem', { name: 'Insert from history…' }).click();
    await page.locator('.quick-pick-input').waitFor();
  }

  const openTerminal = () => untilPrompt(() => page.keyboard.press('Control+Backquote'));

  try {
    await page.evaluate(countPrompts);
    await openTerminal();
  } catch (error) {
    await application[Symbol.asyncDispose]();
    throw error;
  }
  return {
    application,
    page,
    rows,
    untilPrompt,
    openHistory,
    /** Closes all tabs and opens a terminal with a new shell, which may be another one than before. */
    async startAnew(next?: (typeof SHELLS)[number]): Promise<void> {
      const tabs = page.locator('.tab');
      for (let left = await tabs.count(); left > 0; left -= 1) {
        await tabs.first().locator('.tab-close').click();
        await expect.poll(() => tabs.count(), patience).toBeLessThan(left);
      }
      if (next) {
        const profile = { id: next, name: next, command: '', args: [], env: { SHELL: program(next) } };
        await application.applySettings({ terminalProfiles: [profile], defaultTerminalProfile: next });
      }
      await openTerminal();
    },
    run: (line: string) => untilPrompt(() => page.keyboard.type(`${line}\n`)),
    shows: (text: string) => expect.poll(async () => (await rows()).join('\n'), patience).toContain(text),
    marks: () => markElements.allTextContents(),
    hint: () => cardPart('text'),
    proposal: () => cardPart('command'),
    clipboard: () => page.evaluate<string>('vorn.clipboardReadText()'),
    /** The text of the row beside which a mark stands; a negative place counts from the last. */
    async rowOfMark(place: number): Promise<string | undefined> {
      const mark = (await placedMarks()).at(place)?.box;
      const first = (await rowElements.first().boundingBox())!;
      return mark && (await rows())[Math.floor((mark.y + mark.height / 2 - first.y) / first.height)];
    },
    /** Takes an entry of a mark's menu. */
    async choose(place: number, entry: string): Promise<void> {
      await (await placedMarks()).at(place)!.mark.click();
      await page.getByRole('menuitem', { name: entry }).click();
    },
    async isCardInSight(): Promise<boolean> {
      const [card, pane] = await Promise.all(
        ['.terminal-hint', '.terminal-pane'].map((selector) => page.locator(selector).boundingBox()),
      );
      return card != null && card.y + card.height <= pane!.y + pane!.height + 1;
    },
    /** What the history offers, by the alphabet. */
    async offered(): Promise<string[]> {
      await openHistory();
      await page.getByRole('option').or(page.getByText('No commands found')).first().waitFor();
      const commands = await page.getByRole('option').allTextContents();
      await page.keyboard.press('Escape');
      return commands.filter((text) => text !== 'No commands found').toSorted();
    },
    /** Clicks the link at the first character of some text on the screen. */
    async followLink(text: string): Promise<void> {
      const shown = await rows();
      const row = shown.findIndex((each) => each.includes(text));
      const box = (await rowElements.nth(row).boundingBox())!;
      const cell = (await page.locator('.xterm-helper-textarea').boundingBox())!.width;
      const [x, y] = [box.x + (shown[row]!.indexOf(text) + 0.5) * cell, box.y + box.height / 2];
      await page.mouse.move(x, y, { steps: 3 });
      await page.locator('.terminal-box[title]').waitFor(patience);
      await page.keyboard.down('Control');
      await page.mouse.click(x, y);
      await page.keyboard.up('Control');
    },
    [Symbol.asyncDispose]: () => application[Symbol.asyncDispose](),
  };
}
