/*
 * Finds the configuration that a debug start should use. The launch files of all workspace folders
 * are read and checked, their compounds are wrapped as configurations of a type of their own, and
 * the person picks when there are several. Workspace variables are replaced while reading, but
 * variables about the active file only in the entry that was picked. When the files offer nothing
 * and none was broken, a configuration is generated for the active file.
 */
import { isPlainRecord } from '#contracts/shared/channels/checks.ts';
import type { DebugLaunchConfiguration } from '#contracts/shared/debug/records.ts';
import { parseCompoundConfigurations } from '#contracts/shared/developer/compounds.ts';
import { MAX_RUN_CONFIGURATION_FILE_BYTES, MAX_RUN_CONFIGURATIONS } from '#contracts/shared/developer/run-limits.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { parseJsonWithComments } from '#contracts/shared/json/comments.ts';
import { utf8Length } from '#contracts/shared/json/utf8.ts';
import { classifyTaskVariable, resolveTaskVariables } from '#core/shared/developer/tasks/task-variables.ts';
import { relativeWithin } from '#core/shared/files/path-relation.ts';
import { selectRootForPath } from '#core/shared/platform/workspace-roots.ts';
import { failureText } from '#core/shared/text/failure-text.ts';
import type { DebugUiPorts, LaunchEntry } from '../contract.ts';
import { MAX_LAUNCH_NAME_CHARS } from '../limits.ts';

/**
 * Tried in this order within each folder, and every file that exists adds its entries; none
 * replaces another.
 */
const LAUNCH_FILES = ['.vscode/launch.json', 'launch.json', '.vorn/launch.json'];

export interface LaunchFilePorts extends Pick<DebugUiPorts, 'workspaceFolders' | 'readFileIfExists' | 'notify'> {
  readonly platform: string;
}

export type LaunchChoicePorts = LaunchFilePorts & Pick<DebugUiPorts, 'pickConfiguration' | 'activeFilePath'>;

export interface LaunchCompound {
  readonly stopAll: boolean;
  /** As the file has them: one may be no configuration that can start. */
  readonly members: readonly unknown[];
}

/**
 * Unwraps what `configurationsIn` packed. The members are still unchecked here, and
 * `startCompound` refuses the compound when one of them is not valid.
 */
export function compoundOf({ type, _vornCompound: compound }: DebugLaunchConfiguration): LaunchCompound | undefined {
  if (type !== 'compound' || !isPlainRecord(compound) || !Array.isArray(compound['members'])) return undefined;
  return { stopAll: compound['stopAll'] === true, members: compound['members'] };
}

/**
 * Checks only the fields that each start relies on; the rest is left to the adapter. A name of
 * exactly `MAX_LAUNCH_NAME_CHARS` still passes.
 */
export function isLaunchConfiguration(value: unknown): value is DebugLaunchConfiguration {
  if (!isPlainRecord(value)) return false;
  const { name, type, request } = value;
  const isNamed = typeof name === 'string' && name.length <= MAX_LAUNCH_NAME_CHARS;
  return isNamed && typeof type === 'string' && (request === 'launch' || request === 'attach');
}

/** A copy of a JSON value in which every text is changed, and no key. */
function mapTexts<Value>(value: Value, change: (text: string) => string): Value {
  if (typeof value === 'string') return change(value) as Value;
  if (Array.isArray(value)) return value.map((item: unknown) => mapTexts(item, change)) as Value;
  if (!isPlainRecord(value)) return value;
  // Goes into nested records too, so the members inside a compound get their variables replaced
  // along with it.
  return Object.fromEntries(Object.entries(value).map(([key, member]) => [key, mapTexts(member, change)])) as Value;
}

export function substituteWorkspaceVariables<Value>(value: Value, workspaceRoot: string): Value {
  // The replacement is a function because a replacement string would give `$&` or `$1` in a folder
  // name a special meaning. With the root `/w`, `${workspaceFolder}/a.js` becomes `/w/a.js`.
  return mapTexts(value, (text) => text.replace(/\$\{workspace(?:Folder|Root)\}/g, () => workspaceRoot));
}

/** The variables that tasks know too. Others stay as they are, for the attach questions or for the adapter. */
function substituteFileVariables({ configuration, workspaceRoot }: LaunchEntry, ports: LaunchChoicePorts): LaunchEntry {
  const file = ports.activeFilePath() ?? null;
  const pathSeparator = ports.platform === 'win32' ? '\\' : '/';
  // Null without an active file and for one outside the root. On Windows `src/a.ts` becomes
  // `src\a.ts`.
  const relativeFile = (file !== null && relativeWithin(workspaceRoot, file)?.replaceAll('/', pathSeparator)) || null;
  const context = {
    workspaceFolder: workspaceRoot,
    file,
    relativeFile,
    pathSeparator,
    env: {},
    envCaseInsensitive: false,
    inputs: {},
  };
  const valueOf = (reference: string, name: string): string => {
    // `reference` is the whole text with its braces, so returning it leaves the variable
    // untouched.
    if (classifyTaskVariable(name).kind !== 'builtin') return reference;
    const result = resolveTaskVariables(reference, context);
    // A built-in variable without a value ends the start with a message, so that its raw text does
    // not reach the adapter as a path.
    if (!result.ok) throw new Error(t('debug.variableNeedsFile', { variable: reference }));
    return result.value;
  };
  return { workspaceRoot, configuration: mapTexts(configuration, (text) => text.replace(/\$\{([^{}]+)\}/g, valueOf)) };
}

