import type { PluginHost } from '../../plugin-host/host.ts';
import type { WorkbenchServices } from '../features/contract.ts';
import { composePluginPalette } from './compose-palette.ts';
import { composePluginViews } from './compose-views.ts';
import { composeWorkbenchEvents } from './compose-workbench-events.ts';

/** The features of a window's plugin host, a line for each. `plugin-host/feature.ts` says what one can do. */
export function joinPluginHostFeatures(services: WorkbenchServices, host: PluginHost): void {
  const { features } = host;
  features.join(composeWorkbenchEvents(services, host));
  features.join(composePluginPalette(services, host));
  features.join(composePluginViews(services, host));
}
