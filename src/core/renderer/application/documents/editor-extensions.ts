import type { Extension } from '@codemirror/state';

export interface EditorIdentity {
  readonly tabId: string;
  readonly filePath: string | undefined;
}

export type EditorExtensionFactory = (editor: EditorIdentity) => Extension | null | undefined;

/** The plugins' factories of editor extensions, in the order in which they came. */
export class EditorExtensionFactories {
  readonly #table = new Map<string, { readonly pluginId: string; readonly factory: EditorExtensionFactory }>();
  #sequence = 0;

  /** Answers what removes it again. Open editors follow with `refreshEditorExtensions`. */
  register(pluginId: string, factory: EditorExtensionFactory): () => void {
    const key = `ext-${++this.#sequence}`;
    this.#table.set(key, { pluginId, factory });
    return () => void this.#table.delete(key);
  }

  values(): Iterable<{ readonly pluginId: string; readonly factory: EditorExtensionFactory }> {
    return this.#table.values();
  }

  clear(): void {
    this.#table.clear();
  }
}

export interface EditorExtensionPorts {
  readonly factories: EditorExtensionFactories;
  /** Whether a tab shows a guarded configuration, of which plugins and assistants see nothing. */
  readonly isProtected: (tabId: string) => boolean;
  /** What the workbench's own features add to an editor. */
  readonly featureExtensions: (tabId: string, filePath: string | undefined) => readonly Extension[];
}

/** What plugins add to one editor. A factory that fails costs its own extension only. */
export function computePluginEditorExtensions(
  ports: Pick<EditorExtensionPorts, 'factories' | 'isProtected'>,
  tabId: string,
  filePath: string | undefined,
): readonly Extension[] {
  if (ports.isProtected(tabId)) return [];
  return [...ports.factories.values()].flatMap(({ pluginId, factory }) => {
    try {
      const extension = factory({ tabId, filePath });
      return extension ? [extension] : [];
    } catch (error) {
      console.error(`[plugin ${pluginId}] editor extension factory failed:`, error);
      return [];
    }
  });
}

/** Everything that an editor gets from outside and that may change while it is open: the plugins' first. */
export function createIdeEditorExtensions(
  ports: EditorExtensionPorts,
  tabId: string,
  filePath: string | undefined,
): readonly Extension[] {
  if (ports.isProtected(tabId)) return [];
  return [...computePluginEditorExtensions(ports, tabId, filePath), ...ports.featureExtensions(tabId, filePath)];
}
