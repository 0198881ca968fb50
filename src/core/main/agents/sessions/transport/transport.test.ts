/*
 * Checks the parts of a session's transport one by one, then the whole transport with its process
 * and streams replaced by stubs. The writer, the frame delivery and the decoder are driven through
 * promises, the switch deadline through fake timers. The currency tests start from one set of
 * matching records and change a single thing per case. The last test lets a stub play the tool, so
 * that a permission can travel from the relayed call to its answer.
 */
import { createInterface } from 'node:readline';
import { Readable } from 'node:stream';
import { describe, expect, it, vi } from 'vitest';
import type { AgentSessionEvent } from '#contracts/shared/ai-tasks/session-events.ts';
import { agentProfileId, agentSessionProfiles } from '#test/agents/operations.ts';
import type { AgentSessionBinding, AgentSessionCaller } from '../contract.ts';
import { agentStructuredSessionProfile } from '../providers/admission/profiles.ts';
import type { ProviderRecord } from '../providers/contract.ts';
import { createSessionCurrency, readSessionRuntime } from './currency.ts';
import { SessionFrameDecoder } from './frame-decoder.ts';
import { createSessionFrameDelivery, type SessionFrameDelivery } from './frame-delivery.ts';
import { createNativeAgentSessionTransport, type NativeTransportInput } from './native-transport.ts';
import { createSessionSwitchDeadline } from './switch-deadline.ts';
import { createNativeSessionWriter } from './writer.ts';

/**
 * Only `seq` is filled in, because the delivery tests tell events apart by nothing else.
 */
const event = (seq: number) => ({ seq }) as unknown as AgentSessionEvent;

describe('writer', () => {
  function writerOf(write: (text: string) => void = () => {}) {
    const texts: string[] = [];
    const writer = createNativeSessionWriter({
      processes: {
        async write(_owner, _installation, _process, revision, text) {
          // The stub returns the number of texts taken so far as the new revision. This holds only
          // if the writer passes each returned revision on to its next write.
          expect(revision).toBe(texts.length);
          // Runs before the text is recorded, so a write that throws leaves neither a text nor a
          // new revision behind.
          write(text);
          texts.push(text);
          return texts.length;
        },
      },
      ownerId: 'w',
      installationId: 'i',
      current: () => ({ process: { handle: 'h', revision: 'r' } }),
      assertCurrent() {},
    });
    writer.initialize({ inputRevision: 0 });
    return { writer, texts };
  }

  it('cuts a long line between characters, and hides none from the tool', async () => {
    const { writer, texts } = writerOf();
    // With `{"text":"` taking 9 bytes, the euro sign fills bytes 65534 to 65536. A cut at 64 KiB
    // would fall on its last byte, so the writer has to step back two bytes to the start of the
    // character.
    const text = `${'a'.repeat(64 * 1024 - 11)}€${'b'.repeat(10)}\uFFFD\u2028\u2029`;
    // Both writes start without waiting for each other. Two texts for the long line and one for
    // the short, in that order, show that the second waits for all of the first.
    await Promise.all([writer.write({ text }), writer.write({ next: 1 })]);
    expect(texts).toHaveLength(3);
    expect(texts[0]!.endsWith('a') && texts[1]!.startsWith('€')).toBe(true);
    expect(texts.join('')).not.toContain('\uFFFD');
    // As a tool may read it that runs on Node.
    const lines = await Array.fromAsync(createInterface({ input: Readable.from(texts) }));
    // `readline` also ends a line at U+2028 and U+2029. Left raw, they would split the first
    // command into pieces that don't parse.
    expect(lines.map((line) => JSON.parse(line))).toEqual([{ text }, { next: 1 }]);
  });

  it('fails for good after one failure, and not for a command that is none', async () => {
    let isBroken = false;
    const { writer } = writerOf(() => {
      if (isBroken) throw new Error('timeout');
    });
    // The command is refused before it joins the queue, so the writer isn't marked as failed and
    // the next write goes through.
    await expect(writer.write({ odd: undefined })).rejects.toThrow('agent_session_command_invalid');
    await writer.write({});
    isBroken = true;
    await expect(writer.write({})).rejects.toThrow('timeout');
    isBroken = false;
    // The stub works again by now. The error comes from the writer itself, which stays retired
    // after the timeout.
    await expect(writer.write({})).rejects.toThrow('agent_session_input_retired');
    // The queue's tail swallows the rejection, so waiting for it settles even after a failed
    // write.
    await writer.joined();
  });
});

