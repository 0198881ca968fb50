import type { PluginConsentJournal } from '../../permissions/consent/journal.ts';
import { WHOLE_SCOPE_KEY } from '../../permissions/consent/scopes.ts';
import { revokeHostServiceCallFlights } from '../call-flights.ts';
import { EXTERNAL_CREDENTIAL } from '../credentials/grants.ts';

/** The second argument is the consent scope of a call with another application's credential. */
export type HangHostServiceCalls = (installationId: string, foreignScopeKey?: string | null) => void;

/**
 * Makes withdrawing a consent end the calls that rest on it. `flights` is the owner under which dispatchers acquire
 * their flights. Run the answer before every call: a row that was closed is then registered again.
 */
export function createHostServiceConsentFlights(
  journal: Pick<PluginConsentJournal, 'registerDerived'> | undefined,
  flights: object,
): HangHostServiceCalls {
  const registered = new Set<string>();
  const register = (installationId: string, capability: string, scopeKey: string, flightScope?: string): void => {
    const key = [installationId, capability, scopeKey].join('\0');
    if (!journal || registered.has(key)) return;
    registered.add(key);
    journal.registerDerived({
      installationId,
      capability,
      scopeKey,
      resourceClass: 'resource-handle',
      close() {
        registered.delete(key);
        revokeHostServiceCallFlights(flights, installationId, flightScope);
      },
    });
  };
  return (installationId, foreignScopeKey) => {
    register(installationId, 'host-service', WHOLE_SCOPE_KEY);
    if (foreignScopeKey != null) register(installationId, EXTERNAL_CREDENTIAL, foreignScopeKey, foreignScopeKey);
  };
}
