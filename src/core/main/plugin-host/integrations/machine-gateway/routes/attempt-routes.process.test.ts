/*
 * Drives attempt routes with a service that holds a gateway and an agent that connects to its
 * port. `start` binds one attempt, collects the tokens handed out and lets a test switch consent
 * off. The first test follows a route from its opening to the end of its attempt, and the second
 * goes through the reasons for which none opens.
 */
import { expect, test, vi } from 'vitest';
import type { Page } from '#contracts/shared/shell/index.ts';
import { GatewayAttempts } from '../../../runtime/sidecars/gateway.ts';
import { connectAgent, machine, serve, textOf } from '../service/testing.ts';
import { MachineGatewayAttemptRoutes } from './attempt-routes.ts';

const PAGE = { id: 1 } as Page;
const OPENING = { sender: PAGE, pluginId: 'agents', windowId: 'a', admission: 'admitted' };
const NAMES = ['ide_symbols', 'ide_references', 'ide_applyRefactoring'];

async function start() {
  const { application, port } = await machine();
  const service = application('one');
  await service.acquire('a');
  const attempts = new GatewayAttempts();
  // The attempt lasts a minute from now, so within the test it ends by being revoked and not by
  // its time.
  attempts.bind(PAGE, 'agents', 'admitted', 'task', 'attempt', 1, Date.now() + 60_000);
  const tokens: string[] = [];
  const world = { consents: true };
  const routes = new MachineGatewayAttemptRoutes({
    service,
    attempts,
    confirm: async () => world.consents,
    hand: async ({ token }) => void tokens.push(token),
  });
  return { port, service, attempts, routes, tokens, world };
}

test('a route carries its three tools and no other, until its attempt ends', async () => {
  const { port, service, attempts, routes, tokens } = await start();
  const { routeId, tools } = await routes.open(OPENING);
  expect(tools).toEqual(NAMES);
  const agent = await connectAgent(port, tokens[0]!);
  expect((await agent.listTools()).tools.map(({ name }) => name)).toEqual(NAMES);
  const { items, stop } = serve(service, 'a', routes);
  expect(textOf(await agent.callTool({ name: 'ide_symbols', arguments: { path: 'a' } }))).toBe('{"path":"a"}');
  expect(items[0]).toMatchObject({ kind: 'call', route: 'admitted', access: 'full', projectKey: null });
  expect(textOf(await agent.callTool({ name: 'write', arguments: {} }))).toMatch('route_tool_refused');
  // Two tools were called, but the refused one isn't counted.
  expect(await routes.next(PAGE, 'agents', routeId, 0, 1000)).toMatchObject({ state: 'open', calls: 1, preview: null });
  expect(await routes.next(PAGE, 'other', routeId, 0, 0)).toBeNull();

  // Asked before the attempt is revoked, so it is the revocation that has to wake it, well before
  // its 30 seconds are over.
  const waiting = routes.next(PAGE, 'agents', routeId, 1, 30_000);
  attempts.revoke(PAGE, 'agents', 'admitted');
  expect(await waiting).toMatchObject({ state: 'closed', reason: 'attempt-ended' });
  // The closed state has been delivered once; after that the route is unknown.
  expect(await routes.next(PAGE, 'agents', routeId, 0, 0)).toBeNull();
  // Repeated until it holds, because the gateway may learn a little later that the token has
  // ended.
  await vi.waitFor(() => expect(connectAgent(port, tokens[0]!)).rejects.toMatchObject({ code: 401 }));
  stop();
});

test('no route opens without the person, the attempt or the gateway', async () => {
  const { service, routes, world, tokens } = await start();
  await expect(routes.open({ ...OPENING, admission: 'unknown' })).rejects.toThrow('route_attempt_unknown');
  world.consents = false;
  await expect(routes.open(OPENING)).rejects.toThrow('route_declined');
  world.consents = true;
  const { routeId } = await routes.open(OPENING);
  // A close by another plugin answers false and leaves the route open, which the true that follows
  // proves.
  expect([routes.close(PAGE, 'other', routeId), routes.close(PAGE, 'agents', routeId)]).toEqual([false, true]);
  await service.release('a');
  await expect(routes.open(OPENING)).rejects.toThrow('route_gateway_unavailable');
  // Of the four attempts to open a route only one succeeded, and the refused ones handed out no
  // token.
  expect(tokens).toHaveLength(1);
});
