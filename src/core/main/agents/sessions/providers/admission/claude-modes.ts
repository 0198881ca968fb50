/*
 * Finds out which permission modes an installed claude command offers by running it with --help
 * and reading the choices out of the printed text. The executable and the attempt are checked
 * before and after the run, and the output then goes to the parser. A failed run or a help text of
 * another shape gives an empty list, so that callers get the whole list or nothing.
 */
import { isPermissionToken } from '#contracts/shared/ai-tasks/permissions.ts';
import type { Environment } from '../../../../platform/process/environment.ts';
import type { ExecuteProcess } from '../../../../platform/process/process-execution.ts';

const MAX_HELP_CHARS = 64 * 1024;
const HELP_TIMEOUT_MS = 5000;
const MAX_MODES = 64;

/** From the tool's help text. None at all, unless every one of them is usable. */
export function claudePermissionModes(help: string): string[] {
  if (help.length > MAX_HELP_CHARS) return [];
  const option = /--permission-mode\s+<mode>/.exec(help);
  if (!option) return [];
  // Cut off at the next indented line that starts with two dashes, so that the choices of a later
  // option are not taken for these.
  const section = help.slice(option.index + option[0].length).split(/\r?\n(?=\s+--)/, 1)[0]!;
  const choices = /\(choices:\s*([^)]*)\)/.exec(section)?.[1];
  if (choices === undefined) return [];
  const modes = choices.split(',').map((choice) => choice.trim().replace(/^"([^"]*)"$/, '$1'));
  // For example, default, plan gives both modes, but default, default gives none, because the set
  // is then shorter than the list.
  const areUsable = modes.length <= MAX_MODES && modes.every(isPermissionToken) && new Set(modes).size === modes.length;
  return areUsable ? modes : [];
}

export async function discoverClaudePermissionModes(input: {
  readonly command: string;
  readonly cwd: string;
  readonly env: Environment;
  readonly signal: AbortSignal;
  readonly assertExecutable: (command: string) => Promise<string>;
  readonly assertCurrent: () => void;
  readonly execute: ExecuteProcess;
}): Promise<string[]> {
  const { command, cwd, env, signal, assertExecutable, assertCurrent, execute } = input;
  const executable = await assertExecutable(command);
  assertCurrent();
  const { code, stdout } = await execute(executable, ['--help'], { cwd, env, signal, timeoutMs: HELP_TIMEOUT_MS });
  assertCurrent();
  // Checked once more after the run: if this rejects, the output of a tool that was replaced
  // meanwhile is dropped.
  await assertExecutable(command);
  return code === 0 ? claudePermissionModes(stdout) : [];
}
