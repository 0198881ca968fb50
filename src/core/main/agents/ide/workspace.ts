/**
 * Where agents' calls of the IDE's tools arrive. A call is served only when the plugin's ledger proves that it was
 * recorded for a live attempt of this very window. What a call starts ends with it, or with its attempt.
 */
import type {
  IdeToolAttempt,
  IdeToolCall,
  IdeToolRow,
  IdeVerificationAnswer,
  IdeVerificationRequest,
} from '#contracts/plugin-api/agents/ide-tools.ts';
import {
  IDE_TOOL_CATALOGUE,
  IDE_TOOL_LIMITS,
  IDE_TOOL_RESULT_SCHEMA,
  type IdeToolCategory,
  ideToolInputSchema,
  type IdeToolResult,
  ideToolWireName,
  isIdeToolResult,
} from '#contracts/shared/ai-tasks/ide/tools.ts';
import { matchesPluginToolSchema } from '#contracts/shared/ai-tasks/tool-schema.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import { IdeToolError } from '#core/shared/ide/ide-tool-error.ts';
import { failureText } from '#core/shared/text/failure-text.ts';
import type { ShellPreview } from '../../developer/run/tasks/contract.ts';
import type { LanguageServerManager } from '../../language-services/manager.ts';
import type { GatewayAttempts } from '../../plugin-host/runtime/sidecars/gateway.ts';
import { parseTaskLedger } from '../ledger/format.ts';
import type { AgentWorkspaceLeases } from '../workspace/contract.ts';
import { CopyServers, openAttemptCopy, type OpenedCopy } from './attempt-copy.ts';
import type { PreparedIdeExecution } from './call.ts';
import type { IdeToolCaller, IdeWorkspaceTools } from './contract.ts';
import type { IdeExecutionContext } from './debug/execution.ts';
import { IdeToolDispatcher } from './dispatcher.ts';
import { IdeRefactoringError } from './edits/errors.ts';
import { type IdeExecutionPorts, prepareIdeExecution, shellPreviews } from './executions.ts';
import { MAX_ATTEMPT_CALLS, MAX_RUNNING_CALLS } from './limits.ts';
import { boundIdeToolData } from './reads/result-bounds.ts';
import { ideToolReceipt, permissionsOf } from './receipts.ts';
import type { RefactoringExecution } from './refactoring/execution.ts';
import { IdeRefactoringExecutor } from './refactoring/executor.ts';
import { isOfProgram, type RuntimeContextPorts, sharedOr, showsProgram, WITHHELD } from './runtime-context.ts';
import { captureIdeToolRoot } from './tool-root.ts';
import { checkCopy } from './verification/copy-checks.ts';
import { withoutOutput } from './verification/shared-output.ts';
import { verifyForIde } from './verification/verifiers.ts';
import { RetainedDebugging } from './debug/retained-debugging.ts';

/**
 * Takes away the optional mark and null from each port of an execution. The composition must be
 * given them all, while the executions can do with fewer.
 */
type EveryExecution = { readonly [Name in keyof IdeExecutionPorts]-?: NonNullable<IdeExecutionPorts[Name]> };

export interface IdeWorkspacePorts extends EveryExecution, RuntimeContextPorts {
  /**
   * Through own an attempt is bound to a callback for its end; ownsTask tells at any moment
   * whether it is still live.
   */
  readonly attempts: () => Promise<Pick<GatewayAttempts, 'own' | 'ownsTask'>>;
  readonly leases: AgentWorkspaceLeases;
  /** The plugin's ledger of the running call's project. */
  readonly readLedger: (pluginId: string) => { readonly text: string | null };
  /** The open folder that a task's workspace names, or null. */
  readonly projectRoot: (ownerId: string, workspaceId: string) => string | null;
  readonly languagesFor: (page: Page) => Promise<LanguageServerManager>;
  /**
   * Makes servers that work on a copy's directory, apart from those of the window. Whoever creates
   * them has to end them.
   */
  readonly createCopyServers: (page: Page, origin: string, directory: string) => Promise<LanguageServerManager>;
  /**
   * The command of the preview may run only when this gives true.
   */
  readonly confirmShell: (page: Page, preview: ShellPreview) => Promise<boolean>;
  /** Ends the debug sessions of agents. */
  readonly disposeDebug: () => Promise<void>;
}

