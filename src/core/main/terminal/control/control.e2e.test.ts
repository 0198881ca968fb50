/*
 * Runs the whole application with real bash, fish and zsh shells and checks the control channel
 * from the window's side. `openTerminal` starts the application, records control events in the
 * page and returns helpers for tabs, bridge processes and session directories. The first test
 * follows commands and then kills the bridge under a living shell; the second ends things in one
 * of the ways in `ENDS` and checks that no process or directory is left.
 */
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, it } from 'vitest';
import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import { startApplication } from '#test/driver/application.ts';
import { makeFolder } from '#test/driver/fixture.ts';
import { startOnce } from '#test/driver/start-once.ts';
import { program } from '#test/program.ts';
import { bridgesOf } from './testing.ts';

const patience = { timeout: 30_000 };

interface Heard {
  prompts: number;
  commands: string[];
}

/** Notes what the window hears, beside its own terminal. */
function listen(): void {
  // This function runs inside the page, so it can use no values from the module around it.
  const page = globalThis as unknown as { vorn: HostApi; heard: Heard };
  const heard: Heard = (page.heard = { prompts: 0, commands: [] });
  page.vorn.onPtyControl((message) => {
    if (message.type !== 'event') return;
    if (message.kind === 'prompt.ready') heard.prompts += 1;
    if (message.kind !== 'command.finished' || message.exit.kind !== 'code') return;
    // Without output the text would end in a space, which `trim` removes: `false → 1`.
    heard.commands.push(`${message.journal.command} → ${message.exit.code} ${message.journal.output.text}`.trim());
  });
}

async function openTerminal(shell: 'bash' | 'zsh' | 'fish', runtime = makeFolder()) {
  // The empty `.zshrc` keeps zsh from putting its setup questions to a new user, which would stand
  // in place of a prompt.
  const home = makeFolder({ '.zshrc': '', '.local/share/fish/generated_completions/none': '' });
  const environment = { SHELL: program(shell), XDG_RUNTIME_DIR: runtime };
  const application = await startApplication({ folder: makeFolder(), home, environment });
  const { page } = application;
  const heard = () => page.evaluate(() => (globalThis as unknown as { heard: Heard }).heard);
  const untilPrompt = (count: number) =>
    expect.poll(async () => (await heard()).prompts, patience).toBeGreaterThanOrEqual(count);
  // Has to come before the terminal opens, or its first prompt could pass unheard.
  await page.evaluate(listen);
  await page.keyboard.press('Control+Backquote');
  await untilPrompt(1);
  return {
    application,
    page,
    heard,
    untilPrompt,
    runtime,
    closeTab: () => page.locator('.tab-close').click(),
    async openTab(): Promise<void> {
      // Read before the new tab opens: with 4 prompts heard so far, it waits for the fifth. An
      // earlier shell's prompts cannot satisfy that.
      const { prompts } = await heard();
      await expect.poll(() => page.locator('.tab').count(), patience).toBe(0);
      await page.keyboard.press('Control+Backquote');
      await untilPrompt(prompts + 1);
    },
    shows: (text: string) => expect.poll(() => page.locator('.xterm-rows').textContent(), patience).toContain(text),
    bridges: () => bridgesOf(join(runtime, 'vorn')),
    directories: () => readdirSync(join(runtime, 'vorn')).filter((name) => name.startsWith('c-')),
    [Symbol.asyncDispose]: () => application[Symbol.asyncDispose](),
  };
}

type OpenTerminal = Awaited<ReturnType<typeof openTerminal>>;

const expectNothingLeft = ({ bridges, directories }: OpenTerminal) =>
  expect.poll(() => [bridges(), directories()], patience).toEqual([[], []]);

const ENDS = {
  async 'a closed tab, or a quit'(terminal: OpenTerminal) {
    const { application, directories } = terminal;
    await terminal.closeTab();
    await expectNothingLeft(terminal);
    await terminal.openTab();
    application.host.kill('SIGTERM');
    expect(await application.ended()).toBe(0);
    expect(application.output).not.toContain('[pty]');
    // Checked once, without polling: the directory has to be gone by the time the host has ended.
    expect(directories()).toEqual([]);
    await expectNothingLeft(terminal);
  },
  async 'a killed host'(terminal: OpenTerminal) {
    // SIGKILL cannot be handled, so none of the host's own disposal runs and the bridge and the
    // directory have to go without it.
    terminal.application.host.kill('SIGKILL');
    await expectNothingLeft(terminal);
  },
  // Nobody is there to tidy up until the next terminal starts.
  async 'a host that was killed with its bridge'({ application, runtime, bridges, directories }: OpenTerminal) {
    const [bridge] = bridges();
    const left = directories();
    // A stopped bridge cannot react to the host's end, so its directory stays behind. SIGKILL
    // works on a stopped process too.
    process.kill(bridge!, 'SIGSTOP');
    application.host.kill('SIGKILL');
    await application.ended();
    process.kill(bridge!, 'SIGKILL');
    await using next = await openTerminal('bash', runtime);
    // One directory was left, one exists now, and it is not the old one: the second start cleared
    // that before making its own.
    expect([left.length, next.directories().length, next.directories().includes(left[0]!)]).toEqual([1, 1, false]);
  },
};

// Each shell is paired with one way to end, so three of the nine combinations run.
describe.each([
  ['bash', 'a closed tab, or a quit'],
  ['fish', 'a killed host'],
  ['zsh', 'a host that was killed with its bridge'],
] as const)('%s', (shell, end) => {
  const running = startOnce(() => openTerminal(shell));

  it('tells the window its commands, and goes on plain without its bridge', async () => {
    const { page, heard, untilPrompt, shows, bridges, directories } = await running();
    const badge = page.locator('.terminal-control-badge');
    await page.keyboard.type('echo yes\n');
    await untilPrompt(2);
    await page.keyboard.type('false\n');
    await untilPrompt(3);
    // The quotes in `ti""red` keep the typed line from containing `tired`, so a match must come
    // from the output. `exec` leaves one process to interrupt, and the 130 expected below is 128
    // plus 2, the number of SIGINT.
    await page.keyboard.type(`sh -c 'echo ti""red; exec sleep 99'\n`);
    await shows('tired');
    await page.keyboard.press('Control+c');
    await untilPrompt(4);
    expect((await heard()).commands).toEqual([
      'echo yes → 0 yes',
      'false → 1',
      expect.stringContaining("99' → 130 tired"),
    ]);
    expect([await badge.getAttribute('data-mode'), await badge.isVisible()]).toEqual(['active', false]);

    // This ends the channel but not the shell: the next line still runs, while the list stays at
    // three commands.
    process.kill(bridges()[0]!, 'SIGKILL');
    await expect.poll(() => badge.textContent(), patience).toBe('No command marks: the link to the shell was lost');
    await page.keyboard.type('echo st""ill here\n');
    await shows('still here');
    expect((await heard()).commands).toHaveLength(3);
    await expect.poll(directories, patience).toEqual([]);
  });

  it(`leaves no bridge and no directory after ${end}`, async () => {
    const terminal = await running();
    // A fresh tab gives the shell a new channel, whatever state the terminal was in before.
    await terminal.closeTab();
    await expectNothingLeft(terminal);
    await terminal.openTab();
    await ENDS[end](terminal);
  });
});
