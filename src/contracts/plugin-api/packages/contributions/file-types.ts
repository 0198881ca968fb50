/** The plugins' claims on files: handlers that show a file their own way, and notebook formats. */
import type { LocalizedText } from '../../../shared/i18n/localized-text.ts';
import { isContributionId } from '../../contracts/identity.ts';
import { isBoolean, isRecord } from '../../workers/argument-primitives/primitives.ts';
import { either, having, shape, textLike, type Tested } from '../../workers/argument-primitives/shapes.ts';
import { manifestIssue, unknownFieldIssue, type PluginManifestIssue } from '../manifest-issue.ts';
import { isRepeat, listIssue, optionalListIssue } from './rows.ts';

/**
 * The limits here and below are the `max` of the list rules further down. They count rows per
 * plugin, or types and extensions per row.
 */
export const MAX_PLUGIN_FILE_HANDLERS = 16;
export const MAX_PLUGIN_FILE_HANDLER_TYPES = 64;
export const MAX_PLUGIN_NOTEBOOKS = 8;
export const MAX_PLUGIN_NOTEBOOK_EXTENSIONS = 8;

/** ".md", ".tar.gz". Without its first point each is the target of an "onFileType" event. */
export const isFileNameSuffix = textLike(/^(?:\.[A-Za-z0-9][A-Za-z0-9_+-]*)+$/, 32);
/**
 * It may not begin with a point, which keeps it apart from a suffix: "Makefile" is a whole name,
 * while ".gitignore" passes as a suffix.
 */
export const isWholeFileName = textLike(/^[A-Za-z0-9_][A-Za-z0-9_.+-]*$/, 128);
/**
 * The slash is required, and neither of the two file name patterns admits one. Letters of either
 * case pass.
 */
const isMediaType = textLike(/^[a-z][a-z0-9.+-]*\/[a-z0-9][a-z0-9.+-]*$/i, 128);

/**
 * The three forms can't overlap: a suffix begins with a point, a media type holds a slash, and a
 * whole name does neither. The order of the tests therefore doesn't change the outcome.
 */
export const isPluginFileHandlerType = either(isFileNameSuffix, isMediaType, isWholeFileName);
export const isPluginNotebookType = isContributionId;
/** In lower case, since the claims of different plugins are compared as they are written. */
export const isPluginNotebookExtension = having(isFileNameSuffix, (suffix) => suffix === suffix.toLowerCase());

/**
 * The version after the "@" begins with 1 to 9, so "doc@1" and "doc@12" pass, while "doc@0" and
 * "doc@01" don't.
 */
const isAiDeclaration = shape({
  selection: isBoolean,
  elementDiff: isBoolean,
  documentSchema: textLike(/^[a-z][a-z0-9.-]*@[1-9][0-9]*$/, 128),
});

export interface PluginFileHandlerDeclaration {
  readonly id: string;
  readonly title?: LocalizedText;
  readonly types: readonly string[];
  /** Its matches rank below those of every other handler. */
  readonly fallback?: boolean;
  /**
   * The type is derived from the test, so a field added to `isAiDeclaration` shows up here without
   * a second edit.
   */
  readonly ai?: Tested<typeof isAiDeclaration>;
}

export interface PluginNotebookDeclaration {
  readonly type: string;
  readonly extensions: readonly string[];
}

/** Adds each handler's id to `chromeIds`; one that is there already is a duplicate. */
export function fileHandlerContributionIssue(handlers: unknown, chromeIds: Set<string>): PluginManifestIssue | null {
  const rule = { invalid: 'fileHandlersArray', tooLong: 'fileHandlersLimit', max: MAX_PLUGIN_FILE_HANDLERS } as const;
  return optionalListIssue(handlers, rule, (handler) => {
    // A row that is no record is read as an empty one. Its id is then undefined, so it is refused
    // as `fileHandlerId` and needs no issue of its own.
    const { id, types, fallback, ai } = isRecord(handler) ? handler : {};
    if (!isContributionId(id)) return manifestIssue('fileHandlerId');
    // The set belongs to the caller, so an id that another kind of contribution put there before
    // counts as taken too.
    if (isRepeat(chromeIds, id)) return manifestIssue('fileHandlerDuplicate', { id });
    const issue = handlerTypesIssue(id, types);
    if (issue) return issue;
    if (fallback !== undefined && !isBoolean(fallback)) return manifestIssue('fileHandlerFallback', { id });
    return ai === undefined || isAiDeclaration(ai) ? null : manifestIssue('fileHandlerAi', { id });
  });
}

/**
 * `seen` is new for each handler: one handler may not list ".md" twice, but two handlers of a
 * plugin may both claim it. Types are compared as written, so ".MD" and ".md" are two entries.
 */
function handlerTypesIssue(id: string, types: unknown): PluginManifestIssue | null {
  const seen = new Set<string>();
  const max = MAX_PLUGIN_FILE_HANDLER_TYPES;
  const rule = { invalid: 'fileHandlerTypes', tooLong: 'fileHandlerTypesLimit', max, nonEmpty: true } as const;
  return listIssue(types, { ...rule, vars: { id } }, (type) => {
    if (!isPluginFileHandlerType(type)) return manifestIssue('fileHandlerType', { id, type });
    return isRepeat(seen, type) ? manifestIssue('fileHandlerTypeDuplicate', { id, type }) : null;
  });
}

export function pluginNotebookContributionIssue(notebooks: unknown): PluginManifestIssue | null {
  const types = new Set<string>();
  // Shared by all the notebooks of the manifest, unlike the set in `handlerTypesIssue`. If one
  // notebook has claimed ".nb", a second one that lists it is refused.
  const claimed = new Set<string>();
  const rule = { invalid: 'notebooksArray', tooLong: 'notebooksLimit', max: MAX_PLUGIN_NOTEBOOKS } as const;
  return optionalListIssue(notebooks, rule, (notebook) => {
    if (!isRecord(notebook)) return manifestIssue('notebookShape');
    const unknown = unknownFieldIssue(notebook, ['type', 'extensions'], 'contributes.notebooks[]');
    if (unknown) return unknown;
    const { type, extensions } = notebook;
    if (!isPluginNotebookType(type)) return manifestIssue('notebookType', { type });
    if (isRepeat(types, type)) return manifestIssue('notebookDuplicate', { type });
    return notebookExtensionsIssue(type, extensions, claimed);
  });
}

/**
 * Writes into the caller's `claimed`. The form is tested before the repeat, so only extensions in
 * lower case enter the set and ".NB" can't slip past as a different claim.
 */
function notebookExtensionsIssue(type: string, extensions: unknown, claimed: Set<string>): PluginManifestIssue | null {
  const max = MAX_PLUGIN_NOTEBOOK_EXTENSIONS;
  const rule = { invalid: 'notebookExtensions', tooLong: 'notebookExtensionsLimit', max, nonEmpty: true } as const;
  return listIssue(extensions, { ...rule, vars: { type } }, (extension) => {
    if (!isPluginNotebookExtension(extension)) return manifestIssue('notebookExtension', { type, extension });
    return isRepeat(claimed, extension) ? manifestIssue('notebookExtensionDuplicate', { type, extension }) : null;
  });
}
