/*
 * Runs three units against fakes: the session library, the reader of a tool's configuration file,
 * and the ports that give registered servers to sessions. The callers, ledger, parser and registry
 * are plain objects, while the configuration tests use real files in a temporary home directory.
 * Several fakes read a mutable object at each call, so a test can switch a feature off or change
 * the window after the unit was built. The order of statements inside such a test therefore
 * matters.
 */
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import { PLUGIN_NATIVE_PROJECTOR_LIMITS } from '#core/shared/plugin-api/native/projectors/limits.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import type { AgentSessionBinding } from '../sessions/contract.ts';
import type { CapturedSessionCaller } from '../sessions/service/contract.ts';
import {
  agentEnvironmentSourceFile,
  readAgentEnvironmentProjection,
  type AgentEnvironmentCatalogue,
} from './environment-projection.ts';
import { createSessionProductivityComposition } from './session-library.ts';
import { sessionRegistryPorts } from './session-registry.ts';

/**
 * Its fields have to agree with the fakes below: window 1 and project 'p' with `focused`, and
 * 'agents' with the `ownerPlugin` of each record. If one differs, the library refuses the call or
 * finds no imported sessions.
 */
const CALLER = {
  ownerId: 'agents',
  projectKey: 'p',
  windowId: 1,
  signal: new AbortController().signal,
  // Never throws, so each refusal expected below comes from another check.
  assertCurrent() {},
} as unknown as CapturedSessionCaller;

describe('the library of sessions', () => {
  // A null `entrypoint` also makes `origin` null, as for a session that wasn't imported. A null
  // `sessionId` makes an imported record that the library leaves out.
  const record = (id: string, entrypoint: string | null, sessionId: string | null = `s-${id}`) => ({
    task: { id, ownerPlugin: 'agents', origin: entrypoint && { entrypoint }, presentation: { title: null } },
    session: { providerId: 'claude', sessionId },
  });
  // Null makes the ledger answer null, while an empty array still gives a ledger, one without
  // records.
  function start(records: readonly object[] | null) {
    const search = vi.fn(() => ({ hits: [] }));
    // The ports below read this object at each call, so changing `id` or `on` later takes effect
    // at once.
    const focused = { id: 1, destroyed: false, projectKey: 'p', on: true };
    const library = createSessionProductivityComposition({
      search,
      ledger: { readOptional: () => records && ({ records } as never) },
      contexts: { sender: () => focused as unknown as Page, projectKey: () => focused.projectKey },
      enabled: () => focused.on,
    });
    return { library, search, focused };
  }

  it('lists what came from a tool’s own history, and keeps that as it is', async () => {
    // 70 imports exceed the limit of 64 rows. The two records before them are dropped before the
    // cut, so the list still begins with t0 and ends with t63.
    const imported = Array.from({ length: 70 }, (_, at) => record(`t${at}`, 'import'));
    const { library } = start([record('own', null), record('empty', 'import', null), ...imported]);
    const { sessions } = (await library.call('historyList', {}, CALLER)) as { sessions: { taskId: string }[] };
    expect([sessions.length, sessions[0]]).toEqual([
      64,
      { taskId: 't0', title: 't0', providerId: 'claude', sessionId: 's-t0' },
    ]);
    // t69 lies beyond the 64 listed rows and is refused all the same, because the guard looks
    // through all imported sessions.
    expect(() => library.resumeGuard({ taskId: 't69' }, CALLER)).toThrow('history_import_read_only');
    library.resumeGuard({ taskId: 'own' }, CALLER);
    // A ledger that answers null counts as an empty history, not as an error.
    expect(await start(null).library.call('historyList', {}, CALLER)).toEqual({ sessions: [] });
  });

  it.each([
    ['search', { query: 1 }, 'session_search_query_invalid'],
    ['search', { query: 'a', more: 1 }, 'session_search_query_invalid'],
    ['historyList', { more: 1 }, 'history_request_invalid'],
    ['other', {}, 'agent_session_operation_unavailable'],
  ])('%s with %j is refused before anything is read', async (operation, input, code) => {
    const { library, search } = start([]);
    // A query of the wrong type and a surplus key give the same code, as both end up as a query
    // that is no string.
    await expect(library.call(operation, input, CALLER)).rejects.toThrow(code);
    expect(search).not.toHaveBeenCalled();
  });

  it('answers only the window that asks, while it is switched on', async () => {
    const { library, focused } = start([]);
    // The window still matches here, so it is the switch that refuses.
    focused.on = false;
    await expect(library.call('historyList', {}, CALLER)).rejects.toThrow('session_library_disabled');
    // The switch stays off, yet the error is now about authority: the window is checked first.
    focused.id = 2;
    await expect(library.call('historyList', {}, CALLER)).rejects.toThrow('agent_session_authority_missing');
  });
});

