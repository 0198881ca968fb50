/** What a window knows of a folder's toolchains: labels and opaque ids, never a path. */
import {
  type Check,
  guardOf,
  having,
  isPlainRecord,
  list,
  nullable,
  oneOf,
  record,
  textLike,
  wholeNumber,
} from '../channels/checks.ts';
import { utf8Length } from '../json/utf8.ts';

/**
 * Part of every snapshot; the check refuses one that carries another number.
 */
export const DEVELOPER_ENVIRONMENT_CONTRACT_VERSION = 1;
/** Ids are short digests; a workspace id is a whole one behind a prefix. */
export const MAX_ENVIRONMENT_ID_CHARS = 64;
export const MAX_ENVIRONMENT_WORKSPACE_ID_CHARS = 128;
/** A label is one line of a picker. */
export const MAX_ENVIRONMENT_LABEL_CHARS = 200;
/**
 * Counted in UTF-8, where one character can take several bytes: 200 characters of 3 bytes each
 * just fit into 600.
 */
export const MAX_ENVIRONMENT_LABEL_BYTES = 600;
export const MAX_ENVIRONMENT_VERSION_CHARS = 64;
export const MAX_ENVIRONMENT_CAPABILITIES = 16;
export const MAX_ENVIRONMENT_CAPABILITY_CHARS = 64;
/** Room for a repository with a virtual environment in each of its many services. */
export const MAX_ENVIRONMENT_CANDIDATES_PER_LANGUAGE = 128;
/** No system opens a longer path. */
export const MAX_ENVIRONMENT_SELECTION_PATH_CHARS = 4096;

/** In the order of every refresh and snapshot. */
export const DEVELOPER_ENVIRONMENT_LANGUAGES = ['python', 'node', 'go', 'dotnet', 'java', 'php'] as const;
export const ENVIRONMENT_LANGUAGE_NAMES = {
  python: 'Python',
  node: 'Node.js',
  go: 'Go',
  dotnet: '.NET',
  java: 'Java',
  php: 'PHP',
};
/**
 * This list and the next feed both the types and the checks below, so a new value needs one change
 * only.
 */
const SOURCES = ['explicit', 'path', 'system', 'bundled', 'version-manager', 'project-venv'] as const;
const DEGRADED_REASONS = [
  'probe-failed',
  'probe-timeout',
  'unsupported-version',
  'stale-binding',
  'missing-runtime',
] as const;

export type EnvironmentLanguage = (typeof DEVELOPER_ENVIRONMENT_LANGUAGES)[number];
/**
 * The part of the languages that isRunToolchainLanguage lets through; the two have to change
 * together.
 */
export type RunToolchainLanguage = 'dotnet' | 'java' | 'php';
export type EnvironmentCandidateSource = (typeof SOURCES)[number];
export type EnvironmentDegradedReason = (typeof DEGRADED_REASONS)[number];

export interface EnvironmentCandidateDescriptor {
  readonly id: string;
  readonly language: EnvironmentLanguage;
  readonly source: EnvironmentCandidateSource;
  readonly displayLabel: string;
  readonly version: string | null;
  readonly capabilities: readonly string[];
}

export interface EnvironmentLanguageSnapshot {
  readonly language: EnvironmentLanguage;
  readonly availability: 'available' | 'degraded' | 'unavailable';
  /**
   * Null exactly when the availability is "available"; "unavailable" needs a reason too.
   */
  readonly degradedReason: EnvironmentDegradedReason | null;
  readonly candidates: readonly EnvironmentCandidateDescriptor[];
  /**
   * The id of one of the candidates above, or null. A selection may stand without a binding, but
   * not the other way round.
   */
  readonly selectedCandidateId: string | null;
  /** Set only while the selected candidate is usable. */
  readonly bindingId: string | null;
}

export interface DeveloperEnvironmentSnapshot {
  readonly contractVersion: typeof DEVELOPER_ENVIRONMENT_CONTRACT_VERSION;
  readonly workspaceId: string;
  /**
   * Copied into each binding reference, which ties the reference to the snapshot it was made from.
   */
  readonly generation: number;
  readonly languages: readonly EnvironmentLanguageSnapshot[];
}

export interface EnvironmentSelectionPatch {
  readonly language: EnvironmentLanguage;
  /** Null clears the selection. */
  readonly candidateId: string | null;
}

/** Names a selection. The host turns it into a path only after it has checked the program again. */
export interface EnvironmentBindingRef {
  readonly workspaceId: string;
  readonly generation: number;
  readonly language: EnvironmentLanguage;
  readonly bindingId: string;
}

/** The stored identity of each language's selection. */
export type DeveloperEnvironmentSelections = Readonly<Partial<Record<EnvironmentLanguage, string>>>;

/**
 * Freezing is shallow, so the inner list is frozen by itself. As it has no languages, bindingRefOf
 * answers null for each of them.
 */
export const NO_WORKSPACE_ENVIRONMENT_SNAPSHOT: DeveloperEnvironmentSnapshot = Object.freeze({
  contractVersion: DEVELOPER_ENVIRONMENT_CONTRACT_VERSION,
  workspaceId: 'no-workspace',
  generation: 0,
  languages: Object.freeze([]),
});

export function isRunToolchainLanguage(language: string): language is RunToolchainLanguage {
  return language === 'dotnet' || language === 'java' || language === 'php';
}

