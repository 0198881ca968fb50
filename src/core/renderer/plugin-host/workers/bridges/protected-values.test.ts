/*
 * Runs the bridges between plugin workers and the window against stub hosts, and checks that
 * hidden texts and coordinates reach a plugin as refs only. Tests that mint refs start from a
 * fresh generation, whose registry is the state that the calls under test share. The usual path is
 * to reserve or mint, let the stub host answer, and then look at three things: what the plugin was
 * given, what the host was sent, and what the registry still holds. Failure paths matter as much
 * as results here, since a ref, draft, job or tunnel left behind would outlive its use.
 */
import { describe, expect, test, vi } from 'vitest';
import { PLUGIN_SENSITIVE_REF_LIMITS } from '#contracts/plugin-api/secrets/limits.ts';
import type { NativeRunResult } from '#contracts/plugin-api/native/results.ts';
import { PLUGIN_STORAGE_TX_LIMITS } from '#contracts/plugin-api/storage/transactions.ts';
import { REF } from '#contracts/plugin-api/workers/testing/sample-calls.ts';
import { isPluginWorkerRpcValue } from '#contracts/plugin-api/workers/values.ts';
import { createTestClock } from '#core/shared/lifecycle/testing/clock.ts';
import { mintBoundTransferSourceRef } from '../../api/documents/transfer-sources.ts';
import { resolveBindings } from './draft-bindings.ts';
import { publishSignedNativeOutput, reserveNativeOutput, resolveNativeEntityBindings } from './native-output.ts';
import { callWorkerSidecar, type SidecarCallInput } from './sidecar-calls.ts';
import { writeAt } from './sidecar-replies.ts';
import {
  abortWorkerStorageTx,
  beginWorkerStorageTx,
  commitWorkerStorageTx,
  noteStagedDraft,
  underTransaction,
} from './storage-transactions.ts';
import type { DelegatedTunnelToken, ServiceTunnelPort } from './services/delegated-tunnels.ts';
import { TunnelDelegations } from './services/tunnel-delegations.ts';
import { createTestGeneration } from './testing.ts';
import { createWorkerSidecarTransfer, workerSidecarTransferOperation } from './transfer-jobs.ts';
import {
  createWorkerDelegatedTunnelPort,
  startWorkerTunnel,
  workerTunnelOperation,
  type WorkerTunnelPort,
} from './tunnels.ts';

/**
 * One view is live, the one with the id 'view'. Any other id, such as 'other' below, has to be
 * refused.
 */
const views = { ownsLiveView: (viewId: string) => viewId === 'view' };

