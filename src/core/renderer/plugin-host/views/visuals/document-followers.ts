/** What all visuals of a window share: one queue of sessions, and one observer of what may cover or hide them. */

export interface VisualSessionMember {
  visible(): boolean;
  /** Gives its session back. Never rejects. */
  retire(): Promise<void>;
  /** False without a session. */
  retained?(): boolean;
}

export interface VisualSessionHandle {
  touch(): void;
  /** Retires every hidden session; answers whether there was one. */
  evictHidden(): Promise<boolean>;
  /** Runs the work once all hidden sessions but the last used have been retired. */
  run<Result>(work: () => Promise<Result>): Promise<Result>;
  dispose(): void;
}

interface SessionQueue {
  /** Each with the stamp of its last use. */
  readonly members: Map<VisualSessionMember, number>;
  stamp: number;
  tail: Promise<unknown>;
}

const queues = new WeakMap<Document, SessionQueue>();
const followers = new WeakMap<Document, { readonly listeners: Set<() => void>; stop(): void }>();

export function registerVisualSession(document: Document, member: VisualSessionMember): VisualSessionHandle {
  const queue = queues.get(document) ?? { members: new Map(), stamp: 0, tail: Promise.resolve() };
  queues.set(document, queue);
  queue.members.set(member, 0);
  return {
    touch() {
      if (queue.members.has(member)) queue.members.set(member, ++queue.stamp);
    },
    evictHidden: () => retireHidden(queue, 0),
    run(work) {
      const admission = queue.tail.then(() => retireHidden(queue, 1));
      queue.tail = admission.catch(() => undefined);
      return admission.then(work);
    },
    dispose: () => void queue.members.delete(member),
  };
}

async function retireHidden({ members }: SessionQueue, spared: number): Promise<boolean> {
  const hidden = [...members]
    .filter(([member]) => (member.retained?.() ?? true) && !member.visible())
    .sort(([, left], [, right]) => right - left)
    .slice(spared);
  for (const [member] of hidden) await member.retire();
  return hidden.length > 0;
}

/** Calls the listener after every change that may have shown, hidden or covered an element. */
export function followVisualVisibility(document: Document, listener: () => void): () => void {
  const follower = followers.get(document) ?? startFollowing(document);
  followers.set(document, follower);
  follower.listeners.add(listener);
  return () => {
    if (!follower.listeners.delete(listener) || follower.listeners.size > 0) return;
    follower.stop();
    followers.delete(document);
  };
}

function startFollowing(document: Document) {
  const listeners = new Set<() => void>();
  const tell = (): void => {
    for (const listener of listeners) listener();
  };
  const observer = new MutationObserver(tell);
  observer.observe(document.body, {
    subtree: true,
    childList: true,
    // The end of a view's staging is what shows its visuals.
    attributeFilter: ['class', 'style', 'hidden', 'aria-modal', 'data-view-staging'],
  });
  document.defaultView?.addEventListener('resize', tell);
  return {
    listeners,
    stop() {
      observer.disconnect();
      document.defaultView?.removeEventListener('resize', tell);
    },
  };
}
