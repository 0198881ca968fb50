/*
 * Keeps track of the one run or compound that the window started last, and offers its stop, rerun,
 * reveal and status section. A single run goes through the controller, which calls back into the
 * configuration runs to prepare, launch and discard; a compound goes to the configuration runs
 * directly. `#last` decides which of the two is asked. Its root and revision tell whether the
 * window has moved on since the start, in which case late answers are dropped and ended runs are
 * no longer shown.
 */
import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import type { CompoundConfiguration } from '#contracts/shared/developer/compounds.ts';
import type { RunPrepareAnswer } from '#contracts/shared/developer/runs.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { failureText } from '#core/shared/text/failure-text.ts';
import { isUnderWay, type RunHandle } from '../../model/developer/run-handle.ts';
import { type CompoundRequest, ConfigurationRuns } from '../../model/developer/runs/configuration-runs.ts';
import {
  type PreparedRun,
  RUN_CANCELLED,
  type RunPreparation,
  type RunRequest,
  type RunSnapshot,
} from '../../model/developer/runs/contract.ts';
import { MAX_RUN_LABEL_CHARS, RunController } from '../../model/developer/runs/run-controller.ts';
import type { TaskPort } from '../../model/developer/task-port.ts';
import type { StatusBarSection } from '../../ui/statusbar/status-bar.ts';
import { runFailureMessage } from './run-messages.ts';

export interface RunWorkflowPorts {
  readonly host: Pick<HostApi, 'devRunConfigurations' | 'devRunPrepare' | 'devRunDiscard'>;
  /** Whether the window has that folder open. Which tab is active changes with every terminal, and does not count. */
  readonly hasRoot: (root: string) => boolean;
  readonly workspaceGeneration: () => number;
  /** Relative to the root. */
  readonly activeFile: (root: string) => string | null;
  readonly launch: (prepared: PreparedRun) => RunHandle;
  readonly notify: (message: string, isError?: boolean) => void;
  readonly statusChanged: () => void;
  readonly runBackground: (label: string, operation: () => Promise<unknown>) => void;
}

/** The window's one current run or compound: its status section, its notices, stop and rerun. */
export class AppRunWorkflow {
  readonly #ports: RunWorkflowPorts;
  readonly #configurations: ConfigurationRuns;
  readonly #controller: RunController;
  /** Without a request it is the compound. */
  #last: { readonly root: string; readonly revision: number; readonly request?: RunRequest } | undefined;
  /**
   * The controller's generation whose end was already handled, so that further snapshots of the
   * same run do not repeat the notice.
   */
  #reportedGeneration = 0;

