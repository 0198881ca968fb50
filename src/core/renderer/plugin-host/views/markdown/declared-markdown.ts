import { forgetOwnerRequests } from '../../../workbench/editor/preview/registries.ts';
import type { PluginEntry } from '../../activation/contract.ts';

/**
 * A preview may be drawn before the window knows its plugins, as one is that the person opens right after the start.
 * With every change of what they declare for Markdown it is drawn anew, and asks again for those that don't run yet.
 */
export function createDeclaredMarkdown(rerenderPreviews: () => void): (entries: readonly PluginEntry[]) => void {
  let known = '[]';
  return (entries) => {
    const declared = entries.flatMap(({ id, manifest }) => {
      const markdown = manifest?.contributes?.markdown;
      return markdown ? [[id, markdown]] : [];
    });
    const text = JSON.stringify(declared);
    if (text === known) return;
    known = text;
    forgetOwnerRequests();
    rerenderPreviews();
  };
}
