/*
 * Stands between a window's debug channels and its debug manager and translates file paths both
 * ways. Roots and files with breakpoints teach it which spelling belongs to which real path.
 * Launch configurations, breakpoints and jump targets then go in with real paths, while stack
 * frames and breakpoint events come out in the window's spelling. Events also pass through a
 * batcher before they are emitted.
 */
import { isAbsolute } from 'node:path';
import type { DebugFeatureRequest } from '#contracts/shared/debug/features.ts';
import type {
  DebugBreakpointRequest,
  DebugLaunchConfiguration,
  DebugSessionEvent,
  DebugStackFrame,
} from '#contracts/shared/debug/records.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { DebugManager, type DebugManagerPorts } from '../../developer/debug/manager.ts';
import { recordIn } from '../../developer/debug/protocol/untrusted.ts';
import type { DebugSession } from '../../developer/debug/session/debug-session.ts';
import { realPathOrParent } from '../../platform/paths/real-path.ts';
import { DebugEventBatches } from './debug-event-batches.ts';
import { PathSpellings } from './path-spellings.ts';

export interface WindowDebuggingPorts extends Omit<DebugManagerPorts, 'emit'> {
  readonly emit: (events: readonly DebugSessionEvent[]) => void;
}

/** A window's debug manager as its channels see it: real paths go in, and the window's spellings come out. */
export class WindowDebugging {
  readonly manager: DebugManager;
  readonly news: DebugEventBatches;
  /** The tasks that have temporary breakpoints. */
  readonly overlayOwners = new Set<string>();
  readonly #spellings = new PathSpellings();
  /** The real path of each, by its spelling. */
  readonly #roots = new Map<string, string>();

  constructor({ emit, ...ports }: WindowDebuggingPorts) {
    this.news = new DebugEventBatches(emit);
    // `news` has to exist before the manager, whose events go into it. Each is respelled on its
    // way into the batch.
    this.manager = new DebugManager({ ...ports, emit: (event) => this.news.add(this.#respelled(event)) });
  }

  noteRoot(spelled: string, root: string): void {
    // A real root keeps only its latest spelling. If `/link` and then `/repo` are noted for the
    // real `/repo`, `/link` is dropped. A Map allows deletion while it is iterated.
    for (const [other, real] of this.#roots) if (real === root) this.#roots.delete(other);
    this.#roots.set(spelled, root);
    this.#spellings.noteFolders([...this.#roots.keys()], [...this.#roots.values()]);
  }

  /** Compilers and runtimes take a program behind a link for one outside its project. */
  withRealPaths(configuration: DebugLaunchConfiguration): DebugLaunchConfiguration {
    // Only absolute strings in these two fields are replaced. Relative paths and other values stay
    // as given.
    const paths = ['program', 'cwd'].flatMap((field) => {
      const path = configuration[field];
      return typeof path === 'string' && isAbsolute(path) ? [[field, this.#spellings.realPathOf(path)] as const] : [];
    });
    return { ...configuration, ...Object.fromEntries(paths) };
  }

  session(sessionId: string): DebugSession {
    const session = this.manager.session(sessionId);
    if (!session) throw new Error(t('debug.sessionGone'));
    return session;
  }

  setBreakpoints(filePath: string, entries: readonly DebugBreakpointRequest[]): Promise<void> {
    const real = realPathOrParent(filePath);
    // An empty list means that the file has no breakpoints left, so its spelling is dropped. The
    // manager is still called with the real path, as it must learn of the empty list.
    if (entries.length > 0) this.#spellings.noteText(filePath, real);
    else this.#spellings.forget(filePath);
    return this.manager.setBreakpoints(real, entries);
  }

  async stackTrace(sessionId: string, threadId: number): Promise<DebugStackFrame[]> {
    const frames = await this.session(sessionId).stackTrace(threadId);
    return frames.map((frame) =>
      frame.filePath === undefined ? frame : { ...frame, filePath: this.spell(frame.filePath) },
    );
  }

  feature(sessionId: string, { method, args }: DebugFeatureRequest): ReturnType<DebugSession['feature']> {
    const source = recordIn(args.source);
    // Only 'gotoTargets' with a string path gets a real path. Otherwise `real` is false, which
    // spreads to nothing, and the arguments pass unchanged.
    const isOfFile = typeof source.path === 'string' && method === 'gotoTargets';
    const real = isOfFile && { source: { ...source, path: realPathOrParent(String(source.path)) } };
    return this.session(sessionId).feature({ method, args: { ...args, ...real } });
  }

  spell(real: string): string {
    // An empty path has no spelling and stays empty. For others the last spelling wins, and the
    // assertion relies on `spellingsOf` giving at least one.
    return real === '' ? real : this.#spellings.spellingsOf(real).at(-1)!;
  }

  #respelled(event: DebugSessionEvent): DebugSessionEvent {
    if (event.kind !== 'breakpoints') return event;
    return {
      ...event,
      breakpoints: event.breakpoints.map((each) => ({ ...each, filePath: this.spell(each.filePath) })),
    };
  }
}
