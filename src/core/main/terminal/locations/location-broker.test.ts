/*
 * Checks the location broker from the side of a window that holds refs: local folders and their
 * moves, the limit of refs for a terminal, and remote folders that depend on a provider. Refusals
 * show up as codes in place of paths, so one array can compare both.
 */
import { expect, it } from 'vitest';
import { REF_REFUSED } from './contract.ts';
import { MAX_TERMINAL_LOCATION_HANDLES_PER_SESSION } from './limits.ts';
import { TerminalLocationBroker } from './location-broker.ts';
import { posixRemoteProvider } from './posix-provider.ts';

const owner = { ownerWindowId: 1, terminalSessionId: 's', rights: ['link'] } as const;

function setUp() {
  const broker = new TerminalLocationBroker();
  type Ref = Parameters<typeof broker.resolve>[0];
  const pathOf = (ref: Ref, candidate = '.', session = 's'): string => {
    const resolved = broker.resolvePath(ref, 1, session, candidate, 'link');
    return resolved.ok ? resolved.canonicalPath : resolved.code;
  };
  // Throws on a refusal, so a test can go on with the new ref at once or expect the code as the
  // error.
  const rebind = (ref: Ref, path: string): Ref => {
    const rebound = broker.rebindLocal(ref, 1, 's', path);
    if (!rebound.ok) throw new Error(rebound.code);
    return rebound.ref;
  };
  return { broker, pathOf, rebind };
}

it('gives each folder of a shell a ref that goes on standing for it', () => {
  const { broker, pathOf, rebind } = setUp();
  const start = broker.mintLocal({ ...owner, path: '/p' });
  // The same folder, yet a new ref: start was minted without allowRelative, and the shell's report
  // turns it on.
  const told = rebind(start, '/p/');
  const moved = rebind(told, '/p/src');
  expect(rebind(moved, '/p/src')).toEqual(moved);
  expect([start, told, moved].map((ref) => [ref.generation, pathOf(ref, '../a')])).toEqual([
    [1, 'location_forbidden'],
    [2, '/a'],
    [3, '/p/a'],
  ]);
  // The broker goes by its own record, so a changed display path moves nothing, while a wrong
  // generation is refused.
  expect(pathOf({ ...moved, displayPath: '/etc' })).toBe('/p/src');
  expect(pathOf({ ...moved, generation: 2 })).toBe(REF_REFUSED);
  expect(broker.resolveForOwner(moved, 1, 'exec')).toEqual({ ok: false, code: 'location_forbidden' });
  expect(() => rebind(moved, 'relative')).toThrow(REF_REFUSED);
  broker.invalidateSession(1, 's');
  expect([pathOf(told), pathOf(moved)]).toEqual([REF_REFUSED, REF_REFUSED]);
});

it('forgets the oldest refs of a terminal, and none of another', () => {
  const { broker, pathOf } = setUp();
  const mint = (terminalSessionId: string) =>
    broker.mintLocal({ ...owner, terminalSessionId, path: '/p', allowRelative: true });
  const other = mint('other');
  // One ref over the limit drops refs[0] alone; the other session has a count of its own.
  const refs = Array.from({ length: MAX_TERMINAL_LOCATION_HANDLES_PER_SESSION + 1 }, () => mint('s'));
  expect([pathOf(refs[0]!), pathOf(refs[1]!), pathOf(other, '.', 'other')]).toEqual([REF_REFUSED, '/p', '/p']);
});

it('resolves remote paths by their provider, for as long as that very one is registered', () => {
  const { broker, pathOf } = setUp();
  const provider = posixRemoteProvider('ssh', { homeAlias: true });
  const unregister = broker.registerProvider(provider);
  const route = { providerId: provider.id, providerSessionId: '[]', providerGeneration: 1 };
  const mint = (path: string) =>
    broker.mintRemote({ ...owner, ...route, scheme: 'ssh', displayAuthority: 'box', path, allowRelative: true });
  const [home, service] = [mint('~'), mint('/srv//a')];
  // A relative path from ~ has no answer, an absolute one needs no base, and ../b from /srv/a
  // gives /srv/b.
  expect([pathOf(home, 'a'), pathOf(home, '/a/../b'), pathOf(service, '../b')]).toEqual([REF_REFUSED, '/b', '/srv/b']);
  expect(() => mint('~/a')).toThrow('invalid remote terminal location path');
  expect(() => broker.registerProvider(provider)).toThrow('already registered');
  unregister();
  broker.registerProvider(posixRemoteProvider('ssh'));
  // The second call must not touch the successor under the same id. The old ref stays refused
  // although the generation is equal too.
  unregister();
  expect([pathOf(service), pathOf(mint('/new'))]).toEqual([REF_REFUSED, '/new']);
  expect(() => mint('~')).toThrow('invalid remote terminal location path');
});
