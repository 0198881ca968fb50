/** Packages and runtimes that the product installs, and tools that the person may install. */
import type { PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import { membersOf } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import type { PluginPrincipal } from '#contracts/shared/channels/principal.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { Refuse } from './contract.ts';

export interface InstallOptions {
  readonly onProgress?: ((progress: object) => void) | undefined;
}

/**
 * The install comes as a function because arguments are evaluated first: the progress listener is
 * in place before the work begins. Success and failure both remove it.
 */
async function withProgress<Result>(unsubscribe: (() => void) | undefined, install: () => Promise<Result>) {
  try {
    // Without `await`, the `finally` would drop the progress listener as soon as the install had
    // begun.
    return await install();
  } finally {
    unsubscribe?.();
  }
}

export function createPackagesFacade(api: HostApi, principal: PluginPrincipal, trusted: boolean, refuse: Refuse) {
  return {
    async ensure(packageId: string, { onProgress }: InstallOptions = {}): Promise<PluginRef> {
      if (!trusted) refuse();
      const tell = (progress: object): void => {
        const named = membersOf(progress);
        // Progress of other installs is dropped. While ensuring 'a', a report with serverId 'b'
        // and no packageId is ignored; either member may carry the match.
        if (named['serverId'] === packageId || named['packageId'] === packageId) onProgress?.(progress);
      };
      // Without `onProgress` the first argument is undefined, so nothing is subscribed and nothing
      // needs removing.
      return withProgress(onProgress && api.onPackageInstallProgress(tell), () => api.pkgEnsure(packageId, principal));
    },
  };
}

export function createManagedRuntimesFacade(
  api: HostApi,
  principal: PluginPrincipal,
  trusted: boolean,
  refuse: Refuse,
) {
  return {
    async inspectOpenCode() {
      if (!trusted) refuse();
      return api.managedRuntimeInspectOpenCode(principal);
    },
    async ensureOpenCode({ onProgress }: InstallOptions = {}) {
      if (!trusted) refuse();
      // The listener is handed over as it is, with no filter by id as in `ensure`.
      return withProgress(onProgress && api.onManagedRuntimeInstallProgress(onProgress), () =>
        api.managedRuntimeEnsureOpenCode(principal),
      );
    },
  };
}

export interface ToolsPorts {
  confirm(title: string, options: { readonly hint: string; readonly ok: string }): Promise<boolean>;
  openDocumentation(address: string): void;
  runInTerminal(command: string): void;
}

export function createToolsFacade(api: Pick<HostApi, 'toolStatus'>, ports: ToolsPorts) {
  return {
    status: (id: string, refresh = false) => api.toolStatus(id, refresh),
    /** True when the install command was started, which says nothing of its end. */
    async offerInstall(id: string): Promise<boolean> {
      // Asks with `refresh` set, unlike the default of `status`. An unknown or already installed
      // tool ends here without a question to the person.
      const tool = await api.toolStatus(id, true);
      if (!tool || tool.installed) return false;
      const { name, command, docs } = tool;
      // A tool without a command can only be documented. The answer is false because no install
      // was started.
      if (command === '') {
        ports.openDocumentation(docs);
        return false;
      }
      const accepted = await ports.confirm(t('tools.installTitle', { tool: name }), {
        hint: t('tools.installHint', { command }),
        ok: t('tools.install'),
      });
      // The command runs only after the person agreed to the hint that shows it.
      if (accepted) ports.runInTerminal(command);
      return accepted;
    },
  };
}
