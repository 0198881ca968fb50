/** What a host-service call was admitted under, held fast for as long as it runs. */
import { canonicalJson } from '#contracts/plugin-api/contracts/canonical-json.ts';
import type { PluginPrincipal } from '#contracts/shared/channels/principal.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import type { PluginConsentJournal } from '../../permissions/consent/journal.ts';
import type { HostServiceGrant, HostServiceResolution } from '../authority/host-service-broker.ts';
import { codedError } from '../contract.ts';

/** The package in whose name an effect is made. */
export interface HostServiceCaller {
  readonly installationId: string;
  readonly packageDigest: string;
}

export interface HostServiceAdmissionPorts {
  readonly consent: Pick<PluginConsentJournal, 'generation'>;
  /** The plugin that the caller stands for now; throws when it stands for none. */
  readonly caller: () => string;
  readonly subject: () => HostServiceCaller;
  /** The grant, resolved again. */
  readonly resolve: () => HostServiceResolution;
}

/**
 * Answers a check that throws "host_service_revoked" once consent, caller, package or grant have moved. It has run once
 * already. Call it before every step that could have an effect, and after every wait.
 */
export function captureHostServiceCallAdmission(
  grant: HostServiceGrant,
  subject: HostServiceCaller,
  ports: HostServiceAdmissionPorts,
): () => void {
  const generation = ports.consent.generation(subject.installationId);
  const signed = canonicalJson(grant);
  const { installationId, packageDigest } = subject;
  const isCurrent = (): boolean => {
    // A revocation raises the generation before it does anything else.
    if (ports.consent.generation(installationId) !== generation || ports.caller() !== grant.pluginId) return false;
    const live = ports.subject();
    if (live.installationId !== installationId || live.packageDigest !== packageDigest) return false;
    const fresh = ports.resolve();
    return fresh.ok && canonicalJson(fresh) === signed;
  };
  const assertCurrent = (): void => {
    if (!isCurrent()) throw codedError('host_service_revoked');
  };
  assertCurrent();
  return assertCurrent;
}

/** The plugin manager and the principals, as far as a caller is admitted by them. */
export interface PluginHostServiceAuthority {
  readonly plugins: {
    readonly consent: Pick<PluginConsentJournal, 'generation'>;
    hostServiceEffectSubject(pluginId: string): HostServiceCaller;
    resolveHostService(
      pluginId: string,
      localId: string,
      operationId: string,
      options?: { readonly generation?: number },
    ): HostServiceResolution;
  };
  resolvePluginPrincipal(page: Page, principal: PluginPrincipal): string;
}

/** The admission of a call that a plugin makes from a window. */
export function capturePluginHostServiceCaller(
  deps: PluginHostServiceAuthority,
  sender: Page,
  principal: PluginPrincipal,
  grant: HostServiceGrant,
): () => void {
  const { plugins } = deps;
  const { pluginId, localId, operationId, generation } = grant;
  const subject = (): HostServiceCaller => plugins.hostServiceEffectSubject(pluginId);
  return captureHostServiceCallAdmission(grant, subject(), {
    consent: plugins.consent,
    caller: () => deps.resolvePluginPrincipal(sender, principal),
    subject,
    resolve: () => plugins.resolveHostService(pluginId, localId, operationId, { generation }),
  });
}
