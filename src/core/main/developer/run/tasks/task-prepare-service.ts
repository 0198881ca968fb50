/*
 * Turns a task, or a command line an assistant proposes, into a launch that waits under a token
 * until it is started. A preparation looks up the root, resolves the task, asks for confirmation
 * if a shell is involved and no grant exists, then stores the launch. The store also receives a
 * callback that resolves the task again and gives up the launch only if nothing changed. Work is
 * tied to the attachment object seen at its start, so a root that closes or is replaced in between
 * makes it fail as stale. Child services for snapshots share the page and hold their own tokens;
 * disposing the parent ends them too.
 */
import path from 'node:path';
import type { AssistantCommandPrepareRequest } from '#contracts/shared/channels/developer/tasks.ts';
import type { TaskCatalog, TaskPrepareAnswer, TaskPrepareRequest } from '#contracts/shared/developer/tasks.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import { isInsideFsPath, isSameFsPath } from '../../../platform/paths/comparable-path.ts';
import { realPathOrParent } from '../../../platform/paths/real-path.ts';
import { MAX_PREPARED_RUNS, PreparedRunTokenStore, type RunLaunch } from '../prepared-run-tokens.ts';
import { configureDetectedTask } from './configure-task.ts';
import type { IdeTaskAuthority, IdeTaskSnapshot, ResolvedTask, TaskPreparePorts } from './contract.ts';
import { readTaskCatalog } from './task-catalog.ts';
import { resolveAssistantCommand, resolveTask } from './task-resolution.ts';

/** Lists one window's tasks, asks before a shell runs one, and keeps its launch under a token. */
export class TaskPrepareService {
  readonly #page: Page;
  readonly #ports: TaskPreparePorts;
  readonly #ideAuthority: IdeTaskAuthority | null;
  readonly #tokens: PreparedRunTokenStore;
  /**
   * Holds each child service with the controller that aborts its signal. The size of this map is
   * what limits new snapshots.
   */
  readonly #snapshots = new Map<TaskPrepareService, AbortController>();
  /**
   * Never goes back to false. Once set, #openRoot answers null, so a preparation still waiting
   * fails at its next currency check.
   */
  #disposed = false;

  constructor(page: Page, ports: TaskPreparePorts, ideAuthority: IdeTaskAuthority | null = null) {
    const { workspaceAttachment, platform, now = Date.now } = ports;
    this.#page = page;
    this.#ports = ports;
    this.#ideAuthority = ideAuthority;
    // The store looks up roots through #openRoot and not through the port, so disposal closes them
    // for stored tokens as well.
    const workspaceRoot = (root: string): string | null => this.#openRoot(root);
    this.#tokens = new PreparedRunTokenStore({ workspaceRoot, workspaceAttachment, platform, now });
  }

  /** Without the values of the tasks' variables, which never leave the host. */
  async catalog(requestedRoot: string): Promise<TaskCatalog> {
    const root = this.#openRoot(requestedRoot);
    if (root === null) {
      return {
        root: requestedRoot,
        entries: [],
        inputs: [],
        warnings: [{ file: '', reason: 'workspace-unavailable' }],
      };
    }
    const catalog = await this.#readCatalog(root, this.#ports.workspaceAttachment(root));
    // Names go along with values: a task with { A: '1' } is listed with {}. The entries are
    // copied, so the catalog that was read keeps its variables.
    return { ...catalog, entries: catalog.entries.map((entry) => ({ ...entry, task: { ...entry.task, env: {} } })) };
  }

  /**
   * Hands over a way to resolve and not a result, because #prepare resolves again after a
   * confirmation and once more when the token is redeemed.
   */
  prepare(request: TaskPrepareRequest): Promise<TaskPrepareAnswer> {
    return this.#prepare(request, (root) => resolveTask(this.#ports, root, request));
  }

  prepareAssistantCommand(request: AssistantCommandPrepareRequest): Promise<TaskPrepareAnswer> {
    return this.#prepare(request, (root) => resolveAssistantCommand(this.#ports, root, request));
  }