describe('frames', () => {
  it('delivers what one frame made before the next one, as fast as the session takes it', async () => {
    const heard: number[] = [];
    const gate = Promise.withResolvers<void>();
    // The type is spelled out because the callbacks refer to `delivery` inside its own
    // initializer.
    const delivery: SessionFrameDelivery<number> = createSessionFrameDelivery<number>({
      emit: ({ seq }) => {
        heard.push(seq);
        // Comes up while event 1 is being delivered, when event 2 of the same frame is still due.
        // It has to line up behind that one.
        if (seq === 1) delivery.emit(event(3));
      },
      accept(first) {
        delivery.emit(event(first));
        delivery.emit(event(first + 1));
        return true;
      },
      current() {},
      ready: () => gate.promise,
    });
    delivery.emit(event(0));
    const accepted = delivery.accept(1);
    // The first frame still waits for `ready`, so a second one is refused, and its events 9 and 10
    // must not show up in `heard`.
    await expect(delivery.accept(9)).rejects.toThrow('agent_session_protocol_failed');
    // Event 0 came outside a frame and went out at once, while those of the frame are held until
    // the gate opens.
    expect(heard).toEqual([0]);
    gate.resolve();
    expect([await accepted, heard]).toEqual([true, [0, 1, 2, 3]]);
  });

  it('loses no event that comes while the last one of a frame is delivered', async () => {
    // Each round lets one more microtask pass before event 2, from none to eleven, so that it
    // meets the delivery at different stages.
    for (let turns = 0; turns < 12; turns += 1) {
      const heard: number[] = [];
      const delivery: SessionFrameDelivery<number> = createSessionFrameDelivery<number>({
        emit: ({ seq }) => void heard.push(seq),
        accept: (seq) => (delivery.emit(event(seq)), true),
        current() {},
        ready: () => Promise.resolve(),
      });
      const accepted = delivery.accept(1);
      for (let turn = 0; turn < turns; turn += 1) await Promise.resolve();
      delivery.emit(event(2));
      await accepted;
      expect(heard).toEqual([1, 2]);
    }
  });

  it('reads lines in any pieces, over blank ones and some chatter', async () => {
    // The last line has no line break, so its frame can't be complete before `finish`. The U+2028
    // stands inside a string and must not end the line.
    const text = '\n{"a":"\u2028"}\r\nstarting …\n{"b":2}\n{"c":3}';
    // Runs from 0 to the full length, so either piece may be empty, and one cut falls between `\r`
    // and `\n`.
    for (let cut = 0; cut <= text.length; cut += 1) {
      const frames: unknown[] = [];
      const decoder = new SessionFrameDecoder(async (frame) => frames.push(frame));
      await decoder.push(text.slice(0, cut));
      await decoder.push(text.slice(cut));
      await decoder.finish();
      expect([frames, decoder.failed]).toEqual([[{ a: '\u2028' }, { b: 2 }, { c: 3 }], false]);
    }
  });

  it('gives up on a change once, and only while it is the same', () => {
    vi.useFakeTimers();
    try {
      let pending: string | null = 'one';
      const switchExpired = vi.fn();
      const deadline = createSessionSwitchDeadline({ switchPending: () => pending, switchExpired }, 100);
      deadline.check();
      vi.advanceTimersByTime(60);
      deadline.check();
      pending = 'two';
      deadline.check();
      vi.advanceTimersByTime(60);
      // It is 120 ms now. The limit for 'one' would have passed at 100, but 'two' began at 60 and
      // is due at 160, so it expires only in the next step.
      expect(switchExpired).not.toHaveBeenCalled();
      vi.advanceTimersByTime(60);
      expect(switchExpired).toHaveBeenCalledOnce();
      // The same change is still pending after it expired, and checking it again must not start
      // another countdown.
      deadline.check();
      pending = null;
      deadline.check();
      vi.advanceTimersByTime(200);
      expect(switchExpired).toHaveBeenCalledOnce();
    } finally {
      // Fake timers replace the global ones, so they have to go even when an expectation fails.
      vi.useRealTimers();
    }
  });
});

