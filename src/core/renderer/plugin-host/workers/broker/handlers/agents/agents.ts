/*
 * Connects the calls of the plugin that runs agents, and of plugins that work with agents' tasks,
 * to the ports 'agents', 'agentContent' and 'agentTasks'. Most entries only unpack arguments, and
 * an omitted input or request becomes null. Invocations also carry the terminal work claim of the
 * current invocation. Entries that put a question to the person first check that the invocation
 * may wait, then ask through the host. Creating a task hands the port a callback that spends the
 * action slot, so the port decides when it is spent.
 */
import { adoptHostRef } from '../../../bridges/adopted-refs.ts';
import { askThroughHost, portOf, spendActionSlot, type BrokerHandlers } from '../../contract.ts';

/** What the plugin that runs agents does with the contributions of others, and with what its tasks carry. */
export const agentOrchestration: BrokerHandlers = {
  'agents.invoke': (call, [canonicalId, operation, input = null, requestId]) =>
    portOf(call, 'agents').invoke(
      canonicalId,
      operation,
      input,
      requestId,
      call.host.scopes.terminalWorkClaim(call.invocation),
    ),
  'agents.project': (call, [requirementId]) => portOf(call, 'agents').project(requirementId),
  'agents.admit': (call, args) => portOf(call, 'agents').admit(...args),
  'agents.attempt': (call, [admission]) => portOf(call, 'agents').attempt(admission),
  'agents.invokeDependency': (call, [leaseId, canonicalId, operation, input = null]) =>
    portOf(call, 'agents').invokeDependency(
      leaseId,
      canonicalId,
      operation,
      input,
      call.host.scopes.terminalWorkClaim(call.invocation),
    ),
  'agents.releaseLease': (call, [leaseId]) => portOf(call, 'agents').releaseLease(leaseId),
  'agents.chooseProviders'(call, [requirementId]) {
    const agents = portOf(call, 'agents');
    // Must come before the question: if this check throws, no picker is asked for.
    call.host.scopes.assertInteractionWait(call.invocation);
    // The port's work is passed as a callback, so it is askThroughHost that starts it, under the
    // 'picker' kind.
    return askThroughHost(call, 'picker', async () => agents.chooseProviders(requirementId));
  },

  'agents.content.stage': (call, args) => portOf(call, 'agentContent').stage(...args),
  'agents.content.open'(call, args) {
    const { host, api, principal, effect } = call;
    const content = portOf(call, 'agentContent');
    // The open is handed over as a callback, together with the call's abort signal and a way to
    // close the resource again. Calling content.open directly would leave the new resource without
    // a record in the plugin's refs.
    return adoptHostRef(
      host.refs,
      'ResourceRef',
      effect?.signal,
      () => content.open(...args),
      (resource) => api.closeResource(resource, principal),
    );
  },
  'agents.content.release': (call, args) => portOf(call, 'agentContent').release(...args),
};

/** Agents' tasks, as any plugin may work with them that declares it and that the person allows. */
export const agentTasks: BrokerHandlers = {
  'agents.tasks.execute': (call, [operation, request = null]) => portOf(call, 'agentTasks').execute(operation, request),
  'agents.tasks.create': (call, [admission, intent, options]) =>
    portOf(call, 'agentTasks').create(admission, intent, options, () =>
      spendActionSlot(call.host, 'agent-task-create', call.invocation),
    ),
  'agents.tasks.getCreated': (call, [key]) => portOf(call, 'agentTasks').getCreated(key),
  'agents.tasks.getContextMutation': (call, args) => portOf(call, 'agentTasks').getContextMutation(...args),
  'agents.tasks.list': (call, [filter]) => portOf(call, 'agentTasks').list(filter),
  'agents.tasks.watch': (call, [isWanted]) => portOf(call, 'agentTasks').watch(isWanted),
  'agents.tasks.open': (call, [task]) => portOf(call, 'agentTasks').open(task),
  'agents.tasks.openAssociated': (call, [request]) => portOf(call, 'agentTasks').openAssociation(request),
  'agents.tasks.attachContext': (call, args) => portOf(call, 'agentTasks').attachContext(...args),
  'agents.tasks.command': (call, args) => portOf(call, 'agentTasks').command(...args),
  'agents.tasks.reviewAccess'(call) {
    const tasks = portOf(call, 'agentTasks');
    // As with the choice of providers, a throw here ends the call before any dialog.
    call.host.scopes.assertInteractionWait(call.invocation);
    return askThroughHost(call, 'dialog', async () => tasks.reviewAccess());
  },
  'agents.tasks.share'(call, [key, intent]) {
    const tasks = portOf(call, 'agentTasks');
    call.host.scopes.assertInteractionWait(call.invocation);
    // Key and intent go to the port only inside the callback, so nothing is shared before
    // askThroughHost runs it.
    return askThroughHost(call, 'dialog', async () => tasks.share(key, intent));
  },
  'agents.tasks.admitAttempt': (call, [request]) => portOf(call, 'agentTasks').admitAttempt(request),
  'agents.tasks.redeemStart': (call, [grant]) => portOf(call, 'agentTasks').redeemStart(grant),
  'agents.tasks.releaseAttempt': (call, [admission]) => portOf(call, 'agentTasks').releaseAttempt(admission),
  'agents.tasks.meter': (call, args) => portOf(call, 'agentTasks').meter(...args),
};
