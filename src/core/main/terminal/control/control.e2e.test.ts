import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import { startApplication } from '#test/driver/application.ts';
import { makeFolder } from '#test/driver/fixture.ts';
import { program } from '#test/program.ts';
import { bridgesOf } from './testing.ts';

const patience = { timeout: 30_000 };

interface Heard {
  prompts: number;
  commands: string[];
}

/** Notes what the window hears, beside its own terminal. */
function listen(): void {
  const page = globalThis as unknown as { vorn: HostApi; heard: Heard };
  const heard: Heard = (page.heard = { prompts: 0, commands: [] });
  page.vorn.onPtyControl((message) => {
    if (message.type !== 'event') return;
    if (message.kind === 'prompt.ready') heard.prompts += 1;
    if (message.kind !== 'command.finished' || message.exit.kind !== 'code') return;
    heard.commands.push(`${message.journal.command} → ${message.exit.code} ${message.journal.output.text}`.trim());
  });
}

async function openTerminal(shell: 'bash' | 'zsh' | 'fish', runtime = makeFolder()) {
  const home = makeFolder({ '.zshrc': '', '.local/share/fish/generated_completions/none': '' });
  const environment = { SHELL: program(shell), XDG_RUNTIME_DIR: runtime };
  const application = await startApplication({ folder: makeFolder(), home, environment });
  const { page } = application;
  const heard = () => page.evaluate(() => (globalThis as unknown as { heard: Heard }).heard);
  const untilPrompt = (count: number) =>
    expect.poll(async () => (await heard()).prompts, patience).toBeGreaterThanOrEqual(count);
  await page.evaluate(listen);
  await page.keyboard.press('Control+Backquote');
  await untilPrompt(1);
  return {
    application,
    page,
    heard,
    untilPrompt,
    runtime,
    shows: (text: string) => expect.poll(() => page.locator('.xterm-rows').textContent(), patience).toContain(text),
    bridges: () => bridgesOf(join(runtime, 'vorn')),
    directories: () => readdirSync(join(runtime, 'vorn')).filter((name) => name.startsWith('c-')),
    [Symbol.asyncDispose]: () => application[Symbol.asyncDispose](),
  };
}

it.each(['bash', 'zsh', 'fish'] as const)(
  '%s tells the window its commands, and goes on plain without its bridge',
  async (shell) => {
    await using terminal = await openTerminal(shell);
    const { page, heard, untilPrompt, shows, bridges, directories } = terminal;
    const badge = page.locator('.terminal-control-badge');
    await page.keyboard.type('echo yes\n');
    await untilPrompt(2);
    await page.keyboard.type('false\n');
    await untilPrompt(3);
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

    process.kill(bridges()[0]!, 'SIGKILL');
    await expect.poll(() => badge.textContent(), patience).toBe('No command marks: the link to the shell was lost');
    await page.keyboard.type('echo st""ill here\n');
    await shows('still here');
    expect((await heard()).commands).toHaveLength(3);
    await expect.poll(directories, patience).toEqual([]);
  },
);

it('leaves no bridge and no directory after a closed tab, a quit or a killed host', async () => {
  await using closed = await openTerminal('bash');
  const { runtime, bridges, directories } = closed;
  const expectNothingLeft = () => expect.poll(() => [bridges(), directories()], patience).toEqual([[], []]);
  await closed.page.locator('.tab-close').click();
  await expectNothingLeft();
  await closed.page.keyboard.press('Control+Backquote');
  await closed.untilPrompt(2);
  closed.application.host.kill('SIGTERM');
  await closed.application.ended();
  expect(directories()).toEqual([]);
  await expectNothingLeft();

  await using killed = await openTerminal('fish', runtime);
  killed.application.host.kill('SIGKILL');
  await expectNothingLeft();

  // With its bridge gone too, nobody is there to tidy up until the next terminal starts.
  await using crashed = await openTerminal('zsh', runtime);
  const [bridge] = bridges();
  const left = directories();
  process.kill(bridge!, 'SIGSTOP');
  crashed.application.host.kill('SIGKILL');
  await crashed.application.ended();
  process.kill(bridge!, 'SIGKILL');
  await using next = await openTerminal('bash', runtime);
  expect([left.length, next.directories().length, next.directories().includes(left[0]!)]).toEqual([1, 1, false]);
});
