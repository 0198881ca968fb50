import type { PluginSelectionRecord } from '../../../plugin-api/services/selection-records.ts';
import { event, request } from '../channel.ts';
import { nullable, parsedLater, text, wholeNumber } from '../checks.ts';
import { pluginPrincipal, type PluginPrincipal } from '../principal.ts';

/** By selection key. */
export type PluginSelections = Readonly<Record<string, PluginSelectionRecord>>;

/** A refusal brings the stored record: null when there is none, or the journal is full. */
export type PluginSelectionAnswer =
  | { readonly ok: true; readonly record: PluginSelectionRecord }
  | { readonly ok: false; readonly record: PluginSelectionRecord | null };

const windowBound = { binding: 'window' } as const;
const word = text({ min: 1, max: 32 });

/** The durable choices of providers, which all windows and instances share. */
export const pluginSelectionChannels = {
  pluginSelectionRead: request<() => PluginSelections>('plugins:selection-read', [], windowBound),
  /** Succeeds only over the revision that the window last saw; null for a new record. The journal checks the record. */
  pluginSelectionCommit: request<
    (key: string, baseRevision: number | null, next: PluginSelectionRecord) => PluginSelectionAnswer
  >(
    'plugins:selection-commit',
    [text({ min: 1, max: 512 }), nullable(wholeNumber({ min: 0 })), parsedLater<PluginSelectionRecord>()],
    windowBound,
  ),
  /** Also for a window's own commit, and perhaps for a record that it knows. */
  onPluginSelectionChanged: event<{ readonly key: string; readonly record: PluginSelectionRecord }>(
    'plugins:selection-changed',
  ),
};

/** What tells that an update was a good one. */
export const pluginHealthChannels = {
  /** One piece of work that the plugin has done. A surface or origin that doesn't count is passed over. */
  reportPluginWorkSucceeded: request<(principal: PluginPrincipal, surface: string, origin: string) => void>(
    'plugins:work-succeeded',
    [pluginPrincipal, word, word],
  ),
};
