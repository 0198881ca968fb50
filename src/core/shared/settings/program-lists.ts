/*
 * Checks the stored lists of language servers, debug adapters and terminal profiles. Each exported
 * check hands isProgramList a test for one entry; isProgramList bounds the list, refuses repeated
 * ids and runs that test on the entries in order. One failing field makes the whole list
 * unacceptable, and no entry is repaired or dropped.
 */
import { isTerminalProfileId } from '#contracts/shared/terminal/profile-id.ts';
import { isPlainRecord } from '#contracts/shared/channels/checks.ts';
import { LANGUAGE_SERVER_CAPABILITIES } from '../lsp/capabilities.ts';
import { MAX_CONFIGURED_PROGRAMS } from './limits.ts';
import { type Check, isBoolean, oneOf } from './value-checks.ts';

/**
 * Written without the leading dot: 'ts' and 'c++' match, '.ts' and 'd.ts' do not. Without the g
 * flag, test() keeps no position between calls.
 */
const EXTENSION = /^[a-z0-9][a-z0-9+_-]*$/i;
const LANGUAGE_ID = /^[a-z0-9][a-z0-9+_.-]*$/i;
const MAX_LANGUAGE_IDS = 100;

const isText =
  (min: number, max: number): Check =>
  (value) =>
    typeof value === 'string' && value.length >= min && value.length <= max;
const isProgramId = isText(1, 100);
const isCommand = isText(1, 1000);
const isArguments: Check = (value) => Array.isArray(value) && value.every((item) => typeof item === 'string');
/**
 * A type guard rather than a Check, so that isExtensions can narrow the list and its callers can
 * use it as strings.
 */
const isExtension = (value: unknown): value is string => typeof value === 'string' && EXTENSION.test(value);
const isExtensions = (value: unknown): value is string[] => Array.isArray(value) && value.every(isExtension);
const isTransport = oneOf('stdio', 'tcp');
const isCapability = oneOf(...LANGUAGE_SERVER_CAPABILITIES);

/** The value of "languageServers": which server to start for which files. */
export function isValidLanguageServers(value: unknown): boolean {
  return isProgramList(value, (server) => {
    const { id, command, args, extensions, languageIds, enabled, capabilities, env } = server;
    return (
      isProgramId(id) &&
      isCommand(command) &&
      isArguments(args) &&
      isExtensions(extensions) &&
      extensions.length > 0 &&
      (languageIds === undefined || isLanguageIds(languageIds, extensions)) &&
      isBoolean(enabled) &&
      (capabilities === undefined || isCapabilities(capabilities)) &&
      isEnvironment(env)
    );
  });
}

/** The value of "debugAdapters". */
export function isValidDebugAdapters(value: unknown): boolean {
  return isProgramList(value, (adapter) => {
    const { id, label, command, args, transport, extensions, enabled, env } = adapter;
    return (
      isProgramId(id) &&
      isText(1, 200)(label) &&
      isCommand(command) &&
      isArguments(args) &&
      isTransport(transport) &&
      isExtensions(extensions) &&
      isBoolean(enabled) &&
      isEnvironment(env)
    );
  });
}

/** The value of "terminalProfiles". */
export function isValidTerminalProfiles(value: unknown): boolean {
  // An empty command is accepted here, unlike in the other two lists, so isText(0, 1000) takes the
  // place of isCommand.
  return isProgramList(value, ({ id, name, command, args, env }) => {
    return (
      isTerminalProfileId(id) &&
      isText(1, 200)(name) &&
      isText(0, 1000)(command) &&
      isArguments(args) &&
      isEnvironment(env)
    );
  });
}

function isProgramList(value: unknown, isEntry: (entry: Record<string, unknown>) => boolean): boolean {
  if (!Array.isArray(value) || value.length > MAX_CONFIGURED_PROGRAMS) return false;
  const ids = new Set<unknown>();
  return value.every((entry: unknown) => {
    // The record test comes first, since reading an id from null would throw. Ids compare exactly,
    // so 'a' and 'A' count as two entries.
    if (!isPlainRecord(entry) || ids.has(entry['id'])) return false;
    ids.add(entry['id']);
    return isEntry(entry);
  });
}

function isLanguageIds(value: unknown, extensions: readonly string[]): boolean {
  if (!isPlainRecord(value)) return false;
  // Both sides are lowercased: with extensions ['ts'] the key 'TS' is accepted, while 'js' is
  // refused because the server is not configured for it.
  const served = new Set(extensions.map((extension) => extension.toLowerCase()));
  const entries = Object.entries(value);
  return (
    entries.length <= MAX_LANGUAGE_IDS &&
    entries.every(
      ([extension, languageId]) =>
        isExtension(extension) &&
        served.has(extension.toLowerCase()) &&
        typeof languageId === 'string' &&
        languageId.length <= 100 &&
        LANGUAGE_ID.test(languageId),
    )
  );
}

function isCapabilities(value: unknown): boolean {
  // ['format', 'format'] leaves a set of size 1 against a length of 2 and is refused. An empty
  // list passes.
  return Array.isArray(value) && value.every(isCapability) && new Set(value).size === value.length;
}

function isEnvironment(value: unknown): boolean {
  if (value === undefined) return true;
  return isPlainRecord(value) && Object.entries(value).every(([name, text]) => name !== '' && typeof text === 'string');
}
