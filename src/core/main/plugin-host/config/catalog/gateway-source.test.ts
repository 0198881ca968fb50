/*
 * Runs the gateway source against credentials held in memory, so neither a gateway nor stored
 * tokens are needed. The first two tests drive the whole composition and watch its generation
 * appear, change and vanish. The last one feeds malformed answers to the form check, both directly
 * and through a provider.
 */
import { expect, test } from 'vitest';
import {
  AgentGatewaySourceComposition,
  createGatewayConfigSourceProvider,
  NO_GATEWAY_CREDENTIALS,
  safeMaterialization,
  type GatewayCredentials,
} from './gateway-source.ts';

const source = { slotId: 'gateway', sourceId: 'machine-gateway', compatibility: 'machine-gateway:v1' };
const endpoint = 'http://127.0.0.1:7000/mcp';

/**
 * `peek` returns `world` itself and `activeProject` reads from it, so a test changes the project
 * or the generation by assigning to it after the start.
 */
function start(change: Partial<GatewayCredentials> = {}) {
  const world = { project: 'one' as string | null, sourceGeneration: 1 };
  const credentials: GatewayCredentials = {
    current: async () => {},
    peek: () => world,
    // Rejects on purpose: `initialize` must still answer "ready" when the first project's
    // credentials can't be made.
    ensureProject: () => Promise.reject(new Error('later')),
    peekProject: (key) => ({ readToken: `token-${key}` }),
    ...change,
  };
  const options = { source, activeProject: () => world.project, credentials, endpoint: () => endpoint };
  return { world, gateway: new AgentGatewaySourceComposition(options) };
}

test('the gateway is a source once its credentials are there, and another for another project', async () => {
  const { world, gateway } = start();
  expect(gateway.sourceGeneration()).toBeNull();
  expect(await Promise.all([gateway.initialize(), gateway.initialize()])).toEqual(['ready', 'ready']);
  const first = gateway.sourceGeneration();
  // A SHA-256 digest has 32 bytes, which are 43 characters in unpadded base64url.
  expect(first).toMatch(/^[\w-]{43}$/);
  world.project = 'two';
  expect(gateway.sourceGeneration()).not.toBe(first);
  world.project = 'one';
  world.sourceGeneration = 2;
  expect(gateway.sourceGeneration()).not.toBe(first);
  world.project = null;
  expect(gateway.sourceGeneration()).toBeNull();
});

test('without sound credentials or a gateway nothing is offered', async () => {
  const corrupt = start({ current: () => Promise.reject(new Error('corrupt')) }).gateway;
  expect(await corrupt.initialize()).toBe('unavailable');
  expect(corrupt.sourceGeneration()).toBeNull();
  const locked = start({
    // The error rises out of the snapshot and must end as a null generation, not as a throw.
    peekProject: () => {
      throw new Error('locked');
    },
  }).gateway;
  await locked.initialize();
  expect(locked.sourceGeneration()).toBeNull();
  const none = { activeProject: () => 'one', credentials: NO_GATEWAY_CREDENTIALS, endpoint: () => endpoint };
  expect(await new AgentGatewaySourceComposition(none).initialize()).toBe('unavailable');
});

const gateway = { endpoint, readToken: 't' };

test.each<unknown>([
  { operation: 'put', gateway, extra: 1 },
  { operation: 'drop', gateway },
  { operation: 'put', gateway: [endpoint, 't'] },
  { operation: 'put', gateway: { ...gateway, port: 1 } },
  { operation: 'put', gateway: { ...gateway, readToken: '' } },
  null,
])('an answer of another form is none: %j', async (answer) => {
  // A sound answer passes first, so the null below is due to the answer's form.
  expect(safeMaterialization({ operation: 'put', gateway }, 'put')).toEqual({
    operation: 'put',
    gateway,
    secret: true,
  });
  expect(safeMaterialization(answer, 'put')).toBeNull();
  const provider = createGatewayConfigSourceProvider(source, {
    currentGeneration: () => null,
    materialize: () => answer,
  });
  const request = { generation: 'g', catalogCoordinate: 'tool.mcp', operationId: 'put', params: {} };
  expect(await provider.materialize(request)).toBeNull();
});