/** What outlives one call of an attempt. */
interface AttemptState {
  /** The recorded calls that were served: each is good for one. */
  readonly used: Set<string>;
  /**
   * By the directory of the copy, so that a later refactoring of the same attempt finds the
   * servers of the one before.
   */
  readonly servers: Map<string, CopyServers>;
  /** Ends the calls that are still served. */
  readonly ended: AbortController;
  /**
   * Undoes the binding that own made. It is called once, when the attempt ends.
   */
  readonly release: () => void;
}

/**
 * JSON keeps the borders between the parts. Joined with a comma, "a,b" and "c" would give the same
 * key as "a" and "b,c".
 */
function keyOf(...parts: readonly (string | number)[]): string {
  return JSON.stringify(parts);
}

/**
 * Both invoke and verify pass through #run, which gives a call its id, its signal and its place
 * among the running ones. An invoked call is then matched with its record in the ledger, gets a
 * context, and goes through a dispatcher made for it alone. State that outlives the call hangs on
 * its attempt and goes in #endAttempt; dispose ends whatever is left.
 */
export class IdeWorkspaceComposition implements IdeWorkspaceTools {
  readonly #ports: IdeWorkspacePorts;
  /**
   * The running calls by owner, plugin and call id. An id is free again once its call has ended.
   */
  readonly #active = new Map<string, AbortController>();
  /**
   * The promises of the same calls, which dispose waits for.
   */
  readonly #inFlight = new Set<Promise<unknown>>();
  /**
   * An attempt gets its entry with its first recorded call, and loses it when it ends.
   */
  readonly #attempts = new Map<string, AttemptState>();
  readonly #debugging: RetainedDebugging;
  /**
   * Goes to true once and never back.
   */
  #isClosed = false;

  constructor(ports: IdeWorkspacePorts) {
    this.#ports = ports;
    this.#debugging = new RetainedDebugging(ports);
  }

