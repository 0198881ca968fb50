/**
 * Language servers and debug adapters that a plugin brings. Each names a process that the manifest declares
 * elsewhere, and is spoken to over that process's standard streams.
 */
import { isRecord } from '../../workers/argument-primitives/primitives.ts';
import { oneOf, textLike } from '../../workers/argument-primitives/shapes.ts';
import { manifestIssue, unknownFieldIssue, type PluginManifestIssue } from '../manifest-issue.ts';
import { manifestContribution, manifestRows, manifestValues, type PluginManifestRecord } from '../manifest-reading.ts';
import { isRepeat, listIssue, optionalListIssue } from './rows.ts';

export const MAX_PLUGIN_LANGUAGE_SERVERS = 8;
export const MAX_PLUGIN_LANGUAGE_SERVER_LANGUAGES = 16;
export const MAX_PLUGIN_DEBUG_ADAPTERS = 8;

export const PLUGIN_LANGUAGE_SERVER_START_KINDS = Object.freeze(['sidecar', 'nativeProfile'] as const);
export type PluginServerStartKind = (typeof PLUGIN_LANGUAGE_SERVER_START_KINDS)[number];

/** The id of a server or an adapter, and those of its languages and of its process. */
export const isPluginServerId = textLike(/^[A-Za-z0-9][A-Za-z0-9._-]*$/, 64);
const isStartKind = oneOf(...PLUGIN_LANGUAGE_SERVER_START_KINDS);

/**
 * The normalised form of a start, made by readStart. A row writes the kind as the name of its
 * single member, and here that name becomes a value of its own.
 */
export interface PluginServerStart {
  readonly kind: PluginServerStartKind;
  readonly ref: string;
}

/**
 * What a reader of the manifest gets for a valid row. It differs from the declaration below in
 * "start", which is already split into kind and ref.
 */
export interface PluginDeclaredDebugAdapter {
  readonly id: string;
  readonly start: PluginServerStart;
  readonly transport: 'stdio';
}

export interface PluginDeclaredLanguageServer extends PluginDeclaredDebugAdapter {
  readonly languages: readonly string[];
}

/** A row of "contributes.debugAdapters". */
export interface PluginDebugAdapterDeclaration extends Omit<PluginDeclaredDebugAdapter, 'start'> {
  /**
   * Exactly one member is allowed, and its name says which set of declared ids the value is looked
   * up in.
   */
  readonly start: { readonly sidecar: string } | { readonly nativeProfile: string };
}

/** A row of "contributes.languageServers". */
export interface PluginLanguageServerDeclaration extends PluginDebugAdapterDeclaration {
  readonly languages: readonly string[];
}

/** The ids that the manifest declares. */
export interface PluginProcessReferences {
  readonly sidecars: ReadonlySet<string>;
  readonly nativeProfiles: ReadonlySet<string>;
}

/** "start" for a malformed reference, "startRef" for one to a process that is not declared. */
export function startRefOf(
  start: unknown,
  references: PluginProcessReferences,
): PluginServerStart | 'start' | 'startRef' {
  // Form comes before lookup, so a malformed start is never reported as an undeclared process.
  // Callers tell the outcomes apart by comparing with the two words, since a good start is an
  // object.
  const read = readStart(start);
  if (!read) return 'start';
  // The kind picks the set: a ref that is declared only as a native profile does not satisfy a
  // "sidecar" start.
  return (read.kind === 'sidecar' ? references.sidecars : references.nativeProfiles).has(read.ref) ? read : 'startRef';
}

/**
 * Turns { sidecar: 'tsserver' } into { kind: 'sidecar', ref: 'tsserver' }. Both the admission,
 * through startRefOf, and the later reading, through declaredProcess, use it, so they agree on
 * what a well-formed start is.
 */
function readStart(start: unknown): PluginServerStart | null {
  // Something that is no record, and an empty record, leave "member" undefined. The kind is then
  // undefined too and fails its test below. A second member lands in "others" and refuses the
  // start, as it would be unclear which process is meant.
  const [member, ...others] = isRecord(start) ? Object.entries(start) : [];
  const [kind, ref] = member ?? [];
  return others.length === 0 && isStartKind(kind) && isPluginServerId(ref) ? Object.freeze({ kind, ref }) : null;
}

/**
 * The names of the families are also the stems of issue keys and of the manifest path:
 * "debugAdapter" gives "debugAdaptersArray", "debugAdapterId" and "contributes.debugAdapters[]".
 * Renaming one changes which issues familyIssue reports.
 */
const FAMILIES = {
  languageServer: { max: MAX_PLUGIN_LANGUAGE_SERVERS, fields: ['id', 'languages', 'start', 'transport'] },
  debugAdapter: { max: MAX_PLUGIN_DEBUG_ADAPTERS, fields: ['id', 'start', 'transport'] },
};

