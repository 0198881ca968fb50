/**
 * A window knows only what a plugin declares. What the person has denied is held back here, where every message between
 * the two passes, so a denial is in force at once, also one made in another instance.
 */
import type { PluginTrustTier } from '#contracts/plugin-api/contracts/identity.ts';
import { ownRow } from '#contracts/plugin-api/contracts/own.ts';
import {
  pluginWorkerMethodRefusal,
  pluginWorkerMethodServed,
  type PluginBrokerMethod,
} from '#contracts/plugin-api/workers/methods/table.ts';

/** Events that tell of the project's files, each with a method that needs the same right. Nobody waits for an answer on a lane. */
const EVENT_RIGHTS: Readonly<Record<string, PluginBrokerMethod>> = {
  'editor-doc': 'editor.snapshot',
  'editor-active': 'editor.activeDocument',
  'editor-caret': 'editor.watchCaret',
  'editor-hover-workbench': 'editor.watchHover',
  'editor-complete-workbench': 'editor.watchCompletions',
  'editor-paste': 'editor.watchPaste',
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
  function deniedFor(method: unknown): string | undefined {
    const isServedWith = (capabilities: readonly string[]) => pluginWorkerMethodServed(method, tier, capabilities);
    if (isServedWith([]) || !isServedWith(declared)) return undefined;
    // Each question takes the package's verdict anew, so only those are asked that can matter.
    const sufficient = declared.filter((capability) => isServedWith([capability]));
    if (sufficient.length > 0) return sufficient.some(isPermitted) ? undefined : sufficient[0];
    const refusal = pluginWorkerMethodRefusal(method, tier, declared.filter(isPermitted));
    return refusal?.reason === 'capability' ? refusal.capability : undefined;
  }
  return { deniedFor, withholdsEvent: (type) => deniedFor(ownRow(EVENT_RIGHTS, type)) !== undefined };
}