describe('projected output', () => {
  const projector = 'docker.container-details@1';
  // Of the operations of 'notes', only 'inspect' has a projector, so 'list' serves as the case
  // without projected output.
  const catalogue = [{ packageId: 'notes', operation: 'inspect', coordinate: '', projectorId: projector }];
  // The secret stands in the raw stdout as well as in the set, so a search of the whole answer
  // also shows that stdout is not handed on. The line break at the end of the display name must be
  // gone from the ref, which is expected to say 'home'.
  const resultOf = (dto: unknown): NativeRunResult => ({
    terminationCode: 'exit',
    stdout: 'raw hunter2',
    stderr: null,
    projection: {
      ok: true,
      projector,
      localDependencyId: 'notes',
      dto,
      truncated: {},
      sets: [{ name: 'env', class: 'environment-value', values: ['hunter2'] }],
      entities: [{ kind: 'context', displayName: 'home\n', hidden: { name: 'hidden-name' } }],
    },
  });

  // Follows one answer both ways: out to the plugin as refs, and back from a ref to the hidden
  // name that the host needs.
  test('the plugin gets refs, which turn back into the hidden coordinates', () => {
    const { registry } = createTestGeneration();
    expect(() => reserveNativeOutput(registry, 'notes', 'inspect', 'other', views, catalogue)).toThrow(
      'sensitive_text_view_required',
    );
    // Without a catalogue entry there is nothing to reserve, so the result is null and the missing
    // view is no error.
    expect(reserveNativeOutput(registry, 'notes', 'list', undefined, undefined, catalogue)).toBeNull();
    const output = reserveNativeOutput(registry, 'notes', 'inspect', 'view', views, catalogue);
    // An exact `{ entity: 0 }` is a marker and may occur twice. With a further member, as in the
    // third entry, it is plain data and must come back unchanged. The last entry stands for leaf 0
    // of the set 'env'.
    const dto = [{ entity: 0 }, { entity: 0 }, { entity: 0, more: 1 }, { leaf: 0, sensitive: 'env' }];
    const answer = publishSignedNativeOutput(registry, output, views, resultOf(dto));
    expect(JSON.stringify(answer)).not.toMatch(/hunter2|hidden-name/);
    expect(isPluginWorkerRpcValue(answer)).toBe(true);
    const [entity, , plain, leaf] = JSON.parse(JSON.stringify(answer)).projection.dto;
    expect([entity.displayName, plain]).toEqual(['home', dto[2]]);
    // The text stays in the registry under the view that may show it, which is what the scope
    // records.
    expect(registry.resolve('SensitiveTextRef', leaf.sensitive)).toMatchObject({
      scope: 'view',
      payload: { values: ['hunter2'] },
    });
    // The ref's own fields give way to the projector, kind and hidden name that the registry
    // holds. A binding that is no entity ref, like `token`, passes through as it is.
    expect(resolveNativeEntityBindings(registry, { context: { entity }, token: { secret: 1 } })).toEqual({
      context: { entity: { projector, kind: 'context', hidden: { name: 'hidden-name' } } },
      token: { secret: 1 },
    });
    // Made-up coordinates without a live handle are refused, so a plugin cannot choose the hidden
    // name itself.
    expect(() => resolveNativeEntityBindings(registry, { context: { entity: { projector, hidden: {} } } })).toThrow(
      /NativeEntityRef/,
    );
  });

  // A tool that refreshes must not run into the byte limit. Each round publishes one text of the
  // greatest size, and older refs have to make room for it.
  test('what a tool lists again and again takes the place of its oldest answers', () => {
    const { registry } = createTestGeneration();
    const { projection, ...carrier } = resultOf([{ entity: 0 }, { leaf: 0, sensitive: 'env' }]);
    if (!projection?.ok) throw new Error('no projection');
    const { bytesPerGeneration, textBytes } = PLUGIN_SENSITIVE_REF_LIMITS.sensitiveText;
    // An 'x' is one byte in UTF-8, so the length of this text is also its size in the budget.
    const sets = [{ name: 'env', class: 'environment-value', values: ['x'.repeat(textBytes)] }] as const;
    const entities = Array.from({ length: 100 }, () => projection.entities[0]!);
    // This many rounds publish twice what one generation may hold, so by the second half each new
    // text needs the place of an old one. The newest refs are resolved in each round, to show that
    // eviction does not reach them.
    for (let refresh = 0; refresh < (2 * bytesPerGeneration) / textBytes; refresh += 1) {
      const output = reserveNativeOutput(registry, 'notes', 'inspect', 'view', views, catalogue);
      const result = { ...carrier, projection: { ...projection, sets, entities } };
      const answer = JSON.parse(JSON.stringify(publishSignedNativeOutput(registry, output, views, result)));
      const [entity, leaf] = answer.projection.dto;
      expect(registry.resolve('NativeEntityRef', entity).payload).toMatchObject({ projector });
      expect(registry.resolve('SensitiveTextRef', leaf.sensitive).scope).toBe('view');
    }
    // Old refs are closed only until the new text fits, so the budget ends up exactly full: its
    // size divided by that of one text.
    expect(registry.count('SensitiveTextRef')).toBe(bytesPerGeneration / textBytes);
  });

  // The first case points at entity 1 where index 0 is the only one. In the second the view was
  // live when room was reserved but is gone when the answer is published, so liveness has to be
  // checked both times.
  test.each([
    [{ entity: 1 }, views, 'projection_reply_invalid'],
    [{}, { ownsLiveView: () => false }, 'sensitive_text_view_required'],
  ])('a publication that fails keeps no ref (%#)', (dto, later, refusal) => {
    const { registry } = createTestGeneration();
    const output = reserveNativeOutput(registry, 'notes', 'inspect', 'view', views, catalogue);
    expect(() => publishSignedNativeOutput(registry, output, later, resultOf(dto))).toThrow(refusal);
    // Neither the reserved room nor a ref from a half-finished publication may stay, or repeated
    // failures would use up the plugin's capacity.
    expect(registry.hasLiveCapacityHandle).toBe(false);
  });
});

