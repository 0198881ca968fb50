/*
 * Drives the agent ledger and task calls of a started plugin test host through its api. One test
 * publishes a project's task text and counts which windows hear of it. The other two call as the
 * notes plugin, using the principal and the spy from startOwner: first with the real admission
 * check, which refuses, then with its result forced to true.
 */
import { createHash } from 'node:crypto';
import { expect, test, vi } from 'vitest';
import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import { ledgerDocument, ledgerRecord, ledgerSession } from '#contracts/shared/ai-tasks/ledger/testing.ts';
import { serializeTaskLedger } from '../../agents/ledger/format.ts';
import { apiOf } from '../../bootstrap/testing.ts';
import { startPluginTestHost } from '../../plugin-host/manager/testing.ts';

const NO_TASKS = '{"schemaVersion":1,"entries":[]}';

/**
 * The array is returned empty and filled later by the listener, so it has to be attached before
 * the publish, and read after waiting.
 */
function changesOf(api: HostApi): string[] {
  const owners: string[] = [];
  api.onAgentLedgerChanged(({ pluginId }) => owners.push(pluginId));
  return owners;
}

/**
 * Enables notes before looking up its principal, because the non-null assertions need a runtime
 * entry with one. The spy still calls the real check until a test overrides its result.
 */
async function startOwner() {
  const started = await startPluginTestHost({ notes: {} });
  const { api, pluginHost } = started;
  await api.pluginsSetEnabled('notes', true);
  const { manager } = await pluginHost();
  const principal = (await api.pluginsRuntimeList()).find(({ id }) => id === 'notes')!.principal!;
  return { ...started, principal, admitted: vi.spyOn(manager, 'agentLedgerOwnerAdmitted') };
}

test('all windows of a project share its tasks, and no other window hears of them', async () => {
  const { api, folder, openWindow } = await startPluginTestHost({ notes: {} });
  const [same, other] = [apiOf(openWindow(folder)), apiOf(openWindow())];
  const heard = [api, same, other].map(changesOf);
  const { digest } = await api.agentTasksPublish(null, NO_TASKS);
  expect(await same.agentTasksRead()).toEqual({ text: NO_TASKS, digest });
  expect(await other.agentTasksRead()).toEqual({ text: null, digest: null });
  // Events arrive after the call has resolved, hence the wait. The publishing window hears its own
  // change too, which gives 1, 1 and 0.
  await vi.waitFor(() => expect(heard.map(({ length }) => length)).toEqual([1, 1, 0]));
});

test('only the admitted plugin reaches a ledger and its content', async () => {
  const { api, principal } = await startOwner();
  const refusal = 'agent_ledger_owner_refused';
  await expect(api.agentLedgerRead(principal)).rejects.toThrow(refusal);
  await expect(api.agentLedgerPublish(principal, null, '{}')).rejects.toThrow(refusal);
  await expect(api.agentContentRelease(principal, 'task', null)).rejects.toThrow(refusal);
  await expect(api.agentGatewayAttemptBind(principal, 'admission', 'task', 'attempt', 1, 1)).rejects.toThrow(refusal);
  // An unknown principal fails as well, but no particular code is expected for it.
  await expect(api.agentLedgerRead('somebody')).rejects.toThrow();
});

test('its first read ends sessions of a dead program, and what it stages it can read', async () => {
  const { api, principal, admitted } = await startOwner();
  // From here on the calls refused in the previous test get past admission.
  admitted.mockReturnValue(true);
  const record = ledgerRecord('task');
  // The session is stored as running under the instance 'dead', and the first read must give it
  // back as interrupted.
  const session = ledgerSession('task', { instanceId: 'dead', state: 'running', ownerId: 'notes' });
  const owned = { ...record, task: { ...record.task, ownerPlugin: 'notes' }, session };
  const text = serializeTaskLedger(ledgerDocument([owned]));
  expect(await api.agentLedgerPublish(principal, null, text)).toMatchObject({ ok: true });
  expect((await api.agentLedgerRead(principal)).text).toContain('"state":"interrupted"');

  const digest = `sha256:${createHash('sha256').update('hello').digest('hex')}`;
  const facts = { trust: 'user', mediaType: 'text/plain', digest } as const;
  const row = await api.agentContentStage(principal, 'task', { kind: 'text', text: 'hello' }, 'attachment', facts);
  const resource = await api.agentContentOpen(principal, 'task', row);
  expect(resource).toEqual({ handle: expect.any(String), revision: expect.any(String) });
  // The opened handle now serves as the source of a second staging, which must arrive at the same
  // digest and the five bytes of 'hello'.
  const again = await api.agentContentStage(principal, 'task', { kind: 'resource', resource }, 'attachment', facts);
  expect(again).toMatchObject({ digest, bytes: 5, displayName: 'attachment' });
  // After this release the row that could be opened a moment ago is no longer found.
  await api.agentContentRelease(principal, 'task', null);
  await expect(api.agentContentOpen(principal, 'task', row)).rejects.toThrow('task_content_not_found');
  expect(await api.agentGatewayAttemptBind(principal, 'admission', 'task', 'attempt', 1, Date.now() + 1e6)).toBe(true);
  await api.agentGatewayAttemptRevoke(principal, 'admission');
});
