/*
 * Runs `fill` with a resolver that answers at once, and checks both what the payload gains and
 * which bodies and endpoints are refused.
 */
import { expect, test } from 'vitest';
import { REF } from '../workers/testing/sample-calls.ts';
import { fillSidecarNetworkEndpoints as fill } from './network-endpoints.ts';

const slots = { at: { handle: REF } };
const post = (body: string) => ({ method: 'POST', timeoutMs: 1, body });
/**
 * The `pid` is surplus on purpose: only host and port may reach the payload.
 */
const resolving =
  (endpoint = {}) =>
  () =>
    Promise.resolve({ host: '127.0.0.1', port: 5432, pid: 1, ...endpoint });

test('the endpoint is written into the payload, and every number stays as it was written', async () => {
  // A plain parse and stringify would give 1.1 and 9007199254740992 here.
  expect(await fill(post('{"id":1.10,"payload":{"offset":9007199254740993}}'), slots, resolving())).toEqual(
    post('{"id":1.10,"payload":{"offset":9007199254740993,"at":{"host":"127.0.0.1","port":5432}}}'),
  );
  const unbound = post('no JSON');
  expect(await fill(unbound, undefined, resolving(), true)).toBe(unbound);
});

// A member that is present but null still counts as taken. The name localhost is refused, since
// only the literal loopback addresses pass, and 65536 is one above the highest port.
test.each([
  ['{"payload":{"at":null}}', {}, 'payload already contains at'],
  ['{"payload":[]}', {}, 'host bindings require a POST envelope'],
  ['{"payload":1.10}', {}, 'host bindings require a POST envelope'],
  ['{"payload":{}}', { host: 'localhost' }, 'not a live loopback endpoint'],
  ['{"payload":{}}', { port: 65_536 }, 'not a live loopback endpoint'],
])('%s with the endpoint %j is refused', async (body, endpoint, detail) => {
  await expect(fill(post(body), slots, resolving(endpoint))).rejects.toThrow(
    `sidecar_endpoint_binding_invalid: ${detail}`,
  );
});

test('an endpoint that the plugin wrote itself is found beside any depth of nesting', async () => {
  // No slots are bound, so the refusal comes from `rejectPrefilled` alone.
  const body = `{"payload":{"tunnelEndpoint":{},"deep":${'['.repeat(100_000)}${']'.repeat(100_000)}}}`;
  await expect(fill(post(body), undefined, resolving(), true)).rejects.toThrow(
    'payload already contains tunnelEndpoint',
  );
});
