/*
 * Passes requests to an agent, checks the shape of its reports, and carries out through the host
 * what a person picks from them. Proposals go through `propose`, which prepares them in the host,
 * and then `saveSelected`; explanations go through `whyFailed`, then `executeSelected` or
 * `reviewConfiguration`. Lists and reports are recognised by object identity, so callers must hand
 * back the very object they received, not a copy.
 */
import type { IdeRuntimeSource } from '#contracts/plugin-api/evidence/runtime-source.ts';
import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import { LAUNCH_FILE_RELATIVE_PATHS } from '#contracts/shared/developer/run-limits.ts';
import { TASKS_FILE_RELATIVE_PATH } from '#contracts/shared/developer/task-limits.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import {
  isRunFailureExplanation,
  isRunProposal,
  type RunProposal,
} from '#contracts/shared/intelligence/run-assistance.ts';
import { isRecord } from '#contracts/shared/records/members.ts';
import type { RunCommand, RunFailureReport } from '../../ui/intelligence/run-assistant-view.ts';
import type { IntelligencePorts } from './contract.ts';

export interface RunAssistantPorts extends Pick<IntelligencePorts, 'action'> {
  readonly host: Pick<
    HostApi,
    'ideRunManifests' | 'ideRunPrepareProposals' | 'ideRunSave' | 'devTasksPrepareAssistantCommand' | 'devTasksDiscard'
  >;
  readonly root: () => string | null;
  readonly launch: (prepared: { readonly label: string; readonly cwd: string; readonly runToken: string }) => unknown;
  /** Shows a new text for a file of the project as an edit to review. */
  readonly reviewText: (relative: string, text: string) => Promise<unknown>;
  readonly notify: (message: string, isError?: boolean) => void;
}

/**
 * The only paths that a configuration fix may name.
 */
const RUN_FILES: ReadonlySet<string> = new Set([...LAUNCH_FILE_RELATIVE_PATHS, TASKS_FILE_RELATIVE_PATH]);
/**
 * A longer explanation is cut to this many string units when it becomes a command's label.
 */
const MAX_LABEL = 128;

const EXPECTED_PROPOSALS = {
  proposals:
    'Array<{destination:"launch|tasks|compound",id:string,name:string,explanation:string,configuration:object,requiredFiles:string[],errors:string[]}>',
};

/** Has an agent propose how the project is run, and explain why a run failed. Nothing is written or run unasked. */
export class RunAssistant {
  readonly #ports: RunAssistantPorts;
  /**
   * One signal covers all agent requests, and once aborted it stays so: an instance can't be used
   * for new requests after `dispose`.
   */
  readonly #ended = new AbortController();
  /** What each explanation is about. */
  readonly #explained = new WeakMap<RunFailureReport, IdeRuntimeSource>();
  /** The build files that each list was made from. */
  readonly #digests = new WeakMap<readonly RunProposal[], string>();
  /** The newest list that the host keeps. It has one for each project. */
  #prepared: { readonly root: string; readonly list: readonly RunProposal[] } | null = null;

  constructor(ports: RunAssistantPorts) {
    this.#ports = ports;
  }

  async propose(): Promise<readonly RunProposal[]> {
    const { host, action } = this.#ports;
    // Read once and used to the end, so a project switch while the agent works can't mix the
    // manifests of one root with the preparation of another.
    const root = this.#root();
    const { manifests, digest } = await host.ideRunManifests(root);
    const payload = { manifests, expectedReport: EXPECTED_PROPOSALS };
    const report = await action('run.configure', payload, null, this.#ended.signal);
    const proposals = isRecord(report) ? report['proposals'] : report;
    // One malformed proposal rejects the whole report.
    if (!Array.isArray(proposals) || !proposals.every(isRunProposal)) throw new Error(t('ai.intelligence.badReport'));
    // Must come before `#prepare`, which looks the digest up by this array.
    this.#digests.set(proposals, digest);
    await this.#prepare(root, proposals);
    return proposals;
  }

  async whyFailed(source: IdeRuntimeSource): Promise<RunFailureReport> {
    const report = await this.#ports.action('run.explain-failure', source, null, this.#ended.signal);
    if (!isRunFailureExplanation(report)) throw new Error(t('ai.intelligence.badReport'));
    // `executeSelected` needs the source's origin later, and finds it by this report object.
    this.#explained.set(report, source);
    return report;
  }

  async saveSelected(ids: readonly string[], list: readonly RunProposal[]): Promise<void> {
    const root = this.#root();
    // The host saves by id from the list it keeps, and different lists can use the same ids. If
    // list A was prepared and then B, saving from A prepares A again first; a changed root does
    // the same. Without this, id "1" of A could save B's entry.
    if (list !== this.#prepared?.list || root !== this.#prepared.root) await this.#prepare(root, list);
    await this.#ports.host.ideRunSave(root, ids);
    this.#ports.notify(t('ai.intelligence.saved', { count: ids.length }));
  }

  /** The host asks the person before a shell runs the command. */
  async executeSelected(command: RunCommand, report: RunFailureReport): Promise<void> {
    const { host, launch } = this.#ports;
    const source = this.#explained.get(report);
    // A report that `whyFailed` of this instance didn't return has no origin, so its commands are
    // refused.
    if (!source) throw new Error(t('ai.intelligence.unavailable'));
    const answer = await host.devTasksPrepareAssistantCommand({
      root: this.#root(),
      label: command.explanation.slice(0, MAX_LABEL),
      command: command.command,
      cwd: command.cwd,
      shell: command.shell,
      origin: source.origin,
    });
    if (!answer.ok) throw new Error(t('ai.intelligence.commandRefused', { code: answer.failureCode }));
    try {
      // Awaited inside the `try`, so that a rejected launch is caught as well as one that throws
      // at once.
      await launch(answer);
    } catch (error) {
      // The prepared run won't be started, so its token is given back before the error goes on to
      // the caller.
      await host.devTasksDiscard(answer.runToken);
      throw error;
    }
  }

  async reviewConfiguration({ configurationFix: fix }: RunFailureReport): Promise<void> {
    // A fix that isn't a record gives two undefined members, which the check below rejects like
    // any other bad report.
    const { path, text } = isRecord(fix) ? fix : {};
    if (typeof path !== 'string' || typeof text !== 'string' || !RUN_FILES.has(path)) {
      throw new Error(t('ai.intelligence.badReport'));
    }
    // The text goes to the review port; this method writes no file itself.
    await this.#ports.reviewText(path, text);
  }

  dispose(): void {
    this.#ended.abort();
    this.#prepared = null;
  }

  async #prepare(root: string, list: readonly RunProposal[]): Promise<void> {
    // Forgotten before the host is asked, so that a refused or failed call doesn't leave the old
    // list counted as prepared. The next save then prepares again.
    this.#prepared = null;
    const answer = await this.#ports.host.ideRunPrepareProposals(root, this.#digests.get(list) ?? '', list);
    if (!answer.ok) {
      // A stale answer gets its own message; other refusals are reported as a bad report.
      throw new Error(t(answer.reason === 'stale' ? 'ai.intelligence.staleProposals' : 'ai.intelligence.badReport'));
    }
    this.#prepared = { root, list };
  }

  #root(): string {
    const root = this.#ports.root();
    if (root === null) throw new Error(t('ai.intelligence.routeUnavailable'));
    return root;
  }
}
