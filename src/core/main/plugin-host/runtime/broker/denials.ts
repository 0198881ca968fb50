/**
 * A window knows only what a plugin declares. What the person has denied is held back here, where every message of a
 * session passes, so a denial is in force at once, also one made in another instance.
 */
import type { PluginTrustTier } from '#contracts/plugin-api/contracts/identity.ts';
import { ownRow } from '#contracts/plugin-api/contracts/own.ts';
import {
  pluginWorkerMethodNeeds,
  pluginWorkerMethodServed,
  type PluginBrokerMethod,
} from '#contracts/plugin-api/workers/methods/table.ts';
import { observationTurn } from '../../../platform/paths/observations.ts';

/** Events that tell of the project's files, each with a method that needs the same right. Nobody waits for an answer on a lane. */
const EVENT_RIGHTS: Readonly<Record<string, PluginBrokerMethod>> = {
  'editor-doc': 'editor.snapshot',
  'editor-active': 'editor.activeDocument',
  'editor-caret': 'editor.watchCaret',
  'editor-hover-workbench': 'editor.watchHover',
  'editor-complete-workbench': 'editor.watchCompletions',
  'editor-paste': 'editor.watchPaste',
  'gutter-action': 'editor.registerGutter',
  'gutter-view': 'editor.registerGutter',
  'decoration-hover': 'editor.registerDecorations',
  'decoration-click': 'editor.registerDecorations',
  'fs-changed': 'fs.statIn',
  'file-saved': 'fs.statIn',
};

export interface PluginDenials {
  /** The denied capability that a call needs. None for a call that the manifest doesn't allow: that has its own refusal. */
  deniedFor(method: unknown): string | undefined;
  withholdsEvent(type: string): boolean;
}

export function createPluginDenials(
  tier: PluginTrustTier,
  declared: readonly string[],
  isPermitted: (capability: string) => boolean,
): PluginDenials {
  /** Reading a folder asks for each of its entries. Every decision and every switch of a plugin ends the turn. */
  const known = new Map<unknown, string | undefined>();
  let turn = -1;

  function deniedFor(method: unknown): string | undefined {
    const now = observationTurn();
    if (now !== turn) known.clear();
    turn = now;
    if (!known.has(method)) known.set(method, askFor(method));
    return known.get(method);
  }

  function askFor(method: unknown): string | undefined {
    if (!pluginWorkerMethodServed(method, tier, declared)) return undefined;
    const denied = pluginWorkerMethodNeeds(method, tier, declared).find(({ met }) => !met.some(isPermitted));
    return denied?.met[0];
  }

  return { deniedFor, withholdsEvent: (type) => deniedFor(ownRow(EVENT_RIGHTS, type)) !== undefined };
}
