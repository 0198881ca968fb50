/*
 * Joins the bearer registry, the principal policy and the plugin manager into the resolvers that
 * channels call. A bearer is first resolved to a plugin id for the sending page, then checked for
 * runtime or capability as the method requires, and the id is returned only if that passes.
 * Refusals that the policy reports, and revocations made through the returned object, become
 * diagnostic events when a recorder is present. All resolvers share one registry, so a revocation
 * takes effect at the next call through any of them.
 */
import {
  PLUGIN_SCOPED_FILE_CAPABILITIES,
  pluginDeclaredCapabilities,
} from '#contracts/plugin-api/packages/capabilities.ts';
import type { PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';
import type { PluginPrincipal } from '#contracts/shared/channels/principal.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import type { DiagnosticEvent } from '#core/shared/diagnostics/diagnostic-event.ts';
import { DIAGNOSTIC_EVENT_VERSION } from '#core/shared/diagnostics/limits.ts';
import { createPluginPrincipalPolicy, PRINCIPAL_OPERATION_ID, type PrincipalRefusal } from './policy.ts';
import { PluginPrincipalRegistry } from './registry.ts';

export const PRINCIPAL_DIAGNOSTIC_KIND = 'plugin.principal';

/** What is asked here of the plugin manager. */
export interface PrincipalPlugins {
  /**
   * `refused` costs the plugin its bearer, while `unavailable` fails just the current call. An
   * implementation must not answer `refused` for a check that merely could not finish.
   */
  executableAvailability(id: string): 'executable' | 'unavailable' | 'refused';
  admittedManifest(id: string): PluginManifest | null;
  isBuiltin(id: string): boolean;
  allows(id: string, capability: string): boolean;
}

/** How a channel learns whose bearer it was given. Every `resolve…` answers the plugin's id, or throws. */
export interface IpcPluginPrincipals {
  /**
   * The registry that the resolvers read. Bearers must be issued through it, since one from
   * another instance would be denied as unknown.
   */
  readonly principals: PluginPrincipalRegistry;
  readonly principalDenied: () => Error;
  /** The plugin must be able to run now, in the asking window's project. */
  readonly resolvePluginPrincipal: (sender: Page, bearer: PluginPrincipal) => string;
  /** Any live bearer, without a look at the plugin's package. */
  readonly resolveIssuedPrincipal: (sender: Page, bearer: PluginPrincipal) => string;
  /** Nothing without a bearer: the workbench itself asks. */
  readonly resolveOptionalPrincipal: (sender: Page, bearer: PluginPrincipal | undefined) => string | undefined;
  /**
   * Answers the plugin's id when the capability is allowed, and throws otherwise.
   */
  readonly assertCapability: (sender: Page, bearer: PluginPrincipal, capability: string) => string;
  /** The plugin must be allowed files that the person picks. */
  readonly resolvePickedFilePrincipal: (sender: Page, bearer: PluginPrincipal) => string;
  readonly revokePrincipal: (sender: Page, pluginId: string, reason: string) => void;
}

type EventText = Pick<DiagnosticEvent, 'level' | 'code' | 'message' | 'details'>;

/**
 * Turns a policy refusal into the variable part of an event. The switch has no default, so under
 * strict type checks a new branch without a text here is a compile error.
 */
function refusalText(refusal: PrincipalRefusal): EventText {
  const { pluginId } = refusal;
  switch (refusal.branch) {
    case 'revoked':
      return {
        level: 'warn',
        code: 'plugin_principal_refused',
        message: `Plugin ${pluginId} call refused: its bearer was revoked earlier by ${refusal.revokedBy} (branch A)`,
        details: { pluginId, branch: 'A', revokedBy: refusal.revokedBy },
      };
    case 'runtime-refused':
      return {
        level: 'warn',
        code: 'plugin_principal_revoked',
        message: `Plugin ${pluginId} bearer revoked: package is not executable now (branch B)`,
        details: { pluginId, branch: 'B', reason: 'runtime-refused' },
      };
    case 'runtime-unavailable':
      return {
        level: 'warn',
        code: 'plugin_runtime_unavailable',
        message: `Plugin ${pluginId} call refused: runtime check could not complete; bearer kept`,
        details: { pluginId, branch: 'unavailable' },
      };
  }
}

export function createIpcPluginPrincipals(
  plugins: PrincipalPlugins,
  recorder?: { record(event: DiagnosticEvent): unknown; rendererOwnerId(sender: Page): string },
): IpcPluginPrincipals {
  const principals = new PluginPrincipalRegistry();
  // Without a recorder this does nothing, and the refusals are thrown all the same.
  const record = (sender: Page, text: EventText): unknown =>
    recorder?.record({
      version: DIAGNOSTIC_EVENT_VERSION,
      kind: PRINCIPAL_DIAGNOSTIC_KIND,
      ownerId: recorder.rendererOwnerId(sender),
      operationId: PRINCIPAL_OPERATION_ID,
      ...text,
    });
  const principalDenied = (): Error => new Error(t('ipcErrors.pluginPrincipalDenied'));
  const capabilityDenied = (plugin: string, capability: string): Error =>
    new Error(t('ipcErrors.capabilityDenied', { plugin, capability }));
  // The policy decides and throws; these ports supply the wording of a denial, the runtime state
  // and the place to report to.
  const { resolveIssued, resolveEnabled } = createPluginPrincipalPolicy(principals, {
    denied: principalDenied,
    // Asked anew at each call, so a plugin that stops being executable is noticed without its
    // bearer being reissued.
    runtime: (pluginId) => plugins.executableAvailability(pluginId),
    refused: (owner, refusal) => record(owner, refusalText(refusal)),
  });
  return {
    principals,
    principalDenied,
    resolvePluginPrincipal: resolveEnabled,
    resolveIssuedPrincipal: resolveIssued,
    // Only `undefined` stands for the workbench. A bearer that is present but not valid throws,
    // and never falls back to the workbench's own standing.
    resolveOptionalPrincipal: (sender, bearer) => (bearer === undefined ? undefined : resolveEnabled(sender, bearer)),
    assertCapability(sender, bearer, capability) {
      // Starts with the weaker check, so an allowed capability passes without a look at the
      // runtime. The runtime is consulted only to explain a refusal.
      const pluginId = resolveIssued(sender, bearer);
      if (plugins.allows(pluginId, capability)) return pluginId;
      // A plugin that has stopped running is told that, and loses its bearer.
      resolveEnabled(sender, bearer);
      // Reached only when the plugin can run and simply lacks the capability; otherwise the call
      // above has thrown already.
      throw capabilityDenied(pluginId, capability);
    },
    resolvePickedFilePrincipal(sender, bearer) {
      const pluginId = resolveEnabled(sender, bearer);
      // Reads what the admitted manifest declares, which is a separate matter from what `allows`
      // answers below.
      const declared = pluginDeclaredCapabilities(plugins.admittedManifest(pluginId));
      const isScoped = PLUGIN_SCOPED_FILE_CAPABILITIES.some((scoped) => declared.includes(scoped));
      // A built-in plugin that declares no scoped file capability passes without a grant. A
      // built-in that declares one, like any plugin that isn't built in, passes only if
      // `files-picked` is allowed.
      if ((plugins.isBuiltin(pluginId) && !isScoped) || plugins.allows(pluginId, 'files-picked')) return pluginId;
      throw capabilityDenied(pluginId, 'files');
    },
    revokePrincipal(sender, pluginId, reason) {
      // Without a live bearer there is nothing to revoke, so a repeated call leaves no second
      // event.
      if (!principals.revoke(sender, pluginId, reason)) return;
      const message = `Plugin ${pluginId} bearer revoked by ${reason}`;
      // Recorded as `info`, since a revocation asked for by a caller is no refusal; the policy's
      // refusals are recorded as `warn`.
      record(sender, { level: 'info', code: 'plugin_principal_revoked', message, details: { pluginId, reason } });
    },
  };
}
