/*
 * Checks how refs of a service call are derived and closed in a window. Two plugin registries, a
 * and b, stand beside a mocked host api, and the port under test works over both. The first test
 * follows a DocumentRef that stays within the registries and other kinds that go to the host; the
 * second shows cases that end in refusal.
 */
import { expect, test, vi } from 'vitest';
import { mintPluginRefHandle } from '#contracts/plugin-api/contracts/refs.ts';
import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import { mintDocumentRef, resolveDocumentRef } from '../api/documents/document-refs.ts';
import { createPluginRefApplicationBudget } from '../api/ref-budget.ts';
import { PluginRefRegistry } from '../api/ref-registry.ts';
import { createHostServiceRefDelegation } from './ref-delegation.ts';

const ref = () => ({ handle: mintPluginRefHandle(), revision: mintPluginRefHandle() });
const parties = { source: 'a', receiver: 'b', mode: 'read', lifetime: 'call' } as const;

test('a document passes between the registries of the window, and every other ref through the host', async () => {
  const registries = new Map(
    ['a', 'b'].map((id) => [id, new PluginRefRegistry(id, createPluginRefApplicationBudget(), () => undefined)]),
  );
  // The mocked answer carries a path beside the ref, to show that deriveChild hands on handle and
  // revision alone.
  const child = ref();
  const derive = vi.fn(async () => ({ ref: { ...child, path: '/secret' } }));
  const close = vi.fn(async () => true);
  const api = { pluginServiceRefDerive: derive, pluginServiceRefClose: close } as unknown as HostApi;
  const port = createHostServiceRefDelegation({ registryOf: (id) => registries.get(id), api: () => api });

  const document = mintDocumentRef(registries.get('a')!, '/p/a', 1).dto;
  const given = (await port.deriveChild({ ...parties, kind: 'DocumentRef', ref: document })) as typeof document;
  // A closure, so the same ref is opened before and after closeChild: first it gives /p/a, then it
  // throws.
  const open = () => resolveDocumentRef(registries.get('b')!, given, () => 1, 'read');
  expect(open()).toBe('/p/a');
  await port.closeChild({ receiver: 'b', kind: 'DocumentRef', ref: given });
  expect(open).toThrow('invalid_document_ref');

  const source = ref();
  expect(await port.deriveChild({ ...parties, kind: 'RootRef', ref: source })).toEqual(child);
  await port.deriveChild({ ...parties, kind: 'ResourceRef', ref: source });
  await port.closeChild({ receiver: 'b', kind: 'RootRef', ref: child });
  // The document is absent here because it never reached the host. ResourceRef alone gets a
  // seventh argument, an empty list as no resourceKinds were given.
  expect(derive.mock.calls).toEqual([
    ['a', 'b', source, 'RootRef', 'read', 'call'],
    ['a', 'b', source, 'ResourceRef', 'read', 'call', []],
  ]);
  expect(close).toHaveBeenCalledExactlyOnceWith('b', child);
});

test('what the window can neither derive nor have derived is refused', async () => {
  const answer = vi.fn(async () => ({ ref: 'forged' }));
  const api = { pluginServiceRefDerive: answer } as unknown as HostApi;
  const nobody = { registryOf: () => undefined };
  // No registry for a document, no host, and a host that answers with a string instead of a handle
  // and revision.
  for (const [kind, host] of [
    ['DocumentRef', api],
    ['RootRef', null],
    ['RootRef', api],
  ] as const) {
    const port = createHostServiceRefDelegation({ ...nobody, api: () => host });
    await expect(port.deriveChild({ ...parties, kind, ref: ref() })).rejects.toThrow('delegation is unavailable');
    // Closing has nothing to reach in these cases and must still settle without an error.
    await port.closeChild({ receiver: 'b', kind, ref: ref() });
  }
});