/** What the launch files of all folders offer. A broken file is named, and costs only what could not be read of it. */
export async function readLaunchConfigurations(ports: LaunchFilePorts): Promise<readonly LaunchEntry[]> {
  const reads = ports.workspaceFolders().flatMap((workspaceRoot) =>
    LAUNCH_FILES.map(async (name) => {
      const joined = `${workspaceRoot}/${name}`;
      const path = ports.platform === 'win32' ? joined.replaceAll('/', '\\') : joined;
      // A file that cannot be read counts as absent. The reads run side by side, yet `Promise.all`
      // keeps their order, so the entries stay sorted by folder and file.
      return { workspaceRoot, path, text: await ports.readFileIfExists(path).catch(() => undefined) };
    }),
  );
  const entries: LaunchEntry[] = [];
  for (const { workspaceRoot, path, text } of await Promise.all(reads)) {
    if (!text) continue;
    // The limit is in bytes, so the length of the text in characters would not do: 'é' is one
    // character but two bytes.
    if (utf8Length(text) > MAX_RUN_CONFIGURATION_FILE_BYTES) {
      ports.notify(t('debug.launchJsonTooLarge'), true);
      continue;
    }
    try {
      // Entries are pushed as the generator yields them, so those that came before an error are
      // kept.
      for (const each of configurationsIn(parseJsonWithComments(text)))
        entries.push({ workspaceRoot, configuration: substituteWorkspaceVariables(each, workspaceRoot) });
    } catch (error) {
      ports.notify(t('debug.launchJsonInvalid', { file: path, error: failureText(error) }), true);
    }
  }
  return entries;
}

/**
 * Yields the plain configurations first, then the compounds. The null check stands between them on
 * purpose of order: a null in the list costs the compounds but not the valid configurations, which
 * are already out.
 */
function* configurationsIn(document: unknown): Generator<DebugLaunchConfiguration> {
  if (document === null) throw new Error(t('debug.launchJsonNull'));
  const { configurations, compounds } = document as Readonly<Record<string, unknown>>;
  // Cut before the filter, so invalid entries count towards the limit as well.
  const listed: unknown[] = Array.isArray(configurations) ? configurations.slice(0, MAX_RUN_CONFIGURATIONS) : [];
  yield* listed.filter(isLaunchConfiguration);
  if (listed.includes(null)) throw new Error(t('debug.launchJsonNull'));
  // Wider than the filter above: a compound may name a record that could not start by itself, and
  // this is found out when the compound starts.
  const records = listed.filter(isPlainRecord);
  const names = records.map(({ name }) => name).filter((name) => typeof name === 'string');
  for (const { name, configurations: named, stopAll, preLaunchTask } of parseCompoundConfigurations(compounds, names)) {
    // The first record of a name wins when several share it.
    const members = named.map((member) => records.find((record) => record['name'] === member));
    yield {
      name,
      type: 'compound',
      request: 'launch',
      ...(preLaunchTask && { preLaunchTask }),
      _vornCompound: { stopAll: stopAll === true, members },
    };
  }
}

/**
 * Undefined unless the selection settles on one folder.
 */
function rootForPath(folders: readonly string[], path: unknown, platform: string): string | undefined {
  const selection = selectRootForPath(folders, path, platform);
  return selection.state === 'selected' ? selection.root.path : undefined;
}

/** The only configuration, the one that the person picks, or without any one for the active file. */
export async function resolveDebugLaunchConfiguration(ports: LaunchChoicePorts): Promise<LaunchEntry | undefined> {
  let isBroken = false;
  const entries = await readLaunchConfigurations({
    ...ports,
    // Passes each notice on and notes that there was one, which decides below whether an empty
    // result may fall back to the active file.
    notify(message, isError) {
      isBroken = true;
      ports.notify(message, isError);
    },
  });
  // Running the active file instead would hide the notice, and start what the person did not ask for.
  if (entries.length === 0) return isBroken ? undefined : generatedEntry(ports);
  const items = entries.map(({ configuration: { name, type } }, index) => ({
    id: String(index),
    label: name,
    description: `${type} · ${t('debug.configurationFromFile')}`,
  }));
  // The ids are positions in `entries`, so '2' leads back to the third one. A single entry is
  // taken without asking.
  const picked = entries.length === 1 ? '0' : await ports.pickConfiguration(items, t('debug.pickConfiguration'));
  const entry = picked === undefined ? undefined : entries[Number(picked)];
  // Done only for the chosen entry, so another one that needs an open file does not get in the
  // way.
  return entry && substituteFileVariables(entry, ports);
}

function generatedEntry(ports: LaunchChoicePorts): LaunchEntry | undefined {
  const program = ports.activeFilePath();
  // Without an active file there is nothing to generate from, so the person is told to open one.
  if (program === undefined) {
    ports.notify(t('debug.openFileFirst'), true);
    return undefined;
  }
  const cwd = rootForPath(ports.workspaceFolders(), program, ports.platform);
  if (cwd === undefined) return undefined;
  const name = `${t('debug.generatedConfiguration')}: ${program.split(/[\\/]/).at(-1)}`;
  return {
    workspaceRoot: cwd,
    configuration: { name, type: '', request: 'launch', program, cwd, console: 'internalConsole', stopOnEntry: false },
  };
}

export function workspaceRootForDebugConfiguration(
  { cwd, program }: DebugLaunchConfiguration,
  folders: readonly string[],
  activeFilePath: string | undefined,
  platform: string,
): string | undefined {
  // The first path that lies in a folder decides: with the folders `/w/a` and `/w/b`, no `cwd` and
  // the program `/w/b/x.js`, the answer is `/w/b`, whatever file is active.
  const found = [cwd, program, activeFilePath].map((path) => rootForPath(folders, path, platform)).find(Boolean);
  // A single folder is the answer even when no path matched. With several the choice stays open,
  // and `chooseEntry` turns the undefined into an error.
  return found ?? (folders.length === 1 ? folders[0] : undefined);
}
