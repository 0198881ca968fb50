import { pluginDeclaredViews } from '../views/declarations.ts';
import type { PluginDocumentSlot } from '../views/documents/slots.ts';

/** What a window must know of a package's successor to tell which unsaved texts it could not open again. */
export interface PluginDocumentReplacement {
  readonly pluginId: string;
  readonly removed: boolean;
  /** The document slots of each tab template. */
  readonly templates: Readonly<Record<string, readonly PluginDocumentSlot[]>>;
}

export function pluginUpdateDocumentReplacement(
  pluginId: string,
  manifest: unknown,
  removed: boolean,
): PluginDocumentReplacement {
  if (!removed && !manifest) throw new Error('plugin_update_candidate_manifest_unavailable');
  const tabs = manifest ? pluginDeclaredViews(manifest).filter(({ surface }) => surface === 'tab') : [];
  const templates = Object.fromEntries(tabs.map(({ id, documentSlots = [] }) => [id, documentSlots]));
  return Object.freeze({ pluginId, removed, templates });
}
