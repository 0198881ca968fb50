/*
 * Checks how config operation contracts are judged and how a plugin's request becomes a prepared
 * one. The first tests call the contract, canonical-form and graph checks directly. The rest go
 * through a planner with stubbed ports: it finds the target in the manifest, resolves the request
 * against one shared contract, then calls a materializer chosen by the test. These stages run in a
 * fixed order, so a case must be sound up to the stage at which it is meant to fail.
 */
import { expect, test } from 'vitest';
import { mintPluginRefHandle } from '#contracts/plugin-api/contracts/refs.ts';
import {
  canonicalOperationContract,
  pluginConfigOperationContractIssue,
  safeGraphIssue,
} from './operation-contracts.ts';
import { PluginConfigOperationPlanner, PluginConfigOperationResolver } from './operations.ts';
import { operationContract } from './testing.ts';

const SLOT = { id: 'registry', kind: 'host-source', required: false, compatibility: 'mcp:v1', source: 'mcp' } as const;
const SECRET = {
  id: 'key',
  kind: 'SecretRef',
  required: false,
  compatibility: 'key',
  secretKind: 'utf8-text',
} as const;
const contract = operationContract({ bindings: [SLOT, SECRET] });
const params = { text: 'on' };
/**
 * The stub resolver below accepts a host source by comparing its generation with this one, so a
 * source with a freshly minted generation counts as stale.
 */
const source = { sourceId: 'mcp', generation: mintPluginRefHandle() };

test.each<[string, object, string | null]>([
  ['nothing', {}, null],
  [
    'an open object',
    { params: { type: 'object', properties: {} } },
    'declare properties and additionalProperties false',
  ],
  [
    'a path annotation',
    {
      params: {
        type: 'object',
        properties: { a: { type: 'string', 'x-vorn-workspace-path': true } },
        additionalProperties: false,
      },
    },
    'annotations',
  ],
  [
    'a protected name',
    { params: { type: 'object', properties: { dbPath: { type: 'string' } }, additionalProperties: false } },
    'protected field dbPath',
  ],
  ['a mixed slot', { bindings: [{ ...SLOT, secretKind: 'utf8-text' }] }, 'closed kind-specific field set'],
  ['a slot twice', { bindings: [SLOT, { ...SLOT }] }, 'config operation replace-owned names binding registry twice'],
])('a contract with %s', (_, change, issue) => {
  // The change replaces whole top-level fields of a sound contract; params and bindings are
  // swapped, not merged.
  const found = pluginConfigOperationContractIssue({ ...contract, ...change });
  if (issue === null) expect(found).toBeNull();
  else expect(found).toContain(issue);
});

test('the canonical form sorts alike whatever the language', () => {
  const properties = { chat: { type: 'string', enum: ['default', 'chat', 'Čaj'] } } as const;
  const one = operationContract({
    params: { type: 'object', additionalProperties: false, properties },
    bindings: [SECRET, SLOT],
  });
  // Plain code-unit order would put "Čaj" last, because Č is U+010C and lies beyond ASCII. The
  // expected list is neither that order nor the Czech one.
  const written = JSON.stringify(canonicalOperationContract(one));
  // Czech would put "default" before "chat".
  expect(written).toContain('["Čaj","chat","default"]');
  // The same contract with its bindings and top-level keys turned round; equal text shows that
  // neither order reaches the canonical form.
  const turned = { bindings: [SLOT, SECRET], params: one.params, id: one.id };
  expect(JSON.stringify(canonicalOperationContract(turned))).toBe(written);
});

test('a value that can’t be inspected is refused, not thrown over', () => {
  const shared = {};
  // There is no loop here, just one object reached twice; sharing is refused as well.
  expect(safeGraphIssue([shared, shared])).toBe('the graph must be acyclic JSON data');
  expect(
    safeGraphIssue(
      new Proxy(
        {},
        {
          ownKeys: () => {
            throw new Error('no');
          },
        },
      ),
    ),
  ).toBe('the graph cannot be inspected safely');
  // 200 lists of 20 fresh empty lists make 4,200 inner values. They are built with map because
  // fill alone would repeat one object and trip the sharing check instead.
  expect(
    safeGraphIssue(
      Array(200)
        .fill(0)
        .map(() =>
          Array(20)
            .fill(0)
            .map(() => []),
        ),
    ),
  ).toBe('the graph exceeds its item ceiling');
});

const manifest = {
  dependencies: {
    configTargets: [
      { id: 'mcp', catalog: 'tool.mcp', contractDigest: 'x', operations: ['replace-owned'], required: true },
    ],
  },
};

/**
 * By default the materializer echoes the operation it was given, which the planner requires before
 * it accepts the answer. authorizeRef refuses whatever it is asked, so a secret binding that
 * passes the input check still ends as unavailable.
 */
function plannerWith(materialize: (operation: string) => unknown = (operation) => ({ operation, adapterInput: 'in' })) {
  const resolver = new PluginConfigOperationResolver({
    authorizeRef: () => false,
    authorizeHostSource: (asked) => asked.source.generation === source.generation,
  });
  const ports = { resolveOperationContract: () => contract };
  return new PluginConfigOperationPlanner(
    ports,
    resolver,
    async ({ input }) => materialize(input.operationId) as never,
  );
}

const request = { localId: 'mcp', operationId: 'replace-owned', params, bindings: { registry: source } };

// The rows follow the planner's own order: target, operation, params, bindings, then authorization
// of the bound slots.
test.each<[string, object, string]>([
  ['an undeclared target', { localId: 'other' }, 'config_target_undeclared'],
  ['an undeclared operation', { operationId: 'remove-owned' }, 'config_target_operation_undeclared'],
  ['a parameter of another kind', { params: { text: 1 } }, 'config_operation_params_invalid'],
  ['a binding too many', { bindings: { more: source } }, 'config_operation_bindings_invalid'],
  [
    'a stale source',
    { bindings: { registry: { ...source, generation: mintPluginRefHandle() } } },
    'config_operation_binding_unavailable',
  ],
  [
    'a secret',
    { bindings: { key: { handle: mintPluginRefHandle(), revision: mintPluginRefHandle(), kind: 'utf8-text' } } },
    'config_operation_binding_unavailable',
  ],
])('a request with %s is refused', async (_, change, code) => {
  expect(await plannerWith().prepare('i', 'tool', manifest, { ...request, ...change })).toMatchObject({
    ok: false,
    code,
  });
});

test('a prepared request leads back to what the host made for it, and a copy of it to nothing', async () => {
  const planner = plannerWith();
  const plan = await planner.prepare('i', 'tool', manifest, request);
  if (!plan.ok) throw new Error(plan.code);
  expect(plan.request).toEqual({ operation: 'replace-owned', adapterInput: 'in' });
  expect(planner.materializationFor(plan.request)).toEqual({ operation: 'replace-owned', adapterInput: 'in' });
  // Materializations are looked up by object identity, so equal fields are not enough.
  expect(planner.materializationFor({ ...plan.request })).toBeNull();
});

test.each([
  () => ({ operation: 'remove-owned' }),
  () => null,
  () => {
    throw new Error('secret');
  },
])('what isn’t materialized is unavailable', async (materialize) => {
  const plan = await plannerWith(materialize).prepare('i', 'tool', manifest, request);
  // An extra detail would fail this comparison, so it also shows that the text of the thrown error
  // stays inside the planner.
  expect(plan).toEqual({ ok: false, code: 'config_target_unavailable' });
});
