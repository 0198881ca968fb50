/*
 * Checks how a model choice is held against a tool's catalogue, and how a route through a router
 * is proven and turned into a launch. The fixtures build on one another: `catalogue` serves the
 * selection tests and the route, the route's version is a digest of `connection`, and `configured`
 * wraps that connection in the settings documents. The tests then change one part at a time and
 * expect an error or a changed result.
 */
import { expect, test } from 'vitest';
import { ledgerSession } from '#contracts/shared/ai-tasks/ledger/testing.ts';
import type { AgentModelCatalogue, StructuredSessionRoute } from '#contracts/shared/ai-tasks/session-models.ts';
import { sha256Hex } from '#contracts/shared/json/sha256.ts';
import {
  agentRouteValue,
  assertSessionModelRouteCurrent,
  routedSessionCatalogue,
  routerConnectionVersionInput,
  structuredRouteOperation,
} from './routes.ts';
import {
  agentCatalogueAccepts,
  assertSessionSelection,
  sessionImageCapabilitiesPatch,
  sessionModelCataloguePatch,
  validateAgentSessionSelection,
} from './selection.ts';

const row = (id: string, efforts: readonly string[] = []) => ({ id, label: id, description: null, efforts });
const catalogue: AgentModelCatalogue = { models: [row('opus', ['high']), row('haiku', ['low'])], switchable: true };

// `low` passes with `default` although only `haiku` lists it, but not with `opus`, which has to
// list the effort itself. `max` is in no row and fails.
test.each([
  ['default', null, true],
  ['default', 'low', true],
  ['default', 'max', false],
  ['opus', 'high', true],
  ['opus', 'low', false],
  ['gone', null, false],
])('a catalogue accepts %s with the effort %s: %s', (model, effort, isAccepted) => {
  expect(agentCatalogueAccepts(catalogue, { model, effort })).toBe(isAccepted);
});

test('a tool’s catalogue takes the place of its profile, and keeps the chosen model', () => {
  // Neither `gone` nor `max` is in the reported catalogue, so the patch has to add both at the end
  // of its lists.
  const record = ledgerSession('task', { selection: { model: 'gone', effort: 'max' }, models: ['gone', 'opus'] });
  const patch = sessionModelCataloguePatch(record, catalogue);
  expect([patch.models, patch.efforts]).toEqual([
    ['opus', 'haiku', 'gone'],
    ['high', 'low', 'max'],
  ]);
  // With 64 reported models the chosen one is left out instead of becoming the 65th.
  const many = { ...catalogue, models: Array.from({ length: 64 }, (_, index) => row(`m${index}`)) };
  expect(sessionModelCataloguePatch(record, many).models).not.toContain('gone');
  expect(() => sessionModelCataloguePatch(record, { ...catalogue, models: [] })).toThrow('catalogue_invalid');

  const profile = { models: ['default'], efforts: [] };
  const choice = { model: 'opus', effort: 'high' };
  expect(validateAgentSessionSelection(profile, { ...choice, permissionMode: 'plan' })).toBe(false);
  expect(() => assertSessionSelection(profile, choice, record)).toThrow('agent_session_selection_invalid');
  // The choice that the profile alone refused passes once the patch lies over the record.
  expect(() => assertSessionSelection(profile, choice, { ...record, ...patch })).not.toThrow();
  expect(() => assertSessionSelection(profile, { ...choice, permissionMode: 'plan' }, record)).toThrow(
    'agent_session_permission_mode_invalid',
  );
  // The doubled type has to shrink to one, and `images: true` without a type has to become false.
  // The record's selection is `gone`, so that entry also becomes the session's own
  // `imageCapabilities`.
  const reported = {
    gone: { images: true, imageMediaTypes: ['image/png', 'image/png'] as const },
    opus: { images: true, imageMediaTypes: [] },
  };
  expect(sessionImageCapabilitiesPatch(record, reported)).toEqual({
    imageCapabilities: { images: true, imageMediaTypes: ['image/png'] },
    modelImageCapabilities: {
      gone: { images: true, imageMediaTypes: ['image/png'] },
      opus: { images: false, imageMediaTypes: [] },
    },
  });
});

/**
 * The address ends in a slash here but not in `route`, so the unchanged case also shows that
 * closing slashes don't matter to the comparison.
 */
const connection = {
  id: 'router',
  model: 'opus',
  protocol: 'anthropic-messages',
  authMode: 'bearer',
  baseUrl: 'https://models.example/v1/',
  hasKey: true,
};
/**
 * The digest is taken from the connection as it stands above, so an edit there moves the version
 * along with it.
 */
const route: StructuredSessionRoute = {
  selection: {
    schemaVersion: 1,
    routerId: 'router',
    modelId: 'opus',
    routerVersion: `sha256:${sha256Hex(routerConnectionVersionInput(connection))}`,
  },
  protocol: 'anthropic-messages',
  authMode: 'bearer',
  baseUrl: 'https://models.example/v1',
  secretKey: 'key:router',
  catalogue,
};
/**
 * `changed` reaches the settings only, after the route's digest was taken, so the two disagree.
 */
const configured = (changed: object = {}, schemaVersion = 3) => ({
  nativeAgentRoutes: { schemaVersion: 1, items: [{ runtimeId: 'claude', routerId: 'router' }] },
  connections: { schemaVersion, items: [{ ...connection, ...changed }] },
});

test('a route holds as long as the person’s router stays as it was', () => {
  expect(() => assertSessionModelRouteCurrent(route, 'claude', configured())).not.toThrow();
  // The model and the address are part of the digest. `hasKey` isn't, and is refused by a check of
  // its own because the route uses `bearer`.
  for (const changed of [{ model: 'haiku' }, { baseUrl: 'https://other.example' }, { hasKey: false }]) {
    expect(() => assertSessionModelRouteCurrent(route, 'claude', configured(changed))).toThrow('router_changed');
  }
  // Another schema version makes `rowWith` find no connection.
  expect(() => assertSessionModelRouteCurrent(route, 'claude', configured({}, 2))).toThrow('router_changed');
  // The settings have a routing row for `claude` only.
  expect(() => assertSessionModelRouteCurrent(route, 'codex', configured())).toThrow('router_changed');
});

test('a tool is started on its route with the key’s place, never with the key', () => {
  expect(structuredRouteOperation('claude', route)).toEqual({
    operationId: 'session.claude.router',
    params: {},
    bindings: { routerToken: { secret: { key: 'key:router' } } },
  });
  expect(() => structuredRouteOperation('zuzu', route)).toThrow('native_route_runtime_unsupported');
  // Both slashes have to go before `/v1` can be cut from the end.
  const slashes = { ...route, baseUrl: 'https://models.example/v1//' };
  expect(agentRouteValue({ from: 'api-root' }, slashes)).toBe('https://models.example');
  expect(() => agentRouteValue({ from: 'model' }, undefined)).toThrow('native_route_invalid');
  // `sonnet` resolves to `opus`, so its `max` replaces the `high` of the route's `opus` row, and
  // of `default`, which copies that row. No current model is reported, so the route's own is
  // shown.
  const reported = { ...catalogue, models: [{ ...row('sonnet', ['max']), resolvedModel: 'opus' }] };
  expect(routedSessionCatalogue(route, reported)).toMatchObject({
    models: [
      { id: 'default', resolvedModel: 'opus', efforts: ['max'] },
      { id: 'opus', efforts: ['max'] },
      { id: 'haiku' },
    ],
    current: { model: 'opus', effort: null },
  });
});
