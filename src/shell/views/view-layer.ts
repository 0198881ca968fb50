import type { KeyInput } from '#contracts/shared/shell/index.ts';
import type { Browser } from '../browser/browser.ts';
import type { PageScripts } from '../browser/page-scripts.ts';
import type { ProtocolSession, Result } from '../browser/protocol.ts';
import { VIEW_FRAMES_GLOBAL, type ViewFrames } from '../wire/view-notes.ts';

export interface ViewLayerPorts {
  readonly browser: Browser;
  readonly scripts: PageScripts;
  /** That of the window's page. */
  readonly session: ProtocolSession;
  /** The shell's world in the window's document, and that document's origin. */
  readonly context: string;
  readonly origin: string;
  windowProcessId(): Promise<number | null>;
  /** A shortcut that neither the view's page nor the view had a use for. */
  keyLeft(input: KeyInput): void;
  focusChanged(): void;
}

/** What the layer hands on to the view that a frame belongs to. */
export interface FrameOwner {
  /** The frame has a process of its own now, and waits to be prepared. */
  attached(session: ProtocolSession): void;
  /** A request for its document, made while it has none. */
  decide(session: ProtocolSession, paused: Result): void;
  navigated(frame: Result): void;
  destroy(): void;
}

/** Makes a script that looks behind all input on its way to the page. Its next picture waits for that; out of sight none comes. */
export const afterInput = (expression: string): string => `new Promise((answer) => {
  const look = () => answer(${expression});
  requestAnimationFrame(() => setTimeout(look));
  setTimeout(look, 100);
})`;

/** Has every frame of another process below a session wait until `attached` lets it run. Answers how to stop listening. */
export function attachFrames(
  browser: Browser,
  session: ProtocolSession,
  attached: (frameSession: ProtocolSession, frame: string) => void,
): () => void {
  const { protocol } = browser;
  // With a filter for frames, workers would wait all the same, and nobody would hear of them.
  session.tell('Target.setAutoAttach', { autoAttach: true, waitForDebuggerOnStart: true, flatten: true });
  return session.on('Target.attachedToTarget', ({ sessionId, targetInfo }) => {
    const stop = [
      session.on('Target.detachedFromTarget', (event) => event['sessionId'] === sessionId && end()),
      session.onEnd(() => end()),
    ];
    const end = (): void => {
      for (const remove of stop) remove();
      protocol.endSession(sessionId);
    };
    if (targetInfo.type === 'iframe') attached(protocol.session(sessionId), targetInfo.targetId);
    else void letGo(session, protocol.session(sessionId));
  });
}

async function letGo(parent: ProtocolSession, worker: ProtocolSession): Promise<void> {
  try {
    await worker.ask('Runtime.runIfWaitingForDebugger');
    await parent.ask('Target.detachFromTarget', { sessionId: worker.id });
  } catch {
    // It has ended already.
  }
}

/** The views of one document of a window: frames that the shell's world puts above it. Made with the first view. */
export class ViewLayer {
  readonly ports: ViewLayerPorts;
  readonly #owners = new Set<FrameOwner>();
  readonly #byFrame = new Map<string, FrameOwner>();
  readonly #stop: readonly (() => void)[];

  constructor(ports: ViewLayerPorts) {
    this.ports = ports;
    const { browser, session, scripts } = ports;
    this.#stop = [
      attachFrames(browser, session, (frameSession, frame) => this.#byFrame.get(frame)?.attached(frameSession)),
      session.on('Page.frameNavigated', ({ frame }) => this.#byFrame.get(frame.id)?.navigated(frame)),
    ];
    this.#evaluate(scripts('view-frames')).catch(() => null);
  }

  /** Puts an empty frame into the page, and answers its id. */
  async add(owner: FrameOwner, ...values: Parameters<ViewFrames['add']>): Promise<string> {
    const { session } = this.ports;
    this.#owners.add(owner);
    const { objectId } = await this.#call('add', values);
    const { node } = await session.ask('DOM.describeNode', { objectId });
    session.tell('Runtime.releaseObject', { objectId });
    if (this.#owners.has(owner)) this.#byFrame.set(node.frameId, owner);
    return node.frameId;
  }

  /** Calls are carried out in the order made. One to a document that is gone does nothing. */
  tell<Name extends Exclude<keyof ViewFrames, 'add'>>(name: Name, ...values: Parameters<ViewFrames[Name]>): void {
    this.#call(name, values).catch(() => null);
  }

  /** When the person went from a view to elsewhere; null while they are there. */
  async leftAt(id: number): Promise<number | null> {
    return (await this.#evaluate(afterInput(`${VIEW_FRAMES_GLOBAL}.leftAt(${id})`)))['value'];
  }

  forget(owner: FrameOwner): void {
    this.#owners.delete(owner);
    for (const [frame, known] of this.#byFrame) if (known === owner) this.#byFrame.delete(frame);
  }

  /** Takes a request of the window's session if it is a view's. */
  takes(paused: Result): boolean {
    const owner = this.#byFrame.get(paused['frameId']);
    owner?.decide(this.ports.session, paused);
    return owner !== undefined;
  }

  /** The size of the window's page and the density of its pixels. */
  async measure(): Promise<readonly [width: number, height: number, density: number]> {
    return JSON.parse((await this.#evaluate('JSON.stringify([innerWidth, innerHeight, devicePixelRatio])'))['value']);
  }

  /** The window's document has ended. */
  close(): void {
    for (const remove of this.#stop) remove();
    this.ports.session.tell('Target.setAutoAttach', { autoAttach: false, waitForDebuggerOnStart: false });
    for (const owner of this.#owners) owner.destroy();
  }

  #call(name: keyof ViewFrames, values: readonly unknown[]): Promise<Result> {
    return this.#evaluate(`${VIEW_FRAMES_GLOBAL}.${name}(...${JSON.stringify(values)})`);
  }

  async #evaluate(expression: string): Promise<Result> {
    const { session, context } = this.ports;
    return (await session.ask('Runtime.evaluate', { expression, uniqueContextId: context, awaitPromise: true }))[
      'result'
    ];
  }
}
