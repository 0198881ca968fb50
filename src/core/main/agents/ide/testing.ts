/** For tests: the whole host with a plugin that runs agents, and an attempt of one of its tasks in a real project. */
import { existsSync, readdirSync } from 'node:fs';
import path from 'node:path';
import { fileURLToPath } from 'node:url';
import { onTestFinished, vi } from 'vitest';
import type { IdeToolCall, IdeVerificationRequest } from '#contracts/plugin-api/agents/ide-tools.ts';
import type { EnvironmentLanguage } from '#contracts/shared/developer/environment.ts';
import type { LeaseView } from '#contracts/shared/ai-tasks/leases.ts';
import { type IdeToolName, type IdeToolResult, ideToolWireName } from '#contracts/shared/ai-tasks/ide/tools.ts';
import type { EffectRecord } from '#contracts/shared/ai-tasks/ledger/attempts.ts';
import { actionRecord, ledgerDocument, LEDGER_TIME } from '#contracts/shared/ai-tasks/ledger/testing.ts';
import { writeBuiltinDeployment } from '#product/main/declarations/builtin-deployment.ts';
import { bundled } from '#test/bundled.ts';
import { APPLICATION, writeFiles } from '#test/driver/fixture.ts';
import { apiOf, startTestHost } from '../../bootstrap/testing.ts';
import { temporaryFolder } from '../../filesystem/testing/temporary-folder.ts';
import { PLUGIN_PACKAGE_CACHE_DIRECTORY } from '../../plugin-host/packages/admission/cache/storage/layout.ts';
import { removePrivateTree } from '../../plugin-host/packages/admission/cache/storage/private-tree.ts';
import { writePackage } from '../../plugin-host/packages/admission/testing.ts';
import { OPEN_POLICY, runGit } from '../containment/snapshot/testing.ts';
import { serializeTaskLedger } from '../ledger/format.ts';
import { agentWorkspaceIdentity } from '../workspace/identity.ts';
import { valueOf } from '../workspace/testing.ts';
import { ideArgumentsDigest } from './receipts.ts';

const PLUGIN = 'agents';
const ATTEMPT = { taskId: 'task', attemptId: 'task-attempt', generation: 1 };

/** Every worker of the host. */
function writeWorkers(built: string): void {
  // Two levels up is src/core/main, and the names found below are relative to it.
  const sources = fileURLToPath(new URL('../../', import.meta.url));
  const workers = readdirSync(sources, { recursive: true, encoding: 'utf8' }).filter((name) =>
    name.endsWith('.worker.ts'),
  );
  for (const name of workers) {
    // Each worker becomes a one-line script that imports its bundled source. Only the base name is
    // kept, so a/b.worker.ts becomes host/workers/b.js, and base names must be unique across
    // directories.
    const script = `import '${bundled(new URL(`../../${name}`, import.meta.url)).href}';`;
    writeFiles(built, { [`host/workers/${path.basename(name, '.worker.ts')}.js`]: script });
  }
}

const MANIFEST = {
  publisher: 'sample',
  capabilities: ['agent-orchestration', 'files-workspace'],
  activationEvents: ['onView:agents'],
  contributes: {
    agentContributions: [
      { id: 'tasks', kind: 'agent.task-view@1', title: { literal: 'Agents' }, config: { view: 'agents' } },
    ],
    views: [{ id: 'agents', surface: 'panel', title: { literal: 'Agents' }, icon: 'database' }],
  },
};

