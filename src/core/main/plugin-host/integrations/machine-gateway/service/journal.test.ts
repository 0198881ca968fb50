/*
 * Checks with two journals over one shared record and a clock set by hand that publishing the peer
 * token also renews the lease.
 */
import { expect, test } from 'vitest';
import { createGatewayToken } from '../credentials/token-record.ts';
import { MachineGatewayJournal } from './journal.ts';

test('an owner whose start took longer than its lease is known to the others once it runs', async () => {
  const records = new Map<string, string>();
  let now = 0;
  const journalOf = (instanceId: string) =>
    new MachineGatewayJournal({
      store: {
        read: (key) => records.get(key) ?? null,
        change: (key, decide) => void records.set(key, decide(records.get(key) ?? null)),
      },
      instanceId,
      port: () => 1,
      leaseMs: 1000,
      version: '1.0.0',
      now: () => now,
      accepts: async () => true,
    });
  const [owner, other] = [journalOf('one'), journalOf('two')];
  owner.write('key', { incarnation: 1, closeConfirmed: false });
  // The record was written at 0 with a lease of 1000, so by now it has run out. Only a renewal at
  // 1500 makes the owner count as elsewhere again.
  now = 1500;
  owner.publishPeer('key', 1, createGatewayToken());
  expect(await other.read('key')).toEqual({ incarnation: 1, closeConfirmed: false, elsewhere: true });
});