describe('currency', () => {
  const profileId = agentProfileId('claude');
  const row = agentSessionProfiles().find(({ id }) => id === profileId)!;
  const resolution = { ok: true, surface: row.surface, authority: row.profile, authorityDigest: row.authorityDigest };
  const binding: AgentSessionBinding = {
    ownerId: 'p',
    projectKey: 'k',
    taskId: 't',
    attemptId: 'a',
    windowId: 1,
    generation: 1,
    providerId: 'claude',
    transportVersion: '2.1.358',
    workspace: { kind: 'project' },
    models: [],
    efforts: [],
  };
  // Fits `binding`: `detectedVersion` equals its `transportVersion`. The cases below break such
  // matches one at a time.
  const runtimeBinding = {
    source: 'external-user-managed',
    executableId: 'claude',
    detectedVersion: '2.1.358',
    profileId,
    executablePath: '/bin/claude',
    digest: 'd',
    capabilities: ['structuredToolEvents', 'permissionProtocol', 'workspace:direct-confirmed'],
  };
  const attempt = {
    id: 'a',
    taskId: 't',
    generation: 1,
    startedAt: '2026-01-02T03:04:05.678Z',
    endedAt: null,
    modelBinding: null,
    runtimeBinding,
  };
  const caller = {
    window: { id: 1, destroyed: false },
    ownerId: 'p',
    installationId: 'i',
    windowOwnerId: 'w',
    cwd: '/work',
    projectRoot: '/work/',
    signal: new AbortController().signal,
    assertCurrent() {},
  } satisfies AgentSessionCaller;

  // Builds the currency check with the given differences and runs it at once, so a mismatch throws
  // out of this function.
  function check(change: {
    attempt?: object;
    runtime?: object;
    binding?: Partial<AgentSessionBinding>;
    caller?: Partial<AgentSessionCaller>;
    live?: object;
    resolution?: object;
    signal?: AbortSignal;
  }) {
    const changed = { ...binding, ...change.binding };
    const attempts = () => [
      { ...attempt, runtimeBinding: { ...runtimeBinding, ...change.runtime }, ...change.attempt },
    ];
    createSessionCurrency({
      binding: changed,
      caller: { ...caller, ...change.caller },
      signals: [change.signal ?? caller.signal],
      readRuntime: () => readSessionRuntime({ attempts }, changed, profileId),
      captured: readSessionRuntime({ attempts: () => [attempt] }, binding, profileId).captured,
      resolution: { ...resolution, ...change.resolution },
      liveProfile: () => ({ ...resolution, ...change.live }),
      gateway: () => undefined,
      assertRouteCurrent: undefined,
    })();
  }

  it.each([
    [{ signal: AbortSignal.abort() }, 'agent_session_owner_retired'],
    [{ caller: { window: { id: 2, destroyed: false } } }, 'agent_session_caller_invalid'],
    [{ caller: { installationId: '' } }, 'agent_session_caller_invalid'],
    [{ caller: { cwd: '/other' } }, 'agent_session_root_changed'],
    [{ attempt: { endedAt: attempt.startedAt } }, 'agent_session_attempt_retired'],
    [{ attempt: { runtimeBinding: null } }, 'agent_session_attempt_retired'],
    [{ runtime: { detectedVersion: '2.1.359' } }, 'agent_session_runtime_binding_invalid'],
    [{ binding: { workspace: { kind: 'workstream', id: 's' } } }, 'agent_session_runtime_binding_invalid'],
    [{ runtime: { executablePath: '/bin/other' } }, 'agent_session_runtime_binding_changed'],
    [{ live: { authorityDigest: `sha256:${'0'.repeat(64)}` } }, 'agent_session_native_profile_changed'],
    [{ resolution: { surface: 'tool' } }, 'agent_session_native_profile_changed'],
  ])('fails a session whose surroundings changed, case %#', (change, code) => {
    // The unchanged records must pass first, so that the error in the next line can only come from
    // the change.
    expect(() => check({})).not.toThrow();
    expect(() => check(change)).toThrow(code);
  });
});

