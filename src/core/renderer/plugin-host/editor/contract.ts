/** The workbench's documents and editors, as a plugin's bridges may use them. */
import type { Extension, Text } from '@codemirror/state';
import type { PluginPrincipal } from '#contracts/shared/channels/principal.ts';
import type { Subscription } from '#core/shared/lifecycle/scoped-event-emitter.ts';
import type { EditorExtensionFactory } from '../../application/documents/editor-extensions.ts';
import type { Tab } from '../../workbench/tabs/contract.ts';
import type { WorkerLink } from '../workers/worker-link.ts';

export interface TextRange {
  readonly from: number;
  readonly to: number;
}

/** The open editor of a file. Every change is an ordinary edit: one undo step, and the tab becomes dirty. */
export interface WriteTarget extends Readonly<Pick<Tab, 'title' | 'dirty' | 'encoding' | 'eol'>> {
  readonly identity: object;
  /** Another one after every edit. */
  revision(): Text;
  getText(): string;
  replaceText(next: string): void;
  /** False for a range that the text doesn't have, and in an editor that is read-only. */
  replaceRange(from: number, to: number, text: string): boolean;
  /** Answers what of the range the text has. */
  select(from: number, to: number): TextRange;
  selection(): TextRange;
  /** False when the text was not saved as it stood. */
  save(): Promise<boolean>;
}

export interface MarkdownPreviewAnchor extends TextRange {
  readonly pluginId: string;
  readonly ruleId: string;
  readonly sourceRevision: number;
}

export interface PluginTerminalProfile {
  readonly id: string;
  readonly name: string;
  readonly isDefault: boolean;
  /** A digest of the command, which the plugin never sees. */
  readonly generation: string;
}

export interface PluginEditorInternals {
  /** Null without a tab, and for a protected document. Fails while the editor is loading. */
  writeTarget(path: string): WriteTarget | null;
  /** Settles when the text is on disk and in the file's editor. Never overwrites unsaved edits. */
  writeFileText(
    path: string,
    content: string,
    options: { readonly secret?: boolean | undefined } | undefined,
    principal: PluginPrincipal,
  ): Promise<void>;
  registerEditorExtension(pluginId: string, factory: EditorExtensionFactory): Subscription;
  /** Two empty lists take the plugin's colours out of the explorer. */
  setGitStatus(
    pluginId: string,
    paths: { readonly modified: readonly string[]; readonly added: readonly string[] },
  ): void;
  terminalProfiles(): readonly PluginTerminalProfile[];
  /** Resting the pointer on the label then opens the rule's preview. */
  bindMarkdownPreviewAnchor(label: HTMLElement, anchor: MarkdownPreviewAnchor): void;
}

/** What the parts of one plugin's editor bridge share. */
export interface EditorHooks extends WorkerLink {
  readonly platform: string;
  /** For every editor that shows a file. */
  register(extensionFor: (path: string) => Extension): Subscription;
}
