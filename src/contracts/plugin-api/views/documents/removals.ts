import { type PluginDocumentAddress, pluginDocumentAddressIssue, pluginDocumentBufferKey } from './address.ts';
import { MAX_PLUGIN_RECOVERY_RECORDS } from './limits.ts';

/** The addresses of stored records that a session save takes away: each once, and all of the session's project. */
export function validSessionDocumentRemovals(
  rows: unknown,
  projectSessionId: string,
): rows is readonly PluginDocumentAddress[] | undefined {
  if (rows === undefined) return true;
  if (!Array.isArray(rows) || rows.length > MAX_PLUGIN_RECOVERY_RECORDS) return false;
  const addresses: readonly PluginDocumentAddress[] = Array.from(rows);
  return (
    addresses.every((row) => pluginDocumentAddressIssue(row) === null && row.projectSessionId === projectSessionId) &&
    new Set(addresses.map(pluginDocumentBufferKey)).size === addresses.length
  );
}
