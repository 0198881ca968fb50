/*
 * Connects the diagnostics channels of windows and plugins to two stores: a registry of plugin
 * events and the service of the whole platform. registerDiagnosticsIpc creates the registry and
 * the exporter, then hands both to registerDiagIpc, which installs the handlers. A call made for a
 * plugin first gets its plugin id from the page and the principal; emitting and recording then
 * pass a rate limit before anything is stored. The exporter reads the same registry that the
 * handlers fill, so a bundle can hold what plugins emitted.
 */
import { diagnosticsChannels, type SupportBundleAnswer } from '#contracts/shared/channels/diagnostics.ts';
import type { ChannelRegistrar } from '#contracts/shared/channels/host.ts';
import type { PluginPrincipal } from '#contracts/shared/channels/principal.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { Page, Shell, ShellWindow } from '#contracts/shared/shell/index.ts';
import { resourceScopeDiagnosticsSnapshot } from '#core/shared/lifecycle/resource-scope-snapshot.ts';
import type { DiagnosticsService } from '../../diagnostics/diagnostics-service.ts';
import { createPluginRateLimit, PluginDiagnosticsRegistry } from '../../diagnostics/plugin-diagnostics.ts';
import { BUILD_FACTS } from '../../platform/build-facts.ts';
import { SupportBundleExporter } from '../../diagnostics/support-bundle.ts';
import { atomicWriteTextFile } from '../../filesystem/durable/atomic-write.ts';

export interface DiagChannelPorts {
  readonly diagnostics: PluginDiagnosticsRegistry;
  readonly platformDiagnostics: Pick<DiagnosticsService, 'record'>;
  readonly exportSupportBundle: (resources: object) => Promise<SupportBundleAnswer>;
  readonly resolvePluginPrincipal: (page: Page, principal: PluginPrincipal) => string;
  readonly now?: () => number;
}

/**
 * One answer for both channels that take plugin events, so a caller can tell a refused event from
 * an invalid one.
 */
const RATE_LIMITED = { ok: false, reason: 'rate_limited' } as const;

/** A window never records in the name of the host, and a plugin in no name but its own. */
export function registerDiagIpc(channels: ChannelRegistrar, ports: DiagChannelPorts): void {
  const { diagnostics, platformDiagnostics, resolvePluginPrincipal, now = Date.now } = ports;
  // Emitting and recording share this one limiter, so a plugin gains no second allowance by
  // switching channels.
  const admit = createPluginRateLimit(now);
  channels.handle(diagnosticsChannels.diagEmit, ({ page }, event, principal) => {
    // The id comes before the limit because the allowance is counted by plugin id.
    const pluginId = resolvePluginPrincipal(page, principal);
    return admit(pluginId) ? diagnostics.record(pluginId, event) : RATE_LIMITED;
  });
  channels.handle(diagnosticsChannels.diagSnapshot, ({ page }, principal) =>
    diagnostics.snapshot(resolvePluginPrincipal(page, principal)),
  );
  channels.handle(diagnosticsChannels.diagRecord, ({ page }, event, principal) => {
    // Without a principal the window speaks for itself, and the event must already carry an owner
    // that begins with "renderer:". An ownerId of "host" or a missing one is answered as invalid
    // and is not recorded.
    if (principal === undefined) {
      const isWindows =
        'ownerId' in event && typeof event.ownerId === 'string' && event.ownerId.startsWith('renderer:');
      return isWindows ? platformDiagnostics.record(event) : ({ ok: false, reason: 'invalid' } as const);
    }
    const pluginId = resolvePluginPrincipal(page, principal);
    if (!admit(pluginId)) return RATE_LIMITED;
    // The ownerId stands after the spread so that it replaces whatever the event brought: for
    // plugin "team" it becomes "renderer:plugin:team".
    return platformDiagnostics.record({ ...event, ownerId: `renderer:plugin:${pluginId}` });
  });
  channels.handle(diagnosticsChannels.exportSupportBundle, (_call, resources) => ports.exportSupportBundle(resources));
}

export interface DiagnosticsPorts extends Pick<DiagChannelPorts, 'resolvePluginPrincipal'> {
  readonly diagnostics: DiagnosticsService;
  readonly shell: Pick<Shell, 'info' | 'saveDialog'>;
  /** The window whose call is running. */
  readonly getWindow: () => ShellWindow | null;
}

/** Serves the "diag:" channels. */
export function registerDiagnosticsIpc(channels: ChannelRegistrar, ports: DiagnosticsPorts): void {
  const { diagnostics, shell } = ports;
  const pluginDiagnostics = new PluginDiagnosticsRegistry();
  const exporter = new SupportBundleExporter({
    diagnostics,
    pluginDiagnostics,
    // Runs at each export, so the title is in the language of that moment. Without a window the
    // dialog opens with no parent.
    pickPath: (defaultName) =>
      shell.saveDialog(
        { title: t('about.supportBundle'), defaultName, filters: [{ name: 'JSON', extensions: ['json'] }] },
        ports.getWindow() ?? undefined,
      ),
    application() {
      const { name, version, engine, runtime } = shell.info;
      return {
        name,
        version,
        commit: BUILD_FACTS.commit,
        engine,
        runtime,
        platform: process.platform,
        arch: process.arch,
      };
    },
    mainResources: resourceScopeDiagnosticsSnapshot,
    // Mode 0o600 lets only the file's owner read and write the bundle on POSIX systems.
    write: (path, text) => atomicWriteTextFile(path, text, { mode: 0o600 }),
  });
  registerDiagIpc(channels, {
    diagnostics: pluginDiagnostics,
    platformDiagnostics: diagnostics,
    exportSupportBundle: (resources) => exporter.export(resources),
    resolvePluginPrincipal: ports.resolvePluginPrincipal,
  });
}
