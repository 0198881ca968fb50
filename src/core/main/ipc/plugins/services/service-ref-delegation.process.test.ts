/*
 * Runs two real plugins in a test host and hands refs from one to the other. It checks that the
 * receiver can read the child of a snapshot and use the child of a root, and that passing on,
 * writing or naming the wrong kinds is refused by code. The end checks who may close a child, and
 * what closing answers once the receiver is off.
 */
import { writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, it } from 'vitest';
import { startPluginTestHost } from '../../../plugin-host/manager/testing.ts';

it('a plugin gets a child of what another hands it, can read it, and can neither write it nor pass it on', async () => {
  const declared = { capabilities: ['files-workspace'] };
  const { api, folder } = await startPluginTestHost({ notes: declared, other: declared });
  for (const id of ['notes', 'other']) await api.pluginsSetEnabled(id, true);
  const running = await api.pluginsRuntimeList();
  const [notes, other] = ['notes', 'other'].map((id) => running.find((entry) => entry.id === id)!.principal!);
  writeFileSync(path.join(folder, 'log'), 'text');
  const { root } = (await api.locateInRoots(folder, notes!))!;
  const snapshot = await api.snapshotResource(root, 'log', notes!);
  const kinds = ['file-snapshot'] as const;

  const derive = api.pluginServiceRefDerive;
  // The child is derived from a snapshot that notes holds but is read as other, which would have
  // no claim on the snapshot itself.
  const { ref } = await derive(notes!, other!, snapshot, 'ResourceRef', 'read', 'call', kinds);
  expect(await api.readResourceBase64(ref, other!)).toBe(btoa('text'));
  const { ref: childRoot } = await derive(notes!, other!, root, 'RootRef', 'read', 'call');
  await api.snapshotResource(childRoot, 'log', other!);

  // The calls start as this array is built. Two of the rows differ in the arguments alone: a
  // resource must name its kinds, and a root must not.
  const refusals = [
    [derive(other!, notes!, ref, 'ResourceRef', 'read', 'call', kinds), 'service_ref_redelegation'],
    [derive(notes!, other!, snapshot, 'ResourceRef', 'write', 'call', kinds), 'service_ref_write_not_permitted'],
    [derive(notes!, other!, snapshot, 'ResourceRef', 'read', 'call', ['generated']), 'service_ref_resource_kind'],
    [derive(notes!, other!, snapshot, 'ResourceRef', 'read', 'call'), 'invalid_ipc_arguments'],
    [derive(notes!, other!, root, 'RootRef', 'read', 'call', kinds), 'invalid_ipc_arguments'],
    [derive(other!, notes!, root, 'TextStreamRef', 'read', 'call'), 'resource_unknown'],
  ] as const;
  // Each rejection is turned into a value, so one refusal does not hide the rest and the order
  // still matches the expected codes.
  const failures = await Promise.all(refusals.map(([call]) => call.catch((failure: unknown) => failure)));
  expect(failures).toMatchObject(refusals.map(([, code]) => ({ code })));

  // Closed in turn: notes is not the receiver of ref, snapshot is no child of other, ref closes
  // once and is then gone, and the root's child closes as well. That gives false, false, true,
  // false, true.
  const closed = [
    await api.pluginServiceRefClose(notes!, ref),
    await api.pluginServiceRefClose(other!, snapshot),
    await api.pluginServiceRefClose(other!, ref),
    await api.pluginServiceRefClose(other!, ref),
    await api.pluginServiceRefClose(other!, childRoot),
  ];
  expect(closed).toEqual([false, false, true, false, true]);
  await api.pluginsSetEnabled('other', false);
  // The principal of other has ended with the plugin, and closing must answer false and not fail
  // with a code.
  expect(await api.pluginServiceRefClose(other!, ref).catch((error: { code: string }) => error.code)).toBe(false);
});
