import { portOf, type BrokerHandlers } from '../contract.ts';

/** The task ledger of the plugin that runs agents, in pieces. */
export const agentLedger: BrokerHandlers = {
  'agents.ledger.read': (call, [knownDigest]) => portOf(call, 'agentLedger').read(knownDigest),
  'agents.ledger.readNext': (call, [cursor]) => portOf(call, 'agentLedger').readNext(cursor),
  'agents.ledger.publishPatch': (call, [expected, patch]) => portOf(call, 'agentLedger').publishPatch(expected, patch),
  'agents.ledger.publishStart': (call, [expected]) => portOf(call, 'agentLedger').publishStart(expected),
  'agents.ledger.publishAppend': (call, [id, chunk]) => portOf(call, 'agentLedger').publishAppend(id, chunk),
  'agents.ledger.publishCommit': (call, [id, chunk]) => portOf(call, 'agentLedger').publishCommit(id, chunk),
  'agents.ledger.publishAbort': (call, [id]) => portOf(call, 'agentLedger').publishAbort(id),
  'agents.ledger.watch': (call, [isWanted]) => portOf(call, 'agentLedger').watch(isWanted),
};
