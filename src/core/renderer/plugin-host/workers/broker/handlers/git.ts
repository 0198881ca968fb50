/*
 * Serves git commands through the 'repository' port, and file statuses through a projection kept
 * for each broker host. Both status calls of a host share that projection, and lists that are left
 * out count as empty.
 */
import { createWorkerGitStatusProjection } from '../../bridges/git-status.ts';
import type { PluginBrokerHost } from '../broker-host.ts';
import { portOf, type BrokerCall, type BrokerHandlers } from '../contract.ts';

type Projection = ReturnType<typeof createWorkerGitStatusProjection>;

/**
 * Weak keys, so that an entry here doesn't keep its host alive.
 */
const projections = new WeakMap<PluginBrokerHost, Projection>();

function projectionOf({ host, principal }: BrokerCall): Projection {
  // The first call of a host fixes the principal of its projection; later calls reuse it without
  // looking at theirs.
  const projection = projections.get(host) ?? createWorkerGitStatusProjection(host, principal);
  projections.set(host, projection);
  return projection;
}

export const git: BrokerHandlers = {
  'git.run': (call, args) => portOf(call, 'repository').run(...args),
  'git.cancel': (call, [requestId]) => portOf(call, 'repository').cancel(requestId),
  'git.remoteUrl': (call, args) => portOf(call, 'repository').remoteUrl(...args),
  'ui.setGitStatus': (call, [{ modified = [], added = [] }]) => projectionOf(call).replace({ modified, added }),
  'ui.setGitStatusIn': (call, args) => projectionOf(call).receive(args, call.effect),
};
