import type { PluginSelectionRecord } from '../../../plugin-api/services/selection-records.ts';
import { event, request } from '../channel.ts';
import { nullable, oneOf, parsedLater, text, wholeNumber } from '../checks.ts';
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

/** What there is to say of a plugin's last update, and to decide about it. */
export interface PluginUpdateStanding {
  readonly pluginId: string;
  readonly opId: string;
  /** "stuck": the new version has failed, and the old one could not be brought back. */
  readonly state: 'watched' | 'failed' | 'stuck' | 'returning' | 'returned';
  readonly canReturn: boolean;
}

export const PLUGIN_UPDATE_CHOICES = ['keep', 'rollback', 'seen'] as const;
export type PluginUpdateChoice = (typeof PLUGIN_UPDATE_CHOICES)[number];

/** What tells that an update was a good one. */
export const pluginHealthChannels = {
  pluginUpdateStandings: request<() => readonly PluginUpdateStanding[]>('plugins:update-standings', []),
  /**
   * False when there is nothing left to decide, as another window or instance was faster, and when the person declines
   * the permissions of the version that would come back.
   */
  pluginUpdateDecide: request<(opId: string, choice: PluginUpdateChoice) => boolean>('plugins:update-decide', [
    text({ min: 1, max: 64 }),
    oneOf(...PLUGIN_UPDATE_CHOICES),
  ]),
  /** An update has failed, and the versions before it are back without anybody's asking. */
  onPluginUpdateReturned: event<{ readonly name: string; readonly version: string }>('plugins:update-returned'),
  /** One piece of work that the plugin has done. A surface or origin that doesn't count is passed over. */
  reportPluginWorkSucceeded: request<(principal: PluginPrincipal, surface: string, origin: string) => void>(
    'plugins:work-succeeded',
    [pluginPrincipal, word, word],
  ),
};