/** Null while the language has no usable selection. */
export function bindingRefOf(
  snapshot: DeveloperEnvironmentSnapshot | null,
  language: EnvironmentLanguage,
): EnvironmentBindingRef | null {
  // Three cases end in null below: no snapshot, no entry for the language, and an entry whose
  // binding is null.
  const bindingId = snapshot?.languages.find((entry) => entry.language === language)?.bindingId;
  if (!snapshot || !bindingId) return null;
  return { workspaceId: snapshot.workspaceId, generation: snapshot.generation, language, bindingId };
}

/**
 * \P{Cc} matches whatever isn't a control character, so a tab or a line break anywhere fails, and
 * the plus sign refuses an empty string. The class needs the u flag; without it the pattern would
 * mean something else.
 */
const line = (max: number): Check<string> => textLike(/^\P{Cc}+$/u, 'a line of text', max);
const areDistinct = (values: readonly string[]): boolean => new Set(values).size === values.length;
/**
 * These constants are named after the members they check, because the records below take them by
 * shorthand. Renaming one would change the key that a record expects.
 */
const id = line(MAX_ENVIRONMENT_ID_CHARS);
const workspaceId = line(MAX_ENVIRONMENT_WORKSPACE_ID_CHARS);
const generation = wholeNumber({ min: 0 });
const language = oneOf(...DEVELOPER_ENVIRONMENT_LANGUAGES);

/**
 * The label has two limits, one in characters and one in bytes, and has to keep both. Capabilities
 * may be empty but may not repeat.
 */
const candidateDescriptor: Check<EnvironmentCandidateDescriptor> = record({
  id,
  language,
  source: oneOf(...SOURCES),
  displayLabel: having(
    line(MAX_ENVIRONMENT_LABEL_CHARS),
    (label) => utf8Length(label) <= MAX_ENVIRONMENT_LABEL_BYTES,
    'is too long',
  ),
  version: nullable(line(MAX_ENVIRONMENT_VERSION_CHARS)),
  capabilities: having(
    list(line(MAX_ENVIRONMENT_CAPABILITY_CHARS), MAX_ENVIRONMENT_CAPABILITIES),
    areDistinct,
    'must be distinct',
  ),
});

/**
 * Holds the rules that span several members, which the checks of single members can't see.
 */
function isCoherent(entry: EnvironmentLanguageSnapshot): boolean {
  const { availability, candidates, selectedCandidateId } = entry;
  const ids = candidates.map((candidate) => candidate.id);
  // Both sides of the first comparison are booleans that must agree: "degraded" without a reason
  // gives false === true and fails, and so does "available" with one. Candidates must belong to
  // this entry's language and have distinct ids, or a selected id could mean two of them. A
  // binding needs a selection, and is allowed while degraded but not while unavailable.
  return (
    (availability === 'available') === (entry.degradedReason === null) &&
    candidates.every((candidate) => candidate.language === entry.language) &&
    areDistinct(ids) &&
    (selectedCandidateId === null || ids.includes(selectedCandidateId)) &&
    (entry.bindingId === null || (selectedCandidateId !== null && availability !== 'unavailable'))
  );
}

/**
 * isCoherent reads the candidates and their members directly, so it relies on the record check for
 * their shape.
 */
const languageSnapshot: Check<EnvironmentLanguageSnapshot> = having(
  record({
    language,
    availability: oneOf('available', 'degraded', 'unavailable'),
    degradedReason: nullable(oneOf(...DEGRADED_REASONS)),
    candidates: list(candidateDescriptor, MAX_ENVIRONMENT_CANDIDATES_PER_LANGUAGE),
    selectedCandidateId: nullable(id),
    bindingId: nullable(id),
  }),
  isCoherent,
  'contradicts itself',
);

/**
 * Each language may appear once at most, but none has to appear, and their order isn't checked. An
 * empty list passes, as in the snapshot for no workspace.
 */
export const environmentSnapshot: Check<DeveloperEnvironmentSnapshot> = record({
  contractVersion: oneOf(DEVELOPER_ENVIRONMENT_CONTRACT_VERSION),
  workspaceId,
  generation,
  languages: having(
    list(languageSnapshot, DEVELOPER_ENVIRONMENT_LANGUAGES.length),
    (entries) => areDistinct(entries.map((entry) => entry.language)),
    'must be distinct',
  ),
});
/**
 * Checks the form of the id only; whether a candidate has it can be told only from a snapshot.
 */
export const environmentSelectionPatch: Check<EnvironmentSelectionPatch> = record({
  language,
  candidateId: nullable(id),
});
/**
 * A reference that passes is well formed, which doesn't mean that its generation or binding is
 * still current.
 */
export const environmentBindingRef: Check<EnvironmentBindingRef> = record({
  workspaceId,
  generation,
  language,
  bindingId: id,
});

export const isDeveloperEnvironmentSnapshot = guardOf(environmentSnapshot);
export const isEnvironmentLanguage = guardOf(language);
/**
 * An identity may be as long as a path, far beyond the limit for ids, but is still a single line
 * without control characters.
 */
export const isEnvironmentIdentity = guardOf(line(MAX_ENVIRONMENT_SELECTION_PATH_CHARS));

/**
 * Languages may be missing, so an empty record passes. One unknown language or one bad identity
 * refuses the whole record.
 */
export function isDeveloperEnvironmentSelections(value: unknown): value is DeveloperEnvironmentSelections {
  return (
    isPlainRecord(value) &&
    Object.entries(value).every(([key, identity]) => isEnvironmentLanguage(key) && isEnvironmentIdentity(identity))
  );
}
