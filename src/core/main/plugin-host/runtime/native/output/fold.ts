/** Takes this machine's paths out of a tool's output: inside the root they become relative, elsewhere they go. */
import type { PluginNativeOutput } from '#contracts/plugin-api/native/operations/vocabulary.ts';
import { isRecord } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import { MAX_FOLD_DEPTH, SYSTEM_LOOKAHEAD } from '../limits.ts';

export type Fold = (text: string) => string;

/** The same on every machine, so they tell nothing of this one. */
export const SYSTEM_LOCATIONS = [
  '/usr',
  '/bin',
  '/sbin',
  '/lib',
  '/lib64',
  '/etc',
  '/dev',
  '/proc',
  '/sys',
  '/System',
  '/Library',
  'C:/Windows',
  'C:/Program Files',
  'C:/Program Files (x86)',
];

/** What a fold rewrites, so that a stream is not cut in the middle of it. */
export const FOLD_SPELLINGS = new WeakMap<
  Fold,
  { readonly spellings: readonly string[]; readonly insensitive: boolean }
>();
/** From a full fold to its twin that leaves unknown paths alone, for the content of files. */
const CONTENT_FOLDS = new WeakMap<Fold, Fold>();

/** Nothing of a path stands before it; or a file address's scheme, a colour, an escaped break, or a short option does. */
const PATH_START = String.raw`(?:(?<![\p{L}\p{N}_.~/\\-])|(?<=file://|\x1b\[[\d;]{0,32}m|\\[nrt]|(?:^|[\s"'])-[A-Za-z]))`;
const NAME_CHAR = String.raw`[^\s\p{Cc}"'\x60<>|:;,()\[\]{}*?/\\]`;
const LOCATION_END = String.raw`(?![\p{L}\p{N}_.\\/-])`;

/** The texts as which a folder can appear, longest first. */
export function spellingsOf(location: string, platform: NodeJS.Platform): string[] {
  const plain = location.replace(/[\\/]+$/, '');
  if (plain === '') return [];
  const forms = [plain];
  if (platform === 'darwin' && plain.startsWith('/private/')) forms.push(plain.slice('/private'.length));
  if (platform === 'darwin' && /^\/(?:var|tmp|etc)(?:\/|$)/.test(plain)) forms.push(`/private${plain}`);
  const separators = platform === 'win32' ? ['/', '\\', '\\\\'] : ['/'];
  const respelled = forms.flatMap((form) => separators.map((separator) => form.replaceAll(/[\\/]/g, separator)));
  return [...new Set([...forms, ...respelled])].toSorted((one, other) => other.length - one.length);
}

const withSlashes = (path: string): string => path.replaceAll(/[\\/]+/g, '/');

function hiddenPath(path: string): string {
  const name = path.split(/[\\/]/).findLast(Boolean);
  return name === undefined ? '<path>' : `<path>/${name}`;
}

function isSystemLocation(text: string, start: number, path: string): boolean {
  const ahead = `${withSlashes(text.slice(start, start + SYSTEM_LOOKAHEAD))}/`.toLowerCase();
  const spelled = withSlashes(path).toLowerCase();
  return SYSTEM_LOCATIONS.map((one) => one.toLowerCase()).some((one) => ahead.startsWith(`${one}/`) || spelled === one);
}

/** The full fold. It reads a text once, and a location counts only at the start of a path. */
export function rootedNativeOutputScrubber(options: {
  rootPath: string;
  home: string;
  platform?: NodeJS.Platform;
}): Fold {
  const { platform = process.platform } = options;
  const insensitive = platform === 'win32';
  const roots = spellingsOf(options.rootPath, platform);
  const homes = spellingsOf(options.home, platform).filter((spelling) => spelling.length > 1);
  const anyOf = (spellings: string[]): string =>
    `(?:${spellings.map((one) => RegExp.escape(one)).join('|') || '(?!)'})`;
  // Elsewhere a backslash is an escape of the text around the path.
  const separator = insensitive ? String.raw`(?:/|\\(?!"))` : '/';
  const rest = `(?:${NAME_CHAR}|${separator})*`;
  const known = [
    `${anyOf(roots)}(?:${separator}+(?<inside>${rest})|${LOCATION_END}|(?=\\\\["nrt]))(?<root>)`,
    `${anyOf(homes)}(?:${separator}(?<underHome>${rest})|(?<home>${LOCATION_END}))`,
  ];
  // One name alone says no more than its fold would, and is more often a closing tag or a switch.
  const windowsAbsolute = String.raw`|[A-Za-z]:${separator}+${NAME_CHAR}${rest}|\\{2,4}${NAME_CHAR}+${separator}${rest}`;
  const anyAbsolute = `/${NAME_CHAR}+/+${NAME_CHAR}${rest}${insensitive ? windowsAbsolute : ''}`;

  const foldOf = (families: string[]): Fold => {
    const pattern = new RegExp(`${PATH_START}(?:${families.join('|')})`, insensitive ? 'giu' : 'gu');
    const fold: Fold = (text) =>
      text.replace(pattern, (path, ...details: unknown[]) => {
        const { inside, root, underHome, home } = details.at(-1) as Partial<Record<string, string>>;
        if (root !== undefined) return inside ? inside.replaceAll(/\\+/g, '/') : '.';
        if (home !== undefined) return '~';
        if (underHome !== undefined) return hiddenPath(underHome);
        return isSystemLocation(text, details.at(-3) as number, path) ? path : hiddenPath(path);
      });
    const system = SYSTEM_LOCATIONS.flatMap((location) => (insensitive ? spellingsOf(location, platform) : location));
    FOLD_SPELLINGS.set(fold, { spellings: [...roots, ...homes, ...system], insensitive });
    return fold;
  };
  const full = foldOf([...known, anyAbsolute]);
  CONTENT_FOLDS.set(full, foldOf(known));
  return full;
}

export function foldForOutput(output: PluginNativeOutput | undefined, fold: Fold | undefined): Fold | undefined {
  return fold && output?.fold === 'known-locations' ? (CONTENT_FOLDS.get(fold) ?? fold) : fold;
}

/** Every text in a value, but not those of a ref. */
export function foldValue(value: unknown, fold: Fold, depth = 0): unknown {
  if (typeof value === 'string') return fold(value);
  if (depth > MAX_FOLD_DEPTH) return value;
  if (Array.isArray(value)) return value.map((item) => foldValue(item, fold, depth + 1));
  if (!isRecord(value)) return value;
  const members = Object.entries(value);
  if (members.length <= 3 && 'handle' in value && 'revision' in value) return value;
  return Object.fromEntries(members.map(([name, member]) => [name, foldValue(member, fold, depth + 1)]));
}

export function scrubRootedNativeResult<Result extends { readonly stdout: unknown; readonly stderr: unknown }>(
  result: Result,
  fold: Fold,
  outputs: { readonly stdout?: PluginNativeOutput; readonly stderr?: PluginNativeOutput },
): Result {
  const folded = (name: 'stdout' | 'stderr'): unknown =>
    foldValue(result[name], foldForOutput(outputs[name], fold) ?? fold);
  return { ...result, stdout: folded('stdout'), stderr: folded('stderr') };
}
