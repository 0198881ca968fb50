/*
 * Checks that the host's service calls act only within what the plugin behind a principal has
 * declared. A host is started with one plugin and a plan with a single entry, the plugin is
 * enabled, and its principal then goes into inspect and authorize calls, next to an undeclared
 * service id and an invented principal.
 */
import { expect, it, vi } from 'vitest';
import { startPluginTestHost } from '../manager/testing.ts';

it("answers for the services of the plugin that a principal stands for, and for nobody else's", async () => {
  const pin = { contractDigest: `sha256:${'a'.repeat(64)}`, operations: ['read'] };
  const entry = { ...pin, coordinate: 'notes', contractVersion: 1, address: 'own-deployment', credential: 'none' };
  const plan = { generation: 1, signed: true, entries: [entry] };
  // Both ask for "notes", the coordinate in the plan. The first keeps the plan's digest of a's,
  // while "newer" overrides it with b's and so is reported as incompatible.
  const hostServices = [
    { ...pin, id: 'stocked', catalog: 'notes' },
    { ...pin, id: 'newer', catalog: 'notes', contractDigest: `sha256:${'b'.repeat(64)}` },
  ];
  const { api, shell, pluginHost } = await startPluginTestHost(
    { notes: { capabilities: ['host-service'], dependencies: { hostServices } } },
    [],
    { pluginHost: { serviceCataloguePlans: { plan } } },
  );
  shell.answers.messageBox = () => 0;
  await api.pluginsSetEnabled('notes', true);
  const principal = (await api.pluginsRuntimeList())[0]!.principal!;
  vi.spyOn((await pluginHost()).manager, 'productCatalogueReady').mockReturnValue(true);

  expect((await api.pluginHostServiceInspect(principal, ['newer', 'stocked'])).services).toMatchObject([
    { localId: 'newer', state: 'incompatible' },
    { localId: 'stocked', state: 'unavailable', facts: [{ id: 'required', value: false }] },
  ]);
  await expect(api.pluginHostServiceInspect(principal, ['other'])).rejects.toMatchObject({
    code: 'host_service_undeclared',
  });
  expect(await api.pluginHostServiceAuthorizeCredential(principal, 'stocked')).toEqual({ outcome: 'dismissed' });
  await expect(api.pluginHostServiceInspect('forged', ['stocked'])).rejects.toThrow();
  await expect(api.pluginHostServiceAuthorizeCredential('forged', 'stocked')).rejects.toThrow();
});
