/*
 * Tests the sidecar runtime in three groups: finding and probing the endpoint, redacting and
 * framing output, and admitting and launching processes. The parsers of streamed text get the same
 * input cut at many places, since pipes may split it anywhere. Most cases use fakes for the probe,
 * the page and the ports; those that need real processes or file modes run only on Linux.
 */
import { chmodSync, linkSync, writeFileSync } from 'node:fs';
import { hash } from 'node:crypto';
import { join } from 'node:path';
import { describe, expect, it, vi } from 'vitest';
import { SAMPLE_LISTENER, sampleNativeProfile } from '#contracts/plugin-api/native/testing.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import { makeFolder } from '#test/driver/fixture.ts';
import { childEnd } from '../../../platform/process/child-end.ts';
import { spawnDirectly } from '../../../platform/process/supervised-child.ts';
import { PluginPrivateListenerSupervisor } from '../listeners/supervisor.ts';
import { createNativeChildContentLengthReader } from './children/content-length.ts';
import { captureServiceSessionGateway } from './gateway.ts';
import { SidecarHandshakeBroker } from './handshake.ts';
import { admitServiceNativeProfile } from './launch/admission.ts';
import { serviceEnvironment } from './launch/environment.ts';
import { spawnWindowsProtectedSidecar } from './launch/protected-launcher.ts';
import { commandLineFact, PluginSidecarProcessLaunch } from './launch/script-pin.ts';
import { parseLoopbackEndpoint } from './loopback.ts';
import { ServiceProcessManager } from './manager.ts';
import { createFramedStdioGate } from './output/framed-gate.ts';
import { ServiceRedactionSet } from './output/redaction.ts';
import { HANDSHAKE } from '#test/plugins/processes/package.ts';

const LINE = 'listening on http://127.0.0.1:4321\n';

describe('handshake', () => {
  // Each address breaks one rule: not loopback, an octet above 255, port 0, a port one past 65535,
  // and a name in place of a number. The parser answers the empty string for them and doesn't
  // throw.
  it.each(['203.0.113.5:80', '127.0.0.256:80', '127.0.0.1:0', '127.0.0.1:65536', 'localhost:80'])(
    'takes %s for no endpoint',
    (address) => {
      expect(parseLoopbackEndpoint(`listening on http://${address}\n`)).toBe('');
    },
  );

  // The endpoint line occurs twice in the text. 'withheld' takes out both, while 'forwarded'
  // passes the text on unchanged.
  it.each([
    ['withheld', `one\ntwo\n${LINE}rest`],
    ['forwarded', `one\n${LINE}two\n${LINE}rest`],
  ] as const)('finds a %s endpoint line wherever it is cut', async (endpointOutput, passed) => {
    const text = `one\n${LINE}two\n${LINE}rest`;
    // Cut 0 makes the first piece empty, and the later cuts go through each place inside both
    // endpoint lines. The joined answers must come out the same wherever the line was split.
    for (let cut = 0; cut < text.length; cut += 1) {
      const probe = async () => ({ status: 200, body: '{"protocol":{"name":"sample","version":1}}', overLimit: false });
      const broker = new SidecarHandshakeBroker({ probe });
      const handshake = broker.begin({ ...HANDSHAKE, endpointOutput });
      expect(
        [text.slice(0, cut), text.slice(cut)].map((piece) => handshake.observeOutput('stdout', piece)).join(''),
      ).toBe(passed);
      const outcome = await handshake.ready();
      expect(outcome.ok && broker.resolve(outcome.ref, '/x')?.url).toBe('http://127.0.0.1:4321/x');
      handshake.close();
      // The broker must forget a handshake once it is closed, or each launch would leave an entry
      // behind.
      expect(broker.size).toBe(0);
    }
  });

  // Each row changes one part of an answer with status 200 and an empty body. The 401 is no final
  // answer: that handshake ends by its time limit, so it gets 30 ms. The others get 5000 ms, which
  // keeps a timeout from being taken for their own failure.
  it.each([
    [{ status: 401 }, 'handshake_timeout'],
    [{ overLimit: true }, 'handshake_too_large'],
    [{ body: 'no' }, 'handshake_invalid'],
    [{ body: '{"protocol":{"name":"sample","version":1.5}}' }, 'handshake_mismatch'],
  ])('fails on the answer %j', async (answer, code) => {
    const broker = new SidecarHandshakeBroker({
      probe: async () => ({ status: 200, body: '', overLimit: false, ...answer }),
    });
    const handshake = broker.begin({ ...HANDSHAKE, timeoutMs: code === 'handshake_timeout' ? 30 : 5000 });
    handshake.observeOutput('stdout', LINE);
    // The array is filled from left to right, so the size is read after the failure. It must be 0
    // although the test never calls `close`.
    expect([await handshake.ready(), broker.size]).toMatchObject([{ code }, 0]);
  });
});

