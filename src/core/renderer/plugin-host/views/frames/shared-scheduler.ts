/** The view hosts of one window share a scheduler, so that a frame's budget is the window's and not each plugin's. */
import type { QueuedOp } from './operation-queue.ts';
import { refusedCompletion } from './publication.ts';
import { PluginViewFrameScheduler, SCHEDULER_DISPOSED, type PluginViewSchedulerPorts } from './scheduler.ts';

/** One owner's share of the scheduler, by that owner's own view ids. */
export type PluginViewScheduler<Op extends QueuedOp> = Pick<
  PluginViewFrameScheduler<Op>,
  'submit' | 'prioritize' | 'whenApplied' | 'forget' | 'dispose'
>;

/**
 * The scheduler knows only generated keys. `views` leads a key back to the owner's own view id and
 * ports, and `owners` counts the handles that are not yet disposed.
 */
interface WindowScheduler {
  readonly scheduler: PluginViewFrameScheduler<QueuedOp>;
  readonly views: Map<string, { readonly id: string; readonly ports: PluginViewSchedulerPorts<QueuedOp> }>;
  owners: number;
}

const windows = new WeakMap<object, WindowScheduler>();
/**
 * Counts across all windows and owners, so two plugins that both call a view "main" still get
 * different keys.
 */
let keyCount = 0;

/**
 * Clock, timers, visibility and limits are taken from the first owner of a scope; those of later
 * owners are not read. The applier, the priority and the violation report are looked up per key,
 * so they stay each owner's own.
 */
function createWindowScheduler(firstPorts: PluginViewSchedulerPorts<QueuedOp>): WindowScheduler {
  const views: WindowScheduler['views'] = new Map();
  const { clock, timers, visibility, limits } = firstPorts;
  const scheduler = new PluginViewFrameScheduler<QueuedOp>({
    clock,
    ...(timers && { timers }),
    ...(visibility && { visibility }),
    ...(limits && { limits }),
    applier(key) {
      const view = views.get(key);
      return view?.ports.applier(view.id);
    },
    priority(key) {
      const view = views.get(key);
      return view?.ports.priority?.(view.id) ?? 0;
    },
    onViolation(key, message) {
      const view = views.get(key);
      view?.ports.onViolation(view.id, message);
    },
  });
  return { scheduler, views, owners: 0 };
}

export function createPluginViewScheduler<Op extends QueuedOp>(
  ownPorts: PluginViewSchedulerPorts<Op>,
  windowScope: object = {},
): PluginViewScheduler<Op> {
  // An owner's applier is only ever given what that owner submitted.
  const ports = ownPorts as unknown as PluginViewSchedulerPorts<QueuedOp>;
  // Without a scope the default is a fresh object, which finds no entry, so such a caller gets a
  // scheduler to itself.
  const shared = windows.get(windowScope) ?? createWindowScheduler(ports);
  windows.set(windowScope, shared);
  shared.owners++;
  const { scheduler, views } = shared;
  const keys = new Map<string, string>();
  let isDisposed = false;

  function keyOf(id: string): string {
    let key = keys.get(id);
    if (key === undefined) {
      key = `window-view:${++keyCount}`;
      keys.set(id, key);
      views.set(key, { id, ports });
    }
    return key;
  }

  // The maps are cleared before the scheduler is told, so a callback during its `forget` finds no
  // view. An id that is used again afterwards gets a new key.
  function forget(id: string): void {
    const key = keys.get(id);
    if (key === undefined) return;
    keys.delete(id);
    views.delete(key);
    scheduler.forget(key);
  }

  return {
    submit: (id, ops) =>
      isDisposed ? refusedCompletion(new Error(SCHEDULER_DISPOSED)) : scheduler.submit(keyOf(id), ops),
    prioritize(id) {
      if (!isDisposed) scheduler.prioritize(keyOf(id));
    },
    // Asks `keys` first, because `keyOf` would register an unknown id just to wait for it. With
    // nothing submitted there is nothing to wait for.
    whenApplied: (id) => (keys.has(id) ? scheduler.whenApplied(keyOf(id)) : Promise.resolve()),
    forget,
    dispose() {
      if (isDisposed) return;
      isDisposed = true;
      try {
        // `forget` deletes from the map that is being walked, which a Map iterator allows.
        for (const id of keys.keys()) forget(id);
      } finally {
        // Runs even if a `forget` throws, so the count stays right. The last owner removes the
        // scope's entry first, and a later owner then starts a new scheduler.
        if (--shared.owners === 0) {
          windows.delete(windowScope);
          scheduler.dispose();
        }
      }
    },
  };
}

export interface PluginSurfaceSchedulerPorts<Op> extends Omit<PluginViewSchedulerPorts<Op>, 'clock' | 'priority'> {
  readonly clock: PluginViewSchedulerPorts<Op>['clock'] | undefined;
  readonly scope: object | undefined;
  root(viewId: string): HTMLElement | undefined;
}

/** For one view host: the view with the caret comes first, one that nobody sees last. Null without a frame clock. */
export function createPluginSurfaceScheduler<Op extends QueuedOp>(
  ports: PluginSurfaceSchedulerPorts<Op>,
): PluginViewScheduler<Op> | null {
  const { clock, scope } = ports;
  // The result is 0 for a missing, detached or hidden root, 2 when the focused element is inside
  // it, and 1 otherwise.
  function priority(viewId: string): number {
    const root = ports.root(viewId);
    if (!root?.isConnected || root.closest('.hidden, [hidden]')) return 0;
    return root.contains(root.ownerDocument.activeElement) ? 2 : 1;
  }
  return clock ? createPluginViewScheduler({ ...ports, clock, priority }, scope) : null;
}
