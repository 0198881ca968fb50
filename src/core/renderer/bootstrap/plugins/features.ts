/*
 * Joins the plugin host's features to it in a fixed order. Each compose function may hook into the
 * workbench while it is called, and returns what the host is to run for a worker or at a later
 * moment. The order carries meaning: a feature can use only the ports of those before it, as the
 * widgets do with the view host.
 */
import type { PluginHost } from '../../plugin-host/host.ts';
import type { Code } from '../features/compose-code.ts';
import type { Terminals } from '../features/compose-terminals.ts';
import type { WorkbenchServices } from '../features/contract.ts';
import { composeViewContent } from './compose-view-content.ts';
import { composeViewTabs } from './compose-view-tabs.ts';
import { composeViewWidgets } from './compose-view-widgets.ts';
import { composePluginViews } from './compose-views.ts';
import { composeAgents } from './compose-agents.ts';
import { composeBridges } from './compose-bridges.ts';
import { composeChrome } from './compose-chrome.ts';
import { composeEditor } from './compose-editor.ts';
import { composeLanguageServers } from './compose-language-servers.ts';
import { composeRuntimeControls } from './compose-runtime-controls.ts';
import { composeSchedules } from './compose-schedules.ts';
import { composeServices } from './compose-services.ts';
import { composeStyles } from './compose-styles.ts';
import { composeTerminalAssistants } from './compose-terminal-assistants.ts';
import { composeWorkspaceProbes } from './compose-workspace-probes.ts';
import { composeWorkbenchEvents } from './compose-workbench-events.ts';

/** The window's other features that plugins reach. */
export interface PluginNeighbours {
  /**
   * Not part of the workbench services, so the caller has to pass these in for the features that
   * connect plugins to code and terminals.
   */
  readonly code: Code;
  readonly terminals: Terminals;
}

/** The features of a window's plugin host, a line for each. `plugin-host/feature.ts` says what one can do. */
export function joinPluginHostFeatures(
  services: WorkbenchServices,
  host: PluginHost,
  neighbours: PluginNeighbours,
): void {
  const { features } = host;
  // The facets are read for each worker. Without a product policy they are undefined.
  features.join({ worker: () => ({ runtime: { hostFacets: services.product.policy?.hostFacets } }) });
  // Its work is done by the call itself, which hooks into the workbench's events; the feature it
  // returns is empty.
  features.join(composeWorkbenchEvents(services, host));
  features.join(composeRuntimeControls(services, host));
  // This supplies the view host as a port. It has to stay above the widgets, which join nothing
  // for a worker when that port is absent.
  features.join(composePluginViews(services, host));
  features.join(composeViewContent(services));
  features.join(composeViewTabs(services, host));
  features.join(composeViewWidgets(services));
  features.join(composeChrome(services, host));
  features.join(composeStyles(services, host));
  features.join(composeEditor(services, host, neighbours));
  features.join(composeLanguageServers(services, neighbours));
  features.join(composeTerminalAssistants(services, host, neighbours));
  features.join(composeBridges(services, host, neighbours));
  features.join(composeServices(services));
  // This adds nothing to a worker. It returns only a step for after the first frame, and probes
  // again on some changes of the project.
  features.join(composeWorkspaceProbes(services, host));
  features.join(composeSchedules(services, host));
  // Last, so that a sync of what plugins declare ends with their agent contributions.
  features.join(composeAgents(services, host));
}