describe('sidecars', () => {
  // Makes the rule that marks one place in the `value` of a 'read' reply as a credential.
  const sensitive = (pointer: string) => ({
    operation: 'read',
    position: 'value',
    pointer,
    class: 'sensitive-text',
    sensitiveClass: 'credential',
  });
  // As its mode is 'transfer', this operation has to go through a transfer job, and a plain call
  // to it is refused.
  const put = {
    id: 'put',
    mode: 'transfer',
    direction: 'upload',
    byteSlotId: 'file',
    maxBytes: 10,
    bindingSlots: [{ id: 'file', refKinds: ['TransferSourceRef'] }],
  };
  // The second pointer finds nothing in the replies used here, which must not make a reply
  // invalid.
  const classification = ['/keys/0', '/absent'].map(sensitive);
  const manifest = {
    sidecars: [{ id: 'db', entry: 'db.mjs', transport: 'loopback-http', operations: [put], classification }],
  };

  // `reply` is a function so that a test can let it throw inside the host call. `members` adds
  // host methods to those of the test generation, or replaces them.
  function setUp(reply: () => string, members = {}) {
    const closed: unknown[] = [];
    const closePicked = async (picked: unknown) => void closed.push(picked);
    const { registry, api } = createTestGeneration({ closeFileTarget: closePicked, ...members });
    const { dto } = registry.mint('ProcessRef', (handle, revision) => ({
      dto: { handle, revision },
      payload: { sidecarId: 'db' },
    }));
    // Holds the arguments of each call that reached the host. Index 2 is the request and index 4
    // the options, and an empty list shows that a refusal came first.
    const sent: unknown[][] = [];
    const processes = {
      sidecarCancel: async () => undefined,
      async sidecarCall(...args: unknown[]) {
        sent.push(args);
        return { ok: true, status: 200, body: reply() };
      },
    };
    // `more` is spread last, so a test can add ports such as `endpoints` or replace a default.
    function call(operation: string, bindings?: SidecarCallInput['args'][4], more: Partial<SidecarCallInput> = {}) {
      const request = { method: 'POST', timeoutMs: 1, body: JSON.stringify({ operation, payload: {} }) } as const;
      return callWorkerSidecar({
        manifest,
        registry,
        processes,
        views,
        closePicked,
        args: [dto, '/', request, 'r', bindings],
        ...more,
      });
    }
    // The source is bound to the sidecar, one operation and the slot 'file', and a call that
    // differs in one of these may not use it.
    const pick = (operationId: string) =>
      mintBoundTransferSourceRef(registry, REF, { sidecarId: 'db', operationId, slotId: 'file' }, 'call', () => {}).dto;
    return { registry, api, sent, closed, call, pick };
  }

  // The id is beyond the integers that a JavaScript number holds exactly. Parsing and writing it
  // again would give 12345678901234567000, so finding all its digits shows that the rest of the
  // body kept its original text.
  test('a sensitive text of a reply becomes a ref in its place, and the rest stays as it was', async () => {
    const { call, sent, registry } = setUp(
      () => '{"ok":true,"value":{"keys":["hunter2","public"],"id":12345678901234567890}}',
    );
    await expect(call('read')).rejects.toThrow('sensitive_text_view_required');
    await expect(call('put')).rejects.toThrow('sidecar_transfer_job_required');
    // Both refusals must come before the host is called, as a reply without a view would have
    // nowhere to show its secret.
    expect(sent).toEqual([]);
    const { body } = await call('read', { outputView: 'view' });
    expect([body.includes('hunter2'), body.includes('12345678901234567890')]).toEqual([false, true]);
    const [ref, ...rest] = JSON.parse(body).value.keys;
    expect([registry.resolve('SensitiveTextRef', ref).payload, rest]).toEqual([{ values: ['hunter2'] }, ['public']]);
  });

  test('the texts that are held have room for so many, and the newest take that of the oldest', async () => {
    const text = 'x'.repeat(PLUGIN_SENSITIVE_REF_LIMITS.sensitiveText.textBytes);
    const { call, registry } = setUp(() => JSON.stringify({ ok: true, value: { keys: [text] } }));
    // The number of texts of the greatest size that fill the budget of one generation. The loop
    // reads twice as many.
    const room = PLUGIN_SENSITIVE_REF_LIMITS.sensitiveText.bytesPerGeneration / text.length;
    let body = '';
    for (let read = 0; read < 2 * room; read += 1) ({ body } = await call('read', { outputView: 'view' }));
    const [ref] = JSON.parse(body).value.keys;
    expect(registry.resolve('SensitiveTextRef', ref).payload).toEqual({ values: [text] });
    // Closing the scope returns how many refs it ended. It is `room`, not the number of reads,
    // because the second half replaced the first.
    expect(registry.closeRetentionScope('view', 'view')).toBe(room);
  });

  // The first reply is no JSON, the second has its keys outside `value`, and the third has a list
  // where the pointer expects a text. In each the secret may sit where no rule finds it, so the
  // whole reply is refused.
  test.each(['hunter2', '{"keys":["hunter2"]}', '{"value":{"keys":[["hunter2"]]}}'])(
    'the reply %s is not passed on',
    async (body) => {
      const refusal = await setUp(() => body)
        .call('read', { outputView: 'view' })
        .catch((error: Error) => error.message);
      // The lookahead keeps the secret out of the message too, since a JSON parse error can quote
      // its input. Had the call succeeded, `refusal` would be no string and the match would fail.
      expect(refusal).toMatch(/^sensitive_text_reply_invalid(?!.*hunter2)/);
    },
  );

  // In a JSON pointer `~1` stands for a slash, so `a~1b` names the key 'a/b'. Index 1 moves the 2
  // along and index 2, the length, appends. The frozen input would throw if it were changed in
  // place.
  test('a leaf is inserted into a copy', () => {
    const root = Object.freeze({ 'a/b': Object.freeze([1, 2]) });
    expect([1, 2].map((index) => writeAt(root, `/a~1b/${index}`, 0))).toEqual([
      { 'a/b': [1, 0, 2] },
      { 'a/b': [1, 2, 0] },
    ]);
    // Index 3 would leave a gap in a list of two, and 'constructor' is merely inherited, so
    // neither is a place to write to.
    expect(() => writeAt(root, '/a~1b/3', 0)).toThrow('sensitive_text_reply_invalid: 3');
    expect(() => writeAt(root, '/constructor/x', 0)).toThrow('names no container');
  });

  // A wrong operation or slot leaves the source usable, hence the count of 1. The matching call
  // spends it even though the broken JSON makes the host throw, and the picked target is closed
  // once.
  test('a picked source serves its own slot once, also when the host fails', async () => {
    const { call, pick, sent, closed, registry } = setUp(() => JSON.parse('{'));
    const source = pick('send');
    await expect(call('other', { transfers: { file: { source } } })).rejects.toThrow('transfer_source_slot_mismatch');
    await expect(call('send', { transfers: { body: { source } } })).rejects.toThrow('transfer_source_slot_mismatch');
    expect(registry.count('TransferSourceRef')).toBe(1);
    await expect(call('send', { transfers: { file: { source } } })).rejects.toThrow(SyntaxError);
    expect(sent.map((args) => args[4])).toEqual([{ transfers: { file: { source: REF, once: source.handle } } }]);
    expect([closed, registry.count('TransferSourceRef')]).toEqual([[REF], 0]);
  });

  // Without `endpoints` the handle cannot be resolved and the call fails. With it, the window
  // writes port 5 into the body and sends no handles. With `mainEndpoints` the body stays as it
  // was and the handles go to the host.
  test('an endpoint is filled by the window or by the host, never by both', async () => {
    const { call, sent } = setUp(() => '');
    const networkEndpoints = { tunnel: { handle: REF } };
    const endpoints = async () => ({ host: '127.0.0.1', port: 5 });
    await expect(call('open', { networkEndpoints })).rejects.toThrow('no service handles here');
    for (const mainEndpoints of [false, true]) await call('open', { networkEndpoints }, { endpoints, mainEndpoints });
    expect(sent.map((args) => [(args[2] as { body: string }).body.includes('"port":5'), args[4]])).toEqual([
      [true, {}],
      [false, { networkEndpoints }],
    ]);
  });

  // Job 1 is closed by its plugin, job 2 is still open when the registry ends, and job 3 is being
  // created at that moment. The refused creations take no number, because they fail before the
  // host is asked.
  test('a transfer job ends with its ref, and one that the plugin’s end overtakes is undone', async () => {
    const ended: string[] = [];
    let jobs = 0;
    const { registry, api, pick } = setUp(() => '', {
      serviceSidecarTransferCreate: async () => ({ transfer: `job${++jobs}`, revision: 0 }),
      serviceSidecarTransferCancel: async (id: string) => ended.push(`cancel ${id}`),
      serviceSidecarTransferClose: async (id: string) => ended.push(`close ${id}`),
    });
    const owner = { api, registry, principal: 'bearer' };
    const create = (operation: string, serviceId: string | null = 's') =>
      createWorkerSidecarTransfer({
        ...owner,
        manifest,
        // Null means that the sidecar has no running service. A new source is picked for each
        // attempt, as one source serves once.
        sidecarHandle: () => serviceId,
        args: ['db', operation, {}, { bindings: { file: { source: pick('put') } } }],
      });
    await expect(create('get')).rejects.toThrow('sidecar_transfer_undeclared');
    await expect(create('put', null)).rejects.toThrow('sidecar_unavailable');
    await workerSidecarTransferOperation('close', owner, (await create('put')).transfer);
    await create('put');
    const late = create('put');
    // The registry closes before the answer for job 3 is taken in. No ref can hold that job any
    // more, so it is cancelled and closed on the spot, after the cancel of job 2.
    registry.dispose();
    await expect(late).rejects.toThrow('registry is closed');
    expect(ended).toEqual(['close job1', 'cancel job2', 'cancel job3', 'close job3']);
  });
});

