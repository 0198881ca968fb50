import { expect, onTestFinished, test, vi } from 'vitest';
import { AGENT_SESSIONS_COORDINATE } from '#contracts/plugin-api/agents/tasks/consent.ts';
import { AGENT_SESSIONS_CONTRACT_DIGEST } from '#contracts/plugin-api/services/host-contracts.ts';
import { LEDGER_OWNER, LEDGER_PROJECT } from '#contracts/shared/ai-tasks/ledger/testing.ts';
import type { PluginPrincipal } from '#contracts/shared/channels/principal.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import { temporaryFolder } from '../../../filesystem/testing/temporary-folder.ts';
import { endObservationTurn } from '../../../platform/paths/observations.ts';
import type { HostServiceResolution } from '../../../plugin-host/services/authority/host-service-broker.ts';
import { TaskContentReader } from '../../content/reader.ts';
import { ledgerText } from '../../ledger/testing.ts';
import { AgentSessionAttention } from '../attention/attention.ts';
import type { AdmittedSession } from '../host/contract.ts';
import { PlayedTool, SELECTION, testSessionHost } from '../host/testing.ts';
import { createSessionSearch } from '../search/session-search.ts';
import { createAgentSessionIpcComposition } from './composition.ts';
import { createAgentSessionRootPorts } from './root-ports.ts';

/**
 * The resolvers below ignore their argument, so this value is passed along and not looked into.
 * What counts as the plugin's identity is read from `rights`.
 */
const principal = 'principal' as unknown as PluginPrincipal;
/**
 * Used twice: as the dependency in the manifest and as the service that the broker resolves. Both
 * sides therefore agree until a test changes one of them.
 */
const dependency = {
  id: 'agent-sessions',
  catalog: AGENT_SESSIONS_COORDINATE,
  contractDigest: AGENT_SESSIONS_CONTRACT_DIGEST,
  operations: ['start'],
};

/** One window with the owner plugin, whose rights a test may change. */
async function compose() {
  const {
    bridge,
    ledgers,
    content,
    reports,
    host: { transcript },
  } = await testSessionHost();
  // The ports below read these fields at each call, so changing one takes effect without composing
  // again. `looks` counts how often the plugin's package was examined.
  const rights = {
    pluginId: LEDGER_OWNER,
    builtin: true,
    dependencies: { hostServices: [dependency] },
    project: LEDGER_PROJECT,
    installation: 'installation',
    bearer: true,
    looks: 0,
  };
  // Id 1 is also what `currentWindowId` gives and what the last test retires; the three must stay
  // equal.
  const page = { id: 1, destroyed: false } as Page;
  const room = new AbortController();
  const tools: PlayedTool[] = [];
  const badges: number[] = [];
  const root = createAgentSessionRootPorts({
    // The window itself has no objections here: work runs directly and its own check passes.
    // Refusals in these tests come from `rights`.
    capture: () => ({ folder: '/', window: { ownerId: 'w' }, run: (work) => work(), assertCurrent() {} }),
    projectKey: () => rights.project,
    resolvePluginPrincipal: () => rights.pluginId,
    resolveIssuedPrincipal() {
      if (!rights.bearer) throw new Error('bearer_revoked');
      return rights.pluginId;
    },
    plugins: {
      isBuiltin() {
        // Counted here because a look at the package asks this question, which lets a test tell a
        // fresh look from a remembered one.
        rights.looks += 1;
        return rights.builtin;
      },
      admittedManifest: () => ({ dependencies: rights.dependencies }),
      installationIdentity: () => rights.installation,
      resolveHostService: (pluginId) =>
        ({ ok: true, pluginId, ...dependency, operationId: 'start' }) as unknown as HostServiceResolution,
    },
    windowOwnerId: () => 'window-1',
    windowSignal: () => room.signal,
  });
  // Search reads the tasks from the same ledger and the text from the same transcript as the
  // service, so a hit proves the whole path from a streamed message to the index.
  const search = createSessionSearch(temporaryFolder(), {
    tasksOf: (ownerId, projectKey) => bridge.readOptional({ ownerId, projectKey })?.records ?? [],
    transcript,
    report: (code) => reports.push(code),
  });
  // Badge counts are the one thing recorded; notices are off and their functions do nothing.
  const attention = new AgentSessionAttention({
    badge: (count) => badges.push(count),
    enabled: () => false,
    focused: () => true,
    notify: () => ({ close() {} }),
    open() {},
    caption: String,
  });
  const sessions = createAgentSessionIpcComposition({
    root,
    ledger: bridge,
    opening: async () => {},
    // Every other program counts as running, so no session is ended as abandoned in these tests.
    isAlive: () => true,
    content: new TaskContentReader(content),
    admission: {
      // An error with a code of its own, to show that the code reaches the plugin unchanged.
      probe: () => Promise.reject(new Error('tool_not_installed')),
      // Owner, project and window are taken from the caller and not from the request. The
      // workspace is the project itself, which makes the composition mark the launch as confirmed.
      async admit({ taskId, attemptId, generation, runtimeId, version, selection }, resume, caller) {
        const { ownerId, projectKey, windowId } = caller;
        const identity = { ownerId, projectKey, windowId, taskId, attemptId, generation };
        const workspace = { kind: 'project' };
        const tool = { providerId: runtimeId, transportVersion: version, models: ['default'], efforts: [] };
        return { admitted: { ...identity, ...tool, workspace, selection, resume }, cwd: '/' };
      },
    },
    createTransport({ events, binding }) {
      // Kept in `tools` so that a test can speak as the agent through the events the host listens
      // to.
      const tool = new PlayedTool(events, binding as AdmittedSession);
      tools.push(tool);
      return tool;
    },
    host: {
      transcript,
      instanceId: 'instance',
      report: (code) => reports.push(code),
    },
    search,
    native: { terminals: () => [], openSessions: async () => [], read: async () => null },
    attention,
    // Without an orchestration, review operations have nobody to answer them.
    orchestration: () => null,
    currentWindowId: () => 1,
  });
  // A close that fails must not hide the result of the test that has just ended.
  onTestFinished(() => sessions.close().catch(() => undefined));
  const ask = (operation: string, input: unknown = {}) => sessions.call(operation, input, page, principal);
  const attempt = { taskId: 'task', attemptId: 'task-attempt', generation: 1 };
  const start = { ...attempt, runtimeId: 'claude', version: '1.0.0', selection: SELECTION, workspaceChoice: 'project' };
  return { sessions, ledgers, rights, page, room, tools, badges, ask, attempt, start, root };
}

