/*
 * Gives agents' workspaces to the plugin as leases and forwards the work on them to the host API
 * with the calling principal. Opening and reattaching go through one helper, which records the
 * lease among the plugin's refs and supplies the release that undoes it. The other calls take the
 * lease as an argument, and opening a terminal also goes through the shared launch path.
 */
import type { LeaseAnswer } from '#contracts/shared/ai-tasks/leases.ts';
import type { HeldLease } from '#contracts/shared/channels/agents/workspaces.ts';
import { adoptHostRef } from '../../../bridges/adopted-refs.ts';
import type { BrokerCall, BrokerHandlers } from '../../contract.ts';
import { launch } from '../terminals.ts';

/** Records the ref of a lease for the plugin's generation. A refusal passes as it is. */
async function adopted(
  { host, effect, api, principal }: BrokerCall,
  make: () => Promise<LeaseAnswer<HeldLease>>,
): Promise<LeaseAnswer<HeldLease>> {
  // A new object for each call, used only as a marker and compared by identity, so that another
  // error with the same message is not mistaken for a refusal.
  const refused = new Error('refused');
  let answer: LeaseAnswer<HeldLease> | undefined;
  // The adoption needs a bare ref, but the host answers with a result that may be a refusal. The
  // whole answer is therefore kept outside, and only its lease is returned.
  const makeRef = async () => {
    answer = await make();
    if (!answer.ok) throw refused;
    return answer.value.lease;
  };
  try {
    await adoptHostRef(host.refs, 'AgentWorkspaceLeaseRef', effect?.signal, makeRef, (lease) =>
      api.agentWorkspaceRelease(principal, lease),
    );
  } catch (error) {
    // Only the marker is swallowed. Other failures of the host or of the adoption still reach the
    // plugin as errors.
    if (error !== refused) throw error;
  }
  // On a refusal the answer was stored before the marker was thrown, so an answer with ok false is
  // returned whole. The assertion relies on adoptHostRef having run makeRef before it resolves.
  return answer!;
}

/** Agents' own copies of the project. The host looks at every ref, and at whose it is. */
export const agentWorkspaces: BrokerHandlers = {
  'agents.workspace.open': (call, [root, request]) =>
    adopted(call, () => call.api.agentWorkspaceOpen(call.principal, root, request as never)),
  'agents.workspace.reattach': (call, [identity]) =>
    adopted(call, () => call.api.agentWorkspaceReattach(call.principal, identity)),
  'agents.workspace.status': ({ api, principal }, args) => api.agentWorkspaceStatus(principal, ...args),
  'agents.workspace.readFile': ({ api, principal }, args) => api.agentWorkspaceReadFile(principal, ...args),
  'agents.workspace.writeFile': ({ api, principal }, [lease, { path, content }]) =>
    api.agentWorkspaceWriteFile(principal, lease, path, content),
  'agents.workspace.scan': ({ api, principal }, args) => api.agentWorkspaceScan(principal, ...args),
  'agents.workspace.preparedEdit': ({ api, principal }, args) => api.agentWorkspacePreparedEdit(principal, ...args),
  'agents.workspace.apply': ({ api, principal }, args) => api.agentWorkspaceApply(principal, ...args),
  'agents.workspace.resolveRecovery': ({ api, principal }, args) =>
    api.agentWorkspaceResolveRecovery(principal, ...args),
  'agents.workspace.discard': ({ api, principal }, args) => api.agentWorkspaceDiscard(principal, ...args),
  'agents.workspace.close': ({ api, principal }, args) => api.agentWorkspaceClose(principal, ...args),
  'agents.workspace.commit': ({ api, principal }, args) => api.agentWorkspaceCommit(principal, ...args),
  'agents.workspace.push': ({ api, principal }, args) => api.agentWorkspacePush(principal, ...args),
  'agents.workspace.reconcilePush': ({ api, principal }, args) => api.agentWorkspaceReconcilePush(principal, ...args),
  'agents.workspace.bindRuntime': ({ api, principal }, args) => api.agentWorkspaceBindRuntime(principal, ...args),
  'agents.workspace.openTerminal'(call, [lease, spec, options]) {
    const { api, principal } = call;
    // The run token is requested inside the callback, so the host is asked only when launch calls
    // it. historyMode and runToken follow the spread and therefore win over options of the same
    // name.
    return launch(call, '', [], async () => ({
      ...options,
      historyMode: 'off',
      runToken: await api.agentWorkspaceOpenTerminal(principal, lease, spec),
    }));
  },
};
