/** The popups that a plugin's rule fills for the links it annotated, in previews and in editors. A window has one. */
import { PLUGIN_MARKDOWN_PREVIEW_LIMITS as LIMITS } from '#contracts/plugin-api/views/markdown/limits.ts';
import type { PluginMarkdownNode } from '#contracts/plugin-api/views/markdown/nodes.ts';
import { pluginMarkdownPreviewTreeIssue } from '#contracts/plugin-api/views/markdown/tree.ts';
import { element } from '../../../../ui/kit/element.ts';
import { bindPreviewLinks } from '../safety/safe-links.ts';
import { PREVIEW_CLOSE_DELAY_MS, PREVIEW_GAP_PX } from './limits.ts';
import { previewProviders, ruleEndings, ruleKey } from './registry.ts';
import { renderMarkdownAst } from './tree-drawing.ts';
import '../preview.css';
import './rules.css';

/** What stands behind a drawn node, or behind an editor's span. */
export interface RecordedPatch {
  readonly pluginId: string;
  readonly ruleId: string;
  readonly from: number;
  readonly to: number;
  readonly sourceRevision: number;
}

type BindLinks = (root: HTMLElement) => void;
type Timer = ReturnType<typeof setTimeout>;

interface Opening {
  readonly anchor: HTMLElement;
  readonly key: string;
}

interface Popup extends Opening {
  /** Its abort takes away all that the popup has. */
  readonly life: AbortController;
  isPinned: boolean;
  closing?: Timer;
}

/**
 * Weak keys let a record go together with its element when a drawing is thrown away.
 */
const patches = new WeakMap<Element, RecordedPatch>();
const bound = new WeakSet<Element>();
let dwell: Timer | undefined;
/**
 * The opening begun last. An opening compares itself with this by identity after each wait, so
 * storing another one, or undefined, is what cancels it.
 */
let pending: Opening | undefined;
let live: Popup | undefined;

// When a rule ends, neither an answer still awaited from it nor a popup it has filled may stay.
ruleEndings.preview.add((key) => {
  if (pending?.key === key) pending = undefined;
  if (live?.key === key) closeMarkdownPreview();
});

export function recordMarkdownPatch(drawn: Element, patch: RecordedPatch): void {
  patches.set(drawn, { ...patch });
}

/**
 * Does nothing when no popup is open. The abort runs the listener that `show` has set, which
 * removes the popup and gives back its slot.
 */
export function closeMarkdownPreview(): void {
  clearTimeout(live?.closing);
  live?.life.abort();
  live = undefined;
}

/** Binds a root once, for all annotated links that it will ever hold. */
export function bindMarkdownPreviews(root: HTMLElement, bindLinks: BindLinks): void {
  if (bound.has(root)) return;
  bound.add(root);
  const on = <Type extends keyof HTMLElementEventMap>(
    type: Type,
    handle: (anchor: HTMLElement, event: HTMLElementEventMap[Type]) => void,
  ) =>
    root.addEventListener(type, (event) => {
      const anchor = event.target instanceof Element && event.target.closest<HTMLElement>('[data-preview-key]');
      // Moving between the children of one anchor fires `pointerout` and `pointerover` as well;
      // `relatedTarget` is then still inside the anchor and the event is skipped. A click has null
      // there and a key press has no such field, so both get through.
      const isWithin = 'relatedTarget' in event && anchor && anchor.contains(event.relatedTarget as Node | null);
      if (anchor && !isWithin) handle(anchor, event);
    });
  on('pointerover', (anchor) => startDwell(anchor, bindLinks));
  on('pointerout', (anchor) => leave(anchor, 0));
  on('focusout', (anchor) => leave(anchor, 0));
  // Pins the open popup for `pinMs`. Once pinned, it ignores the pointer leaving and `keepOpen`,
  // so only this timer, another click that starts it anew, or an outright close decides its end.
  on('click', (anchor) => {
    if (live?.anchor !== anchor) return;
    scheduleClose(LIMITS.pinMs);
    live.isPinned = true;
  });
  on('keydown', (anchor, event) => {
    if (!(event.ctrlKey || event.metaKey) || event.key.toLowerCase() !== 'i') return;
    event.preventDefault();
    event.stopPropagation();
    clearTimeout(dwell);
    void openMarkdownPreview(anchor, bindLinks);
  });
}