  /** Answers the file that defines a task; a detected one is copied into the project's tasks file first. */
  async configure(requestedRoot: string, label: string, digest: string): Promise<string> {
    const { authorizeRead, authorizeWrite, workspaceAttachment } = this.#ports;
    const root = this.#openRoot(requestedRoot);
    if (root === null) throw new Error('task_workspace_unavailable');
    // Taken before the first await, so that later checks compare against the attachment the work
    // began with.
    const attachment = workspaceAttachment(root);
    const { entries } = await this.#readCatalog(root, attachment);
    // Both must match: a task edited since it was listed keeps its label but not its digest, and
    // is refused as stale.
    const entry = entries.find((each) => each.label === label && each.digest === digest);
    if (!entry) throw new Error('task_configuration_stale');
    if (entry.source === 'tasks.json' || entry.source === 'vorn') return path.join(root, entry.sourceFile);
    return await configureDetectedTask(
      root,
      entry,
      (target) => authorizeRead(target, root),
      (target) => authorizeWrite(target, root),
      () => this.#assertCurrent(root, attachment),
    );
  }

  /** The launch of a token, once, and only while the project still resolves to it. */
  consume(runToken: string): Promise<RunLaunch | null> {
    return this.#tokens.consume(this.#page, runToken);
  }

  /** Spends the token only for the attempt that this service acts for. */
  async consumeForIde(runToken: string, taskId: string, attemptId: string): Promise<RunLaunch | null> {
    const authority = this.#ideAuthority;
    // Without an authority the left side is undefined and differs from any task id, so an ordinary
    // service answers null here and the token stays unspent.
    if (authority?.taskId !== taskId || authority.attemptId !== attemptId) return null;
    return !authority.signal.aborted && authority.isCurrent() ? await this.consume(runToken) : null;
  }

  discard(runToken: string): void {
    this.#tokens.discard(this.#page, runToken);
  }

