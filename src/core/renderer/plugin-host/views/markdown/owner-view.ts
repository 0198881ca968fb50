/** Markdown that a plugin draws in its own views, under the requirements that it declared. */
import type { PluginMarkdownStoredBinding } from '#contracts/plugin-api/views/markdown/bindings.ts';
import {
  isPluginMarkdownRequirementsManifest,
  pluginMarkdownRequirements,
} from '#contracts/plugin-api/views/markdown/requirements.ts';
import type { MarkdownBinding } from '../../../workbench/editor/preview/contract.ts';
import { markdownWorkspacePort } from '../../../workbench/editor/preview/registries.ts';
import { bindSafeLinks } from '../../../workbench/editor/preview/safe-links.ts';
import type { PluginActionContexts } from '../../api/action-contexts.ts';
import type { WorkerViewHostPorts } from '../host/contract.ts';
import type { SurfaceWidget, ViewSurface } from '../surface/contract.ts';
import type { OwnerViewMarkdown, ViewMarkdownPorts } from './contract.ts';

type Owner = Pick<WorkerViewHostPorts, 'pluginId' | 'manifest' | 'actions'>;
type Ports = Pick<ViewMarkdownPorts, 'ownerViews' | 'openExternal'>;

/** The Markdown drawings of one view. */
export class ViewMarkdownDrawings implements SurfaceWidget {
  readonly #owner: Owner;
  readonly #ports: Ports;
  /** Each element with the token of its latest drawing. */
  readonly #drawings = new Map<HTMLElement, object>();
  #window: OwnerViewMarkdown | undefined;

  readonly ops: NonNullable<SurfaceWidget['ops']>;

  constructor(surface: ViewSurface, owner: Owner, ports: Ports) {
    this.#owner = owner;
    this.#ports = ports;
    this.ops = { markdown: ({ id, text, requirements }) => this.#apply(surface, id, text, requirements) };
  }

  /** Refuses at once; draws later. */
  renderMarkdown(element: HTMLElement, text: string, requirementIds: readonly string[] = []): void {
    const { pluginId, manifest, actions } = this.#owner;
    const requirements = pluginMarkdownRequirements(manifest);
    const undeclared = requirementIds.find((id) => !requirements.some((row) => row.id === id));
    if (undeclared !== undefined) {
      throw new Error(`markdown requirement "${undeclared}" is not declared in contributes.markdownRequirements`);
    }
    if (!isPluginMarkdownRequirementsManifest(manifest)) {
      throw new Error('the captured markdown requirements are invalid');
    }
    const drawing = {};
    this.#drawings.set(element, drawing);
    const draw = async (): Promise<void> => {
      const drawer = (this.#window ??= await this.#ports.ownerViews());
      if (this.#drawings.get(element) !== drawing) return;
      drawer.bindOwnerViewMarkdownRequirements(element, requirementIds);
      await drawer.drawOwnerViewMarkdown(element, text, {
        ownerPluginId: pluginId,
        requirements,
        afterDraw: (root) => bindSafeLinks(root, (url) => this.#ports.openExternal(url)),
        choose: (binding) => chooseOwnerViewMarkdownProvider(actions, binding),
      });
    };
    draw().catch((error: unknown) => {
      console.error(`[markdown] a view of ${pluginId} could not be drawn`, error);
      if (this.#drawings.get(element) === drawing) element.textContent = text;
    });
  }

  release(_nodeId: number, element: HTMLElement): void {
    if (this.#drawings.has(element)) this.#releaseViewMarkdown(element);
  }

  dispose(): void {
    for (const element of this.#drawings.keys()) this.#releaseViewMarkdown(element);
  }

  *#apply(surface: ViewSurface, nodeId: number, text: string, requirements?: readonly string[]) {
    yield* surface.claim(nodeId, this);
    this.renderMarkdown(surface.element(nodeId), text, requirements);
  }

  #releaseViewMarkdown(element: HTMLElement): void {
    this.#drawings.delete(element);
    this.#window?.releaseOwnerViewMarkdown(element);
  }
}

/** The person chose, in the drawing, whose rule answers a requirement. The plugin gets nothing of that gesture. */
export async function chooseOwnerViewMarkdownProvider(
  actions: Pick<PluginActionContexts, 'beginGesture' | 'consume' | 'endGesture'>,
  binding: MarkdownBinding | PluginMarkdownStoredBinding,
): Promise<void> {
  const workspace = markdownWorkspacePort();
  if (!workspace) throw new Error('markdown_choice_unavailable: this window cannot save a choice');
  actions.beginGesture(['picker']);
  try {
    actions.consume('picker');
  } finally {
    actions.endGesture();
  }
  await workspace.enable({ ...binding });
}
