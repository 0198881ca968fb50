import type { PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import type { PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';
import type { VisualEvent } from '#contracts/shared/channels/plugins/visuals.ts';
import type { ChildView, Shell, ViewOptions } from '#contracts/shared/shell/index.ts';
import type { Clock } from '#core/shared/lifecycle/clock.ts';
import type { PluginResourceRegistry } from '../../resources/registry.ts';

/** A plugin in one window. */
export interface VisualOwner {
  readonly windowId: string;
  readonly pluginId: string;
}

export interface VisualCaller extends VisualOwner {
  readonly installationId: string;
  readonly generation: number;
  /** Throws once the plugin or its window has gone. */
  assertCurrent(): void;
}

export type VisualDecoderAnswer =
  | {
      readonly ok: true;
      readonly facts: Readonly<Record<string, unknown>>;
      readonly bytes?: Uint8Array | null | undefined;
    }
  | { readonly ok: false; readonly code: string };

/** Looks into a render's output where no harm can come of it. */
export type VisualDecoder = (request: {
  readonly operation: 'svg.sanitize' | 'blob.part' | 'image.decode' | 'pdf.probe';
  readonly bytes: Uint8Array;
  readonly options: Readonly<Record<string, string | number>>;
}) => Promise<VisualDecoderAnswer>;

export type VisualRenderStage = Pick<
  PluginResourceRegistry,
  'beginGenerated' | 'appendGenerated' | 'sealGenerated' | 'abortGenerated'
>;

export interface VisualHostPorts {
  readonly shell: Pick<Shell, 'session' | 'channel' | 'createPage'>;
  /** Null when no live window has that id. */
  createView(windowId: string, options: ViewOptions): ChildView | null;
  /** The built script that every visual's page gets first. */
  readonly bridgeScript: string;
  readonly clock: Clock;
  /** Only of a package that was admitted. */
  manifest(pluginId: string): PluginManifest | null;
  readAsset(pluginId: string, relativePath: string): Promise<Uint8Array | null>;
  readResource(
    windowId: string,
    pluginId: string,
    ref: PluginRef,
    maxBytes: number,
  ): Promise<Uint8Array | 'too-large' | null>;
  workbenchPid(windowId: string): Promise<number | null>;
  deliver(windowId: string, event: VisualEvent): void;
  readonly stage: VisualRenderStage;
  /** Null where nothing can be decoded: no render is handed on then. */
  readonly decoder: VisualDecoder | null;
}
