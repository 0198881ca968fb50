/**
 * The "manifest.json" of a runtime directory or a managed installation. Texts of an entry may hold
 * "{runtime}" for that directory, "{workspace}" for the workspace root, and "{storage}" for the
 * server's own directory for that workspace. A relative file or directory lies in the runtime root.
 */
import { globSync, readFileSync } from 'node:fs';
import { delimiter, join, normalize, resolve } from 'node:path';
import { isPlainRecord } from '#contracts/shared/channels/checks.ts';
import type { LanguageServerConfig } from '#core/shared/lsp/capabilities.ts';
import { isInsideFsPath } from '../../platform/paths/comparable-path.ts';
import { realPathOrParent } from '../../platform/paths/real-path.ts';
import { environmentValue, type Environment } from '../../platform/process/environment.ts';
import { isTextList } from '../client/server-capabilities.ts';
import type { LanguageServerLaunch, LanguageServerRuntime } from '../contract.ts';
import { lspError } from '../errors.ts';
import { memberOf } from '../member-of.ts';
import { realDirectory, realFile } from './existing-paths.ts';
import { MANAGED_SERVER_CATALOG } from './product-servers.ts';
import { overlaid, workspaceStoragePath } from './runtime.ts';
import { commandOnPath } from './spawn.ts';

/**
 * Compared with `!==` in `parseRuntimeManifest`, so a manifest that holds the text "1" or a 2 is
 * refused as a whole.
 */
export const MANIFEST_SCHEMA_VERSION = 1;
export const MANIFEST_FILE_NAME = 'manifest.json';

export interface RuntimeManifest {
  /** By "<platform>-<arch>"; each has `servers`, which holds entries by server id. */
  readonly targets: Readonly<Record<string, unknown>>;
}

/**
 * These types hold only for a value that has passed `validateRuntimeEntry`; before that an entry
 * is `unknown`.
 */
export interface RuntimeEntry {
  readonly kind: 'script' | 'native' | 'java';
  /** A file of the runtime directory; for "java", a launcher or a ".jar". There is either this or `systemCommand`. */
  readonly command?: string;
  readonly systemCommand?: string;
  readonly args: readonly string[];
  readonly typescriptSdk?: string;
  /**
   * The directories go in front of the inherited PATH, in the order given.
   */
  readonly prependPath?: readonly string[];
  /**
   * Values may hold tokens. They win over the runtime's environment and lose to the variables in
   * the server's config.
   */
  readonly env?: Readonly<Record<string, string>>;
}

const INVALID = 'VORN_LSP_BUNDLE_INVALID';
/**
 * The resolver answers this code by installing the server, whereas `INVALID` is passed on as an
 * error. It compares with the literal text, so a change here must be made there too.
 */
export const RESOURCE_MISSING = 'VORN_LSP_RESOURCE_MISSING';

/**
 * Checks only the outer shape; entries stay unchecked until one is launched. An unreadable file
 * and malformed JSON give the same error, so a caller for whom the manifest is optional must first
 * look whether it exists.
 */
export function parseRuntimeManifest(path: string): RuntimeManifest {
  let manifest: unknown;
  try {
    manifest = JSON.parse(readFileSync(path, 'utf8'));
  } catch (error) {
    throw lspError(INVALID, 'lspErrors.bundleCorrupt', { path }, error);
  }
  const targets = memberOf(manifest, 'targets');
  if (memberOf(manifest, 'schemaVersion') !== MANIFEST_SCHEMA_VERSION || !isPlainRecord(targets))
    throw lspError(INVALID, 'lspErrors.bundleFormat', { path });
  return { targets };
}

/** The unchecked entry of a server for this machine, if there is one. */
export function manifestEntry({ targets }: RuntimeManifest, runtime: LanguageServerRuntime, id: string): unknown {
  // On Linux with x64 this reads `targets["linux-x64"].servers[id]`.
  return memberOf(targets, `${runtime.platform}-${runtime.arch}`, 'servers', id);
}

export function validateRuntimeEntry(value: unknown, id: string): RuntimeEntry {
  // Anything but a record becomes an empty one, so it fails the check of `kind` below and ends in
  // the same error as a wrong field.
  const { kind, command, systemCommand, args, typescriptSdk, prependPath, env } = isPlainRecord(value) ? value : {};
  // Both commands given make a list of two, none makes an empty one, and either fails the length
  // check. A null counts as given.
  const commands = [command, systemCommand].filter((given) => given !== undefined);
  const isValid =
    (kind === 'script' || kind === 'native' || kind === 'java') &&
    commands.length === 1 &&
    isTextList(commands) &&
    commands[0] !== '' &&
    isTextList(args) &&
    (typescriptSdk === undefined || typeof typescriptSdk === 'string') &&
    (prependPath === undefined || isTextList(prependPath)) &&
    (env === undefined || (isPlainRecord(env) && isTextList(Object.values(env))));
  if (!isValid) throw lspError(INVALID, 'lspErrors.entryCorrupt', { id });
  // The same object is returned, not a copy. `launchFromManifest` relies on the check of exactly
  // one command when it asserts `systemCommand`.
  return value as RuntimeEntry;
}

/** A token's value is computed only where it is used, and is never read for further tokens. */
export function expandTokens(value: string, tokens: Readonly<Record<string, () => string>>): string {
  let isPath = false;
  // The replacement is a function, so a "$&" in a directory name is inserted as it stands.
  const expanded = value.replaceAll(/\{(\w+)\}/g, (placeholder, name: string, offset: number) => {
    // An unknown name stays in the text with its braces. The own-property check keeps
    // "{constructor}" from reaching what objects inherit.
    if (!Object.hasOwn(tokens, name)) return placeholder;
    // Only a text that begins with a known token is treated as a path. With "/opt/ls" as runtime,
    // "{runtime}/lib/../bin" becomes "/opt/ls/bin" on Linux, while "--dir={runtime}/x" has its
    // token at offset 6 and is not normalized.
    isPath ||= offset === 0;
    return tokens[name]!();
  });
  return isPath ? normalize(expanded) : expanded;
}

