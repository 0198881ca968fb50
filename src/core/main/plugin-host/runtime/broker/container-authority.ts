/** What a window's open request is allowed, captured once: its package, its project, and the broker that serves it. */
import { pluginDeclaredCapabilities } from '#contracts/plugin-api/packages/capabilities.ts';
import { PLUGIN_CONTAINER_CODES } from '#contracts/plugin-api/workers/container.ts';
import { PLUGIN_WORKER_PROTOCOL_VERSION as protocol } from '#contracts/plugin-api/workers/limits.ts';
import type { PluginPrincipal } from '#contracts/shared/channels/principal.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import type { Clock } from '#core/shared/lifecycle/clock.ts';
import { PLUGIN_INVOCATION_SCOPE_REFUSALS as REFUSALS } from '#core/shared/plugin-api/activation/invocation-scope-lifecycle.ts';
import type { CapturedFrame } from '../../../workspace/contexts.ts';
import type { ContainerRuntimeSubject } from '../../packages/admission/verdicts/runtime-verdict.ts';
import type { PluginDataPlaneSession, PluginSessionBroker, PluginSessionLink } from './contract.ts';
import type { PluginDataPlane } from './data-plane.ts';
import { createPluginDenials } from './denials.ts';
import { PluginSessionAuthority } from './session-authority.ts';
import { PluginMainSessionBroker } from './session-broker.ts';

/**
 * `run` executes work for the captured project; `assertCurrent` throws once that capture no longer
 * stands.
 */
type Capture = Pick<CapturedFrame, 'run' | 'assertCurrent'>;

export interface PluginContainerAuthorityPorts {
  readonly clock: Clock;
  readonly dataPlane: PluginDataPlane;
  captureProject(page: Page): Capture;
  windowOwnerId(page: Page): string;
  /** Throws for a principal that the window holds no longer. */
  resolveIssuedPrincipal(page: Page, principal: PluginPrincipal): string;
  /** Whether the plugin may use this declared capability now. */
  allowsDeclared(pluginId: string, capability: string): boolean;
  /** A verified file of the plugin's present package; null when it has none of that name. */
  readPackageBytes(pluginId: string, path: string): Promise<Uint8Array | null>;
  /**
   * Called once for each captured authority, at the first check that fails. The second reason is
   * given only where the package check named one.
   */
  onFenced(reason: string, packageReason?: string): void;
  reportFailure(error: unknown): void;
}

export interface CapturedPluginContainerAuthority {
  /** Once false, false for good. */
  readonly isCurrent: () => boolean;
  /**
   * Null when the package has no such file. Throws when the authority ended before or during the
   * read, or when the bytes are not UTF-8.
   */
  readonly readSource: (artifact: string) => Promise<string | null>;
  readonly createBroker: (link: PluginSessionLink) => PluginSessionBroker;
}

/**
 * Throws on bytes that are not UTF-8, and leaves a byte order mark in the text. It can be shared
 * because each call decodes a whole file and carries nothing over.
 */
const decoder = new TextDecoder('utf-8', { fatal: true, ignoreBOM: true });

/**
 * The functions returned share one flag: a check that fails in any of them ends source reads and
 * the sessions' authority together.
 */
