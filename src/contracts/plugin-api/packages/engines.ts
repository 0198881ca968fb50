/** Semantic versions, and the ranges by which a manifest says on which versions of the application it runs. */
import { freezeTree } from '../contracts/freeze-tree.ts';
import { isRecord, isString } from '../workers/argument-primitives/primitives.ts';
import { manifestIssue, unknownFieldIssue, type PluginManifestIssue } from './manifest-issue.ts';

export const PLUGIN_ENGINE_FIELDS: readonly string[] = Object.freeze(['vorn', 'sdk']);

export const PLUGIN_ENGINE_RANGE_LIMITS = Object.freeze({
  maxVersionLength: 128,
  maxRangeLength: 512,
  maxAlternatives: 8,
  maxComparators: 8,
});

/**
 * A leading zero is refused in the three main numbers, so "01.0.0" is no version.
 */
const NUMBER = '(0|[1-9][0-9]*)';
const IDENTIFIERS = '([0-9A-Za-z-]+(?:\\.[0-9A-Za-z-]+)*)';
const SEMVER_RE = new RegExp(`^${NUMBER}\\.${NUMBER}\\.${NUMBER}(?:-${IDENTIFIERS})?(?:\\+${IDENTIFIERS})?$`);
/**
 * The two-character operators stand first: with ">" tried before ">=", the word ">=1.0.0" would
 * leave "=1.0.0", which is no version. The second group takes whatever remains, and `parseSemver`
 * judges it.
 */
const COMPARATOR_RE = /^(>=|<=|[=><~^])?(.*)$/;
const ALTERNATIVE_SEPARATOR = / *\|\| */;

export interface Semver {
  readonly major: number;
  readonly minor: number;
  readonly patch: number;
  readonly prerelease: readonly (string | number)[];
  /** Never compared. */
  readonly build: readonly string[];
}

export interface SemverBound {
  readonly op: '=' | '>=' | '>' | '<=' | '<';
  readonly version: Semver;
}

export interface EngineRange {
  readonly source: string;
  /** A version satisfies the range when it meets every bound of one of these. */
  readonly alternatives: readonly (readonly SemverBound[])[];
}

export function parseSemver(text: unknown): Semver | null {
  const match = isString(text, PLUGIN_ENGINE_RANGE_LIMITS.maxVersionLength) ? SEMVER_RE.exec(text) : null;
  if (!match) return null;
  const [, major, minor, patch, prerelease, build] = match;
  // Identifiers of digits become numbers so that they compare by value: 2 comes before 10, while
  // as texts "10" would come before "2".
  const identifiers = prerelease?.split('.').map((word) => (/^[0-9]+$/.test(word) ? Number(word) : word)) ?? [];
  return semver(Number(major), Number(minor), Number(patch), identifiers, build?.split('.'));
}

function semver(
  major: number,
  minor: number,
  patch: number,
  prerelease: Semver['prerelease'],
  build: readonly string[] = [],
): Semver | null {
  // Past the safe integers `Number` rounds, and two different versions could compare as equal, so
  // such a version is null. This also catches a ceiling that is one too high:
  // "^9007199254740991.0.0" is no range.
  const exact = [major, minor, patch, ...prerelease].every(
    (part) => typeof part === 'string' || Number.isSafeInteger(part),
  );
  return exact ? freezeTree({ major, minor, patch, prerelease, build }) : null;
}

export function compareSemver(a: Semver, b: Semver): -1 | 0 | 1 {
  // `order` answers 0 for equal numbers, which lets `||` go on to the next one.
  const byTriple = order(a.major, b.major) || order(a.minor, b.minor) || order(a.patch, b.patch);
  if (byTriple !== 0) return byTriple;
  // A release comes after all of its pre-releases.
  if (a.prerelease.length === 0 || b.prerelease.length === 0) return order(b.prerelease.length, a.prerelease.length);
  for (const [index, left] of a.prerelease.entries()) {
    const right = b.prerelease[index];
    // All identifiers of `b` equal those of `a` so far, and the count decides below: 1.0.0-alpha
    // comes before 1.0.0-alpha.1.
    if (right === undefined) break;
    // A number comes before a word, as 1.0.0-10 before 1.0.0-a. It also means that `order` below
    // gets two values of one type.
    if (typeof left !== typeof right) return typeof left === 'number' ? -1 : 1;
    if (left !== right) return order(left, right);
  }
  return order(a.prerelease.length, b.prerelease.length);
}

function order(left: string | number, right: string | number): -1 | 0 | 1 {
  if (left === right) return 0;
  return left < right ? -1 : 1;
}