/** For an element outside a preview. Each call brings its present patch. */
export function bindMarkdownPreviewAnchor(
  anchor: HTMLElement,
  patch: RecordedPatch,
  bindLinks: BindLinks = bindPreviewLinks,
): void {
  // Recorded before the check, so that a repeated call renews the patch while the listeners stay
  // single. They read the patch only when a preview opens; `bindLinks` remains that of the first
  // call.
  recordMarkdownPatch(anchor, patch);
  if (bound.has(anchor)) return;
  bound.add(anchor);
  anchor.addEventListener('pointerenter', () => startDwell(anchor, bindLinks));
  anchor.addEventListener('pointerleave', () => leave(anchor, PREVIEW_CLOSE_DELAY_MS));
}

function startDwell(anchor: HTMLElement, bindLinks: BindLinks): void {
  clearTimeout(dwell);
  if (live?.anchor === anchor) keepOpen();
  else dwell = setTimeout(() => void openMarkdownPreview(anchor, bindLinks), LIMITS.dwellMs);
}

/**
 * Forgetting `pending` keeps an answer that is still under way from being shown. With a delay the
 * pointer has time to cross the gap into the popup, whose `pointerenter` then calls `keepOpen`;
 * with 0 the popup closes at once.
 */
function leave(anchor: HTMLElement, delayMs: number): void {
  clearTimeout(dwell);
  if (pending?.anchor === anchor) pending = undefined;
  if (live?.anchor !== anchor || live.isPinned) return;
  if (delayMs === 0) closeMarkdownPreview();
  else scheduleClose(delayMs);
}

/**
 * A pinned popup keeps its timer, so hovering over it doesn't prolong it.
 */
function keepOpen(): void {
  if (!live?.isPinned) clearTimeout(live?.closing);
}

function scheduleClose(delayMs: number): void {
  clearTimeout(live?.closing);
  if (live) live.closing = setTimeout(closeMarkdownPreview, delayMs);
}

async function openMarkdownPreview(anchor: HTMLElement, bindLinks: BindLinks): Promise<void> {
  // The link itself may have no record; then that of the plugin node around it counts.
  const patch = patches.get(anchor) ?? patches.get(anchor.closest('.md-plugin-node') ?? anchor);
  if (!patch) return;
  const { pluginId, ruleId, from, to, sourceRevision } = patch;
  const opening: Opening = (pending = { anchor, key: ruleKey({ pluginId, id: ruleId }) });
  const isWanted = (): boolean => pending === opening && anchor.isConnected;
  try {
    const provide = previewProviders.get(opening.key);
    // Without a provider for the key this yields undefined, and the function ends quietly at the
    // next line.
    const tree = await withDeadline(provide?.(anchor.dataset['previewKey'] ?? '', { from, to }, sourceRevision));
    if (tree === undefined || tree === null || !isWanted()) return;
    const issue = pluginMarkdownPreviewTreeIssue(tree);
    if (issue) throw new Error(issue);
    // The old popup goes only when a valid tree is at hand, but before a slot is sought, because
    // it occupies one itself.
    closeMarkdownPreview();
    const releaseSlot = await acquireApplicationSlot();
    // The pointer may have left during the wait for a slot, so the wish is checked again and a
    // slot that is no longer needed is handed back.
    if (releaseSlot && isWanted()) show(opening, tree as PluginMarkdownNode, bindLinks, releaseSlot);
    else releaseSlot?.();
  } catch (error) {
    console.warn(`[markdown] ${opening.key} gave no hover preview`, error);
  }
}

