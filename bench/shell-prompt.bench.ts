/*
 * Times how long a shell takes from Enter to its next prompt, for bash, zsh and fish in turn. One
 * window holds two terminals: one keeps the shell it was started with, the other runs a second
 * shell inside the first as the peer. Both go through `enter`, which types the line, lets it
 * settle and only then starts the clock.
 */
import { rmSync } from 'node:fs';
import { setTimeout as pause } from 'node:timers/promises';
import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import { makeFolder } from '#test/driver/fixture.ts';
import { requireProgram } from '#test/programs.mjs';
import type { Bench } from './support/harness.ts';
import { startWindow } from './support/window.ts';

/**
 * The same prompt in each shell lets one pattern in `enter` recognise them all.
 */
const FILES = {
  '.bashrc': `PS1='ready> '`,
  '.zshrc': `PS1='ready> '`,
  '.config/fish/config.fish': `function fish_prompt; printf 'ready> '; end`,
  '.local/share/fish/generated_completions/none': '',
};

/** Longer than the host gathers output and paces input. */
const REST_MS = 60;

async function openShell(): Promise<string> {
  const { vorn } = globalThis as unknown as { vorn: HostApi };
  const { id } = await vorn.ptyCreate({ cols: 100, rows: 30 });
  // Acknowledges output by its length as it arrives; the listener stays for as long as the page
  // does.
  vorn.onPtyData((output) => output.id === id && vorn.ptyAck(id, output.data.length));
  vorn.ptyAttach(id);
  return id;
}

/** Answers the time from Enter until the window has the prompt that follows the line's output. */
async function enter([id = '', line = '']: readonly string[]): Promise<number> {
  const { vorn } = globalThis as unknown as { vorn: HostApi };
  vorn.ptyWrite(id, line);
  // The line's echo comes before the listener and the clock start, so neither includes it.
  await new Promise((resolve) => setTimeout(resolve, 60));
  const prompt = Promise.withResolvers<void>();
  let shown = '';
  const stop = vorn.onPtyData((output) => {
    // The typed `do""ne` doesn't match, only the printed `done` does. Pieces are joined first,
    // because a match may be spread over several.
    if (output.id === id && /done\r\n[^]*ready>/.test((shown += output.data))) prompt.resolve();
  });
  const start = performance.now();
  vorn.ptyWrite(id, '\r');
  await prompt.promise;
  stop();
  return performance.now() - start;
}

/** What a shell's reports cost a person for each command. */
const bench: Bench = async (compare) => {
  for (const shell of ['bash', 'zsh', 'fish'] as const) {
    const home = makeFolder(FILES);
    try {
      await using window = await startWindow({ folder: home, home, environment: { SHELL: requireProgram(shell) } });
      const [reporting, bare] = [await window.run(openShell), await window.run(openShell)];
      const time = async (id: string, line = 'echo do""ne'): Promise<number> => {
        await pause(REST_MS);
        return await window.run(enter, [id, line]);
      };
      // A shell started by hand reports nothing.
      await time(bare, `echo do""ne; ${requireProgram(shell)}`);
      await compare({
        name: `from Enter to the next prompt in ${shell}`,
        rounds: 25,
        run: () => time(reporting),
        peer: { name: 'the shell without its script', run: () => time(bare) },
        atMost: { more: 20 },
      });
    } finally {
      rmSync(home, { recursive: true, force: true, maxRetries: 5 });
    }
  }
};
export default bench;
