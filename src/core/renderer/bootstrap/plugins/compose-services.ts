import type { PluginHostFeature } from '../../plugin-host/feature.ts';
import type { WorkbenchServices } from '../features/contract.ts';

/** The host process plans which plugins run and serves what they offer each other. The window only joins them. */
export function composeServices({ hostApi }: WorkbenchServices): PluginHostFeature {
  return {
    ports: {
      nativeServices: true,
      chooseNative: (consumerId, requirementId, coordinate, revision) =>
        hostApi.pluginServiceChoose(consumerId, requirementId, coordinate, revision),
    },
    worker: ({ manifest, control }) => ({
      async activated() {
        if (!manifest.services?.provides?.length) return;
        if (!(await control.commitServices())) throw new Error('plugin_service_commit_refused');
      },
    }),
  };
}
