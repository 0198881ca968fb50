import { isPlainRecord } from '#contracts/shared/channels/checks.ts';
import { isTerminalLocationScheme } from '#contracts/shared/terminal/locations.ts';

export const TERMINAL_PATH_STYLES = Object.freeze(['posix'] as const);

export const TERMINAL_LOCATION_CATALOG_LIMITS = Object.freeze({
  maxSessionParts: 8,
  maxArgumentLength: 256,
  maxArguments: 32,
});

/** A part becomes an argument of a command: none can be taken for an option, or holds a blank or a shell's sign. */
export const TERMINAL_SESSION_PART_SHAPES = Object.freeze({
  name: /^\w[\w.@:-]{0,254}$/,
  hex: /^[\da-f]{1,128}$/,
  number: /^\d{1,10}$/,
});

const PART_NAME_RE = /^[a-z][a-zA-Z\d]{0,31}$/;
const COMMAND_RE = /^[a-zA-Z\d][\w.-]{0,63}$/;

/** A literal, the remote path, or a part of the remote session's id. */
export type TerminalCatalogArgument = string | { readonly path: true } | { readonly part: string };

/** A place other than this machine where a plugin's terminals work, and how its files are read. */
export interface TerminalLocationContribution {
  readonly scheme: string;
  readonly pathStyle: (typeof TERMINAL_PATH_STYLES)[number];
  readonly homeAlias?: boolean;
  readonly session?: readonly { readonly name: string; readonly shape: keyof typeof TERMINAL_SESSION_PART_SHAPES }[];
  readonly remoteText?: {
    readonly command: string;
    readonly probeArgs: readonly TerminalCatalogArgument[];
    readonly readArgs: readonly TerminalCatalogArgument[];
    /** A command whose output proves that the session is the one that its parts name. */
    readonly verify?: { readonly args: readonly TerminalCatalogArgument[]; readonly equalsPart: string };
  };
}

export type TerminalSessionParts = Readonly<Record<string, string>>;

const hasOnly = (value: object, fields: readonly string[]): boolean =>
  Object.keys(value).every((field) => fields.includes(field));
const hasMembers = (value: unknown, count: number): value is Record<string, unknown> =>
  isPlainRecord(value) && Object.keys(value).length === count;
const matches = (value: unknown, pattern: RegExp): value is string => typeof value === 'string' && pattern.test(value);

/** The name of the first thing wrong with a declaration, or null. */
export function terminalLocationContributionIssue(value: unknown): string | null {
  if (!isPlainRecord(value)) return 'object';
  if (!hasOnly(value, ['scheme', 'pathStyle', 'homeAlias', 'session', 'remoteText'])) return 'unknownField';
  const { scheme, pathStyle, homeAlias, session = [], remoteText } = value;
  if (!isTerminalLocationScheme(scheme)) return 'scheme';
  if (!TERMINAL_PATH_STYLES.some((style) => style === pathStyle)) return 'pathStyle';
  if (homeAlias !== undefined && typeof homeAlias !== 'boolean') return 'homeAlias';
  if (!Array.isArray(session) || session.length > TERMINAL_LOCATION_CATALOG_LIMITS.maxSessionParts) return 'session';
  const names = new Set<string>();
  for (const part of session as unknown[]) {
    if (!hasMembers(part, 2)) return 'sessionPart';
    const { name, shape } = part;
    if (!matches(name, PART_NAME_RE) || names.has(name)) return 'sessionPart';
    if (typeof shape !== 'string' || !Object.hasOwn(TERMINAL_SESSION_PART_SHAPES, shape)) return 'sessionPartShape';
    names.add(name);
  }
  return remoteText === undefined ? null : remoteTextIssue(remoteText, names);
}

function remoteTextIssue(value: unknown, names: ReadonlySet<string>): string | null {
  if (!isPlainRecord(value)) return 'remoteText';
  if (!hasOnly(value, ['command', 'probeArgs', 'readArgs', 'verify'])) return 'remoteTextField';
  const { command, probeArgs, readArgs, verify } = value;
  if (!matches(command, COMMAND_RE)) return 'remoteTextCommand';
  if (!areArguments(probeArgs, names)) return 'remoteTextProbe';
  if (!areArguments(readArgs, names)) return 'remoteTextRead';
  if (verify === undefined) return null;
  const isSound =
    hasMembers(verify, 2) && areArguments(verify['args'], names) && isPartName(verify['equalsPart'], names);
  return isSound ? null : 'remoteTextVerify';
}

const isPartName = (value: unknown, names: ReadonlySet<string>): boolean =>
  typeof value === 'string' && names.has(value);

export function isArgument(value: unknown, names: ReadonlySet<string>): value is TerminalCatalogArgument {
  if (typeof value === 'string')
    return value !== '' && value.length <= TERMINAL_LOCATION_CATALOG_LIMITS.maxArgumentLength;
  return hasMembers(value, 1) && (value['path'] === true || isPartName(value['part'], names));
}

function areArguments(value: unknown, names: ReadonlySet<string>): boolean {
  return (
    Array.isArray(value) &&
    value.length <= TERMINAL_LOCATION_CATALOG_LIMITS.maxArguments &&
    Array.from(value).every((argument) => isArgument(argument, names))
  );
}

/** The parts of a remote session's id, which is a JSON list with one text for each; null when it is not. */
export function readTerminalSessionParts(
  { session = [] }: TerminalLocationContribution,
  providerSessionId: string,
): TerminalSessionParts | null {
  let values: unknown;
  try {
    values = JSON.parse(providerSessionId);
  } catch {
    return null;
  }
  if (!Array.isArray(values) || values.length !== session.length) return null;
  const parts = Object.create(null) as Record<string, string>;
  for (const [index, { name, shape }] of session.entries()) {
    const value: unknown = values[index];
    if (!matches(value, TERMINAL_SESSION_PART_SHAPES[shape])) return null;
    parts[name] = value;
  }
  return Object.freeze(parts);
}

/** One word for each argument, or null when one can't be filled. */
export function fillTerminalCatalogArguments(
  args: readonly TerminalCatalogArgument[],
  parts: TerminalSessionParts,
  remotePath: string,
): string[] | null {
  const words = Array.from(args, (argument: unknown) => {
    if (!isPlainRecord(argument)) return argument;
    const { path, part } = argument;
    if (path === true) return remotePath;
    return typeof part === 'string' && Object.hasOwn(parts, part) ? parts[part] : undefined;
  });
  return words.every((word) => typeof word === 'string') ? words : null;
}
