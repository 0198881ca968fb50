import type { Page } from '#contracts/shared/shell/index.ts';
import type { FailureInput } from '#core/shared/diagnostics/diagnostic-event.ts';
import { isThenable } from '#core/shared/lifecycle/thenable.ts';
import type { PageRoom } from '../windows/page-room.ts';
import { abortRoomWork } from '../windows/page-rooms.ts';

export interface WindowOwner {
  readonly page: Page;
  /** The page's `windowOwnerId`. */
  readonly ownerId: string;
}

export interface ReleasedWindow extends WindowOwner {
  /** The life of the page that ended: the `lifecycleId` of its room. */
  readonly lifecycleId: string;
}

export interface WindowPlugin extends WindowOwner {
  readonly pluginId: string;
}

export interface RevokedPlugin extends WindowPlugin {
  readonly reason: string;
}

export interface RevokedInstallation extends RevokedPlugin {
  readonly installationId: string;
}

/** It may answer a promise, for which no later step waits. It may run twice, and the second time finds nothing. */
type Step<Subject> = (subject: Subject) => unknown;

/** What ends when one life of a page does, in the order in which it runs. */
export interface ReleaseSteps {
  readonly agentSessions: Step<ReleasedWindow>;
  readonly workspaceContext: Step<ReleasedWindow>;
  readonly projectSettingsWatch: Step<ReleasedWindow>;
  readonly containerSessions: Step<ReleasedWindow>;
  /** Answers the ids of the plugins that had one. */
  readonly principals: (window: ReleasedWindow) => readonly string[];
  readonly hostServiceCalls: Step<WindowPlugin>;
  readonly protectedDocumentsOfLifecycle: Step<ReleasedWindow>;
  /** Only when the page is destroyed. */
  readonly protectedDocuments: Step<ReleasedWindow>;
  readonly pluginRoots: Step<ReleasedWindow>;
  readonly resourceTextIndexes: Step<ReleasedWindow>;
  readonly nativeProcesses: Step<ReleasedWindow>;
  readonly nativeTerminalLaunches: Step<ReleasedWindow>;
  readonly textStreams: Step<ReleasedWindow>;
  readonly packageLeases: Step<ReleasedWindow>;
  readonly resources: Step<ReleasedWindow>;
  readonly agentTaskContent: Step<ReleasedWindow>;
  readonly targets: Step<ReleasedWindow>;
  readonly pluginSecrets: Step<ReleasedWindow>;
  readonly managedRuntime: Step<ReleasedWindow>;
  readonly machineGateway: Step<ReleasedWindow>;
}

/** What ends when a plugin is disabled or retired in a window, in the order in which it runs. */
export interface RevokeSteps {
  readonly agentSessions: Step<RevokedPlugin>;
  readonly containerSessions: Step<RevokedPlugin>;
  readonly resourceTextIndexes: Step<RevokedInstallation>;
  readonly nativeProcesses: Step<RevokedInstallation>;
  readonly textStreams: Step<RevokedInstallation>;
  readonly packageLeases: Step<RevokedInstallation>;
  readonly resources: Step<RevokedInstallation>;
  readonly pluginRoots: Step<RevokedInstallation>;
  readonly targets: Step<RevokedPlugin>;
  readonly pluginSecrets: Step<RevokedPlugin>;
  readonly managedRuntime: Step<RevokedPlugin>;
  /** Only when the plugin is the gateway's consumer. */
  readonly machineGateway: Step<RevokedPlugin>;
  /** Only while the window has its room, whose streams, requests and jobs of the plugin end right after. */
  readonly fileStreams: Step<RevokedPlugin>;
  readonly hostServiceCalls: Step<RevokedPlugin>;
  readonly terminals: Step<RevokedPlugin>;
  readonly serviceProcesses: Step<RevokedPlugin>;
  /** Records "plugin_principal_revoked" when one was live. */
  readonly principal: Step<RevokedPlugin>;
}

interface ProcedurePorts<Steps> {
  /** What each feature has for the steps; several may share one. */
  readonly steps: readonly Partial<Steps>[];
  readonly windowOwnerId: (page: Page) => string;
  readonly reportFailure: (failure: FailureInput) => void;
}

export type ReleasePorts = ProcedurePorts<ReleaseSteps>;

export interface RevokePorts extends ProcedurePorts<RevokeSteps> {
  readonly resourcesOf: (page: Page) => PageRoom | undefined;
  readonly installationIdOf: (pluginId: string) => string | null;
  readonly isGatewayConsumer: (pluginId: string) => boolean;
}

/** How a step's failure is reported; null where it is of no interest. */
type Report = Omit<FailureInput, 'error'> | null;

const agentSessionReport = (operationId: string, message: string): Report => ({
  ownerId: 'main:agent-sessions',
  operationId,
  code: 'agent_session_cleanup_failed',
  message,
});