// Covers the life of a delegated tunnel: refused without payment, started by a token, claimed by
// the token's consumer and closed through its ref.
test('a tunnel is paid by a gesture or a token, and only its consumer can claim it', async () => {
  const { registry } = createTestGeneration();
  const close = vi.fn<(handle: string) => void>();
  const port = {
    close,
    startDelegated: async () => 'open',
    delegatedTo: () => 'db',
    delegatedEndpoint: async () => ({ host: '::1', port: 5 }),
  } as unknown as WorkerTunnelPort;
  const request = { localToolId: 'ssh', operationId: 'forward' };
  await expect(startWorkerTunnel({ registry, port }, request)).rejects.toThrow('action_context_required');
  // A refused start has to give back the room it reserved.
  expect(registry.hasLiveCapacityHandle).toBe(false);
  const delegated = new TunnelDelegations();
  const claims: ServiceTunnelPort & ReturnType<typeof createWorkerDelegatedTunnelPort<DelegatedTunnelToken>> =
    createWorkerDelegatedTunnelPort(registry, () => port, delegated);
  const token = { consumerPluginId: 'db', localToolId: 'ssh', catalogOperationId: 'forward' } as DelegatedTunnelToken;
  // Ties the token to the invocation 'h:1', under which the start below finds its payment.
  claims.open(token, 'h:1');
  const paid = { registry, port, delegated, invocation: 'h:1' };
  // The token names 'forward', so it does not pay for 'other'. It is not spent by the attempt, as
  // the next start succeeds with it, while a second start finds nothing left.
  await expect(startWorkerTunnel(paid, { ...request, operationId: 'other' })).rejects.toThrow('action_context');
  const { tunnel } = await startWorkerTunnel(paid, request);
  await expect(startWorkerTunnel(paid, request)).rejects.toThrow('action_context_required');
  expect(() => claims.claim(tunnel, 'other')).toThrow('delegated_effect_not_permitted');
  // The token counts by identity: a copy with equal fields gets null, and the original gets a
  // function that fetches the endpoint.
  expect([claims.claimStarted({ ...token }, 'db'), await claims.claimStarted(token, 'db')?.()]).toEqual([
    null,
    { host: '::1', port: 5 },
  ]);
  // Giving up the token after the start leaves the open tunnel alone. The closing below still
  // works, and the port sees a single close.
  await claims.abandon(token);
  expect(await workerTunnelOperation('close', { registry, port }, tunnel)).toBeNull();
  await expect(workerTunnelOperation('stop', { registry, port }, tunnel)).rejects.toThrow('no live');
  expect(close.mock.calls).toEqual([[tunnel.handle]]);
});

