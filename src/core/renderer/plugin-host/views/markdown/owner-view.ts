/** Markdown that a plugin draws in its own views, under the requirements that it declared. */
import {
  isPluginMarkdownRequirementsManifest,
  pluginMarkdownRequirements,
} from '#contracts/plugin-api/views/markdown/requirements.ts';
import { element as createElement } from '../../../ui/kit/element.ts';
import type { MarkdownBinding } from '../../../workbench/editor/preview/contract.ts';
import { markdownWorkspacePort } from '../../../workbench/editor/preview/registries.ts';
import { bindSafeLinks } from '../../../workbench/editor/preview/safety/safe-links.ts';
import type { PluginActionContexts } from '../../api/action-contexts.ts';
import type { WorkerViewHostPorts } from '../host/contract.ts';
import type { SurfaceWidget, ViewSurface } from '../surface/contract.ts';
import type { OwnerViewMarkdown, ViewMarkdownPorts } from './contract.ts';
import './markdown.css';

/**
 * The slice of the host's ports that a drawing needs: the plugin's id for ownership and logs, its
 * manifest for the declared requirements, and its actions for the gesture around a provider
 * choice.
 */
type Owner = Pick<WorkerViewHostPorts, 'pluginId' | 'manifest' | 'actions'>;
type Ports = Pick<ViewMarkdownPorts, 'ownerViews' | 'openExternal'>;

/** The Markdown drawings of one view. */
export class ViewMarkdownDrawings implements SurfaceWidget {
  readonly #owner: Owner;
  readonly #ports: Ports;
  /** Each element with the token of its latest drawing. */
  readonly #drawings = new Map<HTMLElement, object>();
  /** By node, the element inside it that holds the drawing: the node's own classes are the plugin's. */
  readonly #sheets = new Map<number, HTMLElement>();
  /**
   * Kept from the first draw that obtained it and reused by later ones. While it is undefined
   * nothing has been drawn yet, so a release then has no drawing to undo.
   */
  #window: OwnerViewMarkdown | undefined;

  readonly ops: NonNullable<SurfaceWidget['ops']>;

  constructor(surface: ViewSurface, owner: Owner, ports: Ports) {
    this.#owner = owner;
    this.#ports = ports;
    this.ops = { markdown: ({ id, text, requirements }) => this.#apply(surface, id, text, requirements) };
  }

  /** Refuses at once; draws later. */
  renderMarkdown(element: HTMLElement, text: string, requirementIds: readonly string[] = []): void {
    // The checks up to the token run synchronously and throw to the caller. A refused call
    // therefore leaves the element's earlier token, and with it an earlier drawing that is still
    // under way, untouched.
    const { pluginId, manifest, actions } = this.#owner;
    const requirements = pluginMarkdownRequirements(manifest);
    const undeclared = requirementIds.find((id) => !requirements.some((row) => row.id === id));
    if (undeclared !== undefined) {
      throw new Error(`markdown requirement "${undeclared}" is not declared in contributes.markdownRequirements`);
    }
    if (!isPluginMarkdownRequirementsManifest(manifest)) {
      throw new Error('the captured markdown requirements are invalid');
    }
    // An empty object serves purely as an identity. If text A and then text B are rendered into
    // one element, B's token replaces A's, so A stops at the comparison after its wait and cannot
    // overwrite B.
    const drawing = {};
    this.#drawings.set(element, drawing);
    const draw = async (): Promise<void> => {
      const drawer = (this.#window ??= await this.#ports.ownerViews());
      // A release during the wait removes the entry, so the lookup gives undefined and the draw
      // ends here as well.
      if (this.#drawings.get(element) !== drawing) return;
      drawer.bindOwnerViewMarkdownRequirements(element, requirementIds);
      await drawer.drawOwnerViewMarkdown(element, text, {
        ownerPluginId: pluginId,
        requirements,
        afterDraw: (root) => bindSafeLinks(root, (url) => this.#ports.openExternal(url)),
        choose: (binding) => chooseOwnerViewMarkdownProvider(actions, binding),
      });
    };
    // The caller has already returned, so a failure is logged here. The plain text is the
    // fallback, set through textContent so that it isn't parsed as HTML, and skipped once a newer
    // drawing or a release has taken the element.
    draw().catch((error: unknown) => {
      console.error(`[markdown] a view of ${pluginId} could not be drawn`, error);
      if (this.#drawings.get(element) === drawing) element.textContent = text;
    });
  }

  release(nodeId: number): void {
    const sheet = this.#sheets.get(nodeId);
    if (!sheet) return;
    this.#sheets.delete(nodeId);
    this.#releaseSheet(sheet);
  }

  /** For another widget, in a node that it has claimed. Answers what releases the drawing. */
  drawInto(parent: HTMLElement, text: string): () => void {
    // This sheet is not entered in the node map, so neither release nor dispose reaches it: the
    // caller must run the returned function.
    const sheet = parent.appendChild(createSheet());
    this.renderMarkdown(sheet, text);
    return () => this.#releaseSheet(sheet);
  }

  dispose(): void {
    // Release deletes from the map being walked. Map iteration allows that, and the remaining keys
    // are still visited.
    for (const nodeId of this.#sheets.keys()) this.release(nodeId);
  }

  #releaseSheet(sheet: HTMLElement): void {
    // The token goes first, so a draw that is still waiting for the drawer finds itself outdated.
    this.#drawings.delete(sheet);
    this.#window?.releaseOwnerViewMarkdown(sheet);
  }

  *#apply(surface: ViewSurface, nodeId: number, text: string, requirements?: readonly string[]) {
    yield* surface.claim(nodeId, this);
    // A second markdown op on the same node reuses its sheet, so the new text replaces the old
    // instead of being appended below it.
    const sheet = this.#sheets.get(nodeId) ?? surface.element(nodeId).appendChild(createSheet());
    this.#sheets.set(nodeId, sheet);
    this.renderMarkdown(sheet, text, requirements);
  }
}

function createSheet(): HTMLElement {
  return createElement('div', { class: 'markdown-content plugin-view-markdown' });
}

/** The person chose, in the drawing, whose rule answers a requirement. The plugin gets nothing of that gesture. */
export async function chooseOwnerViewMarkdownProvider(
  actions: Pick<PluginActionContexts, 'beginGesture' | 'consume' | 'endGesture'>,
  binding: MarkdownBinding,
): Promise<void> {
  const workspace = markdownWorkspacePort();
  if (!workspace) throw new Error('markdown_choice_unavailable: this window cannot save a choice');
  // The gesture spans just the synchronous consume call. It is ended even if that throws, and
  // before the wait for the save, so it doesn't stay open meanwhile.
  actions.beginGesture(['picker']);
  try {
    actions.consume('picker');
  } finally {
    actions.endGesture();
  }
  await workspace.enable(binding);
}
