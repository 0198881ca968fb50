import { diagnosticsChannels, type SupportBundleAnswer } from '#contracts/shared/channels/diagnostics.ts';
import type { ChannelRegistrar } from '#contracts/shared/channels/host.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { Page, Shell, ShellWindow } from '#contracts/shared/shell/index.ts';
import { resourceScopeDiagnosticsSnapshot } from '#core/shared/lifecycle/resource-scope-snapshot.ts';
import type { DiagnosticsService } from '../../diagnostics/diagnostics-service.ts';
import { atomicWriteTextFile } from '../../filesystem/durable/atomic-write.ts';

export interface DiagnosticsChannelPorts {
  readonly diagnostics: DiagnosticsService;
  readonly shell: Pick<Shell, 'info' | 'saveDialog'>;
  readonly windowFor: (page: Page) => ShellWindow | null;
}

export function registerDiagnosticsChannels(channels: ChannelRegistrar, ports: DiagnosticsChannelPorts): void {
  const { diagnostics, shell, windowFor } = ports;
  channels.handle(diagnosticsChannels.recordDiagnostic, (_call, event) => {
    const { ownerId } = event;
    return typeof ownerId === 'string' && ownerId.startsWith('renderer:') ? diagnostics.record(event) : { ok: false };
  });
  channels.handle(diagnosticsChannels.exportSupportBundle, async ({ page }, renderer): Promise<SupportBundleAnswer> => {
    const { name, version, engine, runtime } = shell.info;
    const day = new Date().toISOString().slice(0, 10);
    const path = await shell.saveDialog(
      {
        title: t('about.supportBundle'),
        defaultName: `vorn-support-${day}.json`,
        filters: [{ name: 'JSON', extensions: ['json'] }],
      },
      windowFor(page) ?? undefined,
    );
    if (path === null) return { ok: false, reason: 'cancelled' };
    const { platform, arch } = process;
    const { json, bytes } = diagnostics.buildSupportBundle({
      application: { name, version, commit: 'dev', engine, runtime, platform, arch },
      resources: { main: resourceScopeDiagnosticsSnapshot(), renderer },
    });
    await atomicWriteTextFile(path, json, { mode: 0o600 });
    return { ok: true, path, bytes };
  });
}