  constructor(ports: RunWorkflowPorts) {
    const { host, activeFile, launch, notify, statusChanged } = ports;
    this.#ports = ports;
    this.#configurations = new ConfigurationRuns({
      catalog: (root) => host.devRunConfigurations(root),
      // The host is not sent the workspace generation. It is kept back and compared once the
      // answer is there, since the window may have changed while the host was working.
      prepare: async ({ workspaceGeneration, ...request }) =>
        await this.#preparedIfCurrent(request.workspaceRoot, workspaceGeneration, await host.devRunPrepare(request)),
      discard: (runToken) => host.devRunDiscard(runToken),
      launch,
      current: (root, revision) => this.isCurrentWorkspace(root, revision),
      activeFile,
      changed: statusChanged,
      failed: (error) => notify(failureText(error), true),
    });
    // The controller's calls are led through the configuration runs instead of straight to the
    // host, so that the tasks around a configuration belong to the run.
    this.#controller = new RunController({
      prepare: (request) => this.#configurations.prepare(request),
      discard: (runToken) => this.#configurations.discard(runToken),
      launch: (prepared) => this.#configurations.launch(prepared),
    });
    this.#controller.onDidChange((snapshot) => this.#follow(snapshot));
  }

  connectTasks(port: TaskPort): void {
    this.#configurations.connect(port);
  }

  /**
   * Both parts are needed: a root that is still open under a newer generation does not count as
   * current.
   */
  isCurrentWorkspace(root: string, generation: number): boolean {
    return this.#ports.hasRoot(root) && this.#ports.workspaceGeneration() === generation;
  }

  /** Ends whatever ran before. */
  async runRequest(request: RunRequest): Promise<RunSnapshot> {
    await Promise.all([this.#configurations.cancelPre(), this.#configurations.stopCompound()]);
    // Set before the controller starts, because `#follow` reads it for each snapshot reported
    // during the run. Set later, a quick failure would be judged by the run before.
    this.#last = { root: request.workspaceRoot, revision: request.workspaceGeneration, request };
    return await this.#controller.run(request);
  }

  /** Ends whatever ran before. */
  async runCompound(request: CompoundRequest, definition: CompoundConfiguration): Promise<void> {
    // Set before the stop, unlike in `runRequest`: without a request `#follow` gives no notice, so
    // a single run that has to make way for the compound ends silently.
    this.#last = { root: request.workspaceRoot, revision: request.workspaceGeneration };
    await Promise.all([this.#controller.stop(), this.#configurations.cancelPre()]);
    await this.#configurations.startCompound(request, definition);
  }

  /** Of a compound the last member that can still be stopped, else its last. */
  snapshot(): RunSnapshot | undefined {
    if (!this.#last) return undefined;
    if (this.#last.request) return this.#controller.snapshot();
    const members = this.compoundSnapshots();
    // With "a" running and "b" exited this gives "a"; once both have exited it gives "b". A
    // compound without members gives undefined.
    return members.findLast(({ status }) => isUnderWay(status)) ?? members.at(-1);
  }

  compoundSnapshots(): RunSnapshot[] {
    return this.#configurations.compoundSnapshots();
  }

  async stop(): Promise<RunSnapshot> {
    const configurations = this.#configurations;
    // All three are stopped whatever kind was started last. The answer is the controller's
    // snapshot, also when it was a compound that ended.
    const [snapshot] = await Promise.all([
      this.#controller.stop(),
      configurations.cancelPre(),
      configurations.stopCompound(),
    ]);
    return snapshot;
  }

  /** Nothing when the folder of the last run is no longer open. */
  async rerun(): Promise<RunSnapshot | undefined> {
    if (!this.#last || !this.#ports.hasRoot(this.#last.root)) return undefined;
    const { root, request } = this.#last;
    // The generation may have grown since the last run while its folder stayed open. With the old
    // number the new run would count as outdated and be cancelled.
    const revision = this.#ports.workspaceGeneration();
    if (request) {
      await this.runRequest({ ...request, workspaceGeneration: revision });
    } else {
      // Renewed for the same reason: with the old revision the status section would vanish as soon
      // as the compound ends.
      this.#last = { root, revision };
      await this.#configurations.restartCompound(revision);
    }
    const snapshot = this.snapshot();
    // A run that failed is not revealed; one that exited or is under way is.
    if (snapshot?.status !== 'failed') this.reveal();
    return snapshot;
  }

  reveal(): boolean {
    if (!this.#last) return false;
    return this.#last.request ? this.#controller.reveal() : this.#configurations.revealCompound();
  }

  statusSections(): StatusBarSection[] {
    const snapshot = this.snapshot();
    if (!snapshot || snapshot.status === 'idle') return [];
    const canStop = isUnderWay(snapshot.status);
    // What is under way stays in the status bar even after the window has moved on, so that it can
    // still be stopped. An ended run is shown only while its folder is current.
    if (!canStop && !this.#isLastCurrent()) return [];
    const { runBackground } = this.#ports;
    const action = (): void =>
      canStop ? runBackground('stop run', () => this.stop()) : runBackground('rerun', () => this.rerun());
    const title = t(canStop ? 'run.stopHint' : 'run.rerunHint');
    return [{ id: 'developer-run-status', text: statusText(snapshot), title, action }];
  }

  async dispose(): Promise<void> {
    // Cleared first, so that the snapshots reported during the clean-up find no last run and give
    // no notice.
    this.#last = undefined;
    try {
      await Promise.all([this.#configurations.dispose(), this.#controller.dispose()]);
    } finally {
      // The status bar is refreshed even when a part of the clean-up fails, and that failure still
      // reaches the caller.
      this.#ports.statusChanged();
    }
  }

  #isLastCurrent(): boolean {
    return this.#last !== undefined && this.isCurrentWorkspace(this.#last.root, this.#last.revision);
  }

  /**
   * Called for each snapshot of the controller. The status bar follows them all, but a notice
   * needs a failure code and a run that is over.
   */
  #follow(snapshot: RunSnapshot): void {
    const { generation, status, failureCode } = snapshot;
    this.#ports.statusChanged();
    if (failureCode === undefined || isUnderWay(status) || generation === this.#reportedGeneration) return;
    // Marked before the next check, so an end that came while the folder was not current is not
    // told later either.
    this.#reportedGeneration = generation;
    if (!this.#last?.request || !this.#isLastCurrent()) return;
    // A cancelled run is told as a plain notice, other failures as errors.
    this.#ports.notify(runFailureMessage(snapshot), failureCode !== 'run_cancelled');
  }

  /**
   * Turns the host's answer into a preparation, or into a cancellation when the window moved on
   * while the host was working. A refusal that comes too late is hidden in the same way.
   */
  async #preparedIfCurrent(root: string, generation: number, answer: RunPrepareAnswer): Promise<RunPreparation> {
    const isCurrent = this.isCurrentWorkspace(root, generation);
    if (!answer.ok) return isCurrent ? answer : RUN_CANCELLED;
    const { label, runToken } = answer;
    // A label over the limit loses its beginning and keeps its end.
    if (isCurrent)
      return { ok: true, prepared: { label: label.slice(-MAX_RUN_LABEL_CHARS), runToken, workspaceRoot: root } };
    // The token will not be used now, so it is given back. If that fails, the run still counts as
    // cancelled and the failure is only recorded beside it, so the promise does not reject.
    return await this.#ports.host.devRunDiscard(runToken).then(
      () => RUN_CANCELLED,
      () => ({ ...RUN_CANCELLED, cleanupFailureCode: 'run_cleanup_failed' }),
    );
  }
}

function statusText({ status, label = '', exitCode, failureCode }: RunSnapshot): string {
  if (status === 'starting') return t('run.status.starting');
  if (status === 'running') return t('run.status.running', { label });
  // Tested before the exit code, because a cancelled run has the status "exited" and would
  // otherwise read as an ordinary end.
  if (failureCode === 'run_cancelled') return t('run.status.cancelled');
  return status === 'failed' ? t('run.status.failed') : t('run.status.exited', { code: String(exitCode ?? '—') });
}
