/*
 * Shows a profile in one of several modes and draws toolbar and content anew from a few fields.
 * Handlers first set the mode, the focused node or group, the page or the comparison, and then
 * refresh; `#samples` and `#heap` choose the graph or table that fits. The tables share one page
 * position, so a handler that switches to other rows sets it back to 0 first. Choosing a cost is
 * different: it goes to the editors through a port and redraws nothing here.
 */
import type { PerformanceProfileFact } from '#contracts/shared/developer/profiling/evidence.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { PROFILE_VIEW_LIMITS } from '#core/shared/developer/insights/limits.ts';
import type {
  HeapConstructorGroup,
  HeapNode,
  HeapProfile,
  ProfileCost,
  ProfileDocument,
  ProfileTreeNode,
  SampledProfile,
} from '#core/shared/developer/insights/profile-document.ts';
import { compareHeaps, profileTree } from '#core/shared/developer/insights/profile-presentation.ts';
import { element } from '../../ui/kit/element.ts';
import { kitButton } from '../../ui/kit/kit-button.ts';
import { formatAmount } from '../../ui/views/format.ts';
import { flameGraph } from './flame-graph.ts';
import { pagedTable } from './paged-table.ts';
import { constructorTable, functionTable, objectTable, type SourcePorts, treeTable } from './profile-tables.ts';
import './profiling.css';

export interface ProfileViewPorts extends SourcePorts {
  /** Replaces the editors' hot lines. */
  annotate(profile: SampledProfile, cost: ProfileCost): void;
  readonly background: (label: string, work: () => Promise<unknown>) => void;
  /** Lets the person choose a second heap profile. */
  compare(): Promise<HeapProfile | undefined>;
}

/** What the performance assistant brings to one view. */
export interface ProfileAssistantPresentation {
  readonly fact: PerformanceProfileFact;
  render(
    aside: HTMLElement,
    background: ProfileViewPorts['background'],
    heaps?: { readonly before: HeapProfile; readonly after: HeapProfile },
  ): void;
}

/**
 * The first mode of a kind is the one a new view opens in. The names are also the ends of message
 * keys.
 */
const MODES = { samples: ['flame', 'heavy', 'top', 'bottom', 'functions'], heap: ['heap', 'comparison'] } as const;
type Mode = (typeof MODES)[ProfileDocument['kind']][number];

/** One parsed profile, as graphs and tables. It never talks to the host. */
export class ProfileView {
  readonly profile: ProfileDocument;
  readonly el: HTMLElement;
  readonly #ports: ProfileViewPorts;
  readonly #toolbar = element('div', { class: 'v-toolbar' });
  readonly #content = element('div', { class: 'profile-content' });
  readonly #assistantPanel = element('aside', { class: 'profile-assistant' });
  /**
   * An object and not a number, because `pagedTable` writes the current page into it and reads it
   * at the next drawing.
   */
  readonly #place = { page: 0 };
  #assistantPresentation: ProfileAssistantPresentation | null = null;
  #mode: Mode;
  #comparison: HeapProfile | null = null;
  /**
   * Null shows the whole tree. The node belongs to the tree of one mode, so `#press` clears it.
   */
  #focusedTree: ProfileTreeNode | null = null;
  /** The constructor whose objects are shown. */
  #focusedGroup: HeapConstructorGroup | null = null;
  /**
   * Made when objects are first shown, then kept, since the view holds the same profile
   * throughout.
   */
  #nodesById: ReadonlyMap<number, HeapNode> | undefined;
  #selectedCost: ProfileCost = 'total';
  #disposed = false;

