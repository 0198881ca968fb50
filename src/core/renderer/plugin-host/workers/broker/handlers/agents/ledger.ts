import { portOf, type BrokerHandlers } from '../../contract.ts';

/** The task ledger of the plugin that runs agents, in pieces. */
export const agentLedger: BrokerHandlers = {
  'agents.ledger.read': (call, [knownDigest]) => portOf(call, 'agentLedger').ledgerRead(knownDigest),
  'agents.ledger.readNext': (call, [cursor]) => portOf(call, 'agentLedger').ledgerReadNext(cursor),
  'agents.ledger.publishPatch': (call, [expected, patch]) =>
    portOf(call, 'agentLedger').ledgerPublishPatch(expected, patch),
  'agents.ledger.publishStart': (call, [expected]) => portOf(call, 'agentLedger').ledgerPublishStart(expected),
  'agents.ledger.publishAppend': (call, [id, chunk]) => portOf(call, 'agentLedger').ledgerPublishAppend(id, chunk),
  'agents.ledger.publishCommit': (call, [id, chunk]) => portOf(call, 'agentLedger').ledgerPublishCommit(id, chunk),
  'agents.ledger.publishAbort': (call, [id]) => portOf(call, 'agentLedger').ledgerPublishAbort(id),
  'agents.ledger.watch': (call, [isWanted]) => portOf(call, 'agentLedger').ledgerWatch(isWanted),
};
