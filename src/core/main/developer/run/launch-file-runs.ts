/*
 * Converts one launch entry of a debugger into a run configuration that starts the program
 * directly, or gives null. The entry's type selects a function in COMMANDS, whose first word
 * becomes the command and whose other words go before the entry's own arguments. Workspace
 * placeholders are replaced by the root on the way, and a shared flag records whether another
 * placeholder was left over. The flag is read last, after all values have been converted.
 */
import path from 'node:path';
import { isPlainRecord } from '#contracts/shared/channels/checks.ts';
import { isRunConfigurationInput, type RunConfiguration } from '#contracts/shared/developer/run-configurations.ts';

type Launch = Readonly<Record<string, unknown>>;

/**
 * With runtimeExecutable 'npm', runtimeArgs ['run', 'dev'] and no program this gives npm run dev.
 * Flattening lets runtimeArgs be a single string or a list.
 */
const node = ({ runtimeExecutable, runtimeArgs = [], program }: Launch): unknown[] => [
  runtimeExecutable ?? 'node',
  ...[runtimeArgs].flat(),
  ...(program === undefined && runtimeExecutable !== undefined ? [] : [program]),
];
const python = ({ python: interpreter, module, program }: Launch): unknown[] => [
  interpreter ?? (process.platform === 'win32' ? 'python' : 'python3'),
  ...(module === undefined ? [program] : ['-m', module]),
];
/**
 * Mode 'exec' starts the program itself. A mode other than these three gives an empty list, which
 * leaves no command and makes the whole entry null.
 */
const go = ({ mode = 'debug', program }: Launch): unknown[] => {
  if (mode === 'exec') return [program];
  return mode === 'debug' || mode === 'auto' ? ['go', 'run', program] : [];
};
const native = ({ program }: Launch): unknown[] => [program];

/** The command and first arguments that the debugger of each type would start. */
const COMMANDS = new Map<unknown, (launch: Launch) => unknown[]>([
  ['node', node],
  ['pwa-node', node],
  ['js-debug', node],
  ['python', python],
  ['debugpy', python],
  ['go', go],
  ['delve', go],
  ['lldb', native],
  ['codelldb', native],
  ['lldb-dap', native],
  ['cppdbg', native],
  ['coreclr', ({ program }) => ['dotnet', program]],
  ['php', ({ program }) => ['php', program]],
]);

/** Null for an entry that attaches, needs its debugger, or depends on more than its workspace folder. */
export function runConfigurationOfLaunch(entry: unknown, root: string): RunConfiguration | null {
  if (!isPlainRecord(entry) || entry['request'] !== 'launch') return null;
  const { name, type, args = [], cwd, env, envFile, preLaunchTask, postDebugTask } = entry;
  const [command, ...leading] = COMMANDS.get(type)?.(entry) ?? [];
  if (!Array.isArray(args) || command === undefined) return null;
  let isComplete = true;
  const inRoot = (value: unknown): unknown => {
    if (typeof value !== 'string') return value;
    const folder = /\$\{workspace(?:Folder|Root)\}/g;
    // Once false, the flag stays false. For '${workspaceFolder}/${file}' the remainder '/${file}'
    // still holds a placeholder, so the entry is given up.
    isComplete &&= !value.replace(folder, '').includes('${');
    // A replacer function keeps a '$' in the root literal; in a replacement string, '$&' would
    // have a special meaning.
    return value.replace(folder, () => root);
  };
  // A path equal to the root becomes an empty string and then undefined, so the member is left out
  // below.
  const relative = (value: unknown): unknown =>
    typeof value === 'string' ? path.relative(root, path.resolve(root, String(inRoot(value)))) || undefined : value;
  const members = Object.entries({
    name,
    command: inRoot(command),
    args: [...leading, ...args].map(inRoot),
    cwd: relative(cwd),
    env: isPlainRecord(env) ? Object.fromEntries(Object.entries(env).map(([key, each]) => [key, inRoot(each)])) : env,
    envFile: relative(envFile),
    preLaunchTask,
    postDebugTask,
  });
  const configuration = Object.fromEntries(members.filter(([, value]) => value !== undefined && value !== null));
  return isComplete && isRunConfigurationInput(configuration) ? configuration : null;
}