  constructor(profile: ProfileDocument, ports: ProfileViewPorts) {
    this.profile = profile;
    this.#ports = ports;
    this.#mode = MODES[profile.kind][0];
    this.el = element('div', { class: 'profile-view' }, this.#toolbar, this.#content, this.#assistantPanel);
    this.refresh();
    // The same cost that the select starts with.
    if (profile.kind === 'samples') ports.annotate(profile, 'total');
  }

  /**
   * Page, zoom and chosen group survive, as they live in fields. The keyboard focus does not when
   * it was on a replaced element; `#refreshAndFocus` is for that.
   */
  refresh(): void {
    const { profile } = this;
    this.#toolbar.replaceChildren(
      this.#modeButtons(),
      ...(profile.kind === 'samples' ? this.#sampleTools(profile) : []),
    );
    const cutNote = (): Element =>
      element('div', { class: 'v-banner v-info' }, t('profiles.cutStacks', { depth: PROFILE_VIEW_LIMITS.depth }));
    this.#content.replaceChildren(
      ...(profile.kind === 'samples' && profile.cutStacks ? [cutNote()] : []),
      ...(profile.kind === 'samples' ? this.#samples(profile) : this.#heap(profile)),
    );
    this.refreshAssistant();
  }

  /**
   * Texts are set when the elements are made, so a change of language takes a full redraw.
   */
  refreshLabels(): void {
    this.refresh();
  }

  connectAssistant(presentation: ProfileAssistantPresentation): void {
    this.#assistantPresentation = presentation;
    this.refresh();
  }

  /** The assistant calls it whenever it has something else to show. */
  refreshAssistant(): void {
    // Once a second heap is chosen, both are passed on, also while the plain heap mode is shown.
    const [before, after] = [this.profile, this.#comparison];
    const heaps = before.kind === 'heap' && after ? { before, after } : undefined;
    this.#assistantPresentation?.render(this.#assistantPanel, this.#ports.background, heaps);
  }

  dispose(): void {
    // Tells a comparison still being chosen not to redraw a view that is gone.
    this.#disposed = true;
    this.el.remove();
  }

  /** What had the keyboard is drawn anew, so its successor takes it. */
  #refreshAndFocus(selector: string): void {
    // Asked before `refresh`, which removes the focused element and the focus with it. If the
    // focus was elsewhere, it is not taken.
    const hadFocus = this.el.contains(document.activeElement);
    this.refresh();
    this.#content.scrollTop = 0;
    if (hadFocus) this.el.querySelector<HTMLElement | SVGElement>(selector)?.focus({ preventScroll: true });
  }

  #modeButtons(): HTMLElement {
    const buttons = MODES[this.profile.kind].map((mode) =>
      element(
        'button',
        { type: 'button', class: 'v-segment', 'aria-pressed': mode === this.#mode, onclick: () => this.#press(mode) },
        t(`profiles.${mode}`),
      ),
    );
    return element('div', { class: 'v-segments', role: 'group' }, ...buttons);
  }

  #press(mode: Mode): void {
    // The first press asks for the second heap in the background and, once there is one, presses
    // again, this time past this branch. A choice given up leaves the mode as it was; later
    // presses reuse the heap.
    if (mode === 'comparison' && !this.#comparison) {
      this.#ports.background(t('profiles.compare'), async () => {
        const chosen = await this.#ports.compare();
        if (!chosen || this.#disposed) return;
        this.#comparison = chosen;
        this.#press(mode);
      });
      return;
    }
    this.#mode = mode;
    this.#place.page = 0;
    // Both would point into what the former mode showed. Clearing the group is also the way back:
    // a press on the heap mode leads from the objects to the constructors.
    this.#focusedTree = null;
    this.#focusedGroup = null;
    this.#refreshAndFocus('[aria-pressed="true"]');
  }

  #zoom(node: ProfileTreeNode | null): void {
    this.#focusedTree = node;
    // The first `g` is the root's box, which starts as the graph's Tab stop.
    this.#refreshAndFocus('.profile-flame g');
  }

  #sampleTools(profile: SampledProfile): HTMLElement[] {
    const options = (['total', 'self'] as const).map((cost) =>
      element('option', { value: cost, selected: cost === this.#selectedCost }, t(`profiles.${cost}`)),
    );
    // `select` is declared below, but the handler runs after it is set.
    const onchange = (): void => {
      this.#selectedCost = select.value === 'self' ? 'self' : 'total';
      this.#ports.annotate(profile, this.#selectedCost);
    };
    const label = t('profiles.cost');
    const select = element(
      'select',
      { class: 'v-select v-auto', 'aria-label': label, title: label, onchange },
      ...options,
    );
    if (!this.#focusedTree) return [select];
    return [select, kitButton({ label: t('profiles.resetZoom'), onClick: () => this.#zoom(null) })];
  }

  #samples(profile: SampledProfile): Element[] {
    const [mode, ports] = [this.#mode, this.#ports];
    if (mode === 'functions') return pagedTable(functionTable(profile, ports), this.#place);
    const tree = profileTree(profile, mode === 'bottom', mode === 'heavy' || mode === 'bottom');
    if (mode === 'top' || mode === 'bottom') return pagedTable(treeTable(profile, tree, ports), this.#place);
    // The graph divides by its root's total, so zero must not get there. A zoomed node was itself
    // a drawn box, which takes a share of a positive total, so its own is above zero too.
    if (tree.total <= 0) return [element('p', { class: 'profile-message' }, t('profiles.noSamples'))];
    return [
      flameGraph(this.#focusedTree ?? tree, {
        frames: profile.frames,
        weight: (value) => formatAmount(value, profile.unit),
        zoom: (node) => this.#zoom(node),
        openSource: (frame) => ports.openSource(frame),
      }),
    ];
  }

  #heap(profile: HeapProfile): Element[] {
    if (this.#mode === 'comparison' && this.#comparison) {
      return pagedTable(constructorTable(compareHeaps(profile, this.#comparison)), this.#place);
    }
    if (this.#focusedGroup) {
      this.#nodesById ??= new Map(profile.nodes.map((node) => [node.id, node]));
      return pagedTable(objectTable(this.#focusedGroup, this.#nodesById), this.#place);
    }
    // The page counted constructors until now; the objects start at their first.
    const activate = (group: HeapConstructorGroup): void => {
      this.#focusedGroup = group;
      this.#place.page = 0;
      this.#refreshAndFocus('tbody tr');
    };
    // Opening a group is added here alone, so rows of the comparison and of the object table do
    // not react to Enter.
    return pagedTable({ ...constructorTable(profile.constructors), activate }, this.#place);
  }
}