it('tells no answer as given to a tool that has stopped waiting for it', async () => {
  // `output` is all that the stubbed tool has printed so far. `isWaiting` is what the gateway stub
  // reports when it is handed an answer.
  let [output, isWaiting] = ['', true];
  let hear = (): void => {};
  let relay: (call: ProviderRecord) => void = () => {};
  const asked: string[] = [];
  const stdout = { handle: 'out', revision: '1' };
  const stream = { onText: (told: () => void) => ((hear = told), () => {}), onTerminal: () => () => {} };
  const none = async (): Promise<void> => {};
  const ports = {
    processes: {
      start: async () => ({ process: { handle: 'p', revision: '1' }, inputRevision: 0, stdout, stderr: null }),
      // Confirms every command at once under its own `request_id`, then wakes the reader through
      // `hear`.
      async write(_owner: string, _installation: string, _process: unknown, revision: number, line: string) {
        const { request_id } = JSON.parse(line) as ProviderRecord;
        output += `${JSON.stringify({ type: 'control_response', response: { subtype: 'success', request_id } })}\n`;
        hear();
        return revision + 1;
      },
      stop: none,
    },
    textStreams: {
      find: () => ({ stream }),
      read: (_owner: string, _installation: string, _stream: unknown, from: number) => ({
        state: 'open',
        text: output.slice(from),
        cursor: output.length,
      }),
      close: none,
    },
  };
  const transport = createNativeAgentSessionTransport({
    binding: { taskId: 't', attemptId: 'a', generation: 1, providerId: 'claude', models: ['default'], efforts: [] },
    caller: { windowOwnerId: 'w', installationId: 'i', cwd: '/work' },
    profile: agentStructuredSessionProfile('claude'),
    resumeSessionId: null,
    events: {
      emit: ({ type, payload }: AgentSessionEvent) =>
        type === 'permission-request' && asked.push((payload as { requestId: string }).requestId),
      permissionCatalogue() {},
    },
    ports,
    current() {},
    async prepare(relayed: typeof relay) {
      // Keeps the callback that a real gateway would call, which lets the test play the tool's
      // side of a permission call.
      relay = relayed;
      return { launch: { cleanup: none }, gateway: { url: '', respond: () => isWaiting, dispose: none } };
    },
  } as unknown as NativeTransportInput);
  await transport.start();
  for (const id of [1, 2]) {
    const call = { tool_name: 'Write', tool_use_id: `call-${id}`, input: {} };
    relay({ jsonrpc: '2.0', id, method: 'tools/call', params: { name: 'request_permission', arguments: call } });
  }
  await vi.waitFor(() => expect(asked).toEqual(['mcp:1', 'mcp:2']), 20_000);
  expect(await transport.permission('mcp:1', 'once')).toBe('once');
  isWaiting = false;
  // The gateway stub now returns false from `respond`, so the choice must come back as null
  // instead of 'once'.
  expect(await transport.permission('mcp:2', 'once')).toBeNull();
  await transport.stop('test');
});
