/** Valid values for tests, and values that no check may stumble over. */
import type { PluginDocumentAddress } from './documents/address.ts';
import type { PluginDocumentSlot } from './documents/slots.ts';
import { mintPluginViewRecordId, pluginDocumentProjectSessionId, pluginViewInstallationTag } from './ids.ts';
import type { PluginViewLayoutEntry, PluginViewSnapshot } from './layout.ts';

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
  return {
    installationId: pluginViewInstallationTag('sample'),
    projectSessionId: pluginDocumentProjectSessionId(null),
    viewRecordId: mintPluginViewRecordId(),
    slotId: SAMPLE_SLOT.id,
  };
}

/** Of a new tab each time. */
export function layoutEntry(record: Partial<PluginViewSnapshot> = {}, pluginId = 'sample'): PluginViewLayoutEntry {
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

export function nested(levels: number, wrap: (inner: unknown) => unknown, innermost: unknown = null): unknown {
  let value = innermost;
  for (let level = 0; level < levels; level += 1) value = wrap(value);
  return value;
}

export function hostileValues(): unknown[] {
  const cycle: Record<string, unknown> = {};
  cycle['self'] = [cycle];
  return [
    undefined,
    null,
    Number.NaN,
    1n,
    Symbol('hostile'),
    () => {},
    'constructor',
    '__proto__',
    { toString: 1 },
    JSON.parse('{"__proto__":{"id":"inherited"}}'),
    Object.create(null),
    new Map(),
    Object.assign([], { length: 2 }),
    cycle,
    nested(100_000, (inner) => [inner]),
    nested(100_000, (inner) => ({ inner })),
  ];
}

/** Copies of a value with one member, at any depth, or the whole of it replaced. */
export function* withEachMemberReplaced(value: unknown, replacement: unknown): Generator<unknown, void, undefined> {
  yield replacement;
  if (typeof value !== 'object' || value === null) return;
  for (const [key, member] of Object.entries(value)) {
    for (const changed of withEachMemberReplaced(member, replacement)) {
      yield Object.assign(Array.isArray(value) ? [...value] : { ...value }, { [key]: changed });
    }
  }
}
