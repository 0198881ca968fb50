/*
 * Connects each opened profile to an assistant that can read and save a baseline, read git changes
 * and launch tasks. The callback given to `connectAssistant` first asks the host for the profile's
 * metadata, then builds the fact and the assistant, and returns the fact with a function that
 * renders both. The root, revision and abort signal of the opened profile are shared by these
 * closures and tie the assistant to that one view.
 */
import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import type { PerformanceProfileFact } from '#contracts/shared/developer/profiling/evidence.ts';
import { performanceProfileFact } from '#core/shared/developer/insights/profile-presentation.ts';
import type { AssistantTasks } from '../../model/assistants/contract.ts';
import { IdePerformanceAssistant } from '../../ui/assistants/performance/performance-assistant.ts';
import { renderProfileAssistant } from '../../ui/assistants/performance/profile-assistant-view.ts';
import type { ProfileAssistants } from '../developer/insights/profile-assistants.ts';

export interface PerformanceFoundationPorts {
  readonly profiles: Pick<ProfileAssistants, 'connectAssistant'>;
  readonly host: Pick<
    HostApi,
    'devProfileMetadata' | 'devProfileBaselineRead' | 'devProfileBaselineSave' | 'devProfileGitChanges'
  >;
  readonly tasks: AssistantTasks;
  /** The host's measurement of what a task prepared. */
  benchmark(taskId: string): Promise<unknown>;
  review(taskId: string): Promise<unknown>;
  /** Ends the assistant with the window. */
  own(assistant: IdePerformanceAssistant): void;
  notify(message: string): void;
}

type Answer = { readonly ok: boolean; readonly reason?: string };

/**
 * Turns a host answer that isn't `ok` into an exception with its reason, so callers can read the
 * fields of a successful answer directly.
 */
async function accepted<Given extends Answer>(answer: Promise<Given>): Promise<Extract<Given, { readonly ok: true }>> {
  const given = await answer;
  if (!given.ok) throw new Error(given.reason);
  return given as Extract<Given, { readonly ok: true }>;
}

/** Gives each profile that is opened an assistant of its own. */
export function connectPerformanceAssistantFoundation(ports: PerformanceFoundationPorts): void {
  const { host, tasks } = ports;
  ports.profiles.connectAssistant(async (view, profile, { root, revision, signal }) => {
    const request = { workspaceRoot: root, artifactRevision: revision };
    const metadata = await host.devProfileMetadata(request);
    // A file that was not recorded here belongs to no configuration, and so has no baseline.
    if (!metadata.ok || signal.aborted) return null;
    const { configurationId, gitRevision } = metadata;
    const origin = { projectId: root, artifactRevision: revision, configurationId, gitRevision };
    // Only sampled profiles are summed up by function. Another kind gets a fact with the same
    // origin but a total of 0 and no functions.
    const fact: PerformanceProfileFact =
      profile.kind === 'samples'
        ? performanceProfileFact(profile, origin)
        : { schemaVersion: 1, ...origin, unit: 'bytes', total: 0, functions: [], truncated: false };
    const assistant = new IdePerformanceAssistant({
      supported: (command) => tasks.supported(command),
      // An answer counts only while the view is open and for this very root and revision, so a
      // late one for another profile is turned down.
      current: (asked) => !signal.aborted && asked.artifactRevision === revision && asked.projectId === root,
      baseline: async () => (await accepted(host.devProfileBaselineRead(request))).baseline,
      saveBaseline: () => accepted(host.devProfileBaselineSave(request)),
      gitChanges: async () => (await accepted(host.devProfileGitChanges(request))).changes,
      launch: (command, source, instruction) =>
        tasks.launch(command, { origin: source.origin, sources: [source], instruction }),
      optimize: (taskId) => ports.benchmark(taskId),
      review: (taskId) => ports.review(taskId),
      changed: () => view.refreshAssistant(),
    });
    ports.own(assistant);
    // Nothing is awaited between the abort check above and this line, so an abort can't fall
    // unheard between them. A failed disposal is ignored, since the view is already going away.
    signal.addEventListener('abort', () => void assistant.dispose().catch(() => undefined), { once: true });
    return {
      fact,
      render: (aside, background, heaps) =>
        renderProfileAssistant(aside, assistant, fact, background, heaps, (text) => ports.notify(text)),
    };
  });
}
