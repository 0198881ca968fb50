import type { PluginMarkdownRequirement } from '#contracts/plugin-api/views/markdown/requirements.ts';
import {
  pluginMarkdownOwnerBindings,
  pluginMarkdownWorkspaceBindings,
  pluginMarkdownWorkspaceRequirements,
} from '#contracts/plugin-api/views/markdown/pipeline-bindings.ts';
import type { MarkdownBinding } from '../contract.ts';
import { markdownWorkspacePort } from '../registries.ts';
import type { MarkdownResourceGeneration } from './resource-generation.ts';

/** What decides which rules may run on a document. */
export interface DocumentFacts {
  readonly origin: 'workspace' | 'transcluded' | 'owner-view';
  readonly ownerPluginId: string | null;
  readonly sourceClass: 'inline' | 'resource';
  readonly requirements: readonly PluginMarkdownRequirement[];
  readonly bindings: readonly MarkdownBinding[];
  readonly live: { readonly document?: boolean; readonly root?: boolean };
  /** Rules that nobody has bound may be offered. */
  readonly offer: boolean;
}

export interface TransformContext extends Partial<DocumentFacts> {
  /** False for a drawing that nobody sees: no plugin is started for it. */
  readonly visible?: boolean;
  readonly resources?: MarkdownResourceGeneration;
  readonly afterDraw?: (root: HTMLElement) => void;
  /** Saves a person's choice of a provider. */
  readonly choose?: ((binding: MarkdownBinding) => Promise<void>) | undefined;
  /** Where the notices stand, if not at the top of the root. They then count as no change of the root. */
  readonly noticesPlace?: HTMLElement;
}

export type ResolvedContext = TransformContext & DocumentFacts;

export function resolveMarkdownTransformContext(
  path: string,
  context: TransformContext,
  documentOpen: boolean,
): ResolvedContext {
  const port = markdownWorkspacePort();
  const saved = port?.bindings() ?? [];
  const { origin = 'workspace', ownerPluginId = null } = context;
  if (origin === 'owner-view') {
    const bindings = pluginMarkdownOwnerBindings(saved, ownerPluginId ?? '');
    const defaults = { sourceClass: 'inline', requirements: [], bindings, live: { document: documentOpen } } as const;
    return { ...defaults, ...context, origin, ownerPluginId, offer: false };
  }
  const bindings = context.bindings ?? pluginMarkdownWorkspaceBindings(saved, port?.pregrants() ?? []);
  return {
    sourceClass: 'resource',
    requirements: pluginMarkdownWorkspaceRequirements(bindings),
    live: { document: documentOpen, root: port?.contains(path) ?? false },
    ...context,
    origin,
    bindings,
    ownerPluginId: null,
    offer: origin === 'workspace' && port !== null,
  };
}