export function pluginLanguageServerContributionIssue(
  servers: unknown,
  references: PluginProcessReferences & { readonly languages: ReadonlySet<string> },
): PluginManifestIssue | null {
  // familyIssue calls this after it has tested and noted the id, so the issues below can name the
  // server by a valid id.
  return familyIssue('languageServer', servers, references, ({ id, languages }) => {
    // Made anew for each server: one server can't list a language twice, but two servers may both
    // list it.
    const seen = new Set<string>();
    const max = MAX_PLUGIN_LANGUAGE_SERVER_LANGUAGES;
    const rule = { invalid: 'languageServerLanguages', tooLong: 'languageServerLanguagesLimit', max } as const;
    // With nonEmpty, a missing list and an empty one both give "languageServerLanguages"; a list
    // of 17 gives "languageServerLanguagesLimit".
    return listIssue(languages, { ...rule, nonEmpty: true, vars: { id } }, (language) => {
      if (!isPluginServerId(language)) return manifestIssue('languageServerLanguage', { id, language });
      if (isRepeat(seen, language)) return manifestIssue('languageServerLanguageDuplicate', { id, language });
      // Tested last, so that a malformed or repeated entry gets its more precise issue first.
      return references.languages.has(language)
        ? null
        : manifestIssue('languageServerLanguageUnknown', { id, language });
    });
  });
}

export function pluginDebugAdapterContributionIssue(
  adapters: unknown,
  references: PluginProcessReferences,
): PluginManifestIssue | null {
  // An adapter has no fields beyond the shared ones, so there is nothing more to test between its
  // id and its start.
  return familyIssue('debugAdapter', adapters, references, () => null);
}

function familyIssue(
  family: keyof typeof FAMILIES,
  rows: unknown,
  references: PluginProcessReferences,
  ownIssue: (row: PluginManifestRecord) => PluginManifestIssue | null,
): PluginManifestIssue | null {
  const { max, fields } = FAMILIES[family];
  // Lives for one call, so ids are unique within a family. A server and an adapter may share an
  // id.
  const ids = new Set<string>();
  // A manifest without this list passes. Otherwise the first fault of the first faulty row is the
  // answer, and later rows are not looked at.
  return optionalListIssue(rows, { invalid: `${family}sArray`, tooLong: `${family}sLimit`, max }, (row) => {
    if (!isRecord(row)) return manifestIssue(`${family}Shape`);
    const unknown = unknownFieldIssue(row, fields, `contributes.${family}s[]`);
    if (unknown) return unknown;
    const { id, transport } = row;
    if (!isPluginServerId(id)) return manifestIssue(`${family}Id`, { id });
    if (isRepeat(ids, id)) return manifestIssue(`${family}Duplicate`, { id });
    // The family's own test runs before the start and the transport, so a server with both a bad
    // language and a bad start is reported for the language.
    const issue = ownIssue(row);
    if (issue) return issue;
    const start = startRefOf(row['start'], references);
    if (start === 'start') return manifestIssue(`${family}Start`, { id });
    if (start === 'startRef') return manifestIssue(`${family}StartRef`, { id });
    return transport === 'stdio' ? null : manifestIssue(`${family}Transport`, { id, transport });
  });
}

/** Malformed rows and languages are left out. Whether the process is declared was the admission's to check. */
export function pluginDeclaredLanguageServers(manifest: unknown): PluginDeclaredLanguageServer[] {
  // flatMap lets a row vanish by answering an empty list; the order of the others stays.
  return manifestRows(manifestContribution(manifest, 'languageServers')).flatMap((row) => {
    const declared = declaredProcess(row);
    // Unlike the admission, this filters instead of refusing: ['ts', 5] becomes ['ts']. Only when
    // nothing is left is the whole row dropped.
    const languages = Object.freeze(manifestValues(row['languages']).filter(isPluginServerId));
    if (!declared || languages.length === 0) return [];
    // A new object with just these four fields, so nothing else that the row holds gets through.
    return Object.freeze({ id: declared.id, languages, start: declared.start, transport: declared.transport });
  });
}

export function pluginDeclaredDebugAdapters(manifest: unknown): PluginDeclaredDebugAdapter[] {
  // A null from declaredProcess becomes an empty list, which flatMap removes from the result.
  return manifestRows(manifestContribution(manifest, 'debugAdapters')).flatMap((row) => declaredProcess(row) ?? []);
}

function declaredProcess({ id, start: written, transport }: PluginManifestRecord): PluginDeclaredDebugAdapter | null {
  const start = readStart(written);
  return typeof id === 'string' && start && transport === 'stdio' ? Object.freeze({ id, start, transport }) : null;
}