test('only the plugin that was granted sessions has any, and only while it is the same', async () => {
  const { ask, rights, start, sessions, attempt } = await compose();
  // Reduces an answer to one word: the code of a refusal, or "ok".
  const refusal = async (operation: string, input?: unknown) => {
    const answer = await ask(operation, input);
    return answer.outcome === 'rejected' ? answer.code : answer.outcome;
  };
  rights.builtin = false;
  expect(await refusal('list')).toBe('agent_session_owner_refused');
  rights.builtin = true;
  // The id and the operations still match; the different digest alone is enough to refuse.
  rights.dependencies = { hostServices: [{ ...dependency, contractDigest: `sha256:${'0'.repeat(64)}` }] };
  expect(await refusal('list')).toBe('agent_session_owner_refused');
  rights.dependencies = { hostServices: [dependency] };
  expect(await refusal('probe', { runtimeId: 'claude' })).toBe('tool_not_installed');
  // Differs from the accepted start below in the task id alone, so that the stale code can have no
  // other cause.
  expect(await refusal('start', { ...start, taskId: 'other' })).toBe('agent_session_stale');
  // A field the request doesn't know is refused and not dropped. A plugin can't pick the tool's
  // folder this way.
  expect(await refusal('start', { ...start, cwd: '/etc' })).toBe('agent_session_request_invalid');
  // Every object inherits a `constructor`, so a plain lookup in the table of operations would find
  // one.
  expect(await refusal('constructor')).toBe('agent_session_operation_unavailable');
  expect(await refusal('reviewList')).toBe('agent_session_operation_unavailable');
  expect(await refusal('start', start)).toBe('ok');
  // The session still runs, but the attempt is now asked for from another project and no longer
  // fits.
  rights.project = 'another';
  expect(await refusal('input', { ...attempt, text: 'Go', selection: SELECTION })).toBe('agent_session_stale');
  const [live] = sessions.host.live.values();
  // Ends the turn in which earlier looks are remembered; the host then sees that the project of
  // the starting caller has changed.
  endObservationTurn();
  expect(() => sessions.host.current(live!)).toThrow('agent_session_owner_retired');
});