// The abort comes either before the port has answered or just after, when the start has not yet
// gone on. Both must close the tunnel once and free its room.
test.each(['while the person is asked', 'as it opens'])(
  'a tunnel whose start is given up %s is closed',
  async (moment) => {
    const { registry } = createTestGeneration();
    const controller = new AbortController();
    const closed: string[] = [];
    const opening = Promise.withResolvers<string>();
    const port = {
      start: () => opening.promise,
      close(handle: string) {
        closed.push(handle);
        // This has an effect only while the start is pending. Once `opening` is resolved the
        // rejection is ignored, so the error may be either of the two matched below.
        opening.reject(new Error('tunnel_start_aborted'));
      },
    } as unknown as WorkerTunnelPort;
    const call = { registry, port, spend: () => undefined, signal: controller.signal };
    const started = startWorkerTunnel(call, { localToolId: 'ssh', operationId: 'forward' });
    if (moment === 'as it opens') opening.resolve('open');
    controller.abort(new Error('cancelled'));
    await expect(started).rejects.toThrow(/cancelled|tunnel_start_aborted/);
    expect([closed.length, registry.hasLiveCapacityHandle]).toEqual([1, false]);
  },
);

// Draft bindings are found in lists, named members and single fields. A typed draft turns into its
// text, an imported one into the host's handle, and a stored secret is left alone. Outside an
// action even the imported draft is refused.
test('drafts become their values only while the person acts', () => {
  const values: Record<string, string> = { typed: 'hunter2', empty: '' };
  const ports = {
    acting: () => true,
    draftValue: (handle: string) => values[handle]!,
    draftImported: (handle: string) => (handle === 'file' ? 'main' : null),
  };
  const bindings = {
    list: { items: [{ index: 3, binding: { draft: 'typed' } }] },
    named: { members: [{ key: 'k', binding: { draft: 'file' } }] },
    stored: { secret: REF },
  };
  expect(resolveBindings(ports, bindings)).toEqual({
    list: { items: [{ index: 3, binding: { text: 'hunter2' } }] },
    named: { members: [{ key: 'k', binding: { imported: 'main' } }] },
    stored: { secret: REF },
  });
  expect(() => resolveBindings(ports, { one: { draft: 'empty' } })).toThrow('secret_empty');
  expect(() => resolveBindings({ ...ports, acting: () => false }, { one: { draft: 'file' } })).toThrow(
    'secret_draft_outside_action',
  );
});