export async function startIdeTools(files: Readonly<Record<string, string>>, settings: object = {}) {
  // The deployment and the workers have to be written before the host starts, because the host is
  // started from this directory.
  const built = path.join(temporaryFolder(), 'dist');
  writeBuiltinDeployment(built, [writePackage(PLUGIN, MANIFEST)]);
  writeWorkers(built);
  vi.spyOn(console, 'info').mockImplementation(() => {});
  const started = await startTestHost([], {}, built);
  const { folder, host, page, shell } = started;
  // Registers cleanup with the running test, so this function can only be called inside one. The
  // host quits first, so the package cache is no longer in use when it is removed; the cache may
  // also never have been created.
  onTestFinished(async () => {
    await started.quit();
    const cache = path.join(host.userDataDirectory, PLUGIN_PACKAGE_CACHE_DIRECTORY);
    if (existsSync(cache)) removePrivateTree(cache);
  });
  // The original is bound before it is replaced, since the replacement still calls it for every
  // name but "app".
  const getPath = shell.getPath.bind(shell);
  shell.getPath = (name) => (name === 'app' ? APPLICATION : getPath(name));
  runGit(folder, 'init', '--quiet');
  writeFiles(folder, files);
  runGit(folder, 'add', '--all');
  // The commit is needed because the workspace opened below takes HEAD as its base revision.
  runGit(folder, 'commit', '--quiet', '--message', 'Work');

  const api = apiOf(page);
  // The given settings come last, so a test can override the default of "always".
  await api.patchSettings({ 'ai.runtimeContext': 'always', ...settings });
  const running = await api.pluginsRuntimeList();
  const principal = running.find(({ id }) => id === PLUGIN)?.principal ?? '';
  if (principal === '') throw new Error(`the plugin may not run: ${JSON.stringify(running)}`);

  // That takes the service of agents' sessions, which has nothing to do here.
  const core = started.pluginFeatures.lazy([], async ({ manager }) => ({ manager, release: {} }));
  vi.spyOn((await core.load()).manager, 'agentLedgerOwnerAdmitted').mockReturnValue(true);

  const projectId = agentWorkspaceIdentity(folder);
  const effects: EffectRecord[] = [];
  // Each publish sends the digest that the previous one returned, and null for the first.
  // Publishing outside this closure would leave the digest stale.
  let digest: string | null = null;
  const publish = async (): Promise<void> => {
    // The ledger is written whole each time from the shared effects array, so a change to an
    // effect shows only after the next publish.
    const text = serializeTaskLedger(ledgerDocument([actionRecord(projectId, effects)]));
    const answer = await api.agentLedgerPublish(principal, digest, text);
    if (!answer.ok) throw new Error(answer.code);
    ({ digest } = answer);
  };
  // The ledger must already hold the task before an attempt of it is bound and a workspace is
  // opened for it, even though there are no effects yet.
  await publish();
  const { taskId, attemptId, generation } = ATTEMPT;
  await api.agentGatewayAttemptBind(principal, 'admission', taskId, attemptId, generation, Date.now() + 1e7);

  const location = await api.locateInRoots(folder, principal);
  const opened = valueOf(
    await api.agentWorkspaceOpen(principal, location!.root, {
      taskId,
      attemptId,
      mode: 'isolated',
      baseRevision: `git:${runGit(folder, 'rev-parse', 'HEAD')}`,
      automation: false,
      writePolicy: OPEN_POLICY,
    }),
  );

  // Shared by record and verify, so numbers are not reused between them: a first invoke is call-1,
  // and a verify after it is check-2.
  let calls = 0;
  /** As an agent's call comes: recorded first. */
  async function record(tool: IdeToolName, args: Readonly<Record<string, unknown>>): Promise<IdeToolCall> {
    calls += 1;
    // The effect describes the very call that follows: the same tool, and a digest of the same
    // arguments. The call is returned only after the effect has been published as executing.
    effects.push({
      id: `effect-${calls}`,
      taskId,
      attemptId,
      kind: 'tool',
      idempotencyKey: `gateway:${calls}`,
      status: 'executing',
      facts: {
        operation: ideToolWireName(tool),
        argsDigest: ideArgumentsDigest(args),
        taskGeneration: generation,
        workspaceId: projectId,
      },
      recordedAt: LEDGER_TIME,
    });
    await publish();
    return { ...ATTEMPT, tool, args, projectId, revision: '1' };
  }
  // Replaces the last effect with a succeeded copy, so calls must be settled one at a time and in
  // order. The change stays in memory until the next publish.
  const settle = (): void => {
    effects.push({ ...effects.pop()!, status: 'succeeded' });
  };
  async function invoke(tool: IdeToolName, args: Readonly<Record<string, unknown>>): Promise<IdeToolResult> {
    const call = await record(tool, args);
    // The id takes the counter after record has finished, so invokes must not overlap. Settling
    // happens even when the call rejects, and the result or error passes through unchanged.
    return await api.agentIdeInvoke(principal, `call-${calls}`, call).finally(settle);
  }
  /** As the person does it once for each project. */
  async function chooseToolchain(language: EnvironmentLanguage): Promise<void> {
    const { languages } = await api.devEnvSnapshot(folder);
    // Takes the first candidate found on this machine, so a test that needs a language fails here
    // if there is none.
    const [candidate] = languages.find((each) => each.language === language)!.candidates;
    await api.devEnvSelect(folder, { language, candidateId: candidate!.id });
  }
  return {
    ...started,
    chooseToolchain,
    api,
    principal,
    attempt: ATTEMPT,
    projectId,
    lease: opened.lease,
    record,
    settle,
    invoke,
    // oxlint-disable-next-line typescript/no-explicit-any
    async data(tool: IdeToolName, args: Readonly<Record<string, unknown>>): Promise<any> {
      // Turns a refusal into a thrown error such as "ide_path_linked: The path passes a link", so
      // a test can match the code or the message.
      const { outcome } = await invoke(tool, args);
      if (outcome.ok) return outcome.data;
      throw new Error(`${outcome.code}: ${outcome.message}`);
    },
    write: (file: string, content: string) => api.agentWorkspaceWriteFile(principal, opened.lease, file, content),
    scan: async (): Promise<LeaseView> => valueOf(await api.agentWorkspaceScan(principal, opened.lease)),
    verify: (request: Omit<IdeVerificationRequest, keyof typeof ATTEMPT>) => {
      // Unlike invoke, this adds no effect to the ledger; it only takes the next number for its
      // id.
      calls += 1;
      return api.agentIdeVerify(principal, `check-${calls}`, { ...ATTEMPT, ...request } as IdeVerificationRequest);
    },
  };
}
