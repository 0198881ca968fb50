/** A worker says, for each kind, which host events it wants; the host stamps each event with the wish that it serves. */
import {
  isPluginActivationGlob,
  pluginActivationGlobMatcher,
  pluginActivationGlobMatches,
} from '../activation/glob.ts';
import { isPluginOpaqueRef } from '../contracts/refs.ts';
import { isBoolean, isIdentifier, isPluginViewPath } from './argument-primitives/primitives.ts';
import {
  distinct,
  either,
  having,
  listOf,
  oneOf,
  optional,
  shape,
  wholeNumber,
  type Tested,
} from './argument-primitives/shapes.ts';
import { EVENT_SEQUENCE } from './events.ts';
import { MAX_FS_CHANGED_PATHS } from './limits.ts';
import { typedMessage } from './messages/row.ts';
import { isPluginWorkerRpcValue } from './values.ts';

export const PLUGIN_WORKER_SUBSCRIPTION_LIMITS = Object.freeze({ perKind: 64, patterns: 16 });

export const PLUGIN_NATIVE_SUBSCRIPTION_KINDS = Object.freeze(['fs', 'theme', 'folders', 'fileSave'] as const);
export const PLUGIN_WORKER_SUBSCRIPTION_KINDS = Object.freeze([
  ...PLUGIN_NATIVE_SUBSCRIPTION_KINDS,
  'editorDoc',
] as const);

const MAX_FOLDERS = 1024;
/** The paths of the open workspace folders, the first one first. */
export const isFolderList = listOf(isPluginViewPath, 0, MAX_FOLDERS);

export const isPluginWorkerSubscriptionRevision = wholeNumber(1);

const patterns = optional(listOf(isPluginActivationGlob, 0, PLUGIN_WORKER_SUBSCRIPTION_LIMITS.patterns));
export const isPluginWorkerSubscriptionFilter = shape({
  root: optional(isPluginOpaqueRef),
  include: patterns,
  exclude: patterns,
});
export type PluginWorkerSubscriptionFilter = Tested<typeof isPluginWorkerSubscriptionFilter>;

const isEntry = shape({ id: isIdentifier, filter: optional(isPluginWorkerSubscriptionFilter) });

/** Replaces all subscriptions of its kind; without entries it ends them. */
export const isPluginWorkerSubscriptionControl = having(
  typedMessage('subscription-control', {
    kind: oneOf(...PLUGIN_WORKER_SUBSCRIPTION_KINDS),
    revision: isPluginWorkerSubscriptionRevision,
    entries: distinct(listOf(isEntry, 0, PLUGIN_WORKER_SUBSCRIPTION_LIMITS.perKind), ({ id }) => id),
  }),
  ({ kind, entries }) => kind === 'fs' || kind === 'fileSave' || entries.every(({ filter }) => filter === undefined),
);
export type PluginWorkerSubscriptionControl = Tested<typeof isPluginWorkerSubscriptionControl>;

interface Stamped {
  readonly subscriptionRevision?: unknown;
  readonly subscriptionId?: unknown;
}

/** One event serves all entries of the kind. */
const forKind = { subscriptionRevision: optional(isPluginWorkerSubscriptionRevision), initial: optional(oneOf(true)) };
/** Each entry gets its own event. A source's event, which serves no entry yet, has neither member. */
const forEntry = { subscriptionRevision: forKind.subscriptionRevision, subscriptionId: optional(isIdentifier) };

function namesItsEntry({ subscriptionRevision, subscriptionId }: Stamped): boolean {
  return (subscriptionRevision === undefined) === (subscriptionId === undefined);
}

export const isThemeChanged = typedMessage('theme-changed', {
  ...forKind,
  ...EVENT_SEQUENCE,
  theme: isPluginWorkerRpcValue,
});
export const isWorkspaceChanged = typedMessage('workspace-changed', { ...forKind, folders: isFolderList });
export const isFileSaved = having(typedMessage('file-saved', { ...forEntry, path: isPluginViewPath }), namesItsEntry);
export const isFsChanged = having(
  typedMessage('fs-changed', {
    ...forEntry,
    ...EVENT_SEQUENCE,
    paths: listOf(isPluginViewPath, 0, MAX_FS_CHANGED_PATHS),
    bulk: isBoolean,
  }),
  namesItsEntry,
);

export const isPluginWorkerSubscriptionEvent = either(isThemeChanged, isFsChanged, isWorkspaceChanged, isFileSaved);
export type PluginWorkerSubscriptionEvent = Tested<typeof isPluginWorkerSubscriptionEvent>;

export function clonePluginWorkerSubscriptionFilter({
  root,
  include,
  exclude,
}: PluginWorkerSubscriptionFilter): PluginWorkerSubscriptionFilter {
  return {
    ...(root && { root: { handle: root.handle, revision: root.revision } }),
    ...(include && { include: [...include] }),
    ...(exclude && { exclude: [...exclude] }),
  };
}

/** Whether a path relative to the filter's root passes its patterns. Without include patterns every path is included. */
export function pluginWorkerSubscriptionMatches(path: string, filter?: PluginWorkerSubscriptionFilter): boolean {
  const { include = [], exclude = [] } = filter ?? {};
  const matches = (glob: string): boolean => pluginActivationGlobMatches(path, glob);
  return (include.length === 0 || include.some(matches)) && !exclude.some(matches);
}

/** {@link pluginWorkerSubscriptionMatches} for many paths and one filter. */
export function pluginWorkerSubscriptionMatcher(filter?: PluginWorkerSubscriptionFilter): (path: string) => boolean {
  const [include, exclude] = [filter?.include ?? [], filter?.exclude ?? []].map((globs) =>
    globs.map(pluginActivationGlobMatcher),
  ) as [((path: string) => boolean)[], ((path: string) => boolean)[]];
  return (path) =>
    (include.length === 0 || include.some((matches) => matches(path))) && !exclude.some((matches) => matches(path));
}