  /**
   * Needs a live attempt that the ledger knows, but no recorded call. The permissions come from
   * the task's action in the ledger, not from the caller.
   */
  async catalogue(caller: IdeToolCaller, attempt: IdeToolAttempt): Promise<readonly IdeToolRow[]> {
    this.#assertOpen();
    // The live attempt is asked for first, so an ended one fails as unavailable, and one that only
    // the ledger lacks as a mismatch.
    await this.#assertOwned(caller, attempt);
    const { task } = this.#recordOf(caller, attempt);
    const permissions = permissionsOf(task.action);
    const { signal } = caller;
    return this.#dispatcher(caller)
      .catalogue({ signal, permissions, isCurrent: () => !this.#isClosed })
      .map(({ name, category }) => ({
        name,
        wireName: ideToolWireName(name),
        category,
        inputSchema: ideToolInputSchema(name),
      }));
  }

  /**
   * Rejects when the call may not be served at all. Once its record has been accepted, failures of
   * the tool come back as an answer with ok false.
   */
  invoke(caller: IdeToolCaller, callId: string, call: IdeToolCall): Promise<IdeToolResult> {
    return this.#run(caller, callId, (signal) => this.#invoke(caller, call, signal));
  }

  /**
   * True means that such a call was running and has been told to stop, not that it has stopped.
   * The key holds owner and plugin, so a plugin reaches only calls of its own.
   */
  cancel({ ownerId, pluginId }: Pick<IdeToolCaller, 'ownerId' | 'pluginId'>, callId: string): boolean {
    const running = this.#active.get(keyOf(ownerId, pluginId, callId));
    running?.abort(new IdeToolError('ide_call_cancelled', 'The call was cancelled'));
    return running !== undefined;
  }

  /**
   * Shares the ids and the limit of running calls with invoke, so cancel works for a verification
   * too.
   */
  verify(caller: IdeToolCaller, callId: string, request: IdeVerificationRequest): Promise<IdeVerificationAnswer> {
    return this.#run(caller, callId, (signal) => this.#verify(caller, request, signal));
  }

  /** Fails when a debug session of an agent may still be there. */
  async dispose(): Promise<void> {
    // Comes before everything else: from here on #run refuses new calls, and isCurrent is false
    // for those that still run.
    this.#isClosed = true;
    // Taken before the aborts, because calls leave the set as they end.
    const running = [...this.#inFlight];
    for (const controller of this.#active.values())
      controller.abort(new IdeToolError('ide_tools_closed', 'The tools end'));
    // #endAttempt deletes the key it is given. A Map allows that while its keys are walked.
    for (const key of this.#attempts.keys()) this.#endAttempt(key);
    this.#debugging.endAll();
    // Stopped calls may reject, which is expected here and must not keep the debug sessions from
    // being ended.
    await Promise.allSettled(running);
    // Comes after the calls have settled, and is the step whose failure reaches the caller.
    await this.#debugging.dispose();
  }

  #assertOpen(): void {
    if (this.#isClosed) throw new Error('ide_tools_closed');
  }

  /**
   * Admits a call and keeps it in the books for as long as it runs. Nothing is awaited between the
   * checks and the entry in #active, so two calls with the same id cannot both get in.
   */
  async #run<Answer>(
    { ownerId, pluginId, signal }: IdeToolCaller,
    callId: string,
    work: (signal: AbortSignal) => Promise<Answer>,
  ): Promise<Answer> {
    this.#assertOpen();
    const key = keyOf(ownerId, pluginId, callId);
    if (this.#active.has(key)) throw new Error('ide_call_id_used');
    // The limit counts the calls of all owners and plugins together.
    if (this.#active.size >= MAX_RUNNING_CALLS) throw new Error('ide_tools_busy');
    const controller = new AbortController();
    this.#active.set(key, controller);
    // The call stops with the caller's signal or with its own controller, and keeps the reason of
    // whichever came first. The work has to be an async function: a direct throw at this point
    // would skip the finally below and leave the id taken.
    const running = work(AbortSignal.any([signal, controller.signal]));
    this.#inFlight.add(running);
    try {
      // The await matters: without it the finally would run at once, and the call could no longer
      // be cancelled or waited for.
      return await running;
    } finally {
      this.#inFlight.delete(running);
      this.#active.delete(key);
    }
  }

  /**
   * Asks anew for each call, since an attempt can end between two of them.
   */
  async #assertOwned({ page, pluginId }: IdeToolCaller, attempt: IdeToolAttempt): Promise<void> {
    const { taskId, attemptId, generation } = attempt;
    const attempts = await this.#ports.attempts();
    if (!attempts.ownsTask(page, pluginId, taskId, attemptId, generation)) {
      throw new Error('ide_tool_attempt_unavailable');
    }
  }

  /** The task's entry in the ledger, which must have the attempt. */
  #recordOf({ pluginId }: IdeToolCaller, { taskId, attemptId, generation }: IdeToolAttempt) {
    const { text } = this.#ports.readLedger(pluginId);
    // A missing ledger counts as an empty one and ends in the same mismatch.
    const records = text === null ? [] : parseTaskLedger(text).value.records;
    // The generation must fit the task as well as the attempt. Once a task stands at generation 2,
    // a call for generation 1 is refused, even if the old attempt is still listed.
    const record = records.find(({ task }) => task.id === taskId && task.generation === generation);
    const isAttempted = record?.attempts.some((each) => each.id === attemptId && each.generation === generation);
    if (!record || !isAttempted) throw new Error('ide_tool_attempt_mismatch');
    return record;
  }

  #projectRoot({ ownerId }: IdeToolCaller, workspaceId: string): string {
    const root = this.#ports.projectRoot(ownerId, workspaceId);
    if (root === null) throw new Error('ide_tool_project_unavailable');
    return root;
  }

  /**
   * Finds or creates the state without awaiting anything, so that two first calls of an attempt
   * share one state and one set of used records.
   */
  #attemptState({ page, ownerId, pluginId }: IdeToolCaller, attempt: IdeToolAttempt, own: GatewayAttempts['own']) {
    const { taskId, attemptId, generation } = attempt;
    const key = keyOf(ownerId, pluginId, taskId, attemptId, generation);
    const known = this.#attempts.get(key);
    if (known) return known;
    // The gateway runs the callback when the attempt ends, and that ends whatever hangs on it.
    // Without a release the attempt is no longer live.
    const release = own(page, pluginId, { taskId, attemptId, generation }, () => this.#endAttempt(key));
    if (!release) throw new Error('ide_tool_attempt_unavailable');
    const state: AttemptState = { used: new Set(), servers: new Map(), ended: new AbortController(), release };
    this.#attempts.set(key, state);
    return state;
  }

  /**
   * May be called twice for the same key, by the gateway and by dispose; the second time finds
   * nothing to do.
   */
  #endAttempt(key: string): void {
    const state = this.#attempts.get(key);
    if (!state) return;
    // Deleted before the release, so that a callback from there would return at once.
    this.#attempts.delete(key);
    state.release();
    state.ended.abort(new IdeToolError('ide_tool_attempt_unavailable', 'The attempt has ended'));
    // Nobody waits for the servers to end. A failure is logged, as it would otherwise be an
    // unhandled rejection.
    for (const servers of state.servers.values()) {
      void servers.dispose().catch((error: unknown) => {
        console.error("[agents] a copy's language servers could not be ended", error);
      });
    }
  }

  /**
   * Before the try, a failure rejects: the attempt, the record or the project does not admit the
   * call. Within it, a failure becomes an answer with a code that the agent can read. The checks
   * go from cheap to costly, and the copy is opened only when permission and arguments fit.
   */
  async #invoke(caller: IdeToolCaller, call: IdeToolCall, cancelled: AbortSignal): Promise<IdeToolResult> {
    const { page, pluginId, installationId } = caller;
    const { tool, args, taskId, attemptId, generation, projectId } = call;
    // Kept for isCurrent below, which has to ask about the attempt without waiting.
    const attempts = await this.#ports.attempts();
    await this.#assertOwned(caller, call);
    const { text } = this.#ports.readLedger(pluginId);
    const receipt = ideToolReceipt({ text: text ?? '' }, call, call);
    const state = this.#attemptState(caller, call, (...binding) => attempts.own(...binding));
    // Joins the end of the attempt to the caller's signal and the cancelling of this one call.
    const signal = AbortSignal.any([cancelled, state.ended.signal]);
    // From this check to the add below nothing is awaited, so of two calls with the same record
    // only one goes on. The record stays used even when the tool then fails.
    if (state.used.has(receipt.id)) throw new Error('ide_tool_receipt_used');
    // A count equal to the limit is still served. A call beyond it is refused before its record is
    // marked as used.
    if (receipt.count > MAX_ATTEMPT_CALLS) throw new Error('ide_tool_call_budget');
    state.used.add(receipt.id);
    const rootPath = this.#projectRoot(caller, projectId);

    const category = IDE_TOOL_CATALOGUE[tool];
    const { revision, permissions } = receipt;
    // Each outcome, good or bad, goes out in the same frame, with the revision of the record
    // rather than one of the caller's.
    const answer = (outcome: IdeToolResult['outcome'], truncated = false): IdeToolResult => ({
      schema: IDE_TOOL_RESULT_SCHEMA,
      tool,
      category,
      projectId,
      taskId,
      attemptId,
      revision,
      truncated,
      outcome,
    });
    // Leaves it to sharedOr whether the outcome may go out, with WITHHELD to stand in its place.
    const share = (outcome: IdeToolResult['outcome']): Promise<IdeToolResult['outcome']> =>
      sharedOr(this.#ports, { page, rootPath, signal }, outcome, WITHHELD);
    try {
      // The permissions are those that the receipt carries.
      if (!permissions.has(category)) {
        throw new IdeToolError('ide_tool_permission_missing', 'The task does not allow this tool');
      }
      if (!matchesPluginToolSchema(args, ideToolInputSchema(tool))) {
        throw new IdeToolError('ide_request_invalid', "The arguments do not fit the tool's schema");
      }
      // Only a plain false withholds the answer here, before the tool runs. Any value but true
      // lets it run with sharesProgram false, and share decides about the result afterwards.
      const isShared = this.#ports.runtimeContextAllowed(rootPath);
      if (isShared === false && showsProgram(tool)) return answer(WITHHELD);
      const owner = { pluginId, installationId };
      // Tools that read work on the project itself and need no copy. The others work on the copy
      // leased to the attempt, and fail when it cannot be opened.
      const copy = category === 'read' ? null : await openAttemptCopy(this.#ports.leases, owner, { taskId, attemptId });
      // The lease must be of the project that the call names, or the tool would work on the files
      // of one project and answer for another.
      const isCopyOfProject = copy === null || copy.authority.held.workspaceId === projectId;
      if (!isCopyOfProject) throw new IdeToolError('ide_tool_project_unavailable', 'The copy is of another project');
      // Asked again and again during the work, so each part is looked up at that moment. Without a
      // copy there is no lease that could have run out.
      const isCurrent = (): boolean =>
        !this.#isClosed &&
        !signal.aborted &&
        attempts.ownsTask(page, pluginId, taskId, attemptId, generation) &&
        (copy?.authority.isCurrent() ?? true);
      const context: IdeExecutionContext = {
        signal,
        projectId,
        taskId,
        attemptId,
        revision,
        permissions,
        isCurrent,
        rootPath,
        sharesProgram: isShared === true,
        refactoring:
          copy && tool === 'ide.applyRefactoring'
            ? await this.#refactoring(caller, state, copy, { rootPath, taskId, attemptId, revision, signal, isCurrent })
            : undefined,
      };
      // The loan of the language servers is given back on success and on failure. The servers
      // themselves stay with the attempt for its next refactoring.
      const { data, truncated } = await this.#dispatch(caller, call, context, copy).finally(() =>
        context.refactoring?.languages.close(),
      );
      // A program that was stopped ends like any other.
      signal.throwIfAborted();
      const found = { ok: true, data } as const;
      const outcome = showsProgram(tool) ? await share(found) : found;
      // When the caller is no longer current, this throws into the catch below, where the same
      // check throws again and leaves the method. So a caller that is gone gets a rejection, not
      // an answer.
      caller.assertCurrent();
      const result = answer(outcome, truncated);
      // Holds for each successful answer, also for a refactoring, which was not cut to size
      // before. One that does not pass becomes a failure with its own code.
      if (isIdeToolResult(result)) return result;
      throw new IdeToolError('ide_result_budget', 'Tool result exceeds the structured data budget');
    } catch (error) {
      // The error of a program can carry its output, so it has to pass share like a result. After
      // an abort the text is that of the reason, and nothing is asked.
      const failure = failureOf(error, signal);
      const outcome = isOfProgram(error) && !signal.aborted ? await share(failure) : failure;
      caller.assertCurrent();
      return answer(outcome);
    }
  }

  /**
   * Chooses the dispatcher's method by the tool's category. Read and execute results may be cut; a
   * refactoring comes back whole, because half an edit is of no use.
   */
  async #dispatch(
    caller: IdeToolCaller,
    call: IdeToolCall,
    context: IdeExecutionContext,
    copy: OpenedCopy | null,
  ): Promise<{ readonly data: unknown; readonly truncated: boolean }> {
    const { tool, args } = call;
    const request = { tool, args };
    const root = await captureIdeToolRoot(context.rootPath);
    // Only reading uses the window's language servers. A refactoring gets those of its copy
    // through the context.
    const languages = IDE_TOOL_CATALOGUE[tool] === 'read' ? await this.#ports.languagesFor(caller.page) : undefined;
    const dispatcher = this.#dispatcher(caller, { attempt: call, context, copy, languages });
    const category: IdeToolCategory = IDE_TOOL_CATALOGUE[tool];
    if (category === 'read') return await dispatcher.read(request, context, root);
    if (category === 'execute') {
      // Its parts may stand in it twice.
      const value: unknown = JSON.parse(JSON.stringify(await dispatcher.execute(request, context, root)));
      // The value was rebuilt from JSON, so a part that stood in it twice is now two separate
      // objects, and each is bounded for itself.
      return boundIdeToolData(value, IDE_TOOL_LIMITS.items);
    }
    const result = await dispatcher.refactor(request, context, root);
    return { data: result, truncated: false };
  }

  /**
   * Without a call the dispatcher can only list the tools, as catalogue needs. Whatever would run
   * something then throws.
   */
  #dispatcher(
    { page, pluginId }: IdeToolCaller,
    call?: {
      readonly attempt: IdeToolAttempt;
      readonly context: IdeExecutionContext;
      readonly copy: OpenedCopy | null;
      readonly languages: LanguageServerManager | undefined;
    },
  ): IdeToolDispatcher {
    // Looked up at the moment of use, so a dispatcher without language servers can be built and
    // fails only when a tool asks for them.
    const languages = (): LanguageServerManager => {
      if (!call?.languages) throw new IdeToolError('ide_request_invalid', 'The tool does not read');
      return call.languages;
    };
    return new IdeToolDispatcher({
      prepareExecution: async (request) => {
        if (!call) throw new IdeToolError('ide_request_invalid', 'Nothing is called');
        const { context, copy } = call;
        // Binds debug sessions to the window, the plugin and the attempt, so that they can outlast
        // this call but not be left over.
        const retain = await this.#debugging.retention(page, pluginId, call.attempt);
        return await prepareIdeExecution(this.#ports, page, request, context, copy?.directory ?? null, retain);
      },
      confirmShell: async (prepared: PreparedIdeExecution) => {
        // A prepared call without a preview is refused without asking, since there is nothing to
        // show to the user.
        const preview = shellPreviews.get(prepared);
        return preview !== undefined && (await this.#ports.confirmShell(page, preview));
      },
      refactoring: new IdeRefactoringExecutor(),
      languages: {
        lend: () => languages().lend(),
        serves: (document) => languages().serves(document),
        workspaceSymbols: (query, limit) => languages().workspaceSymbols(query, limit),
      },
    });
  }

  /**
   * Puts together what a refactoring may use: the leased files, the servers of its copy, and a
   * check of the result that runs on a further copy.
   */
  async #refactoring(
    { page, pluginId, installationId }: IdeToolCaller,
    state: AttemptState,
    { leaseId, directory, authority }: OpenedCopy,
    call: Pick<IdeExecutionContext, 'rootPath' | 'taskId' | 'attemptId' | 'revision' | 'signal' | 'isCurrent'>,
  ): Promise<RefactoringExecution> {
    const { rootPath, taskId, attemptId, revision, signal, isCurrent } = call;
    // Nobody would end the servers of an attempt that is over.
    signal.throwIfAborted();
    const servers =
      state.servers.get(directory) ??
      new CopyServers(directory, () => this.#ports.createCopyServers(page, rootPath, directory));
    // Entered before the await below. A second call then finds the same servers, and #endAttempt
    // reaches them even while they are starting.
    state.servers.set(directory, servers);
    const languages = await servers.lend();
    const copy = { originRoot: rootPath, directory, taskId, attemptId, signal, isCurrent };
    return {
      files: this.#ports.leases,
      owner: { pluginId, installationId },
      leaseId,
      root: directory,
      originRoot: rootPath,
      taskId,
      attemptId,
      revision,
      signal,
      isCurrent,
      changed: authority.renew,
      languages: languages.loan,
      // A build or a test would leave its own files among the agent's. They run on a copy of what is reviewed.
      verify: (changed) => checkCopy(this.#checks(page), copy, languages, changed, revision, false),
    };
  }

  /**
   * Binds the window, so that the checks can be used without knowing it.
   */
  #checks(page: Page) {
    const { tests, tasks, execute, confirmShell } = this.#ports;
    return {
      tests: () => tests(page),
      tasks: () => tasks(page),
      execute,
      confirmShell: (preview: ShellPreview) => confirmShell(page, preview),
    };
  }

  /**
   * A request that the ledger or the open folders do not bear out rejects. A missing lease or
   * artifact gives the answer unavailable with a reason code, since the verification could not be
   * made and has not failed.
   */
  async #verify(
    caller: IdeToolCaller,
    request: IdeVerificationRequest,
    signal: AbortSignal,
  ): Promise<IdeVerificationAnswer> {
    const { page, pluginId, installationId } = caller;
    const { taskId, attemptId, verifier } = request;
    const { leases, profileOwner, environment } = this.#ports;
    const unavailable = (reasonCode: string): IdeVerificationAnswer => ({
      verifier,
      outcome: 'unavailable',
      reasonCode,
    });
    const { task } = this.#recordOf(caller, request);
    const originRoot = this.#projectRoot(caller, task.workspaceId);
    const owner = { pluginId, installationId };
    const lease = await leases.reattach(owner, { taskId, attemptId });
    if (!lease.ok) return unavailable(lease.code);
    const { leaseId, review } = lease.value;
    // The digest may be absent from the request or be null. In both cases that of the lease's
    // review is taken, and without either there is nothing to verify.
    const named = 'artifactDigest' in request ? request.artifactDigest : null;
    const artifactDigest = named ?? review?.changeSetDigest ?? null;
    if (artifactDigest === null) return unavailable('ide_verification_lease_unavailable');
    // A rejection becomes null, and the comparison below then sees undefined. So one condition
    // covers a missing authority and one of another workspace.
    const authority = await leases.ideVerificationAuthority(owner, leaseId, artifactDigest).catch(() => null);
    if (authority?.workspaceId !== task.workspaceId) return unavailable('ide_verification_lease_unavailable');
    // Throws as soon as the answer would be worthless: the call was stopped, the caller is gone,
    // or the authority no longer holds.
    const current = (): void => {
      signal.throwIfAborted();
      caller.assertCurrent();
      if (this.#isClosed || !authority.isCurrent()) throw new Error('ide_verification_stale');
    };
    const ports = {
      ...this.#checks(page),
      leases,
      profileOwner: () => profileOwner(page, originRoot),
      environment: () => environment(page, originRoot),
      // These servers are not entered in the state of an attempt, so #endAttempt does not end
      // them. That is up to whoever asks for them.
      serversOf: (directory: string) =>
        new CopyServers(directory, () => this.#ports.createCopyServers(page, originRoot, directory)),
    };
    const attempt = {
      leases,
      owner,
      leaseId,
      originRoot,
      taskId,
      attemptId,
      artifactDigest,
      signal,
      current,
      authority,
    };
    const answer = await verifyForIde(ports, attempt, request);
    // When the whole answer may not be shared, the same answer without the output of programs
    // takes its place.
    return await sharedOr(this.#ports, { page, rootPath: originRoot, signal }, answer, withoutOutput(answer));
  }
}

/**
 * Turns whatever was thrown into a code and a message. A coded error keeps its code, and an abort
 * without one is a cancelled call. Otherwise the text itself serves if it looks like a code:
 * "lease_missing" becomes the code, while "No such file" gives ide_tool_failed and stays as the
 * message.
 */
function failureOf(error: unknown, signal: AbortSignal): IdeToolResult['outcome'] {
  // Stopped work can fail in many ways, so after an abort its reason counts and not the error that
  // came of it.
  const reason: unknown = signal.aborted ? signal.reason : error;
  const isCoded = reason instanceof IdeToolError || reason instanceof IdeRefactoringError;
  const text = failureText(reason);
  // Allows 3 to 128 characters: a small letter, then 2 to 127 small letters, digits or
  // underscores.
  const isCode = /^[a-z][a-z0-9_]{2,127}$/.test(text);
  const code = isCoded ? reason.code : signal.aborted ? 'ide_call_cancelled' : isCode ? text : 'ide_tool_failed';
  return {
    ok: false,
    code,
    message: Buffer.from(text)
      .subarray(0, IDE_TOOL_LIMITS.textBytes / 2)
      .toString('utf8'),
  };
}
