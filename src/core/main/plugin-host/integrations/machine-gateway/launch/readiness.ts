/*
 * Polls a newly started gateway until it answers as the expected incarnation, then posts the
 * projects' credentials to it. Each round first makes sure that the binding is current and the
 * child still runs. A refusal of the credentials is final, while a failed request only leads to
 * another round until the deadline.
 */
import { setTimeout as pause } from 'node:timers/promises';
import { applicationListenerRefusal, refusalCodeOf } from '../../../runtime/listeners/election.ts';
import { gatewayCredentialTable } from '../credentials/credential-table.ts';
import type { ProjectCredentialSet } from '../credentials/token-record.ts';
import { READY_POLL_MS } from '../limits.ts';
import { getJson, machineGatewayHealthMatches, postJson } from '../relay/requests.ts';
import type { OwnerLaunch } from './owner-launch.ts';

/** How the program says that somebody else has its port. */
const PORT_TAKEN = /EADDRINUSE|already served by another Vorn/;

const unavailable = (message: string): Error => applicationListenerRefusal('listener_unavailable', message);

/** Settles once the child has answered as this very incarnation and has taken the projects' credentials. */
export async function awaitGatewayReady(
  { owned, exitCode, errors }: OwnerLaunch,
  instanceId: string,
  timeoutMs: number,
  credentials: () => readonly ProjectCredentialSet[],
): Promise<void> {
  const { binding, port, incarnation, relayToken } = owned;
  const { routes, bounds } = binding.asset;
  // The pause is the loop's last part, so `continue` and a swallowed error both wait before the
  // next round.
  for (const deadline = performance.now() + timeoutMs; performance.now() < deadline; await pause(READY_POLL_MS)) {
    binding.assertCurrent();
    if (exitCode() !== null) {
      throw PORT_TAKEN.test(errors())
        ? unavailable('the fixed gateway port is held by another listener')
        : applicationListenerRefusal('listener_capacity', 'the gateway exited before it was ready');
    }
    try {
      const health = await getJson(port, routes.health, bounds.healthMs, binding);
      if (!machineGatewayHealthMatches(health, binding, instanceId, incarnation)) continue;
      // Set before the credentials are posted: if that fails, the child can still be asked to
      // exit.
      owned.bound = true;
      const table = gatewayCredentialTable(credentials());
      const { status } = await postJson(port, routes.credentials, relayToken, table, bounds.postMs, binding);
      if (status !== 200) throw unavailable('the gateway refused its relay');
      return;
    } catch (error) {
      // Other errors are expected while the child isn't listening yet. A changed binding is
      // swallowed here too, but the check at the start of the next round throws it again.
      if (refusalCodeOf(error) === 'listener_unavailable') throw error;
    }
  }
  throw applicationListenerRefusal('listener_capacity', 'the gateway did not become ready');
}