describe('output', () => {
  // The first three secrets overlap in 'abcdefgh-longer-tail': their ranges in the uncut text are
  // 2 to 10, 2 to 17 and 8 to 22, which merge into one marker. The fourth is added with plain
  // quotes and must also be found with escaped ones. The last 'abcd' is held back as a possible
  // beginning and comes out of `flush` unchanged.
  it('hides overlapping secrets wherever the text is cut', () => {
    const patterns = new ServiceRedactionSet();
    for (const secret of ['abcdefgh', 'abcdefgh-longer', 'gh-longer-tail', 'say "no" twice']) patterns.add(secret);
    const text = '1 abcdefgh-longer-tail 2 abcdefgh 3 say \\"no\\" twice abcd';
    for (let cut = 0; cut < text.length; cut += 1) {
      const redactor = patterns.textRedactor();
      const shown =
        redactor.push(text.slice(0, cut)) + redactor.push(text.slice(cut)) + patterns.redact(redactor.flush());
      // Neighbouring markers are folded into one star, so the check doesn't depend on how many of
      // them replace one run of secrets.
      expect(shown.replaceAll(/(?:\[redacted\])+/g, '*')).toBe('1 * 2 * 3 * abcd');
    }
  });

  // In the first case '{"b"' waits for its other half, and `flush` adds the missing line break. In
  // the second the bad line also costs the good frame before it, as both came in one push. In the
  // third '{}' still gets out, because the 17 pending bytes are measured against the limit of 16
  // after the finished lines are released.
  it.each([
    [['{"a":1}\r\n\r\n{"b"', ':2}'], '{"a":1}\n{"b":2}\n', []],
    [['{}\nno\n{}\n', '{}\n'], '', ['a frame is one line of JSON']],
    [[`{}\n${'x'.repeat(17)}`, '\n{}\n'], '{}\n', ['a frame is at most 16 bytes']],
  ])('gates %j', (pieces, frames, reasons) => {
    const violations: string[] = [];
    const gate = createFramedStdioGate((reason) => violations.push(reason), { frameBytes: 16 });
    expect([pieces.map((piece) => gate.push(piece)).join('') + gate.flush(), violations]).toEqual([frames, reasons]);
  });

  // The name may be in any case and other headers may stand beside it. Refused are a missing space
  // after the colon, a leading zero, a repeated header even with the same value, a body that is
  // not UTF-8, and 5000 bytes without an end of the headers.
  it.each([
    ['content-length: 2\r\nOther: x\r\n\r\n{}Content-Length: 1\r\n\r\n1', ['{}', '1']],
    ['Content-Length:2\r\n\r\n{}', ['refused']],
    ['Content-Length: 02\r\n\r\n{}', ['refused']],
    ['Content-Length: 2\r\nContent-Length: 2\r\n\r\n{}', ['refused']],
    ['Content-Length: 1\r\n\r\n\xff', ['refused']],
    ['x'.repeat(5000), ['refused']],
  ])('reads Content-Length frames, case %#', (text, expected) => {
    // In latin1 '\xff' becomes the single byte 0xff, which is never valid in UTF-8. Encoded as
    // UTF-8 it would become two valid bytes and test nothing.
    const bytes = Buffer.from(text, 'latin1');
    for (const chunks of [[bytes], Array.from(bytes, (byte) => Uint8Array.of(byte))]) {
      const seen: string[] = [];
      const reader = createNativeChildContentLengthReader(
        (frame) => seen.push(frame),
        () => seen.push('refused'),
      );
      // The pushes go on after a refusal, so a lone 'refused' also shows that it is told once and
      // that no frame follows it.
      for (const chunk of chunks) reader.push(chunk);
      expect(seen).toEqual(expected);
    }
  });
});

