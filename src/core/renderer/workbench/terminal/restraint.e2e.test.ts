/*
 * Drives real shells in the running app and checks what it refuses to do: keep or offer secrets,
 * believe markers that a program prints, or run a proposed command behind text already typed. The
 * second test also ends the shell and starts another in the same pane, to see that marks go on.
 */
import { globSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, it } from 'vitest';
import { openShell, patience, SHELLS, shellHome } from '#test/driver/shell-terminal.ts';

describe.each(SHELLS)('in %s', (shell) => {
  it('stores no secret, offers none again, and believes no printed marker', async () => {
    const home = shellHome();
    await using terminal = await openShell(shell, { home });
    const { page, run, marks } = terminal;
    // Each secret here contains "hush", so one search of the history files covers them all.
    await run('export API_TOKEN=hush-token');
    await run(' echo hush-blank');
    await run(`echo ghp_${'hush'.repeat(9)}`);
    await page.locator('.terminal-block-mark[title*="[redacted"]').last().click();
    expect(await page.getByRole('menuitem', { name: 'Run again' }).isDisabled()).toBe(true);
    await page.keyboard.press('Escape');

    // String.raw leaves the backslashes to the shell's printf, which turns them into the sequences
    // shells use to report prompts and exit codes. Believed, they would show a 7 among the marks.
    const forged = String.raw`printf '\033]133;D;7\007\033]133;A\007\033]133;C\007\033]633;D;7\007'`;
    await run(forged);
    await expect.poll(marks, patience).toEqual(['✓', '✓', '✓', '✓']);
    await expect.poll(terminal.offered, patience).toEqual([forged]);
    const stored = () =>
      globSync(join(home, '.config/Vorn/terminal-history*'))
        .map((file) => readFileSync(file, 'latin1'))
        .join();
    // Waiting for the last command first matters: a history not yet written would pass the next
    // check for nothing.
    await expect.poll(stored, patience).toContain('printf');
    expect(stored()).not.toContain('hush');
  });

  it('runs no proposal behind what was typed ahead, and marks again after a restart', async () => {
    await using terminal = await openShell(shell);
    const { page, run, marks, shows, proposal } = terminal;
    await run('git --version');
    await page.keyboard.type('gti --version\necho ahead ');
    await expect.poll(proposal, patience).toBe('git --version');
    await page.keyboard.press('Control+Enter');
    // The proposal joined the waiting text but was not run, so there are still two marks. The
    // empty run below sends the line and adds the third.
    await shows('> echo ahead git --version');
    expect(await marks()).toEqual(['✓', '127']);
    await run('');

    await page.keyboard.type('exit 3\n');
    await page.locator('.terminal-pane:not(.running)').waitFor(patience);
    await expect.poll(marks, patience).toEqual(['✓', '127', '✓', '3']);
    await terminal.untilPrompt(() => page.keyboard.press('Enter'));
    await run('echo anew');
    await expect.poll(() => terminal.rowOfMark(-1), patience).toBe('anew');
    await run('clear');
    await run('seq 5 6');
    await terminal.choose(-1, 'Copy output');
    await expect.poll(terminal.clipboard, patience).toBe('5\n6');
  });
});
