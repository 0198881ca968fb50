/*
 * Opens one session between a container's loader and a window, with this side in the middle. The
 * source is checked and published, then a router joins the lanes of both sides, and the loader
 * gets its ends with the open message. Only after the loader has answered and the placement still
 * holds does the window get its ends, together with a control port. What has to be undone goes on
 * the session's cleanups along the way, so a throw leaves a list that ending the session can work
 * through.
 */
import { isPluginContainerControlFromWorkbench } from '#contracts/plugin-api/workers/container-messages.ts';
import { PLUGIN_CONTAINER_LATE } from '#contracts/plugin-api/workers/container.ts';
import type { Port } from '#contracts/shared/shell/index.ts';
import { PluginMainLanePort } from '../../broker/main-lane-port.ts';
import { PluginMainSessionRouter } from '../../broker/router.ts';
import type { PluginContainerSession, PluginContainerSupervisorPorts } from './contract.ts';
import type { PluginContainerDomains } from './domains.ts';
import { acceptContainerIdleAck } from './idle-release.ts';
import { PLUGIN_CONTAINER_READY_TIMEOUT_MS, PLUGIN_CONTAINER_REASON_WAIT_MS } from './limits.ts';
import { assertPluginContainerPlacementCurrent, OpenRefusal, withContainerOpenTimeout } from './refusal.ts';
import { sealPluginSource } from './sources.ts';

/**
 * Opens a reserved session in its ready container, and hands the window its ports. When it throws the window has got
 * nothing, and ending the session releases the rest.
 */
export async function openPluginContainerSession(
  session: PluginContainerSession,
  source: string,
  domains: PluginContainerDomains,
  ports: PluginContainerSupervisorPorts,
): Promise<void> {
  const { sessionId, pluginId, request, domain, laneReservation: reservation, cleanups } = session;
  const { claim: generation, builtinStd, features, workbench } = request;
  const { clock, runtimeBudget, readyTimeoutMs = PLUGIN_CONTAINER_READY_TIMEOUT_MS } = ports;
  const sealed = sealPluginSource(source, builtinStd);
  cleanups.push(domain.process.publishSession({ sessionId, generation, source, features, builtinStd }));

  const end = (): void => domains.end(session);
  const containerLost = (): void => {
    // Nothing more may be posted, but the reason for the window is still on its way.
    domains.retirements.trackWork(session.router?.close());
    // A more exact reason may end the session within the wait. This vague one is for when none
    // does.
    const stop = (): void => domains.stop(session, 'it closed its lanes');
    cleanups.push(clock.after(PLUGIN_CONTAINER_REASON_WAIT_MS, stop, { background: true }));
  };
  /** The ends that nobody has been given yet. */
  const [forLoader, forWindow]: [Port[], Port[]] = [[], []];
  // The arrays are read when the cleanup runs, not now, so it closes just the ends that are still
  // there at that time.
  cleanups.push(() => [...forLoader, ...forWindow].forEach((port) => port.close()));
  const connect = (far: Port[]): Port => {
    const [near, other] = ports.channel();
    far.push(other);
    return near;
  };
  const lane = (far: Port[], onGone: () => void): PluginMainLanePort => {
    const port = new PluginMainLanePort(connect(far), onGone);
    cleanups.push(() => port.close());
    return port;
  };
  session.router = new PluginMainSessionRouter({
    sessionId,
    generation,
    clock,
    reservation,
    runtimeBudget,
    container: { data: lane(forLoader, containerLost), control: lane(forLoader, containerLost) },
    window: { data: lane(forWindow, end), control: lane(forWindow, end) },
    createBroker: (link) => request.createBroker(link),
    fail: (code, text) => domains.stop(session, text, code),
    terminate: end,
    liveness: (code, deadlineAt) => ports.sessionLiveness?.(sessionId, code, deadlineAt),
  });
  session.router.start();

  // Set before the message is posted, so that the loader's answer finds it in place.
  const opened = new Promise<boolean>((resolve) => (session.opened = resolve));
  const extras = { ...(builtinStd && { builtinStd }), ...(features.ids.length > 0 && { features: [...features.ids] }) };
  const { grants } = reservation;
  domain.process.post({ type: 'session-open', sessionId, pluginId, generation, grants, ...sealed, ...extras }, [
    ...forLoader,
  ]);
  // Emptied only after the post succeeded: these ends belong to the container now, and if the post
  // throws the cleanup still closes them.
  forLoader.length = 0;
  const late = (): OpenRefusal => new OpenRefusal('unavailable', PLUGIN_CONTAINER_LATE.session);
  await withContainerOpenTimeout(clock, readyTimeoutMs, opened, late);
  // The session may have ended and the placement lapsed during the wait, so both are checked
  // before the window gets anything.
  if (session.ended) throw new OpenRefusal('gone', session.terminalReason ?? 'the container is gone');
  assertPluginContainerPlacementCurrent(request.placement, workbench);

  // Comes after the two lane ends, so the window receives data, control and then this port.
  const control = connect(forWindow);
  Object.assign(session, { control, opened: null, opening: false });
  control.onMessage((message, along) => {
    // Ports sent along with a control message have no use here and would otherwise stay open.
    for (const stray of along) stray.close();
    if (!isPluginContainerControlFromWorkbench(message)) return;
    if (message.type === 'close') end();
    else acceptContainerIdleAck(session, message);
  });
  control.onClose(end);
  control.start();
  workbench.deliver({ claim: generation, sessionId }, [...forWindow]);
  forWindow.length = 0;
}
