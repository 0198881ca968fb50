import { expect, it } from 'vitest';
import { program } from '#test/program.ts';
import { createShellHost } from './testing.ts';

const PROMPT = 'ready> ';
const LINES = ['true', 'echo a', 'echo a', ' echo b', 'false', 'printf abc', 'nosuchcommand', 'cd /'];
const TRACED = ['set -x', 'true', 'echo a', 'false', 'set +x', 'true'];
const TRAPS = `trap 'echo "D:$BASH_COMMAND"' DEBUG; trap 'echo "E:$?"' ERR; trap 'echo bye' EXIT`;
/** As themes and add-ons leave them. */
const STARSHIP = `preexec_() { :; }; draw() { PS1="\${?}${PROMPT}"; }; PROMPT_COMMAND=('draw' 'echo "two $?"')`;

const files = (settings: string) => ({
  '.bashrc': `PS1='${PROMPT}'\n${settings}\n`,
  '.zshrc': `PS1='${PROMPT}'\n${settings}\n`,
  '.config/fish/config.fish': `function fish_prompt; printf '${PROMPT}'; end
    set fish_greeting; set fish_autosuggestion_enabled 0\n${settings}\n`,
});

/** Enters the lines, and answers all that a person saw and the commands told. */
async function enterAll(shell: 'bash' | 'zsh' | 'fish', settings: string, lines: readonly string[], args: string[]) {
  const host = createShellHost({ files: files(settings) });
  const { type, shown, commands, prompts } = await host.open(program(shell), { args });
  const drawn = () => shown().split(PROMPT).length - 1;
  await expect.poll(drawn, { interval: 10 }).toBe(1);
  for (const [index, line] of lines.entries()) {
    type(`${line}\r`);
    await expect.poll(drawn, { interval: 10 }).toBe(index + 2);
  }
  if (args.length === 0 && !/(?:CHLD|DEBUG)$/.test(lines[0] ?? '')) await expect.poll(prompts).toBe(lines.length + 1);
  // A terminal shows nothing for a NUL.
  const seen = shown().slice(0, shown().lastIndexOf(PROMPT)).replaceAll('\0', '').replaceAll(host.home, '~');
  return { seen, texts: commands().map(({ text }) => text) };
}

it.each([
  ['bash', 'HISTCONTROL=ignoreboth', LINES],
  ['bash', `HISTIGNORE='echo*'; set -o noclobber -o nounset; shopt -s extglob failglob`, LINES],
  ['bash', '', TRACED],
  ['bash', 'set -x', ['true', 'false']],
  ['bash', `${TRAPS}; PROMPT_COMMAND='echo "hook $?"'`, ['true', 'false', 'set -T -E', 'false']],
  ['bash', STARSHIP, LINES],
  ['bash', `PROMPT_COMMAND='printf two'`, ['set -v', 'true', 'printf abc', 'set +v', 'true']],
  ['bash', 'set -v', ['true']],
  ['zsh', 'setopt no_unset no_clobber extended_glob hist_ignore_dups hist_ignore_space', LINES],
  ['zsh', 'hook() { echo "hook $?" }; precmd_functions+=(hook); precmd() { : }', LINES],
  ['zsh', 'hook() { echo "hook $?" }; precmd_functions+=(hook)', TRACED],
  ['zsh', 'set -x', ['true', 'false']],
  ['zsh', 'hook() { echo "hook $?" }; precmd_functions+=(hook)', ['set -v', 'true', 'printf abc', 'set +v', 'true']],
  ['zsh', 'set -v', ['true']],
  ['zsh', 'emulate sh', ['true', 'false']],
  ['fish', '', [...LINES, 'set fish_trace 1', 'true', 'set -e fish_trace', 'true']],
] as const)(
  '%s with %j shows what it shows elsewhere, and tells each line',
  { timeout: 60_000 },
  async (shell, settings, lines) => {
    const plain = await enterAll(shell, settings, lines, ['-i']);
    const { seen, texts } = await enterAll(shell, settings, lines, []);
    expect(seen).toBe(plain.seen);
    expect(texts).toEqual(lines);
  },
);

it('shows nothing to a DEBUG trap of zsh, and tells nothing any more', async () => {
  const lines = [`trap 'echo "D $(true)"' DEBUG`, 'true', 'echo a'];
  const plain = await enterAll('zsh', '', lines, ['-i']);
  const { seen, texts } = await enterAll('zsh', '', lines, []);
  expect([seen, texts]).toEqual([plain.seen, []]);
});

it('shows nothing to a CHLD trap, and tells nothing any more', async () => {
  const lines = [`trap 'echo "C$((++count))"' CHLD`, 'true', '/bin/true', 'echo a'];
  const plain = await enterAll('bash', '', lines, ['-i']);
  const { seen } = await enterAll('bash', '', lines, []);
  expect(seen.replaceAll(/C\d+/g, 'C')).toBe(plain.seen.replaceAll(/C\d+/g, 'C'));
});

it.each([
  ['bash', 'readonly PROMPT_COMMAND', 'shell_settings'],
  ['bash', 'shopt -u promptvars', 'shell_settings'],
  ['bash', `trap 'echo PROMPT_COMMAND' CHLD`, 'shell_settings'],
  ['zsh', `trap ': $ZSH_DEBUG_CMD' DEBUG`, 'shell_settings'],
  ['bash', `PS1='${PROMPT}' exec bash --norc`, 'shell_replaced'],
  ['zsh', `PS1='${PROMPT}' exec bash --norc`, 'shell_replaced'],
] as const)('%s with %j says why it tells nothing', async (shell, settings, reason) => {
  const host = createShellHost({ files: files(settings) });
  const { status, shown, shows } = await host.open(program(shell));
  await shows(PROMPT);
  await expect.poll(status, { timeout: 10_000 }).toMatchObject({ state: 'failed', reason });
  expect(shown()).not.toContain('PROMPT_COMMAND');
});
