/**
 * What the bridge does with whatever comes from the host: every `filter` and `checkAnswer` of the channel table. The
 * bridge runs before each document of a window, so it is built from these and the bare shape of the table, without the
 * checks that only the host runs.
 */
import { isPluginCatalogueProgress } from '../../plugin-api/activation/catalogue-progress.ts';
import { parseTrustedHostActionCatalogue } from '../../plugin-api/agents/host-action-catalogue.ts';
import { isPluginConfigAutomationNotice } from '../../plugin-api/configuration/automation.ts';
import { isPluginConfigProtectedOpenPayload } from '../../plugin-api/configuration/protected-document.ts';
import { isPluginSecretDraftProjection } from '../../plugin-api/secrets/projections.ts';
import { isPluginServiceControlRequest } from '../../plugin-api/services/control-requests.ts';
import { isPluginSubscriptionSourceRequest } from '../../plugin-api/services/subscription-sources.ts';
import { environmentSnapshot, isDeveloperEnvironmentSnapshot } from '../developer/environment.ts';
import {
  type InstallProgress,
  LSP_INSTALL_STATES,
  type LspInstallProgress,
  PACKAGE_INSTALL_STATES,
  sanitizeProgress,
} from '../lsp/install-progress.ts';

export { sanitizeManagedRuntimeInstallProgress as managedRuntimeProgress } from '../lsp/managed-runtime.ts';

const only =
  <Payload>(isPayload: (payload: unknown) => payload is Payload) =>
  (payload: unknown): Payload | null =>
    isPayload(payload) ? payload : null;

/** For an event that tells that something happened, and no more. */
export const withoutPayload = (): void => undefined;

export const catalogueProgress = only(isPluginCatalogueProgress);
export const configAutomationNotice = only(isPluginConfigAutomationNotice);
export const configProtectedOpen = only(isPluginConfigProtectedOpenPayload);
export const developerEnvironment = only(isDeveloperEnvironmentSnapshot);
export const secretDraft = only(isPluginSecretDraftProjection);
export const serviceControl = only(isPluginServiceControlRequest);
export const subscriptionSource = only(isPluginSubscriptionSourceRequest);

export function lspInstallProgress(payload: unknown): LspInstallProgress | null {
  return sanitizeProgress(payload, LSP_INSTALL_STATES);
}

export function packageInstallProgress(payload: unknown): InstallProgress | null {
  return sanitizeProgress(payload, PACKAGE_INSTALL_STATES);
}

export function checkDeveloperEnvironment(answer: unknown): void {
  const fault = environmentSnapshot(answer, 'snapshot');
  if (fault !== null) throw new TypeError(fault);
}

export function checkHostActions(answer: unknown): void {
  if (answer !== null) parseTrustedHostActionCatalogue(answer);
}
