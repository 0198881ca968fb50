/*
 * Draws 5,000 rows in a plugin's view in two ways: as operations that the view host receives in
 * one message, and as elements appended straight to the view's root. The page takes the worker's
 * side itself: it catches the host's `view-mount` message in `mounted` and answers with the ids
 * from it. `mounted` is shared and replaced at each mount, so one run must end before the next
 * begins.
 */
import type { PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';
import type { PluginViewOp } from '#contracts/plugin-api/views/operations/operations.ts';
import type { PluginMessage } from '#contracts/plugin-api/workers/messages/table.ts';
import { setLanguage } from '#contracts/shared/i18n/translation.ts';
import { PluginActionContexts } from '#core/renderer/plugin-host/api/action-contexts.ts';
import { createPluginRefApplicationBudget } from '#core/renderer/plugin-host/api/ref-budget.ts';
import { PluginRefRegistry } from '#core/renderer/plugin-host/api/ref-registry.ts';
import { WorkerViewHost } from '#core/renderer/plugin-host/views/host/worker-view-host.ts';
import { PluginSecretDraftStore } from '#core/renderer/plugin-host/workers/secret-drafts/store.ts';
import { element } from '#core/renderer/ui/kit/element.ts';
import '#core/renderer/ui/kit/styles.ts';
import { systemClock } from '#core/shared/lifecycle/clock.ts';

const ROWS = 5000;

setLanguage('en');
const refs = new PluginRefRegistry('rows', createPluginRefApplicationBudget(), reportError);
let mounted: PluginMessage<'view-mount'>;
const host = new WorkerViewHost({
  pluginId: 'rows',
  manifest: { id: 'rows', name: 'Rows', version: '1.0.0', contributes: {} } as PluginManifest,
  tier: 'standard',
  workspaceAccess: 'allowed',
  refs,
  actions: new PluginActionContexts(refs),
  secretDrafts: new PluginSecretDraftStore(refs),
  invocations: { bind: () => undefined, end: () => undefined },
  clock: systemClock,
  frames: { schedule: (run) => void requestAnimationFrame(run) },
  // Only the mount message is kept, because its ids are needed for the answers; the others are
  // dropped.
  post(message) {
    if (message.type === 'view-mount') mounted = message as PluginMessage<'view-mount'>;
  },
  registerSidePanel: () => ({ dispose: () => undefined }),
  onViolation: reportError,
  reportBlocked: reportError,
  onProviderWorkSucceeded: () => undefined,
});
/**
 * An animation frame callback runs before its frame is painted. The timeout set inside it is a
 * later task, by which time the frame has normally been painted.
 */
const painted = (): Promise<void> => new Promise((done) => requestAnimationFrame(() => setTimeout(done)));

/** Times `draw` in a fresh view, until its rows are painted. */
async function inView(draw: (root: HTMLElement) => unknown): Promise<number> {
  const container = document.body.appendChild(element('div'));
  container.style.cssText = 'display: flex; flex-direction: column; width: 400px; height: 800px';
  // Each run mints a name of its own for the view, so it does not meet that of an earlier one.
  host.mount(host.names.mint('view'), container, { kind: 'panel', key: 'view' });
  // The ids are read straight after `mount`, without a wait, so the host must have posted its
  // message by then.
  const { viewId, mountId } = mounted;
  host.receive({ protocol: 3, type: 'view-mount-result', viewId, mountId, ok: true });
  // The empty view is drawn and painted before the clock starts, which keeps the cost of mounting
  // out of the result.
  await host.whenDrawn(viewId);
  await painted();
  const { root } = host.surfaces.get(viewId)!;
  const start = performance.now();
  await draw(root);
  await painted();
  const spent = performance.now() - start;
  // Both ways put one child under the root for each row. A batch that was refused or only partly
  // applied would otherwise pass for a quick one.
  if (root.childElementCount !== ROWS) throw new Error(`${root.childElementCount} rows were drawn.`);
  host.unmount(viewId);
  container.remove();
  return spent;
}

/**
 * Each row uses two ids, one for its element and one for its text: row 0 has 1 and 2, row 1 has 3
 * and 4. Parent 0 is the view's root. A node is created before it is inserted, and the six
 * operations of each row make a batch of 30,000. The list is built once, so its making is not
 * timed.
 */
const ops = Array.from({ length: ROWS }, (_, at): PluginViewOp[] => {
  const [id, text] = [2 * at + 1, 2 * at + 2];
  return [
    { op: 'create', id, tag: 'div' },
    { op: 'attr', id, name: 'class', value: 'v-row' },
    { op: 'attr', id, name: 'title', value: 'A row' },
    { op: 'insert', id, parent: 0 },
    { op: 'create-text', id: text, text: `Row ${at}` },
    { op: 'insert', id: text, parent: id },
  ];
}).flat();

const actions = {
  submitted: () =>
    inView(() => {
      // `inView` has mounted its view before it calls this, so these are the ids of the fresh
      // view.
      const { viewId, mountId } = mounted;
      host.receive({ protocol: 3, type: 'view-ops', viewId, mountId, ops });
      // `receive` gives nothing to wait for here; this promise tells when the operations are in
      // the document.
      return host.whenApplied(viewId);
    }),
  bare: () =>
    inView((root) => {
      for (let at = 0; at < ROWS; at++) {
        // Class, title and text are the same as in the operations, so both ways end with equal
        // rows.
        const row = { className: 'v-row', title: 'A row', textContent: `Row ${at}` };
        root.append(Object.assign(document.createElement('div'), row));
      }
    }),
};
Object.assign(window, { actions });