/** The one or two bounds that a word such as "^1.2.3" stands for. */
export function comparatorBounds(token: unknown): readonly SemverBound[] | null {
  // A word without an operator means "=". For a token that is no text `written` stays undefined,
  // and `parseSemver` answers null.
  const [, op = '=', written] = (typeof token === 'string' ? COMPARATOR_RE.exec(token) : null) ?? [];
  const version = parseSemver(written);
  // Build metadata takes no part in comparing, so a bound that carries it is refused instead of
  // being silently ignored.
  if (!version || version.build.length > 0) return null;
  const { major, minor, patch } = version;
  if (op === '~' || op === '^') {
    // "~1.2.3" runs from 1.2.3 to below 1.3.0-0. A ceiling that cannot be held exactly is null and
    // makes the whole comparator null.
    const ceiling = op === '~' ? floorOf(major, minor + 1, 0) : caretCeiling(version);
    return (
      ceiling &&
      freezeTree<SemverBound[]>([
        { op: '>=', version },
        { op: '<', version: ceiling },
      ])
    );
  }
  // What is below a release is also below its pre-releases.
  const bound = op === '<' && version.prerelease.length === 0 ? floorOf(major, minor, patch) : version;
  // "<1.2.3" is kept as below 1.2.3-0, which leaves out 1.2.3-rc.1, while "<1.2.3-beta" keeps its
  // own version. The cast holds because "~" and "^" have returned above.
  return bound && freezeTree([{ op: op as SemverBound['op'], version: bound }]);
}

/** The lowest version that has these three numbers. */
function floorOf(major: number, minor: number, patch: number): Semver | null {
  // The number 0 is the least first identifier, as numbers come before words, and a list that ends
  // there comes before a longer one.
  return semver(major, minor, patch, [0]);
}

/**
 * The leftmost number that is not zero stays fixed: ^1.2.3 ends below 2.0.0-0, ^0.2.3 below
 * 0.3.0-0 and ^0.0.3 below 0.0.4-0.
 */
function caretCeiling({ major, minor, patch }: Semver): Semver | null {
  if (major > 0) return floorOf(major + 1, 0, 0);
  return minor > 0 ? floorOf(0, minor + 1, 0) : floorOf(0, 0, patch + 1);
}

export function parseEngineRange(text: unknown): EngineRange | null {
  const { maxRangeLength, maxAlternatives, maxComparators } = PLUGIN_ENGINE_RANGE_LIMITS;
  if (!isString(text, maxRangeLength) || text !== text.trim() || !/^[ -~]+$/.test(text)) return null;
  const written = text.split(ALTERNATIVE_SEPARATOR);
  if (written.length > maxAlternatives) return null;
  const alternatives: SemverBound[][] = [];
  for (const alternative of written) {
    // "*" has no bounds, and `every` over an empty list is true, so pre-releases are admitted too.
    // It must stand alone: in "* 1.0.0" it is read as a comparator and fails. So does the empty
    // alternative that "1.0.0 ||" leaves behind.
    const bounds = alternative === '*' ? [] : alternative.split(/ +/).map(comparatorBounds);
    if (bounds.length > maxComparators || bounds.includes(null)) return null;
    // The limit above counts words as written; "^" and "~" each add two bounds here.
    alternatives.push(bounds.flatMap((pair) => pair ?? []));
  }
  return freezeTree({ source: text, alternatives });
}

/** False also when either is a text that does not parse. */
export function satisfiesEngineRange(version: string | Semver, range: string | EngineRange): boolean {
  const held = typeof version === 'object' ? version : parseSemver(version);
  const wanted = typeof range === 'object' ? range : parseEngineRange(range);
  if (!held || !wanted) return false;
  return wanted.alternatives.some((bounds) => bounds.every((bound) => meets(held, bound)));
}

function meets(version: Semver, bound: SemverBound): boolean {
  const side = compareSemver(version, bound.version);
  // On equality "=", ">=" and "<=" hold. Otherwise the first character must point to the version's
  // side, which "=" never does.
  if (side === 0) return bound.op.endsWith('=');
  return bound.op.startsWith(side < 0 ? '<' : '>');
}

/** Without `productVersion` only the form is checked. Nothing is compared with the "sdk" range. */
export function pluginEnginesIssue(engines: unknown, productVersion?: string): PluginManifestIssue | null {
  if (engines === undefined) return null;
  if (!isRecord(engines)) return manifestIssue('manifestEngines');
  const { vorn, sdk } = engines;
  if (vorn !== undefined) {
    const range = parseEngineRange(vorn);
    if (!range) return manifestIssue('manifestEngineRange', { field: 'engines.vorn' });
    if (productVersion !== undefined && !satisfiesEngineRange(productVersion, range)) {
      return manifestIssue('manifestEngineIncompatible', { range: range.source, product: productVersion });
    }
  }
  // A fault in "vorn" is told first, then an unknown field, then a bad "sdk" range.
  const unknown = unknownFieldIssue(engines, PLUGIN_ENGINE_FIELDS, 'engines');
  if (unknown || sdk === undefined || parseEngineRange(sdk)) return unknown;
  return manifestIssue('manifestEngineRange', { field: 'engines.sdk' });
}