  /**
   * A service whose only root is an assistant's private copy of a project. No terminal redeems its tokens, and the
   * person is asked for each of its shell tasks. `signal` aborts when either service is disposed.
   */
  forIdeSnapshot(snapshot: IdeTaskSnapshot): { service: TaskPrepareService; signal: AbortSignal; dispose(): void } {
    const { originRoot, taskId, attemptId } = snapshot;
    // The limit counts snapshots that are still held; a slot becomes free when the returned
    // dispose is called.
    if (this.#disposed || this.#snapshots.size >= MAX_PREPARED_RUNS) throw new Error('task_workspace_unavailable');
    // Made canonical once, because the checks below compare it with real paths. A link in its
    // spelling would make files inside look as if they were outside.
    const directory = realPathOrParent(snapshot.directory);
    const controller = new AbortController();
    const signal = AbortSignal.any([snapshot.signal, controller.signal]);
    // Serves twice: as the identity that consumeForIde checks, and as the attachment. Since it is
    // one fixed object, comparing attachments always succeeds for the copy, and isLive alone
    // decides whether it is current.
    const authority = { taskId, attemptId, signal, isCurrent: () => snapshot.isCurrent() };
    const authorize = (target: string): string => {
      // Links are followed before the containment test, so a link inside the copy that points
      // elsewhere is refused.
      const canonical = realPathOrParent(target);
      if (!isInsideFsPath(canonical, directory)) throw new Error('task_workspace_unavailable');
      return canonical;
    };
    const isLive = (root: string): boolean =>
      !signal.aborted && snapshot.isCurrent() && isSameFsPath(realPathOrParent(root), directory);
    const ports: TaskPreparePorts = {
      ...this.#ports,
      // Answers the canonical directory whatever spelling was asked for. #assertCurrent relies on
      // this, as it needs a root that maps to itself.
      workspaceRoot: (root) => (isLive(root) ? directory : null),
      workspaceAttachment: () => authority,
      authorizeRead: authorize,
      authorizeWrite: authorize,
      // Environment and shell come from the origin project; the root passed in, which is the copy,
      // is ignored.
      environment: () => this.#ports.environment(originRoot),
      shell: () => this.#ports.shell(originRoot),
      // Forces the question for each shell task. The redemption check in #prepare accepts an
      // authority in place of a grant, or these tokens could never be redeemed.
      hasGrant: () => false,
      ...(snapshot.confirmShell && { confirmShell: snapshot.confirmShell }),
      // Grants for copies that never come back would push out those of the person's own projects.
      rememberGrant: async () => undefined,
    };
    const service = new TaskPrepareService(this.#page, ports, authority);
    this.#snapshots.set(service, controller);
    return { service, signal, dispose: () => this.#releaseSnapshot(service) };
  }

  dispose(): void {
    // Set before the children are released, so no new snapshot can be added afterwards. Removing
    // entries while iterating over the keys of a Map is well defined.
    this.#disposed = true;
    for (const service of this.#snapshots.keys()) this.#releaseSnapshot(service);
    this.#tokens.clear();
  }

  #releaseSnapshot(service: TaskPrepareService): void {
    this.#snapshots.get(service)?.abort();
    this.#snapshots.delete(service);
    service.dispose();
  }

  async #prepare(
    { root: requestedRoot, label }: { readonly root: string; readonly label: string },
    resolve: (root: string) => Promise<ResolvedTask>,
  ): Promise<TaskPrepareAnswer> {
    const { hasGrant, confirmShell, rememberGrant, workspaceAttachment } = this.#ports;
    const root = this.#openRoot(requestedRoot);
    if (root === null) return { ok: false, failureCode: 'task_workspace_unavailable' };
    const attachment = workspaceAttachment(root);
    // Takes work that has already started and drops its result if the root was closed or attached
    // anew meanwhile. A rejection passes through before the check.
    const whileCurrent = async <T>(work: Promise<T>): Promise<T> => {
      const outcome = await work;
      this.#assertCurrent(root, attachment);
      return outcome;
    };
    try {
      let task = await whileCurrent(resolve(root));
      const { semantics, shownArgs: args, commandLine: command, shownCwd: cwd } = task;
      // Null semantics mean that no grant is needed, so nobody is asked.
      if (semantics !== null && !hasGrant(semantics)) {
        const isAllowed = await whileCurrent(
          confirmShell({ root, label, shell: task.launch.command, args, command, cwd }),
        );
        if (!isAllowed) throw new Error('task_shell_cancelled');
        // Project files may change while the question is open. The task is resolved again, and a
        // different digest means that the approved command is no longer the one that would run.
        task = await whileCurrent(resolve(root));
        if (task.semantics !== semantics) throw new Error('task_plan_stale');
        await whileCurrent(rememberGrant(semantics));
      }
      // Covers what the semantics leave out: real password values and the inherited environment. A
      // changed PATH alters this text but not the digest.
      const prepared = JSON.stringify(task.launch);
      const stored = this.#tokens.store(this.#page, label, root, attachment, task.launch, async (current) => {
        const again = await resolve(current);
        const isGranted = semantics === null || hasGrant(semantics) || this.#ideAuthority !== null;
        const isSame = again.semantics === semantics && JSON.stringify(again.launch) === prepared;
        return isGranted && isSame ? again.launch : null;
      });
      return stored.ok ? { ...stored, args: task.publicArgs, cwd } : stored;
    } catch (error) {
      // Only messages in the form of a code reach the caller: "task_cwd_invalid" is passed on,
      // while a file system error is logged and becomes "task_prepare_failed".
      if (error instanceof Error && /^task_[a-z_]+$/.test(error.message))
        return { ok: false, failureCode: error.message };
      console.warn('[dev-tasks] a task could not be prepared:', error);
      return { ok: false, failureCode: 'task_prepare_failed' };
    }
  }

  async #readCatalog(root: string, attachment: object | null): Promise<TaskCatalog> {
    const { authorizeRead, platform } = this.#ports;
    const catalog = await readTaskCatalog(root, (target) => authorizeRead(target, root), platform);
    this.#assertCurrent(root, attachment);
    return catalog;
  }

  #openRoot(root: string): string | null {
    return this.#disposed ? null : this.#ports.workspaceRoot(root);
  }

  #assertCurrent(root: string, attachment: object | null): void {
    // A null attachment counts as stale, so a root without one can neither be listed nor prepared.
    const isCurrent =
      attachment !== null && this.#openRoot(root) === root && this.#ports.workspaceAttachment(root) === attachment;
    if (!isCurrent) throw new Error('task_plan_stale');
  }
}
