/** The rows of a unified diff, which the plugin has computed, with nodes of its own after chosen rows. */
import type { PluginViewDiff } from '#contracts/plugin-api/views/operations/widget-properties.ts';
import type { Steps } from '#core/shared/lifecycle/steps.ts';
import { element } from '../../../../ui/kit/element.ts';
import type { SurfaceWidget } from '../../surface/contract.ts';
import { markWidget, NodeDrawings } from '../drawings.ts';

/**
 * A context line gets a space, so that its text stands in the same column as text behind a plus or
 * minus.
 */
const MARKER = { hunk: '', add: '+', del: '-', ctx: ' ' } as const;

export class PluginViewDiffs extends NodeDrawings<{ dispose(): void }> {
  readonly components: NonNullable<SurfaceWidget['components']> = {
    diff: (nodeId, container, diff) => this.applyDiff(nodeId, container, diff),
  };

  /** False when the view has gone meanwhile. */
  *applyDiff(nodeId: number, container: HTMLElement, diff: PluginViewDiff): Steps<boolean> {
    const { surface } = this;
    const document = container.ownerDocument;
    const slots = new Map<number, HTMLElement>();
    for (const { row, node } of diff.after ?? []) {
      const slot = surface.node(node);
      // A direct child of the container passes, and so does a node deeper in it. The check comes
      // before the claim, so a diff that names a foreign node throws while the old drawing still
      // stands.
      if (!(slot instanceof HTMLElement) || !container.contains(slot.parentNode)) {
        throw new Error(`node ${node} is not inside the diff`);
      }
      slots.set(row, slot);
    }
    const kept = new Set(slots.values());
    // Read before the first step, because removing the focused button below drops the focus to the
    // body.
    const focusedRow = diffAnchorRow(container, document.activeElement);
    yield* surface.claim(nodeId, this, kept);
    yield* surface.retire(container, false, kept);
    if (surface.disposed) return false;
    // The listener sits on the container, which outlives the rows, so a node is attached once
    // however often it is drawn again.
    if (!this.drawings.has(nodeId)) this.drawings.set(nodeId, this.#attach(nodeId, container));
    yield* drawDiffViewSteps(container, diff, slots);
    // A plugin answers an anchor by drawing again, which must not cost the keyboard its place.
    if (focusedRow !== null && document.activeElement === document.body) {
      // The focus is put back only when it fell to the body, not when the user has moved it
      // elsewhere. The selector asks for the same depth as `diffAnchorRow`. Without an anchor at
      // that row nothing is focused.
      container.querySelector<HTMLElement>(`:scope > * > [data-diff-row="${focusedRow}"]`)?.focus();
    }
    return !surface.disposed;
  }

  #attach(nodeId: number, container: HTMLElement): { dispose(): void } {
    // One signal ends both the widget's look and the click listener.
    const life = new AbortController();
    const onClick = ({ target }: MouseEvent): void => {
      const diffRow = diffAnchorRow(container, target);
      if (diffRow !== null) this.surface.emit(nodeId, 'diff-anchor', { diffRow });
    };
    markWidget(container, 'diff', life.signal);
    container.addEventListener('click', onClick, { signal: life.signal });
    return { dispose: () => life.abort() };
  }
}

/** A drawing that is abandoned takes its rows away again. `slots` are by row. */
export function* drawDiffViewSteps(
  container: HTMLElement,
  diff: PluginViewDiff,
  slots: ReadonlyMap<number, HTMLElement> = new Map(),
): Steps {
  const kept = new Set<Node>(slots.values());
  // Copied into an array first, since `childNodes` is live and shrinks with each removal.
  for (const child of [...container.childNodes].filter((each) => !kept.has(each))) {
    child.remove();
    yield;
  }
  // A missing line number counts as 0. With 98 as the highest old line and 104 as the highest new
  // one, `--digits` becomes 3 on every row, which keeps the number columns equally wide.
  const widest = diff.rows.reduce((most, { oldLine = 0, newLine = 0 }) => Math.max(most, oldLine, newLine), 0);
  const blocks: HTMLElement[] = [];
  try {
    for (const index of diff.rows.keys()) {
      if (index > 0) yield;
      const block = container.appendChild(drawRow(diff, index));
      block.style.setProperty('--digits', String(String(widest).length));
      blocks.push(block);
      // Slots wait in front while rows are appended, and each moves to the end right after its
      // row: with slot A for row 1, the children go from A, 0, 1 to 0, 1, A, and row 2 follows.
      // `moveBefore` throws on a disconnected node, hence the plain append otherwise.
      const slot = slots.get(index);
      // A comment that is being typed keeps its caret.
      if (slot?.isConnected && container.isConnected) container.moveBefore(slot, null);
      else if (slot) container.append(slot);
    }
  } finally {
    // Fewer blocks than rows means that the loop was left early, by an error or by the caller
    // ending the steps. The slots are not removed with the rows.
    if (blocks.length < diff.rows.length) for (const block of blocks) block.remove();
  }
}

/** Null unless the target is an anchor of this very diff. */
export function diffAnchorRow(container: HTMLElement, target: EventTarget | null): number | null {
  const anchor = target instanceof Element ? target.closest<HTMLElement>('[data-diff-row]') : null;
  // An anchor is a child of a row, which is a child of the container. A diff nested in a slot has
  // another grandparent, so its anchors answer null here.
  return anchor?.parentNode?.parentNode === container ? Number(anchor.dataset['diffRow']) : null;
}

function drawRow({ rows, classes, anchorTitle }: PluginViewDiff, index: number): HTMLElement {
  const { kind, oldLine, newLine, text, anchor } = rows[index]!;
  const number = (line: number | undefined) => element('span', { class: classes.lineNumber }, kind !== 'hunk' && line);
  const button = { class: classes.anchor, type: 'button', title: anchorTitle, 'aria-label': anchorTitle };
  return element(
    'div',
    { class: `${classes.row} ${kind}`, 'data-diff-kind': kind },
    number(oldLine),
    number(newLine),
    element('span', { class: classes.text }, MARKER[kind] + text),
    anchor && element('button', { ...button, 'data-diff-row': index }, '+'),
  );
}