export function capturePluginContainerAuthority(
  page: Page,
  principal: PluginPrincipal,
  pluginId: string,
  subject: ContainerRuntimeSubject,
  ports: PluginContainerAuthorityPorts,
): CapturedPluginContainerAuthority {
  const capture = ports.captureProject(page);
  const owner = { pluginId, installationId: subject.installationId, ownerId: ports.windowOwnerId(page) };
  let fenced = false;

  // Gives null while all three checks hold. Each reason is set before the check it names, so a
  // check that throws is reported like one that answers no: if the principal can't be resolved,
  // the reason is `principal-revoked`.
  function fence(): [reason: string, packageReason?: string] | null {
    let reason = 'workspace-changed';
    let packageReason: string | undefined;
    try {
      capture.assertCurrent();
      reason = 'principal-revoked';
      if (ports.resolveIssuedPrincipal(page, principal) !== pluginId) return [reason];
      reason = 'package-changed';
      // The callback may name a more exact reason, which is passed on as the second entry.
      if (subject.isCurrent((given) => (packageReason = given))) return null;
    } catch {
      // What can't be checked doesn't stand.
    }
    return packageReason === undefined ? [reason] : [reason, packageReason];
  }

  // Nothing watches for changes here. The authority is found to have ended only when someone asks,
  // so work that depends on it must ask first.
  function isCurrent(): boolean {
    if (fenced) return false;
    // Whether a plugin is enabled depends on the project, and timers and ports run outside of any.
    const reasons = capture.run(fence);
    if (reasons) {
      // Set before the port is told, so a listener that asks again gets false and is not called a
      // second time.
      fenced = true;
      ports.onFenced(...reasons);
    }
    return !fenced;
  }

  function assertCurrent(): void {
    if (!isCurrent()) throw new Error(REFUSALS.generationFenced);
  }

  async function readSource(artifact: string): Promise<string | null> {
    assertCurrent();
    const bytes = await capture.run(() => ports.readPackageBytes(pluginId, artifact));
    // The package or project may have changed during the read, and bytes from before that must not
    // be handed out.
    assertCurrent();
    // An empty file is still an array, so it gives an empty text and not null.
    return bytes && decoder.decode(bytes);
  }

  // The authority, the data plane and the broker need one another, so they are joined by closures
  // that look each other up when called. Their order matters: the authority comes first, then the
  // session that uses it, the plane opened on that session, and last the broker that uses both.
  function createBroker(link: PluginSessionLink): PluginSessionBroker {
    const { sessionId, generation } = link;
    const { clock } = ports;
    const authority = new PluginSessionAuthority({
      ...owner,
      generation,
      clock,
      assertCurrent,
      // `broker` is assigned further down. This must not be called while the parts are still being
      // built, or it would throw.
      invocationClosed: (id) => broker.cancelInvocation(id),
    });
    const session: PluginDataPlaneSession = {
      ...owner,
      page,
      principal,
      subject,
      sessionId,
      generation,
      assertCurrent: () => authority.assertCurrent(),
      // Lets the plane run later work, such as a timer's, for the captured project.
      run: (effect) => capture.run(effect),
      actor: (effect, invocationId) => authority.authority(effect, invocationId),
      post(message, callbacks) {
        // Observed before it is sent, so the authority knows of the message by the time an answer
        // can arrive. A message without callbacks counts as not in the window.
        authority.observeHost(message, callbacks?.inWindow ?? false);
        link.post(message, callbacks);
      },
      retire(type, requestId) {
        // Both sides keep track of the request, so both must let go of it.
        authority.retireInvocation(type, requestId);
        link.retire(type, requestId);
      },
    };
    // Opened inside the project, because opening may depend on which one is current. The session
    // must be complete by now, but the broker doesn't exist yet.
    const plane = capture.run(() => ports.dataPlane.open(session));
    const tier = subject.product ? 'product' : 'standard';
    const capabilities = pluginDeclaredCapabilities(subject.manifest);
    // The port is wrapped in a function, so a permission can be asked for when it is needed and
    // isn't fixed at opening.
    const denials = createPluginDenials(tier, capabilities, (name) => ports.allowsDeclared(pluginId, name));
    const broker: PluginMainSessionBroker = new PluginMainSessionBroker({
      clock,
      tier,
      capabilities,
      responseGrant: link.grants.toWorker,
      bind: (method) => plane.bind(method),
      failureCode: (error) => plane.failureCode(error),
      // The lanes tell of both from their own events.
      onDeliveredResult: (value) => capture.run(() => plane.onDeliveredResult(value)),
      onUndeliveredResult: (value) => capture.run(() => plane.onUndeliveredResult(value)),
      authority: (effect, invocationId) => authority.authority(effect, invocationId),
      assertInvocation: (invocationId, method) => authority.assertInvocation(invocationId, method),
      // Null means that nothing is denied. Otherwise the text names the plugin and the capability
      // it lacks.
      denial(method) {
        const capability = denials.deniedFor(method);
        return capability === undefined ? null : t('ipcErrors.capabilityDenied', { plugin: pluginId, capability });
      },
      // Goes straight to the link. Unlike the session's `post`, it doesn't pass the authority's
      // `observeHost`.
      post: (message, callbacks) => link.post(message, callbacks),
      // A breach of the protocol is a failure of the link itself, while other failures are only
      // reported to the port.
      protocolFailure: (error) => link.fail(PLUGIN_CONTAINER_CODES.frameRefused, error.message),
      reportFailure: (error) => ports.reportFailure(error),
    });
    // One face for three parts: calls go to the broker, the tracking of messages to the authority,
    // and client messages to the plane.
    const joined: PluginSessionBroker = {
      get active() {
        // Work in either part counts: 2 in the broker and 1 in the plane make 3.
        return broker.active + plane.active;
      },
      get livenessDeadlineAt() {
        return broker.livenessDeadlineAt;
      },
      accept(message) {
        // A detach that comes too late is answered here with a closed scope and counts as
        // accepted. The broker never sees it.
        if (!authority.isLateDetach(message)) return broker.accept(message);
        const { requestId } = message;
        link.post({ protocol, type: 'broker-result', requestId, ok: false, error: REFUSALS.scopeClosed });
        return true;
      },
      withholds: ({ type }) => denials.withholdsEvent(type),
      cancel: (requestId) => broker.cancel(requestId),
      // The plane must start only after `init` is on its way. A microtask runs once the present
      // synchronous code has finished, which includes the sending.
      observeHost(message) {
        authority.observeHost(message);
        // It is sent right after it was observed.
        if (message.type === 'init') queueMicrotask(() => plane.initialized());
      },
      observeClient: (message) => authority.observeClient(message),
      forWindow: (message) => authority.forWindow(message),
      acceptClient: (message) => plane.acceptClient(message),
      retireInvocation: (type, requestId) => authority.retireInvocation(type, requestId),
      trace: () => plane.trace(),
      // The broker goes first because its callbacks use the other two. The plane goes last, and
      // its result is what the caller gets.
      dispose() {
        broker.dispose();
        authority.dispose();
        return plane.dispose();
      },
    };
    return bindPluginContainerWorkspace(joined, capture);
  }

  return { isCurrent, readSource, createBroker };
}

