/*
 * Switches panels on clicks and keys, with a record for each node that holds its latest properties
 * and the selected key. Each path changes that key and then draws all items anew from it, so
 * triggers and panels cannot disagree. What the person chose outlasts new properties from the
 * plugin, unless these carry another revision or no longer have the chosen item.
 */
import type { PluginViewLocalControls } from '#contracts/plugin-api/views/operations/widget-properties.ts';
import type { SurfaceWidget, ViewSurface } from './contract.ts';

const STEPS: Readonly<Record<string, number>> = { ArrowLeft: -1, ArrowUp: -1, ArrowRight: 1, ArrowDown: 1 };

interface Controls {
  readonly element: HTMLElement;
  readonly listeners: AbortController;
  props: PluginViewLocalControls;
  /**
   * The key of the open item; an empty string means that no disclosure is open.
   */
  selected: string;
}

/** Tabs and disclosures that switch in the window, without waiting for the plugin. */
export function createLocalControls(surface: ViewSurface): SurfaceWidget {
  const all = new Map<number, Controls>();

  function find({ element }: Controls, name: string): HTMLElement | null {
    // Ids carry the view's scope, so the name "a" in the scope "v1" is looked up as "v1-a", and
    // only inside this element.
    return element.querySelector(`#${CSS.escape(`${surface.scope}-${name}`)}`);
  }

  function draw(controls: Controls): void {
    const areTabs = controls.props.kind === 'tabs';
    for (const item of controls.props.items) {
      const trigger = find(controls, item.trigger);
      const panel = find(controls, item.panel);
      // An item whose nodes are not both there is passed over; a later drawing picks it up.
      if (!trigger || !panel) continue;
      const isSelected = item.key === controls.selected;
      panel.hidden = !isSelected;
      trigger.classList.toggle('v-on', isSelected);
      trigger.setAttribute('aria-controls', panel.id);
      trigger.setAttribute(areTabs ? 'aria-selected' : 'aria-expanded', String(isSelected));
      if (!areTabs) continue;
      trigger.role = 'tab';
      // Only the selected tab is reached with the Tab key; the arrow keys lead to the others.
      trigger.tabIndex = isSelected ? 0 : -1;
      trigger.parentElement!.role ??= 'tablist';
      panel.role = 'tabpanel';
      panel.setAttribute('aria-labelledby', trigger.id);
    }
  }

  function indexAt(controls: Controls, { target }: Event): number {
    // A click on something inside a trigger counts as one on the trigger. Outside of them all the
    // answer is -1, for which both callers do nothing.
    return controls.props.items.findIndex(({ trigger }) => find(controls, trigger)?.contains(target as Node));
  }

  function onClick(controls: Controls, event: Event): void {
    const item = controls.props.items[indexAt(controls, event)];
    if (!item) return;
    // A second click closes an open disclosure, while a tab that is selected stays so.
    controls.selected = controls.props.kind === 'disclosure' && controls.selected === item.key ? '' : item.key;
    draw(controls);
  }

  function onKeyDown(controls: Controls, event: KeyboardEvent): void {
    const { kind, items } = controls.props;
    const ends: Readonly<Record<string, number>> = { Home: 0, End: -1 };
    const step = STEPS[event.key];
    if (kind !== 'tabs' || event.altKey || event.ctrlKey || event.metaKey) return;
    if (step === undefined && ends[event.key] === undefined) return;
    const index = indexAt(controls, event);
    if (index < 0) return;
    event.preventDefault();
    // Wraps around at both ends. Of three tabs, a step on from index 2 gives 3 % 3 = 0, and a step
    // back from 0 gives -1, which "at" reads as the last.
    const next = items.at(step === undefined ? ends[event.key]! : (index + step) % items.length)!;
    controls.selected = next.key;
    draw(controls);
    find(controls, next.trigger)?.focus();
  }

  function open(element: HTMLElement, props: PluginViewLocalControls): Controls {
    const controls = { element, props, selected: props.selected, listeners: new AbortController() };
    const { signal } = controls.listeners;
    element.addEventListener('click', (event) => onClick(controls, event), { signal });
    element.addEventListener('keydown', (event) => onKeyDown(controls, event), { signal });
    return controls;
  }

  return {
    components: {
      'local-controls'(nodeId, element, props) {
        // The handlers are attached only the first time and read the properties from the record,
        // so later ones reach them without listening again.
        const controls = all.get(nodeId) ?? open(element, props);
        const isStillThere =
          controls.selected === ''
            ? props.kind === 'disclosure'
            : props.items.some(({ key }) => key === controls.selected);
        // The same revision means that the plugin only drew again, so the person's choice is kept
        // as long as its item exists.
        if (props.revision !== controls.props.revision || !isStillThere) controls.selected = props.selected;
        controls.props = props;
        all.set(nodeId, controls);
        draw(controls);
      },
    },
    afterApply: () => all.forEach(draw),
    release(nodeId) {
      all.get(nodeId)?.listeners.abort();
      all.delete(nodeId);
    },
  };
}