describe('a tool’s own configuration', () => {
  const LIMIT = PLUGIN_NATIVE_PROJECTOR_LIMITS.inputBytes;
  const catalogue: AgentEnvironmentCatalogue = {
    tool: {
      relativeFile: ['.tool.json'],
      absent: 'none',
      projector: {} as never,
      // Looks through the whole serialised reply, so the word is found in whichever member it
      // stands.
      replyIssue: (dto) => (JSON.stringify(dto).includes('secret') ? 'secret' : null),
      // Hands the roots back, so the 1 in the expected values counts the single root that `read`
      // passes.
      sections: async (_config, roots) => roots,
      project: (config, sections) => [config, sections.length],
    },
  };
  let home: string;
  let file: string;
  // Each test gets a fresh home directory, removed when that test ends, so no row of the table
  // finds the file of another.
  beforeEach(() => {
    home = mkdtempSync(path.join(tmpdir(), 'auto-home-'));
    onTestFinished(() => rmSync(home, { recursive: true }));
    file = path.join(home, '.tool.json');
  });
  // Text over 99 characters is answered by its length, so the row of the greatest size compares a
  // number and not the whole text.
  const parser = {
    async project(_projector: unknown, text: string) {
      if (text.startsWith('{torn')) return { ok: false, code: 'projection_malformed' } as never;
      return { ok: true, dto: { config: text.length > 99 ? text.length : text }, sets: [], entities: [] } as never;
    },
  };
  const read = (id = 'tool') =>
    readAgentEnvironmentProjection(id, [{ realPath: '/p', ref: {} as never }], { home, parser }, catalogue);

  // The byte 0xff occurs in no valid UTF-8, so decoding fails and the answer is the absent one.
  // Each 'x' is one byte, so the last two rows lie exactly at the limit and one byte above it.
  it.each([
    ['as the product projects it', 'model: x', { ok: true, value: ['model: x', 1] }],
    ['without a file', null, { ok: true, value: 'none' }],
    ['of bytes that are no text', Buffer.from([0xff]), { ok: true, value: 'none' }],
    ['that is malformed', '{torn', { ok: true, value: 'none' }],
    ['with a secret left', 'secret', { ok: false, code: 'projection_reply_invalid' }],
    ['of the greatest size', 'x'.repeat(LIMIT), { ok: true, value: [LIMIT, 1] }],
    ['one byte larger', 'x'.repeat(LIMIT + 1), { ok: false, code: 'projection_input_too_large' }],
  ])('is answered %s', async (_name, content, answer) => {
    if (content !== null) writeFileSync(file, content);
    expect(await read()).toEqual(answer);
  });

  it('is a file, perhaps behind a link, of a known tool', async () => {
    // Every plain object inherits a `constructor`, so this id shows that only the catalogue's own
    // rows count.
    expect(await read('constructor')).toEqual({ ok: false, code: 'projection_unknown' });
    // A directory in the file's place is an invalid source, unlike a missing file, which gives the
    // absent answer.
    mkdirSync(file);
    expect(await read()).toEqual({ ok: false, code: 'projection_source_invalid' });
    expect(agentEnvironmentSourceFile('tool', home, catalogue)).toBe(null);
    // The directory has to go first, since the link takes the same path.
    rmSync(file, { recursive: true });
    writeFileSync(path.join(home, 'real'), '');
    symlinkSync(path.join(home, 'real'), file);
    // The path of the link comes back, not that of its target.
    expect(agentEnvironmentSourceFile('tool', home, catalogue)).toBe(file);
  });
});

it('sessions get the servers that were registered for their tool, in its own form', () => {
  const state = { on: true, servers: { web: { url: 'https://mcp.example/' } } as object };
  const projection = () => ({
    servers: state.servers,
    assertCurrent() {},
    materializeEnvironment: () => ({ TOKEN: 'geheim' }),
  });
  const ports = sessionRegistryPorts({
    captureCaller: () => CALLER,
    enabled: () => state.on,
    runtime: (_caller, agent) => (agent === 'copilot' ? null : projection()),
  });
  const of = (providerId: string, transportVersion: string) =>
    ({ providerId, transportVersion }) as AgentSessionBinding;
  // One object serves the three calls below, because the ports remember a projection by the
  // identity of the binding.
  const codex = of('codex', '0.150.0');
  expect(ports.threadConfiguration(codex)).toEqual({ mcp_servers: state.servers });
  expect(ports.registryEnvironment(codex)).toEqual({ TOKEN: 'geheim' });
  expect(ports.serverConfiguration(codex)).toBe(null);
  const claude = of('claude', '2.1.358');
  expect(ports.serverConfiguration(claude)).toBe('{"mcpServers":{"web":{"url":"https://mcp.example/"}}}');
  expect(ports.threadConfiguration(claude)).toBe(undefined);
  expect(ports.registryEnvironment(of('copilot', '1.0.0'))).toEqual({});
  state.on = false;
  // This needs a new binding: `claude` already has its projection remembered, and would still get
  // the token after the switch is off.
  expect(ports.registryEnvironment(of('claude', '2.1.358'))).toEqual({});
});