/** The same broker, with every entry running for the project in which its session was opened. */
export function bindPluginContainerWorkspace(
  broker: PluginSessionBroker,
  capture?: Pick<Capture, 'run'> | null,
): PluginSessionBroker {
  // Without a capture there is no project to enter, and the broker is returned as it is.
  if (!capture) return broker;
  return {
    // A getter, because a copied value would stay at what it was when the broker was wrapped.
    get active() {
      return capture.run(() => broker.active);
    },
    get livenessDeadlineAt() {
      return capture.run(() => broker.livenessDeadlineAt);
    },
    // The entries are wrapped one by one. One that is added to the broker needs its own line here,
    // or it would not run for the project.
    accept: (message) => capture.run(() => broker.accept(message)),
    withholds: (message) => capture.run(() => broker.withholds(message)),
    cancel: (requestId) => capture.run(() => broker.cancel(requestId)),
    dispose: () => capture.run(() => broker.dispose()),
    observeHost: (message) => capture.run(() => broker.observeHost(message)),
    observeClient: (message) => capture.run(() => broker.observeClient(message)),
    forWindow: (message) => capture.run(() => broker.forWindow(message)),
    acceptClient: (message) => capture.run(() => broker.acceptClient(message)),
    retireInvocation: (type, requestId) => capture.run(() => broker.retireInvocation(type, requestId)),
    trace: () => capture.run(() => broker.trace()),
  };
}
