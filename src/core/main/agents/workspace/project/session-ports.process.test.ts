/*
 * Runs the session ports against a git project that the window has open under its real path while
 * its folder is spelled as a symbolic link. `setUp` builds the ports on stubs for the ledger, the
 * leases, the plugins and the window's roots, but git runs as a real process. The tests steer the
 * ports by changing what the stubs read: the records array in place, or the manifest that a
 * closure returns. What reaches the leases is noted in `asked`, so a refusal can also be shown to
 * have come before them.
 */
import { realpathSync, symlinkSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { deriveAgentActionDefinition } from '#contracts/plugin-api/agents/action-definitions.ts';
import type { PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';
import type { TaskLedgerDocument } from '#contracts/shared/ai-tasks/ledger/records.ts';
import { temporaryFolder } from '../../../filesystem/testing/temporary-folder.ts';
import { createProcessExecution } from '../../../platform/process/process-execution.ts';
import type { CapturedSessionCaller } from '../../sessions/service/contract.ts';
import { runGit, TestOrigin } from '../../containment/snapshot/testing.ts';
import { NO_SUCH_LEASE } from '../answers.ts';
import { agentWorkspaceIdentity } from '../identity.ts';
import type { ActionPlugins } from './live-actions.ts';
import { createSessionProjectPorts } from './session-ports.ts';
import type { WindowRoots } from './workspace-root.ts';

/**
 * `pathOf` below compares by reference, so this very object is the one that opens the root; an
 * equal copy would not.
 */
const ROOT = { handle: 'root', revision: 'r' };
const PLUGINS: ActionPlugins = {
  composition: {},
  isEnabledExecutable: () => true,
  admittedManifest: () => null,
  localizedManifest: (_id, manifest) => manifest,
};

/** A window whose project was opened through a link. */
function setUp(records: readonly object[], plugins: Partial<ActionPlugins> = {}) {
  const origin = new TestOrigin({ 'a.txt': 'one' });
  // The temporary folder may itself lie behind a link. Resolving it keeps `root` equal to what
  // `realpathSync` gives for `folder`.
  const root = realpathSync(origin.root);
  const folder = path.join(temporaryFolder(), 'link');
  symlinkSync(root, folder);
  const roots: WindowRoots = {
    list: () => [ROOT],
    pathOf: (_owner, ref) => (ref === ROOT ? root : null),
  };
  const asked: string[] = [];
  const caller = {
    ownerId: 'sample.agent',
    projectKey: 'project',
    installationId: 'i',
    windowOwnerId: 'w',
    // Runs the work at once, with no window to switch to.
    run: <Value>(work: () => Value) => work(),
    assertCurrent() {},
  } as CapturedSessionCaller;
  const ports = createSessionProjectPorts({
    ledger: { readOptional: () => ({ records }) as unknown as TaskLedgerDocument },
    // Every status is refused and every join succeeds, and both leave the id they were given in
    // `asked`.
    leases: async () => ({
      async status(_owner, leaseId) {
        asked.push(leaseId);
        return NO_SUCH_LEASE;
      },
      async joinWorkstreamRuns(_owner, id) {
        asked.push(id);
      },
    }),
    plugins: { ...PLUGINS, ...plugins },
    roots,
    folder: () => folder,
    execute: createProcessExecution().executeProcess,
    environment: async () => process.env,
    focusedCaller: () => caller,
  });
  return { ports, caller, root, folder, asked };
}

const attempt = { taskId: 'task', attemptId: 'a', generation: 1 };
const IDENTITY = { ownerId: 'sample.agent', projectKey: 'project', ...attempt };
/**
 * The defaults fit `attempt`: task 'task' and attempt 'a', both at generation 1. Fields in `task`
 * are spread last and so replace them.
 */
const recordOf = (workspaceId: string, task: object = {}) => ({
  task: { id: 'task', ownerPlugin: 'sample.agent', kind: 'structured-session', workspaceId, generation: 1, ...task },
  attempts: [{ id: 'a', generation: 1 }],
});

test('a task finds its folder by its real name and by the name that the window uses', async () => {
  const records: object[] = [];
  const { ports, caller, root, folder } = setUp(records);
  for (const named of [root, folder]) {
    // The ledger stub holds this same array, so it must be changed in place. The first round
    // inserts into the empty array, the second replaces that record.
    records.splice(0, 1, recordOf(agentWorkspaceIdentity(named)));
    const project = await ports.project(IDENTITY, caller);
    expect(project).toMatchObject({ originRoot: root, baseRevision: `git:${runGit(root, 'rev-parse', 'HEAD')}` });
    ports.assertProjectScope(caller, project);
  }
  // The stored attempt 'a' has generation 1, so asking for generation 2 finds the task but no
  // attempt.
  await expect(ports.project({ ...IDENTITY, generation: 2 }, caller)).rejects.toThrow('agent_session_stale');
  // The task and its attempt fit again, but this identity belongs neither to the open root nor to
  // the link.
  records.splice(0, 1, recordOf(agentWorkspaceIdentity('/elsewhere')));
  await expect(ports.project(IDENTITY, caller)).rejects.toThrow('agent_session_root_unavailable');

  // The scope carries the identity of the link, not of the real path, although `ROOT` leads to the
  // real path.
  expect(ports.resolveFileScope(caller, ROOT, 'a.txt').workspaceId).toBe(agentWorkspaceIdentity(folder));
  expect(() => ports.resolveFileScope(caller, ROOT, '../a')).toThrow('agent_review_path_invalid');
  expect(() => ports.assertLaunchRoot({ rootRef: {} }, caller, root)).toThrow('agent_session_root_invalid');
  // With a lease id the root reference isn't looked at, so its absence does no harm.
  ports.assertLaunchRoot({ leaseId: 'any' }, caller, root);
});

test('only a lease id reaches the leases, whose refusal is passed on', async () => {
  const { ports, caller, asked } = setUp([]);
  // It has the length of the good id below and differs just in its capital letters.
  const wrong = `wl-${'A'.repeat(32)}`;
  await expect(ports.resolveHeldLease(caller, wrong)).rejects.toThrow('agent_workspace_lease_ref_invalid');
  const leaseId = `wl-${'a'.repeat(32)}`;
  await expect(ports.resolveHeldLease(caller, leaseId)).rejects.toThrow(NO_SUCH_LEASE.code);
  await ports.joinNativeWorkstream({ id: 'stream', ownerId: 'sample.agent', projectKey: 'project' });
  await expect(ports.joinNativeWorkstream({ id: 'stream', ownerId: 'other', projectKey: 'project' })).rejects.toThrow(
    'agent_session_authority_missing',
  );
  // Neither the malformed id nor the stream of the other owner is in the list, so both were
  // refused before the leases were asked.
  expect(asked).toEqual([leaseId, 'stream']);
});

test("a plugin's action is its own as long as its definition stays the same", () => {
  const row = {
    kind: 'agent.action@1',
    id: 'fix',
    title: 'Fix',
    config: {
      subjectKind: 'document',
      subjectSchema: 'acme.document',
      subjectVersion: 1,
      subjectBytes: 1024,
      context: [],
      guidance: [],
      tools: [],
      verifiers: [],
      deliveries: [],
      routeCapabilities: ['structured-result', 'workspace-isolated'],
      workspace: 'isolated',
      permissions: ['read', 'mutate'],
      resultSchema: 'acme.result',
      resultVersion: 1,
      resultBytes: 1024,
      resultDataSchema: { type: 'object' },
      risk: 'mutating-preparation',
    },
  };
  const manifest = { contributes: { agentContributions: [row] } } as unknown as PluginManifest;
  // Derived from the same row and owner that `liveDefinition` will use, so the recorded revision
  // matches until the row changes.
  const definition = deriveAgentActionDefinition('sample.agent', row as never)!;
  const subject = { id: 'document-1', revision: '3' };
  const action = {
    actionId: 'sample.agent/fix',
    descriptorRevision: definition.descriptorRevision,
    requestedMode: 'diagnose-and-prepare',
    requirements: definition.requirements,
    association: { namespace: 'sample.agent', ...subject },
    subject,
  };
  // The workspace 'w' names no folder. That doesn't matter here, as the identity of an action is
  // answered without resolving a root.
  const records = [recordOf('w', { kind: 'plugin-action', action })];
  // The closure passed to `setUp` reads this variable at each call, so a new manifest takes effect
  // on the same ports.
  let current = manifest;
  const { ports, caller } = setUp(records, { admittedManifest: () => current });
  expect(ports.actionWorkstreamIdentity(attempt, caller)).toEqual(IDENTITY);
  // The new title alone gives the definition another revision, and the recorded action no longer
  // fits it.
  current = { contributes: { agentContributions: [{ ...row, title: 'Mend' }] } } as unknown as PluginManifest;
  expect(() => ports.actionWorkstreamIdentity(attempt, caller)).toThrow('workstream_action_receipt_invalid');
});
