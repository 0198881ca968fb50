/** For whom a registry is used: one plugin in one window, for as long as that shows the same project. */
import type { Page } from '#contracts/shared/shell/index.ts';
import { codedError } from '../../plugin-host/services/contract.ts';
import type { WindowWorkspaceContexts } from '../../workspace/contexts.ts';

export interface RegistryCallerPorts {
  readonly contexts: Pick<WindowWorkspaceContexts, 'capture' | 'projectKey' | 'sender'>;
  /** Throws for a plugin that can't run. */
  readonly installation: (pluginId: string) => string;
  /** Throws unless the product ships the plugin and lets it run agents. */
  readonly assertProduct: (pluginId: string) => void;
}

export interface RegistryCaller {
  readonly page: Page;
  readonly pluginId: string;
  /** Null without a project. */
  readonly projectKey: string | null;
  assertCurrent(): void;
}

/** `assertCaller` is checked with the rest, whenever somebody asks whether the call still stands. */
export function captureRegistryCaller(
  { contexts, installation, assertProduct }: RegistryCallerPorts,
  page: Page,
  pluginId: string,
  stale: string,
  assertCaller: () => void,
): RegistryCaller {
  assertProduct(pluginId);
  const frame = contexts.capture(page);
  const installationId = installation(pluginId);
  return {
    page,
    pluginId,
    projectKey: frame.folder === null ? null : contexts.projectKey(page),
    assertCurrent() {
      frame.assertCurrent();
      assertCaller();
      if (installation(pluginId) !== installationId) throw codedError(stale);
    },
  };
}
