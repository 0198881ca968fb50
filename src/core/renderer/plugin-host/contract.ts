import type { WebPreviewContext } from '#contracts/shared/web-preview.ts';
import type { AgentTaskFilingOutcome } from './agents/tasks/filings.ts';
import type { PluginStartup } from '../application/lifecycle/cold-start.ts';
import type { PluginPorts } from '../application/tabs/compose-tabs.ts';
import type { PluginSettingsHost } from '../settings/plugin-settings-follower.ts';
import type { MarkdownPluginHost } from '../workbench/editor/preview/preview-ports.ts';
import type { AgentTaskIngressRowId } from './agents/tasks/ingress-rows.ts';
import type { CoreIdeTaskPorts } from './agents/window-agents.ts';
import type { PluginHost } from './host.ts';

/** What runs a window's plugins, as the workbench sees it. A window may have none, and has none once it closes. */
export interface WindowPluginHost extends PluginSettingsHost, MarkdownPluginHost, PluginPorts {
  readonly startup: PluginStartup;
  /** Hands a reviewed capture of a web preview to the plugin that takes context for an agent. */
  stageWebPreview(context: WebPreviewContext): Promise<AgentTaskFilingOutcome>;
  /** Hands over something else for an agent, once the person agrees. Undefined in a window without plugins. */
  fileForAgent(
    rowId: AgentTaskIngressRowId,
    content: unknown,
    approve: () => Promise<boolean>,
  ): Promise<AgentTaskFilingOutcome> | undefined;
  /** Whether anybody could take such a thing now. */
  hasAgentFor(rowId: AgentTaskIngressRowId): boolean;
  /** Starts the plugins that serve the application itself, as far as they don't run. */
  activateServiceProviders(ids: readonly string[]): Promise<void>;
  /** For the workbench's own assistants. Undefined in a window without plugins, which may change with every package. */
  coreIdeTaskPorts(): CoreIdeTaskPorts | undefined;
  /** Told whenever what `coreIdeTaskPorts` answers, what its ports offer, or who serves the application may be others. */
  onAgentsChanged(listener: () => void): () => void;
  /** The plugin host itself, once there is a package and its code has come. */
  loaded(): PluginHost | undefined;
  /** No plugin may start, and those that still run are about to stop. */
  readonly isSuspended: boolean;
  /** The new project's configuration is adopted: what `suspend` stopped may start. */
  resume(): void;
  /** Ends all plugins, at the window's close. */
  stop(): Promise<void>;
  /** The active editor, or something that the status bar says of it, changed. At most once a frame. */
  activeEditorChanged(): void;
  /** A file is being opened: starts the plugins that wait for its kind. The opening does not wait. */
  demandFileOpen(path: string): void;
  /**
   * Starts the plugin that declares a handler for the file, and answers false when there is none. Then it calls `open`
   * when the plugin runs, or `undelivered` when it won't.
   */
  openFileWhenHandlerArrives(path: string, open: () => void, undelivered: () => void): boolean;
}
