/** Texts that the window holds for a plugin and shows in its view, without the plugin ever reading them. */
import { PluginRefRefusedError } from '#contracts/plugin-api/contracts/refs.ts';
import type { PluginViewOp } from '#contracts/plugin-api/views/operations/operations.ts';
import type { Steps } from '#core/shared/lifecycle/steps.ts';
import { yamlScalar } from '#core/shared/text/yaml-scalar.ts';
import { element } from '../../../ui/kit/element.ts';
import type { PluginRefRegistry } from '../../api/ref-registry.ts';
import type { SurfaceWidget, ViewSurface } from './contract.ts';

export const PROTECTED_TEXT_SELECTOR = '[data-view-protected]';

/** Null for a ref that is not this view's, and for a leaf that it doesn't have. */
export function readSensitiveLeaf(
  registry: PluginRefRegistry | undefined,
  viewId: string,
  ref: unknown,
  leaf: number,
): string | null {
  try {
    const record = registry?.resolve<{ readonly values: readonly string[] }>('SensitiveTextRef', ref);
    return record?.scope === viewId ? (record.payload.values[leaf] ?? null) : null;
  } catch (error) {
    if (error instanceof PluginRefRefusedError) return null;
    throw error;
  }
}

/** What does not fit is in the tooltip. */
const LINES = 'display: block; overflow: hidden; white-space: pre; text-overflow: ellipsis';
const FORMATS = { plain: (text: string) => text, 'json-string': JSON.stringify, 'yaml-scalar': yamlScalar };

export function createHostTexts(surface: ViewSurface): SurfaceWidget {
  const widget: SurfaceWidget = { ops: { 'host-text': draw } };

  function* draw(op: PluginViewOp<'host-text'>): Steps {
    const { id, ref, leaf, format = 'plain', prefix = '', suffix = '', emptyText } = op;
    const target = surface.element(id);
    const text = surface.ports.readSensitiveLeaf?.(ref, leaf) ?? null;
    const isEmpty = text === null || (text === '' && emptyText !== undefined);
    const shown = isEmpty ? (emptyText ?? '') : prefix + FORMATS[format](text) + suffix;
    if (op.target === 'title') {
      target.title = shown;
      return;
    }
    yield* surface.retire(target, false);
    yield* surface.claim(id, widget);
    // In a shadow root it is no part of the value of an option or a text area around it, and no style tells its size.
    const holder = element('span', { 'data-view-protected': true });
    const lines = element('span', { title: shown }, shown);
    lines.style.cssText = LINES;
    holder.attachShadow({ mode: 'open' }).append(lines);
    target.replaceChildren(holder);
  }

  return widget;
}