function liesInside(runtimeRoot: string, path: string): boolean {
  // The first test stops a ".." that climbs out, the second a link inside the directory that
  // points elsewhere. Both sides of the second are resolved, since the runtime root may itself be
  // reached through a link.
  return isInsideFsPath(path, runtimeRoot) && isInsideFsPath(realPathOrParent(path), realPathOrParent(runtimeRoot));
}

/** The label names the field of the entry. */
export function assertRuntimePath(runtimeRoot: string, candidate: string, id: string, label: string): string {
  const path = resolve(runtimeRoot, candidate);
  // Tested before existence, so a path that leads outside is reported as invalid even if nothing
  // is there, and does not set off an installation.
  if (!liesInside(runtimeRoot, path)) throw lspError(INVALID, 'lspErrors.unsafePath', { id, label });
  if (realFile(path) === null) throw lspError(RESOURCE_MISSING, 'lspErrors.resourceMissing', { id, label, path });
  // The path is returned as resolved against the root, with links left in it.
  return path;
}

export function assertRuntimeDirectory(runtimeRoot: string, candidate: string, id: string): string {
  const path = resolve(runtimeRoot, candidate);
  if (!liesInside(runtimeRoot, path)) throw lspError(INVALID, 'lspErrors.unsafeRuntimePath', { id });
  if (realDirectory(path) === null) throw lspError(RESOURCE_MISSING, 'lspErrors.runtimeMissing', { id, path });
  return path;
}

/**
 * Builds the error without throwing it; the caller throws.
 */
export function bundleMissing(id: string, { runtimeRoot }: LanguageServerRuntime): Error {
  const path = join(runtimeRoot, MANIFEST_FILE_NAME);
  return lspError('VORN_LSP_BUNDLE_MISSING', 'lspErrors.bundleMissing', { id, path });
}

/** The entry's arguments stand for the default ones; those that the person added follow them. */
export function launchFromManifest(
  config: LanguageServerConfig,
  workspaceRoot: string,
  runtime: LanguageServerRuntime,
  manifest: RuntimeManifest,
): LanguageServerLaunch {
  const { id } = config;
  const { runtimeRoot } = runtime;
  const given = manifestEntry(manifest, runtime, id);
  if (given === undefined) throw bundleMissing(id, runtime);
  const entry = validateRuntimeEntry(given, id);
  const expand = (value: string): string =>
    expandTokens(value, {
      runtime: () => runtimeRoot,
      workspace: () => workspaceRoot,
      // This call creates the directory, so an entry that does not use "{storage}" leaves nothing
      // on disk.
      storage: () => workspaceStoragePath(runtime.cacheRoot, id, workspaceRoot, runtime.platform),
    });
  const fileOf = (value: string, label: string): string => assertRuntimePath(runtimeRoot, expand(value), id, label);

  const own = Object.fromEntries(Object.entries(entry.env ?? {}).map(([name, value]) => [name, expand(value)]));
  // Later layers win: the runtime's environment, then the entry's, then the config's. Only the
  // entry's values have had tokens expanded.
  const inherited = overlaid(runtime.environment, own, config.env);
  const first = (entry.prependPath ?? []).map((value) => assertRuntimeDirectory(runtimeRoot, expand(value), id));
  const rest = runtime.pathWithUserToolDirectories(environmentValue(inherited, 'PATH') ?? '');
  // PATH is laid on last, so a PATH from the config takes part through `rest` but stays behind the
  // entry's directories. An empty `rest` is dropped, because a trailing delimiter would mean the
  // current directory on POSIX systems.
  const env = overlaid(inherited, { PATH: [...first, rest].filter(Boolean).join(delimiter) });

  // With "--stdio" as the catalogue's argument, a config of "--stdio", "--verbose" adds only
  // "--verbose". The comparison is by value, wherever the argument stands. A server that is not in
  // the catalogue keeps all its arguments.
  const added = config.args.filter((argument) => !MANAGED_SERVER_CATALOG.get(id)?.args.includes(argument));
  const launch: LanguageServerLaunch = {
    source: 'runtime',
    kind: entry.kind,
    command: entry.command ? fileOf(entry.command, 'command') : commandOnPath(id, entry.systemCommand!, env),
    args: [...entry.args.map(expand), ...added],
    env,
    ...(entry.typescriptSdk && { typescriptSdkPath: fileOf(entry.typescriptSdk, 'typescriptSdk') }),
  };
  if (entry.kind !== 'java') return launch;
  // Each jar passes the same containment check as the command. No match gives an empty list, which
  // is still sent.
  const bundles = globSync('bundles/*.jar', { cwd: runtimeRoot }).map((jar) => fileOf(jar, 'bundles'));
  // For "/r/server.jar" with "-x", the launch becomes Java with "-jar", "/r/server.jar", "-x". For
  // another launcher this is false, and spreading it changes nothing.
  const byJava = launch.command.endsWith('.jar') && {
    command: javaOf(id, env),
    args: ['-jar', launch.command, ...launch.args],
  };
  return { ...launch, ...byJava, initializationOptions: { bundles: bundles.toSorted() } };
}

function javaOf(id: string, env: Environment): string {
  // Read from the finished environment, so the entry or the config can choose the Java. An unset
  // or empty value falls back to plain "java".
  const home = environmentValue(env, 'JAVA_HOME');
  return commandOnPath(id, home ? join(home, 'bin', 'java') : 'java', env);
}
