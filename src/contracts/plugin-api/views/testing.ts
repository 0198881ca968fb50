/** Valid values of the view contracts, for tests. */
import type { PluginDocumentAddress } from './documents/address.ts';
import type { PluginDocumentSlot } from './documents/slots.ts';
import { mintPluginViewRecordId, pluginDocumentProjectSessionId, pluginViewInstallationTag } from './ids.ts';
import type { PluginViewLayoutEntry, PluginViewSnapshot } from './layout.ts';

/**
 * Has the form of a SHA-256 digest, 64 hex digits, but is not computed from any content.
 */
export const SAMPLE_DIGEST = `sha256:${'a'.repeat(64)}`;

export const SAMPLE_SLOT: PluginDocumentSlot = {
  id: 'query',
  languages: ['sql', 'text'],
  defaultLanguage: 'sql',
  maxBytes: 4096,
  dirty: 'tracked',
  recovery: 'host-session',
};

/** Of a new tab each time. */
export function documentAddress(): PluginDocumentAddress {
  // The record id alone is new on each call; the other members come from fixed inputs, so two
  // addresses differ only by their tab.
  return {
    installationId: pluginViewInstallationTag('sample'),
    projectSessionId: pluginDocumentProjectSessionId(null),
    viewRecordId: mintPluginViewRecordId(),
    slotId: SAMPLE_SLOT.id,
  };
}

/** Of a new tab each time. */
export function layoutEntry(record: Partial<PluginViewSnapshot> = {}, pluginId = 'sample'): PluginViewLayoutEntry {
  // The given members are spread last and win over the defaults, the fresh record id included,
  // which lets a test make two entries of one record. The installation tag follows `pluginId`.
  return {
    pluginId,
    installation: pluginViewInstallationTag(pluginId),
    group: 0,
    active: false,
    record: {
      recordId: mintPluginViewRecordId(),
      templateId: 'editor',
      identityKey: null,
      params: {},
      paramsRevision: 0,
      restore: null,
      restoreRevision: 0,
      restoreSchemaVersion: null,
      ...record,
    },
  };
}

/**
 * Builds from the inside out: two levels of a list wrap around null give `[[null]]`, and zero
 * levels give `innermost` itself. The loop keeps very deep values from exhausting the stack.
 */
export function nested(levels: number, wrap: (inner: unknown) => unknown, innermost: unknown = null): unknown {
  let value = innermost;
  for (let level = 0; level < levels; level += 1) value = wrap(value);
  return value;
}
