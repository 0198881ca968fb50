import type { MenuAction } from '#core/shared/settings/commands.ts';
import type { CodeFeatures } from '../../application/documents/contract.ts';
import type { MenuEntry } from '../../ui/menus/context-menu.ts';
import type { WindowFeature } from './contract.ts';
import { NO_FEATURE_PORTS, type FeaturePorts } from './ports.ts';

/** The records of a window's features, and what they answer together. One that fails leaves the others to theirs. */
export class FeatureSet {
  #features: readonly WindowFeature[] = [];
  #ports = NO_FEATURE_PORTS;

  /** In the order in which they joined. */
  get all(): readonly WindowFeature[] {
    return this.#features;
  }

  get ports(): FeaturePorts {
    return this.#ports;
  }

  add(feature: WindowFeature): void {
    for (const name of Object.keys(feature.ports ?? {})) {
      if (this.#features.some(({ ports = {} }) => name in ports)) throw new Error(`two features serve "${name}"`);
    }
    this.#features = [...this.#features, feature];
    this.#ports = { ...this.#ports, ...feature.ports };
  }

  tell(tell: (feature: WindowFeature) => void): void {
    this.gather((feature) => {
      tell(feature);
      return [];
    });
  }

  gather<Item>(ask: (feature: WindowFeature) => readonly Item[] | undefined): Item[] {
    return this.#features.flatMap((feature) => {
      try {
        return ask(feature) ?? [];
      } catch (error) {
        console.error('[app] a feature failed:', error);
        return [];
      }
    });
  }

  /** Each feature's rows behind a separator, for the end of a menu. */
  menuRows(ask: (feature: WindowFeature) => readonly MenuEntry[] | undefined): MenuEntry[] {
    return this.gather((feature) => {
      const rows = ask(feature) ?? [];
      return rows.length === 0 ? [] : ['sep' as const, ...rows];
    });
  }

  /** Runs a command: by the last joined feature whose condition holds, else by the first that has a route. */
  run(action: MenuAction): void {
    const routed = this.#features.filter(({ routes }) => routes?.[action]);
    const feature = routed.findLast(({ conditions }) => conditions?.[action]?.() ?? true) ?? routed[0];
    feature?.routes?.[action]?.();
  }

  /** Whether a command would do something now. */
  applies(action: MenuAction): boolean {
    const concerned = this.#features.filter(({ routes, conditions }) => routes?.[action] ?? conditions?.[action]);
    return concerned.length === 0 || concerned.some(({ conditions }) => conditions?.[action]?.() ?? true);
  }

  /** What follows the open documents, as one. */
  code(showNavigationMenu: CodeFeatures['showNavigationMenu']): CodeFeatures {
    return {
      editorExtensions: (...values) => this.gather(({ code }) => code?.editorExtensions?.(...values)),
      breakpointGutter: (tabId) => this.gather(({ code }) => [code?.breakpointGutter?.(tabId) ?? []]),
      documentOpened: (...values) => this.tell(({ code }) => code?.documentOpened?.(...values)),
      documentChanged: (...values) => this.tell(({ code }) => code?.documentChanged?.(...values)),
      prepareSave: (tabId) => {
        const preparing = this.gather(({ code }) => [code?.prepareSave?.(tabId)]).filter((each) => each !== undefined);
        return preparing.length > 0 ? Promise.all(preparing) : undefined;
      },
      documentSaved: (...values) => this.tell(({ code }) => code?.documentSaved?.(...values)),
      documentClosed: (...values) => this.tell(({ code }) => code?.documentClosed?.(...values)),
      decorateEditor: (...values) => this.tell(({ code }) => code?.decorateEditor?.(...values)),
      navigate: (...values) => this.tell(({ code }) => code?.navigate?.(...values)),
      followHyperlink: (...values) => this.tell(({ code }) => code?.followHyperlink?.(...values)),
      showNavigationMenu,
    };
  }
}
