/*
 * These tests drive the path from a provider's answer to a tunnel that stands, with a fake codec
 * in the provider's place and plain streams for the program's output. They begin with how answers
 * and argument plans are admitted, go on to judging output while it still arrives, and end with
 * the pure checks on routes, launch selections and environments. The first tests share one signal
 * that is never aborted, so a test that needs an abort makes its own controller.
 */
import { PassThrough } from 'node:stream';
import { expect, test, vi } from 'vitest';
import { minimalTunnelEnvironment } from './launcher.ts';
import { admitTunnelArguments, launchSelection, planTunnelArguments, runTunnelProvider } from './provider-tasks.ts';
import { observeTunnelReadiness, readinessIssue } from './readiness.ts';
import { codecOf, SAMPLE_TUNNEL_PROVIDER } from './testing.ts';

const { signal } = new AbortController();
/**
 * Stands for a program that keeps running: as `exited` it never settles, so the observation can
 * end only by an answer, an error or the signal.
 */
const never = new Promise<void>(() => {});

test("a provider's failure has a known code, and nothing of a task stays in memory", async () => {
  const run = (answer: () => unknown) => runTunnelProvider(codecOf(answer), 'tunnel.resolve', {}, signal);
  await expect(run(() => ({ error: 'tunnel_identity_invalid' }))).rejects.toThrow('tunnel_identity_invalid');
  // A code that is not known is not passed on. The anchored pattern proves that no part of the
  // provider's text gets into the message.
  await expect(run(() => ({ error: 'rm -rf' }))).rejects.toThrow(/^tunnel_failed$/);
  // Two quotes around a byte that UTF-8 does not allow. The reply is the same array that the codec
  // handed out, so the zeros show that it was wiped in place, even on failure.
  const codec = codecOf(() => Uint8Array.of(0x22, 0xff, 0x22));
  await expect(runTunnelProvider(codec, 'tunnel.resolve', {}, signal)).rejects.toThrow('tunnel_failed');
  expect(codec.replies).toEqual([Uint8Array.of(0, 0, 0)]);

  const controller = new AbortController();
  // `abort` returns undefined, so the answer after `??` is still given. The signal has ended by
  // then, and its reason wins over the code in the answer.
  const late = codecOf(() => controller.abort(new Error('gone')) ?? { error: 'tunnel_identity_invalid' });
  await expect(runTunnelProvider(late, 'tunnel.resolve', {}, controller.signal)).rejects.toThrow('gone');
  expect(late.replies[0]?.every((byte) => byte === 0)).toBe(true);
});

// The third column is the verdict. Resources have to match in both directions: one that the plan
// does not use fails it, as does one that was not offered.
test.each([
  [['-N', { resource: 'identity' }], ['identity'], true],
  [['-N', { resource: 'identity' }], ['identity', 'config'], false],
  [['-N', { resource: 'other' }], ['identity'], false],
  [['-N', { resource: 'identity', more: 1 }], ['identity'], false],
  [[], [], false],
  [['-N', 1], [], false],
])('an argument plan of %j for the resources %j', async (plan, resources, admitted) => {
  expect(admitTunnelArguments(plan, resources).ok).toBe(admitted);
  expect(
    (
      await planTunnelArguments(
        codecOf(() => plan),
        {},
        signal,
        resources,
      )
    ).ok,
  ).toBe(admitted);
});

test('the newest output is judged, one judgement at a time', async () => {
  const seen: string[] = [];
  const judgements = [Promise.withResolvers<void>()];
  // The first judgement is held open by the promise, so that the later writes arrive while it is
  // still running.
  const codec = codecOf(async (_operation, { output }: { output: string }) => {
    seen.push(output);
    if (seen.length === 1) await judgements[0]!.promise;
    return { ready: output.endsWith('up'), port: null };
  });
  const stream = new PassThrough();
  const ready = observeTunnelReadiness(stream, SAMPLE_TUNNEL_PROVIDER, codec, null, signal, never);
  stream.write('debug1: ');
  await vi.waitFor(() => expect(seen).toHaveLength(1));
  for (const text of ['one ', 'two ', 'three up']) stream.write(text);
  // An empty buffer means that the observer has taken all three texts. Only then is the first
  // judgement let go.
  await vi.waitFor(() => expect(stream.readableLength).toBe(0));
  judgements[0]!.resolve();
  expect(await ready).toEqual({ ready: true, port: null });
  // Two judgements for four writes: "one " and "two " were never judged alone. The last eight
  // characters of the whole output are "three up", so the older text has been pushed out.
  expect(seen).toEqual(['debug1: ', 'three up']);
  // The program goes on writing, and must not wait for a reader.
  stream.write('x'.repeat(100_000));
  await vi.waitFor(() => expect(stream.readableLength).toBe(0));

  const exited = observeTunnelReadiness(
    new PassThrough(),
    SAMPLE_TUNNEL_PROVIDER,
    codec,
    null,
    signal,
    Promise.resolve(),
  );
  expect(await exited).toBeNull();
  // The number 1 is truthy but not a boolean, so the answer is refused instead of being taken for
  // readiness.
  const silly = observeTunnelReadiness(
    stream,
    SAMPLE_TUNNEL_PROVIDER,
    codecOf(() => ({ ready: 1 })),
    null,
    signal,
    never,
  );
  stream.write('again');
  await expect(silly).rejects.toThrow('tunnel_readiness_invalid');
});

test('what became ready must be what the route says', () => {
  const route = { class: 'local-forward', bindScope: 'loopback', family: 'ipv4', localPort: null } as const;
  const ready = { address: '127.0.0.1', port: 5432 };
  expect(readinessIssue(route, ready)).toBe(false);
  expect(readinessIssue({ ...route, localPort: 5433 }, ready)).toBe(true);
  // On an interface the route names no address, so even a loopback address is an issue there.
  expect(readinessIssue({ ...route, bindScope: 'interface' }, ready)).toBe(true);
  expect(readinessIssue({ ...route, family: 'ipv6' }, ready)).toBe(true);
  const remote = { ...route, class: 'remote-forward' } as const;
  expect([readinessIssue(remote, ready), readinessIssue(remote, { address: null, port: null })]).toEqual([true, false]);
});

test('a launch names exact addresses, and its program gets a bare environment', () => {
  const here = { address: '127.0.0.1', probeAddress: '127.0.0.1', ownedAddress: null, shownAddress: '127.0.0.1' };
  const selection = { ...here, listenPort: 5432, portSelection: 'host', readiness: 'socket' };
  expect(launchSelection({ ...selection, more: 1 })).toEqual(selection);
  expect(() => launchSelection({ ...selection, shownAddress: '0.0.0.0' })).toThrow('tunnel_failed');
  expect(() => launchSelection({ ...selection, portSelection: 'any' })).toThrow('tunnel_failed');
  // The empty USER is dropped, TOKEN is not passed on, and PATH is replaced by a fixed one on
  // Linux and left out on Windows.
  const source = { HOME: '/home/me', USER: '', PATH: '/opt/bin', TOKEN: 'secret', USERPROFILE: 'C:\\me' };
  const plain = { LANG: 'C', LC_ALL: 'C' };
  expect(minimalTunnelEnvironment(source, 'linux')).toEqual({ ...plain, HOME: '/home/me', PATH: '/usr/bin:/bin' });
  expect(minimalTunnelEnvironment(source, 'win32')).toEqual({ ...plain, USERPROFILE: 'C:\\me' });
});
