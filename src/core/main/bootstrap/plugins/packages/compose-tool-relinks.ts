/*
 * Builds the service that relinks the tools of plugins and registers its IPC. The service takes
 * manifests from the plugin manager and probes a candidate by running it with its version
 * arguments. The IPC side adds the principal checks and a file dialog.
 */
import path from 'node:path';
import { registerToolRelinkIpc } from '../../../ipc/plugins/packages/relink-channels.ts';
import { VERSION_PROBE_TIMEOUT_MS } from '../../../plugin-host/relinks/limits.ts';
import { PluginToolRelinks } from '../../../plugin-host/relinks/tool-relinks.ts';
import type { HostFeature } from '../../feature.ts';
import type { PluginHostServices } from '../feature.ts';

/** Whoever launches a plugin's tool asks `relinks.command` first. */
export function composeToolRelinks(host: PluginHostServices): HostFeature & { readonly relinks: PluginToolRelinks } {
  const { manager, principals, shell, registry } = host;
  const relinks = new PluginToolRelinks({
    file: path.join(host.userDataDirectory, 'plugin-tool-relinks.json'),
    manifestFor: (pluginId) => manager.localizedManifest(pluginId),
    async probe(file, versionArgs) {
      // Away from the project, whose files must not steer the program.
      const options = { cwd: path.dirname(file), timeoutMs: VERSION_PROBE_TIMEOUT_MS, nativeExecutable: true };
      const { code, stdout, stderr } = await host.processes.executeProcess(file, versionArgs, options);
      // Both streams count, since some programs print their version to stderr. An exit code other
      // than 0 gives an empty string, so the text of an error is not taken for a version.
      return code === 0 ? `${stdout}\n${stderr}` : '';
    },
  });
  registerToolRelinkIpc(host.channels, {
    relinks,
    resolvePluginPrincipal: principals.resolvePluginPrincipal,
    assertCapability: principals.assertCapability,
    installationOf: (pluginId) => manager.installationIdentity(pluginId),
    // Just the first chosen path is used, and no choice gives undefined.
    pickFile: async (page, title) => (await shell.openDialog({ title }, registry.windowFor(page) ?? undefined))?.[0],
  });
  return { relinks };
}