/** Runs steps one after another within one turn. None that fails, at once or later, keeps another from running. */
class Procedure<Steps extends Record<keyof Steps, Step<never>>> {
  readonly #ports: ProcedurePorts<Steps>;
  readonly #failure: Pick<FailureInput, 'operationId' | 'code'>;
  readonly #running: PromiseLike<unknown>[] = [];

  constructor(ports: ProcedurePorts<Steps>, failure: Pick<FailureInput, 'operationId' | 'code'>) {
    this.#ports = ports;
    this.#failure = failure;
  }

  /** The answers of those who did not throw. */
  step<Name extends keyof Steps & string>(
    name: Name,
    subject: Parameters<Steps[Name]>[0],
    report?: Report,
  ): ReturnType<Steps[Name]>[] {
    return this.#ports.steps.flatMap((steps) => {
      const step = steps[name] as Step<unknown> | undefined;
      return step ? this.attempt(name, () => step(subject) as ReturnType<Steps[Name]>, report) : [];
    });
  }

  attempt<Answer>(name: string, work: () => Answer, report: Report = this.#reportOf(name)): Answer[] {
    const failed = (error: unknown): void => {
      if (report) this.#ports.reportFailure({ ...report, error });
    };
    try {
      const answer = work();
      if (isThenable(answer)) this.#running.push(answer.then(undefined, failed));
      return [answer];
    } catch (error) {
      failed(error);
      return [];
    }
  }

  async settled(): Promise<void> {
    await Promise.all(this.#running);
  }

  #reportOf(name: string): Report {
    return { ownerId: 'main:application', ...this.#failure, message: `The clean-up step ${name} failed` };
  }
}

const FORGOTTEN_WITH_WINDOW = [
  'pluginRoots',
  'resourceTextIndexes',
  'nativeProcesses',
  'nativeTerminalLaunches',
  'textStreams',
  'packageLeases',
  'resources',
  'agentTaskContent',
  'targets',
  'pluginSecrets',
] as const;

const FORGOTTEN_WITH_INSTALLATION = [
  'resourceTextIndexes',
  'nativeProcesses',
  'textStreams',
  'packageLeases',
  'resources',
  'pluginRoots',
] as const;

/** Ends what one life of a page left in the host. Every step has run when it returns; the promise never rejects. */
export function releaseOwnerResources(ports: ReleasePorts, page: Page, lifecycleId: string): Promise<void> {
  const release = new Procedure(ports, { operationId: 'window.resources.release', code: 'window_release_failed' });
  const window = { page, ownerId: ports.windowOwnerId(page), lifecycleId };
  release.step(
    'agentSessions',
    window,
    agentSessionReport('session.window-lost', 'Agent session window cleanup failed'),
  );
  release.step('workspaceContext', window);
  release.step('projectSettingsWatch', window);
  release.step('containerSessions', window);
  for (const pluginId of release.step('principals', window).flat()) {
    release.step('hostServiceCalls', { page, ownerId: window.ownerId, pluginId });
  }
  release.step('protectedDocumentsOfLifecycle', window);
  if (page.destroyed) release.step('protectedDocuments', window);
  for (const name of FORGOTTEN_WITH_WINDOW) release.step(name, window);
  release.step('managedRuntime', window, null);
  release.step('machineGateway', window, null);
  return release.settled();
}

/** Ends what one plugin has in one window. Every step has run when it returns; the promise never rejects. */
export function revokePluginResources(ports: RevokePorts, page: Page, pluginId: string, reason: string): Promise<void> {
  const revoke = new Procedure<RevokeSteps>(ports, {
    operationId: 'plugin.resources.revoke',
    code: 'plugin_revoke_failed',
  });
  const plugin = { page, ownerId: ports.windowOwnerId(page), pluginId, reason };
  revoke.step(
    'agentSessions',
    plugin,
    agentSessionReport('session.plugin-disabled', 'Agent session plugin cleanup failed'),
  );
  revoke.step('containerSessions', plugin);
  const [installationId] = revoke.attempt('installation', () => ports.installationIdOf(pluginId));
  if (installationId != null) {
    for (const name of FORGOTTEN_WITH_INSTALLATION) revoke.step(name, { ...plugin, installationId });
  }
  revoke.step('targets', plugin);
  revoke.step('pluginSecrets', plugin);
  revoke.step('managedRuntime', plugin, null);
  const [isConsumer] = revoke.attempt('gatewayConsumer', () => ports.isGatewayConsumer(pluginId));
  if (isConsumer) revoke.step('machineGateway', plugin, null);
  const room = ports.resourcesOf(page);
  if (room && !room.disposed) {
    revoke.step('fileStreams', plugin);
    abortRoomWork(room, (owner) => owner === pluginId);
  }
  revoke.step('hostServiceCalls', plugin);
  revoke.step('terminals', plugin);
  revoke.step('serviceProcesses', plugin);
  revoke.step('principal', plugin);
  return revoke.settled();
}
