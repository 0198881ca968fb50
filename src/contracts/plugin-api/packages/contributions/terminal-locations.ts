/**
 * A place other than this machine where a terminal runs, such as a container, and the command with which the host
 * reads a text file there. That command gets a list of arguments and no shell.
 */
import { isTerminalLocationScheme } from '../../../shared/terminal/locations.ts';
import { ownRow } from '../../contracts/own.ts';
import { closed } from '../../views/closed.ts';
import { hasOnlyKeys, isBoolean, isNonEmptyString, isRecord } from '../../workers/argument-primitives/primitives.ts';
import { listOf, textLike } from '../../workers/argument-primitives/shapes.ts';
import { manifestProperty } from '../manifest-reading.ts';

export const MAX_PLUGIN_TERMINAL_LOCATIONS = 8;
export const TERMINAL_LOCATION_CATALOG_LIMITS = Object.freeze({
  maxSessionParts: 8,
  maxArguments: 32,
  maxArgumentLength: 1024,
});
export const TERMINAL_PATH_STYLES = Object.freeze(['posix'] as const);

/** These values become arguments. No shape admits a leading "-", a blank, a control character or shell syntax. */
export const TERMINAL_SESSION_PART_SHAPES = Object.freeze({
  name: /^[A-Za-z0-9_][A-Za-z0-9_.-]{0,252}$/,
  /** A name with the marks of an address, such as "user@host" or the context of a cluster. */
  address: /^[A-Za-z0-9_][A-Za-z0-9_.:@/-]{0,254}$/,
  hex: /^[0-9a-f]{12,64}$/,
  uuid: /^[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}$/,
  number: /^[0-9]{1,10}$/,
});

const isPartName = textLike(/^[a-z][A-Za-z0-9]*$/, 32);
/** A bare name, found on the search path: a plugin can't name a file of its own. */
const isCommand = textLike(/^[A-Za-z0-9][A-Za-z0-9_.+-]*$/, 64);

export type TerminalCatalogArgument = string | { readonly path: true } | { readonly part: string };
export type TerminalSessionParts = Readonly<Record<string, string>>;

export interface TerminalLocationContribution {
  readonly scheme: string;
  readonly pathStyle: (typeof TERMINAL_PATH_STYLES)[number];
  /** "~" is a path there. */
  readonly homeAlias?: boolean;
  /** What a provider's session id consists of. */
  readonly session?: readonly { readonly name: string; readonly shape: keyof typeof TERMINAL_SESSION_PART_SHAPES }[];
  readonly remoteText?: {
    readonly command: string;
    readonly probeArgs: readonly TerminalCatalogArgument[];
    readonly readArgs: readonly TerminalCatalogArgument[];
    /** A run whose output proves that the session is still the one that its parts name. */
    readonly verify?: { readonly args: readonly TerminalCatalogArgument[]; readonly equalsPart: string };
  };
}

/** Null, or a word for the first fault of one declaration. */
export function terminalLocationContributionIssue(contribution: unknown): string | null {
  if (!isRecord(contribution)) return 'object';
  if (!hasOnlyKeys(contribution, ['scheme', 'pathStyle', 'homeAlias', 'session', 'remoteText'])) return 'unknownField';
  const { scheme, pathStyle, homeAlias, session = [], remoteText } = contribution;
  if (!isTerminalLocationScheme(scheme)) return 'scheme';
  if (!TERMINAL_PATH_STYLES.some((style) => style === pathStyle)) return 'pathStyle';
  if (homeAlias !== undefined && !isBoolean(homeAlias)) return 'homeAlias';
  if (!Array.isArray(session) || session.length > TERMINAL_LOCATION_CATALOG_LIMITS.maxSessionParts) return 'session';
  const names = new Set<string>();
  for (const part of session) {
    if (!isRecord(part) || Object.keys(part).length !== 2) return 'sessionPart';
    const { name, shape } = part;
    if (!isPartName(name) || names.has(name)) return 'sessionPart';
    if (!ownRow(TERMINAL_SESSION_PART_SHAPES, shape)) return 'sessionPartShape';
    names.add(name);
  }
  return remoteText === undefined ? null : remoteTextIssue(remoteText, names);
}

function remoteTextIssue(catalogue: unknown, names: ReadonlySet<string>): string | null {
  if (!isRecord(catalogue)) return 'remoteText';
  if (!hasOnlyKeys(catalogue, ['command', 'probeArgs', 'readArgs', 'verify'])) return 'remoteTextField';
  const { command, probeArgs, readArgs, verify } = catalogue;
  const areArguments = listOf((value) => isArgument(value, names), 1, TERMINAL_LOCATION_CATALOG_LIMITS.maxArguments);
  if (!isCommand(command)) return 'remoteTextCommand';
  if (!areArguments(probeArgs)) return 'remoteTextProbe';
  if (!areArguments(readArgs)) return 'remoteTextRead';
  if (verify === undefined) return null;
  const isProof =
    closed(verify, ['args', 'equalsPart']) && areArguments(verify['args']) && isPart(verify['equalsPart'], names);
  return isProof ? null : 'remoteTextVerify';
}

export function isArgument(value: unknown, names: ReadonlySet<string>): value is TerminalCatalogArgument {
  if (closed(value, ['path'])) return value['path'] === true;
  if (closed(value, ['part'])) return isPart(value['part'], names);
  return isNonEmptyString(value, TERMINAL_LOCATION_CATALOG_LIMITS.maxArgumentLength);
}

function isPart(name: unknown, names: ReadonlySet<string>): boolean {
  return typeof name === 'string' && names.has(name);
}

/** A provider's session id is a JSON list with one text for each declared part. Null on any mismatch. */
export function readTerminalSessionParts(
  contribution: TerminalLocationContribution,
  providerSessionId: string,
): TerminalSessionParts | null {
  const declared = contribution.session ?? [];
  let values: unknown;
  try {
    values = JSON.parse(providerSessionId);
  } catch {
    return null;
  }
  if (!Array.isArray(values) || values.length !== declared.length) return null;
  const parts: Record<string, string> = Object.create(null);
  for (const [index, { name, shape }] of declared.entries()) {
    const value: unknown = values[index];
    if (typeof value !== 'string' || !TERMINAL_SESSION_PART_SHAPES[shape].test(value)) return null;
    parts[name] = value;
  }
  return Object.freeze(parts);
}

/** One text for each argument, or null: never a shorter list, in which the others would change their meaning. */
export function fillTerminalCatalogArguments(
  list: readonly TerminalCatalogArgument[],
  parts: TerminalSessionParts,
  remotePath: string,
): string[] | null {
  if (!Array.isArray(list)) return null;
  const filled: string[] = [];
  for (const argument of list) {
    const value: unknown = isRecord(argument) ? fill(argument, parts, remotePath) : argument;
    if (typeof value !== 'string') return null;
    filled.push(value);
  }
  return filled;
}

function fill(argument: Record<string, unknown>, parts: TerminalSessionParts, remotePath: string): unknown {
  const { path, part } = argument;
  if (path === true) return remotePath;
  return typeof part === 'string' ? manifestProperty(parts, part) : undefined;
}
