/*
 * Reads the JSON files in which a project names its runs, gives them one digest, and later finds a
 * single run by name. The project's own file is tried first and the launch files are a fallback
 * for its absence; both ways end in `published`, which derives summaries, lookup map and compounds
 * from the same list. A caller keeps the name and digest from one read and hands them, with the
 * result of a newer read, to `resolveRunConfiguration`. Nothing is held between calls, and read or
 * parse failures come back as results, not exceptions.
 */
import path from 'node:path';
import { isPlainRecord } from '#contracts/shared/channels/checks.ts';
import { type CompoundConfiguration, parseCompoundConfigurations } from '#contracts/shared/developer/compounds.ts';
import {
  isFutureRunConfigurationSchema,
  isRunConfigurationFile,
  type NoRunConfigurations,
  type RunConfiguration,
  type RunConfigurationFault,
  type RunConfigurationSummary,
} from '#contracts/shared/developer/run-configurations.ts';
import {
  LAUNCH_FILE_RELATIVE_PATHS,
  MAX_RUN_CONFIGURATION_FILE_BYTES,
  MAX_RUN_CONFIGURATIONS,
  RUN_CONFIGURATION_RELATIVE_PATH,
} from '#contracts/shared/developer/run-limits.ts';
import { parseJsonWithComments } from '#contracts/shared/json/comments.ts';
import { runConfigurationOfLaunch } from './launch-file-runs.ts';
import { type AuthorizeInProject, digestOf, readProjectFile } from './project-file.ts';

export type RunConfigurationsRead =
  | NoRunConfigurations
  | {
      readonly kind: 'ok';
      readonly digest: string;
      /**
       * Holds the names of the variables without their values, and null where a configuration sets
       * no cwd or envFile.
       */
      readonly summaries: readonly RunConfigurationSummary[];
      /** With the values of their variables: these stay in the host. */
      readonly configurations: ReadonlyMap<string, RunConfiguration>;
      readonly compounds: readonly CompoundConfiguration[];
    };

export type RunConfigurationLookup =
  | { readonly ok: true; readonly configuration: RunConfiguration }
  | { readonly ok: false; readonly reason: 'unavailable' | 'stale' | 'unknown-name' };

interface ReadOptions {
  readonly workspaceRoot: string;
  readonly authorize: AuthorizeInProject;
}

/** The run configurations of a root: of its own file, accepted whole or not at all, else of its launch files. */
export async function readRunConfigurations(options: ReadOptions): Promise<RunConfigurationsRead> {
  const name = RUN_CONFIGURATION_RELATIVE_PATH;
  const file = await read(options, name);
  // Absence alone leads to the launch files. A faulty file of its own is reported, so a typing
  // error there can't silently bring back other configurations.
  if (file.kind === 'absent') return await readLaunchRunConfigurations(options);
  if (file.kind === 'invalid') return invalid(name, file.reason);
  // Strict JSON: a comment or a leading byte-order mark makes it malformed, unlike the launch
  // files, where comments are accepted.
  const document = parsed(file.text, JSON.parse);
  if (document === undefined) return invalid(name, 'malformed-json');
  if (isRunConfigurationFile(document)) return published(file.digest, document.configurations, document.compounds);
  // Asked after the current schema has failed, so that a file with version 2 and unknown keys is
  // reported as newer and not as a schema fault.
  if (isFutureRunConfigurationSchema(document)) return { kind: 'future-schema', version: document.version };
  return invalid(name, 'schema');
}

/** The launch configurations that can run without a debugger. Of several with one name the first counts. */
export async function readLaunchRunConfigurations(options: ReadOptions): Promise<RunConfigurationsRead> {
  const digests: string[] = [];
  const configurations = new Map<string, RunConfiguration>();
  const compounds: unknown[] = [];
  for (const name of LAUNCH_FILE_RELATIVE_PATHS) {
    const file = await read(options, name);
    // One unreadable launch file ends the whole read, even if an earlier one has already given
    // configurations.
    if (file.kind === 'invalid') return invalid(name, file.reason);
    // A blank file counts as a missing one: it adds no digest, so it can't turn the result from
    // absent to ok.
    if (file.kind === 'absent' || file.text.trim() === '') continue;
    const document = parsed(file.text, parseJsonWithComments);
    // JSON has no undefined, so that value can only mean that parsing failed; a lone number parses
    // and is a schema fault.
    if (!isPlainRecord(document)) return invalid(name, document === undefined ? 'malformed-json' : 'schema');
    digests.push(file.digest);
    // The limit cuts the entries of each file before they are converted, so entries that give no
    // configuration use it up too.
    for (const entry of listed(document['configurations']).slice(0, MAX_RUN_CONFIGURATIONS)) {
      const configuration = runConfigurationOfLaunch(entry, options.workspaceRoot);
      if (configuration && !configurations.has(configuration.name))
        configurations.set(configuration.name, configuration);
    }
    compounds.push(...listed(document['compounds']).slice(0, MAX_RUN_CONFIGURATIONS));
  }
  // A launch file holding just `{}` has added its digest, so it gives an ok result with no
  // configurations.
  if (digests.length === 0) return { kind: 'absent' };
  // The joined digests follow the order of the paths, so a change to any of these files changes
  // the result. Even a single file's digest is hashed once more, so it differs from that file's
  // own.
  return published(digestOf(digests.join()), [...configurations.values()], compounds);
}

/** A configuration, as long as its file is the one that it was chosen from. */
export function resolveRunConfiguration(
  result: RunConfigurationsRead,
  name: string,
  digest: string,
): RunConfigurationLookup {
  if (result.kind !== 'ok') return { ok: false, reason: 'unavailable' };
  // Compared before the name is looked up: if the entry was renamed since, the answer is stale and
  // not unknown-name.
  if (result.digest !== digest) return { ok: false, reason: 'stale' };
  const configuration = result.configurations.get(name);
  return configuration ? { ok: true, configuration } : { ok: false, reason: 'unknown-name' };
}

function read({ workspaceRoot, authorize }: ReadOptions, name: string) {
  return readProjectFile(path.join(workspaceRoot, name), authorize, MAX_RUN_CONFIGURATION_FILE_BYTES);
}

/**
 * Turns a parser's exception into undefined, so both parsers report failure in the same way.
 */
function parsed(text: string, parse: (text: string) => unknown): unknown {
  try {
    return parse(text);
  } catch {
    return undefined;
  }
}

/**
 * A missing or wrongly typed list counts as empty, so a launch file may leave out either of its
 * lists.
 */
function listed(value: unknown): readonly unknown[] {
  return Array.isArray(value) ? value : [];
}

function invalid(file: string, reason: RunConfigurationFault): RunConfigurationsRead {
  return { kind: 'invalid', reason, file };
}

function published(digest: string, all: readonly RunConfiguration[], compounds: unknown): RunConfigurationsRead {
  // Names must be unique by now, or the map would keep the last of them while the summaries showed
  // both. The launch path ensures this by its own map.
  const configurations = new Map(all.map((each) => [each.name, each]));
  const summaries = all.map(({ name, command, args, cwd, env, envFile, preLaunchTask, postDebugTask }) => ({
    name,
    command,
    args: [...args],
    cwd: cwd ?? null,
    envKeys: Object.keys(env ?? {}),
    envFile: envFile ?? null,
    digest,
    ...(preLaunchTask ? { preLaunchTask } : {}),
    ...(postDebugTask ? { postDebugTask } : {}),
  }));
  return {
    kind: 'ok',
    digest,
    summaries,
    configurations,
    compounds: parseCompoundConfigurations(compounds, configurations.keys()),
  };
}