describe('launch', () => {
  const row = sampleNativeProfile({ id: 'service.start.gateway', surface: 'sidecar' }, { listener: SAMPLE_LISTENER });
  const gateway = { ...row, ok: true, operationId: row.id, authority: row.profile, builtIn: true };
  const policy = { authorityPins: { ATTEMPT_GATEWAY_AUTHORITY_DIGESTS: { linux: row.authorityDigest } } };

  // A gateway needs a pinned digest, a built-in origin and an authority that still fits; the
  // fourth row alters the authority but leaves the digest as it was. An undeclared profile is let
  // through for an unframed sidecar and refused for a framed one, while a malformed one is refused
  // even unframed.
  it.each([
    [{}, undefined],
    [{ policy: {} }, 'native_profile_product_pin_mismatch'],
    [{ resolve: () => ({ ...gateway, builtIn: false }) }, 'native_profile_product_pin_mismatch'],
    [
      { resolve: () => ({ ...gateway, authority: { ...row.profile, childProcesses: 'declared-helpers' as const } }) },
      'native_profile_product_pin_mismatch',
    ],
    [{ resolve: () => ({ ok: false, code: 'native_profile_undeclared' }) }, undefined],
    [{ resolve: () => ({ ok: false, code: 'native_profile_undeclared' }), framed: true }, 'native_profile_undeclared'],
    [{ resolve: () => ({ ok: false, code: 'native_profile_malformed' }) }, 'native_profile_malformed'],
  ])('admits a gateway, case %#', (change, code) => {
    const input = {
      policy,
      pluginId: 'agents',
      sidecarId: 'gateway',
      framed: false,
      launch: {},
      platform: 'linux',
      resolve: () => gateway,
    };
    expect(admitServiceNativeProfile({ ...input, ...change }).refusal?.boundary?.code).toBe(code);
  });

  it.runIf(process.platform === 'linux')(
    "runs an attempt's gateway only while the attempt lives",
    { timeout: 60_000 },
    async () => {
      // Stands in for the host's register of derived listeners. Its size shows whether a service
      // that has ended also took its closer out.
      const closers = new Set<() => unknown>();
      const services = new ServiceProcessManager({
        spawn: spawnDirectly,
        environment: {},
        homeDirectory: '/',
        productPolicy: policy,
        nativeProfile: () => gateway,
        locate: async (command) => command,
        resolveSecret: async () => null,
        reserveProcess: () => ({ release() {} }),
        listeners: new PluginPrivateListenerSupervisor(),
        registerDerivedListener(_pluginId, close) {
          closers.add(close);
          return () => void closers.delete(close);
        },
        watchWindowEnd: () => () => undefined,
        reportFailure: ({ error }) => expect.unreachable(String(error)),
      });
      // Disposes of the services when the test is left, also when an expectation fails, so that no
      // gateway process outlives it.
      await using _ending = { [Symbol.asyncDispose]: () => services.disposeAll() };
      const page = { id: 1, destroyed: false, send() {} } as unknown as Page;
      const gatewayAttempt = { admission: 'one', taskId: 'task', attemptId: 'attempt', generation: 1 };
      const script = join(import.meta.dirname, '../../../../../../test/plugins/processes/http.mjs');
      const declared = { sidecarId: 'gateway', framed: false, recheck() {}, onUnexpectedExit() {} };
      const launch = { runAsNode: true, sidecarHandshake: HANDSHAKE, gatewayAttempt };
      const start = (options = launch) =>
        services.start({ page, pluginId: 'agents', assertCurrent() {} }, script, [], options, declared);
      // No attempt is bound yet, so the same start that succeeds below has to be refused here.
      await expect(start()).rejects.toThrow('gateway_attempt_refused');
      services.gatewayAttempts.bind(page, 'agents', 'one', 'task', 'attempt', 1, Date.now() + 60_000);
      const { id } = (await start()) as { id: string };
      const capture = { records: services.services, window: page, pluginId: 'agents', identity: gatewayAttempt };
      const session = await captureServiceSessionGateway({ ...capture, attempts: services.gatewayAttempts });
      expect(await services.sidecarReady(page, id, 'agents')).toMatchObject({ endpointUrl: session.url });
      const request = (path: string, method: 'GET' | 'POST') =>
        services.sidecarRequest(page, id, 'agents', path, { method, timeoutMs: 20_000 }, 'r');
      expect((await request('/relay/ping', 'POST')).body).toContain('VORN_TASK_GATEWAY_TOKEN');
      // The path is the one that just worked, so the refusal comes from the method alone.
      await expect(request('/relay/ping', 'GET')).rejects.toThrow('sidecar_gateway_path_refused');
      const retired = vi.fn();
      session.onRetired(retired);
      // Taking back the attempt must reach everything derived from it at once: the proxy refuses,
      // the captured session no longer gives its token, and its listener is called exactly once.
      services.gatewayAttempts.revoke(page, 'agents', 'one');
      await expect(request('/relay/ping', 'POST')).rejects.toThrow('gateway_attempt_refused');
      expect(() => session.readToken()).toThrow('agent_session_gateway_retired');
      expect(retired).toHaveBeenCalledOnce();

      services.gatewayAttempts.bind(page, 'agents', 'two', 'task', 'attempt', 1, Date.now() + 60_000);
      await start({ ...launch, gatewayAttempt: { ...gatewayAttempt, admission: 'two' } });
      // The service of the first attempt is stopped in the background, so the counts are polled
      // until just the second one is left.
      await vi.waitFor(() => expect([services.services.size, closers.size]).toEqual([1, 1]));
      // Copied into an array first, because the closers are taken out of the set while they run.
      await Promise.all([...closers].map((close) => close()));
      expect([services.services.size, closers.size]).toEqual([0, 0]);
    },
  );

  // The last layer is the weakest: 'own' gives way to 's', and on Windows `PATH` gives way to
  // `Path`. There 'gone' also removes `GONE`. On Linux names of another case are other variables,
  // so both paths and `GONE` stay.
  it('lets a variable replace one of another case only on Windows', () => {
    const layered = (platform: NodeJS.Platform) =>
      serviceEnvironment(['gone'], { Path: 'a', KEY: 'own' }, { KEY: 's' }, { PATH: 'p', GONE: '' }, platform);
    expect([layered('win32'), layered('linux')]).toEqual([
      { Path: 'a', KEY: 's' },
      { PATH: 'p', GONE: '', Path: 'a', KEY: 's' },
    ]);
  });

  it.runIf(process.platform === 'linux')('pins only a private script with its digest', () => {
    const folder = makeFolder({});
    const script = join(folder, 'script.js');
    chmodSync(folder, 0o700);
    writeFileSync(script, 'code', { mode: 0o400 });
    // 'cade' differs from the file's content in one letter, so the digest can't match and no pin
    // is made.
    expect(() => PluginSidecarProcessLaunch.acquire(script, hash('sha256', 'cade'))).toThrow('sidecar_digest_changed');
    const pin = PluginSidecarProcessLaunch.acquire(script, hash('sha256', 'code'));
    // This process is the test runner, whose command line doesn't name the script.
    expect(() => commandLineFact(process.pid, script)).toThrow('sidecar_loaded_image_mismatch');
    // A second hard link changes neither the content nor the path, so comparing digests alone
    // would not notice it. The recheck has to refuse it nevertheless.
    linkSync(script, join(folder, 'second.js'));
    expect(() => pin.recheck()).toThrow('sidecar_digest_changed');
    pin.close();
  });

  it.runIf(process.platform === 'linux')("hands the protected launcher the script's own arguments last", async () => {
    const launcher = join(makeFolder({}), 'launcher');
    // This launcher just prints its arguments, which makes the command line itself the thing under
    // test.
    writeFileSync(launcher, '#!/bin/sh\necho "$@"', { mode: 0o700 });
    const input = {
      launcher,
      scriptPath: 's.js',
      digest: 'd',
      args: ['--script', 'x'],
      cwd: undefined,
      env: {},
      stdin: false,
    };
    // Without a platform argument the call goes by the real one, which is Linux here, and is
    // refused. The next call passes 'win32' to get the launch on the same machine.
    expect(() => spawnWindowsProtectedSidecar(input, spawnDirectly)).toThrow('immutable_launch_unavailable');
    const child = spawnWindowsProtectedSidecar(input, spawnDirectly, 'win32');
    const [chunks] = await Promise.all([child.stdout!.toArray(), childEnd(child)]);
    // The script's own '--script' has to stand behind the '--', or the launcher could take it for
    // its own option of that name.
    expect(chunks.join('')).toBe(`--runtime ${process.execPath} --script s.js --digest d -- --script x\n`);
  });
});