test('a package is looked at again only after a change; a replaced or revoked plugin is refused at once', async () => {
  const { root, rights, page } = await compose();
  const caller = root.capture(page, principal);
  for (let calls = 0; calls < 5; calls += 1) caller.assertCurrent();
  // The capture and the five checks after it share a single look.
  expect(rights.looks).toBe(1);
  // No turn is ended here: the revoked principal must be noticed although the package is still
  // remembered.
  rights.bearer = false;
  expect(() => caller.assertCurrent()).toThrow('bearer_revoked');
  rights.bearer = true;
  caller.assertCurrent();
  const changes: readonly [Partial<typeof rights>, string][] = [
    [{ installation: 'another' }, 'agent_session_owner_retired'],
    [{ builtin: false }, 'agent_session_owner_refused'],
    [{ dependencies: { hostServices: [] } }, 'agent_session_owner_refused'],
  ];
  // Each case starts from valid rights, changes one thing, and puts everything back, `looks`
  // included.
  for (const [change, code] of changes) {
    const before = { ...rights };
    Object.assign(rights, change);
    endObservationTurn();
    expect(() => caller.assertCurrent()).toThrow(code);
    // Asked twice, so that a refusal isn't remembered as a pass.
    expect(() => caller.assertCurrent()).toThrow(code);
    Object.assign(rights, before);
    endObservationTurn();
    // A refusal is not final: with the old rights back, the same caller is valid again.
    caller.assertCurrent();
  }
});

test('sessions are listed, read and found; they end with their task and their window', async () => {
  const { ask, start, attempt, tools, sessions, ledgers, badges, page, root } = await compose();
  const value = async (operation: string, input?: unknown) => {
    const answer = await ask(operation, input);
    if (answer.outcome !== 'ok') throw new Error(JSON.stringify(answer));
    return answer.value;
  };
  await value('start', start);
  await value('input', { ...attempt, text: 'Go', selection: SELECTION });
  const [tool] = tools as [PlayedTool];
  tool.say('turn-start', { turnId: 'turn-1' });
  // Two pieces without an id of their own. The search below has to find them as one word,
  // "unbreakable".
  tool.message('unbreak');
  tool.message('able');
  // While it streams, parts of the transcript are replaced.
  for (let piece = 0; piece < 40; piece += 1) tool.message(`${piece}`, `p${piece}`);
  for (let reads = 0; reads < 10; reads += 1) {
    expect(await value('list')).toMatchObject({ rows: [{ task: { id: 'task' }, session: { state: 'running' } }] });
  }
  tool.endTurn();
  // The number is the timeout in milliseconds; the transcript is polled until the end of the turn
  // can be read.
  await vi.waitFor(async () => expect(await value('read', attempt)).toMatchObject({ cursor: 43, more: false }), 50_000);
  // The cursor names the last event already seen, so 42 gives event 43 and nothing before it.
  expect(await value('read', { ...attempt, cursor: 42 })).toMatchObject({
    events: [{ type: 'turn-end', seq: 43 }],
    resumeInput: { kind: 'structured-session', runtimeId: 'claude', workspaceChoice: 'project' },
  });
  // The case of the query doesn't matter, and the hit carries the task's title.
  expect(await value('search', { query: 'UNBREAKABLE' })).toMatchObject({ hits: [{ title: 'Mend the build' }] });
  // The badge follows a change with a delay, hence the wait.
  await vi.waitFor(() => expect(badges.at(-1)).toBe(1));
  expect(sessions.core.taskCaller(page, LEDGER_PROJECT, 'task').windowId).toBe(1);

  const { digest } = ledgers.readProject(LEDGER_OWNER, LEDGER_PROJECT);
  // The new ledger holds "other" alone, so the running session has lost its task.
  await ledgers.publishProject(LEDGER_OWNER, LEDGER_PROJECT, digest, ledgerText(['other']));
  // Asks for the sweep that ends such sessions. It runs on a timer, so the next line waits.
  sessions.updateAttention();
  await vi.waitFor(() => expect(sessions.host.live.size).toBe(0));
  expect(() => sessions.core.taskCaller(page, LEDGER_PROJECT, 'task')).toThrow('agent_session_authority_missing');
  await value('start', { ...start, taskId: 'other', attemptId: 'other-attempt' });
  // Once this resolves, neither the live session nor the window's caller may be left.
  await sessions.retireWindow(1);
  expect([sessions.host.live.size, root.callers()]).toEqual([0, []]);
});