// Each row names an ending and the sorted list of what it causes. Drafts are released only by a
// commit that succeeds, and otherwise returned. The two codes come from a host that no longer
// accepts the transaction, so no abort is sent.
test.each([
  ['a commit', ['commit', 'released']],
  ['a failed commit', ['commit', 'returned']],
  ['an abort', ['abort', 'returned']],
  ['its deadline', ['abort', 'returned']],
  ['invalid_storage_tx_ref', ['returned']],
  ['plugin_scope_refused', ['returned']],
])('a storage transaction that ends by %s', async (end, expected) => {
  const happened: string[] = [];
  const { registry, api } = createTestGeneration({
    pluginStorageBegin: async () => 'tx',
    pluginStorageAbort: async () => happened.push('abort'),
    async pluginStorageCommit() {
      happened.push('commit');
      // The code sits in the middle of the host's message, and the caller is expected to get just
      // 'storage_quota_exceeded' from it.
      if (end === 'a failed commit') throw new Error('Request failed: storage_quota_exceeded: too large');
    },
  });
  const clock = createTestClock();
  const owner = [registry, api, 'bearer'] as const;
  const ref = await beginWorkerStorageTx(...owner, 'r', { clock, returnDrafts: () => happened.push('returned') });
  // A second transaction is refused while the first is open.
  await expect(beginWorkerStorageTx(...owner, 'r')).rejects.toMatchObject({ code: 'storage_transaction_busy' });
  noteStagedDraft(registry, ref, 'draft');
  const codeOf = (work: Promise<unknown>) => work.catch((error: { code?: string }) => error.code);
  const commit = () => codeOf(commitWorkerStorageTx(...owner, ref, { releaseDrafts: () => happened.push('released') }));
  let code: unknown;
  if (end.endsWith('commit')) code = await commit();
  if (end === 'an abort') await abortWorkerStorageTx(...owner, ref);
  if (end.includes('_')) {
    await codeOf(underTransaction(registry, ref, () => Promise.reject(new Error(`${end}: told by the host`))));
    expect(registry.count('StorageTxRef')).toBe(0);
  }
  // In the deadline case this is what ends the transaction. In the others the timer must find
  // nothing left to do, or a second 'abort' or 'returned' would show up.
  await clock.advance(PLUGIN_STORAGE_TX_LIMITS.deadlineMs);
  expect(code).toBe(end === 'a failed commit' ? 'storage_quota_exceeded' : undefined);
  // Once ended, the ref stays ended: an abort reports false, a commit is refused, and neither adds
  // to `happened`.
  expect([await abortWorkerStorageTx(...owner, ref), await commit()]).toEqual([false, 'invalid_storage_tx_ref']);
  expect(happened.toSorted()).toEqual(expected);
});
