import type { PreviewPane } from '../../application/documents/contract.ts';
import type { OpenFileOptions } from '../../application/documents/editor-tabs.ts';
import type { FileHandlersPorts } from '../../application/file-handlers/file-handlers.ts';
import type { BreakpointPorts, PluginLayoutPorts } from '../../application/session/restore-targets.ts';
import type { WindowPluginHost } from '../../plugin-host/contract.ts';
import type { UnboundPanel } from '../../ui/docks/contract.ts';
import type { PathMove } from '../../ui/explorer/contract.ts';
import type { PalettePorts } from '../../ui/palette/contract.ts';
import type { Problem } from '../../ui/panels/problems/contract.ts';
import { NO_PLUGIN_SETTINGS, type PluginSettingsSource } from '../../ui/settings/plugins/contract.ts';
import type { EditorServices } from '../../workbench/editor/contract.ts';

/** What the workbench asks of exactly one feature each. A new one gets a line here and one below. */
export interface FeaturePorts
  extends
    Pick<PalettePorts, 'pluginCommands' | 'onPluginCommandsChanged' | 'documentSymbols' | 'workspaceSymbols'>,
    Pick<FileHandlersPorts, 'openHandledFile'>,
    EditorServices {
  /** Finds code by what it does. */
  readonly semanticIntent: PalettePorts['semanticIntent'];
  /** Explains a problem, or fixes it. */
  diagnosticAssistant(filePath: string, problem: Problem, fix: boolean): void;
  diagnosticAssistantAvailable(fix: boolean): boolean;
  /** Read once, when the workbench stands; everybody else asks the services' `pluginHost()`. */
  readonly pluginHost: WindowPluginHost | undefined;
  readonly pluginLayout: PluginLayoutPorts | undefined;
  /** Read when the settings screen opens. */
  readonly pluginSettings: PluginSettingsSource;
  /** The tab of a protected configuration was closed. */
  protectedClosed(tabId: string): void;
  readonly breakpoints: BreakpointPorts | undefined;
  /** Starts the plugin of a panel that is opened before the plugin runs. */
  activatePanel(panel: UnboundPanel): unknown;
  createPreview(filePath: string | undefined, sourceTabId: string): PreviewPane;
  /** Answers the tab of a file that the profile viewer takes; undefined, at once, for any other. */
  openProfileFile(path: string, options: OpenFileOptions): Promise<string> | undefined;
  /** Shows the search in the place of the files, or the files again. */
  toggleFind(): void;
  /** Moves what the explorer renames or drags, with whatever depends on it. Answers whether it moved. */
  movePaths(moves: readonly PathMove[], signal?: AbortSignal): Promise<boolean>;
  /** Settles once no edit is being written to the project's files. */
  editsWritten(): Promise<void>;
}

/** The answers of a window without the feature: none, or a refusal. */
export const NO_FEATURE_PORTS: FeaturePorts = {
  pluginCommands: async () => [],
  onPluginCommandsChanged: () => () => undefined,
  documentSymbols: () => null,
  workspaceSymbols: async () => [],
  openHandledFile: async () => undefined,
  declaredLanguage: () => undefined,
  semanticIntent: undefined,
  diagnosticAssistant: () => undefined,
  diagnosticAssistantAvailable: () => false,
  pluginHost: undefined,
  pluginLayout: undefined,
  pluginSettings: NO_PLUGIN_SETTINGS,
  protectedClosed: () => undefined,
  breakpoints: undefined,
  activatePanel: () => undefined,
  createPreview() {
    throw new Error('this window draws no previews');
  },
  openProfileFile: () => undefined,
  toggleFind: () => undefined,
  movePaths: async () => false,
  editsWritten: async () => undefined,
};