function show(opening: Opening, tree: PluginMarkdownNode, bindLinks: BindLinks, releaseSlot: () => void): void {
  const { anchor } = opening;
  const life = new AbortController();
  const { signal } = life;
  const id = 'md-hover-preview';
  const onpointerleave = (): void => leave(anchor, PREVIEW_CLOSE_DELAY_MS);
  const popup = element('div', {
    id,
    class: 'markdown-content',
    role: 'tooltip',
    onpointerenter: keepOpen,
    onpointerleave,
  });
  popup.append(renderMarkdownAst(tree, { isCurrent: () => !signal.aborted }));
  bindLinks(popup);
  document.body.append(popup);
  // Only after the popup is in the document does it have a size to be placed by.
  place(popup, anchor);
  anchor.setAttribute('aria-describedby', id);
  // Listening on the window in the capture phase closes the popup even if an element further down
  // stops the key. The signal removes the listener together with the popup.
  window.addEventListener('keydown', ({ key }) => key === 'Escape' && closeMarkdownPreview(), {
    signal,
    capture: true,
  });
  // An anchor that is drawn anew or hidden tells of no pointer leaving it.
  const sight = new IntersectionObserver((entries) => !entries.at(-1)!.isIntersecting && closeMarkdownPreview());
  sight.observe(anchor);
  signal.addEventListener('abort', () => {
    sight.disconnect();
    anchor.removeAttribute('aria-describedby');
    popup.remove();
    releaseSlot();
  });
  live = { ...opening, life, isPinned: false };
}

function place(popup: HTMLElement, anchor: HTMLElement): void {
  const { left, top, bottom } = anchor.getBoundingClientRect();
  const { width, height } = popup.getBoundingClientRect();
  // Below the anchor if there is room, else above. In a window 800 high, an anchor from 680 to 700
  // has no room below for a popup 200 high, so its top lies at 480 less the gap. A popup too large
  // for either place starts at 0.
  const fitsBelow = bottom + PREVIEW_GAP_PX + height <= window.innerHeight;
  const y = fitsBelow ? bottom + PREVIEW_GAP_PX : top - PREVIEW_GAP_PX - height;
  const x = left + width <= window.innerWidth ? left : window.innerWidth - width - PREVIEW_GAP_PX;
  Object.assign(popup.style, { top: `${Math.max(0, Math.round(y))}px`, left: `${Math.max(0, Math.round(x))}px` });
}

/**
 * The timer is cleared whichever side wins. A provider that is too slow is not stopped; its late
 * answer goes unused. An answer that is no promise wins at once.
 */
async function withDeadline(answer: unknown): Promise<unknown> {
  const { promise: late, reject } = Promise.withResolvers<never>();
  const timer = setTimeout(
    reject,
    LIMITS.timeoutMs,
    new Error('markdown_preview_timeout: the provider did not answer in time'),
  );
  return await Promise.race([answer, late]).finally(() => clearTimeout(timer));
}

/** All windows of the application share the slots. Nothing when none is free. */
async function acquireApplicationSlot(): Promise<(() => void) | undefined> {
  // Without the Web Locks API nothing is counted, and the release has nothing to do.
  if (!('locks' in navigator)) return () => {};
  for (let slot = 0; slot < LIMITS.perApplication; slot++) {
    // `granted` tells whether the lock was given, `held` how long it is kept: a web lock lasts
    // until the promise returned by its callback settles, so resolving `held` frees the slot.
    const [granted, held] = [Promise.withResolvers<boolean>(), Promise.withResolvers<void>()];
    const hold = (lock: Lock | null): Promise<void> | undefined => {
      granted.resolve(lock !== null);
      return lock ? held.promise : undefined;
    };
    // With `ifAvailable` a taken lock calls `hold` with null instead of queueing, and the loop
    // tries the next slot. A request that fails counts as taken, so the wait below can't hang.
    navigator.locks
      .request(`vorn.markdown-preview.${slot}`, { ifAvailable: true }, hold)
      .catch(() => granted.resolve(false));
    if (await granted.promise) return () => held.resolve();
  }
  return undefined;
}
