/*
 * Connects the channels for agents' automations to the host that keeps them, the relay and the
 * sessions. Each handler that has a principal first captures the calling page and takes the
 * project key from there, not from the plugin's arguments. Listing, enabling and disabling also
 * reconcile the declarations before they answer, while the other handlers work with what the host
 * or relay already holds.
 */
import { agentAutomationChannels } from '#contracts/shared/channels/agents/automations.ts';
import type { Call, ChannelRegistrar } from '#contracts/shared/channels/host.ts';
import type { PluginPrincipal } from '#contracts/shared/channels/principal.ts';
import type { AgentAutomationsComposition, CapturedAutomationCaller } from './automations-composition.ts';

/**
 * The rows come with a principal for the calling plugin; refuse is a channel of its own and has
 * none.
 */
const { forPrincipal: rows, refuse } = agentAutomationChannels.agentAutomations;

export function registerAgentAutomationsIpc(
  channels: ChannelRegistrar,
  { host, relay, sessions, personalDirectory, capture, review }: AgentAutomationsComposition['ipc'],
): void {
  const captured = ({ page }: Call, principal: PluginPrincipal): CapturedAutomationCaller => capture(page, principal);
  /** Documents may have changed a moment ago, before the watch has told. */
  const upToDate = async (call: Call, principal: PluginPrincipal) => {
    const caller = captured(call, principal);
    const { projectKey, root } = caller;
    const views = await host.reconcile(projectKey, root, personalDirectory);
    // The caller is checked again because the project may have changed during the reconciliation.
    caller.assertCurrent();
    return { caller, views: [...views] };
  };

  // The views are already a copy made by upToDate, so the host's own list is not handed out.
  channels.handle(rows.list, async (call, principal) => (await upToDate(call, principal)).views);
  channels.handle(rows.history, (call, principal) => [...host.history(captured(call, principal).projectKey)]);
  // The plugin sends the digest of the declaration that it showed. If it showed digest A and the
  // fresh view has B, the call throws before any review starts. A review that is turned down gives
  // null and enables nothing.
  channels.handle(rows.enable, async (call, principal, id, digest) => {
    const { caller, views } = await upToDate(call, principal);
    const view = views.find((each) => each.id === id);
    if (!view) throw new Error('automation_not_found');
    if (view.digest !== digest) throw new Error('automation_review_stale');
    return (await review(call.page, caller, view)) ? await host.enable(caller.projectKey, id, digest) : null;
  });
  // Nothing is looked up or reviewed here; the id goes straight to the host after the refresh.
  channels.handle(rows.disable, async (call, principal, id) => {
    const { caller } = await upToDate(call, principal);
    await host.disable(caller.projectKey, id);
  });
  channels.handle(rows.wakeups, (call, principal, taskId) => [
    ...host.wakeups.list(captured(call, principal).projectKey, taskId),
  ]);
  channels.handle(rows.scheduleWakeup, (call, principal, session, input) => {
    const { ownerId, projectKey } = captured(call, principal);
    // A session names its own owner and project, so both must agree with the calling window before
    // it is used.
    if (session.ownerId !== ownerId || session.projectKey !== projectKey) throw new Error('automation_session_stale');
    // The result is not used. The call stands before the scheduling so that, if it throws, no
    // wakeup is made.
    sessions.entry(session);
    return host.wakeups.schedule(projectKey, session.taskId, input, session);
  });
  channels.handle(rows.cancelWakeup, (call, principal, id) =>
    host.wakeups.cancel(captured(call, principal).projectKey, id),
  );
  // The caller's check is passed along, so that the relay can repeat it when it needs to. The
  // page, owner and project come from the capture, and only the ticket from the plugin.
  channels.handle(rows.claim, (call, principal, ticket) => {
    const { ownerId, projectKey, assertCurrent } = captured(call, principal);
    return relay.claim(call.page, ownerId, projectKey, ticket, assertCurrent);
  });
  channels.handle(rows.result, (call, principal, id, result) => {
    const { ownerId, projectKey } = captured(call, principal);
    relay.result(call.page, ownerId, projectKey, id, result);
  });
  channels.handle(rows.fail, (call, principal, id, code) => {
    const { ownerId, projectKey } = captured(call, principal);
    relay.fail(call.page, ownerId, projectKey, id, code);
  });
  // Without a principal there is no project to capture, so the relay gets only the page and what
  // was sent.
  channels.handle(refuse, ({ page }, id, code) => relay.refuse(page, id, code));
}
