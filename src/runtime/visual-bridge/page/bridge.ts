/** All that a visual's own code can do beyond its page. It never touches the port, nor the proof of a gesture. */
import type {
  VisualGestureMarker,
  VisualHostMessage,
  VisualModelMessage,
  VisualPageMessage,
  VisualPresentationRequest,
  VisualRenderMessage,
  VisualSlotUrls,
} from '#contracts/plugin-api/views/visuals/port.ts';
import { isRecord, isWholeNumber } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import { awaitPainted } from './presentation.ts';
import { type VisualRenderer, writeRender } from './render.ts';

/** May answer a promise that settles when it has drawn. */
type ModelListener = (model: unknown, revision: number, resources: VisualSlotUrls) => unknown;

/** The global "vornVisual". What it refuses is a false answer; only a value that can not cross into its world throws. */
export interface VisualPageApi {
  /**
   * True means sent, or queued until the port is there; it is no word from the host that the event
   * arrived.
   */
  post(payload: unknown): boolean;
  /**
   * Refused until a model has arrived, since the event carries the revision of the model held at
   * that moment.
   */
  emit(eventId: string, payload: unknown): boolean;
  /** Only while a person's click or key is being dispatched, and once for each. */
  emitUser(eventId: string, payload: unknown): boolean;
  /**
   * A listener that comes after the model is called with it at once. The function returned removes
   * the listener.
   */
  onModel(listener: ModelListener): () => void;
  /**
   * Only the first function is taken; a second call answers false and changes nothing.
   */
  onRender(renderer: VisualRenderer): boolean;
}

/**
 * Counted in UTF-16 units of the JSON text, 262,144 of them, and not in bytes.
 */
const MAX_MESSAGE_CHARS = 256 * 1024;
const MAX_EARLY_PAYLOADS = 16;
const ACTIVATING_KEYS = new Set(['Enter', ' ', 'Spacebar']);

/** A copy through its JSON text, if it is a record that survives that and is short enough. */
function plainCopy(value: unknown): object | undefined {
  // JSON.stringify throws on a cycle or a BigInt, and a getter or toJSON of the value may throw
  // too; all of that ends as a refusal.
  try {
    const text = isRecord(value) ? JSON.stringify(value) : undefined;
    const copy: unknown = text !== undefined && text.length <= MAX_MESSAGE_CHARS && JSON.parse(text);
    // Texts are compared, not values, so a member that JSON leaves out is no reason to refuse: {
    // a: 1, b: undefined } passes as { a: 1 }.
    return isRecord(copy) && JSON.stringify(copy) === text ? copy : undefined;
  } catch {
    return undefined;
  }
}

/**
 * Entries that are not strings are dropped, and anything but a record gives an empty map. It is
 * frozen because all listeners are handed the same object.
 */
function slotUrls(resources: unknown): VisualSlotUrls {
  const entries = Object.entries(isRecord(resources) ? resources : {});
  return Object.freeze(
    Object.fromEntries(entries.filter((entry): entry is [string, string] => typeof entry[1] === 'string')),
  );
}

export function createBridge(): { readonly api: VisualPageApi; adopt(port: MessagePort | undefined): void } {
  const early: object[] = [];
  const listeners = new Set<ModelListener>();
  let port: MessagePort | undefined;
  let model: Required<VisualModelMessage> | undefined;
  // The last activating event, good for one emitUser. A new model, its use or the end of the page
  // clears it.
  let gesture: { readonly marker: VisualGestureMarker; readonly event: Event } | undefined;
  let renderer: VisualRenderer | undefined;
  let renderRequest: VisualRenderMessage | undefined;
  let presentation: VisualPresentationRequest | undefined;
  let rendering: Promise<unknown> = Promise.resolve();
  let [sequence, paintEpoch, disposed] = [0, 0, false];

  // Without a port the message is lost; only post keeps payloads for later.
  const send = (message: VisualPageMessage): void => port?.postMessage(message);
  const sendEvent = (payload: object, marker?: VisualGestureMarker): void =>
    send({ type: 'event', sequence: ++sequence, payload, ...(marker && { marker }) });

  // Called when either half changes, the drawing or the host's request, as they may come in any
  // order. The epoch rises before the checks, so an attempt under way is overtaken even if no new
  // one starts.
  function present(): void {
    const epoch = ++paintEpoch;
    if (!presentation || listeners.size === 0) return;
    // A request for revision 5 rests here while the model is at 4; when 5 arrives, draw calls this
    // again and it goes through.
    if (presentation.sessionId !== model?.sessionId || presentation.revision !== model.revision) return;
    void awaitPainted(presentation, rendering, () => !disposed && epoch === paintEpoch).then(
      (word) => word && send(word),
    );
  }

  function draw(drawers: Iterable<ModelListener>, shown: NonNullable<typeof model>, before?: Promise<unknown>): void {
    // Promise.try turns a listener's synchronous throw into a rejection, so the other listeners
    // are still called.
    const drawings = Array.from(drawers).map((each) => Promise.try(each, shown.model, shown.revision, shown.resources));
    rendering = Promise.all([before, ...drawings]);
    // This only logs. The promise in "rendering" itself stays rejected, and awaitPainted makes
    // "presentation-failed" of it.
    rendering.catch((error: unknown) => console.error('The visual could not draw its model:', error));
    present();
  }

  function render(): void {
    // Both onRender and the host's request end here, and whichever comes second starts the work.
    // Each is accepted once, so the job is written once.
    if (renderer && renderRequest) void writeRender(renderRequest, renderer, send);
  }

  function receive(message: VisualHostMessage | null): void {
    if (message?.type === 'model') {
      // A click made on the previous model must not vouch for an event on this one.
      gesture = undefined;
      // A message without resources keeps those of the model before.
      model = { ...message, resources: slotUrls(message.resources ?? model?.resources) };
      draw(listeners, model);
    } else if (message?.type === 'presentation') {
      const { sessionId, revision, frameId } = message;
      if (typeof sessionId !== 'string' || !isWholeNumber(revision) || !isWholeNumber(frameId, 1)) return;
      presentation = { sessionId, revision, frameId };
      present();
    } else if (message?.type === 'render' && typeof message.jobId === 'string' && !renderRequest) {
      renderRequest = { ...message, resources: slotUrls(message.resources) };
      render();
    }
  }

  function mark(event: Event): void {
    const isKey = event instanceof KeyboardEvent;
    // A key that is held down counts only at its first press, and before the first model there is
    // nothing to mark.
    if (!event.isTrusted || !model || (isKey && (event.repeat || !ACTIVATING_KEYS.has(event.key)))) return;
    const { sessionId, viewKey, revision: modelRevision } = model;
    const kind = isKey ? 'keyboard' : 'pointer';
    gesture = { event, marker: { nonce: crypto.randomUUID(), sessionId, viewKey, modelRevision, kind, spent: false } };
  }

  // Capturing on the window comes before the handlers of the page's elements, so the marker is
  // ready when they call emitUser.
  for (const type of ['click', 'pointerup', 'keydown']) addEventListener(type, mark, true);
  addEventListener('pagehide', () => {
    disposed = true;
    gesture = undefined;
  });

  const api: VisualPageApi = {
    post(payload) {
      const copy = plainCopy(payload);
      if (!copy || (!port && early.length >= MAX_EARLY_PAYLOADS)) return false;
      if (port) sendEvent(copy);
      else early.push(copy);
      return true;
    },
    emit: (eventId, payload) =>
      model !== undefined && api.post({ eventId, baseModelRevision: model.revision, payload }),
    emitUser(eventId, payload) {
      // The payload is tried before the gesture is taken, so one that can not be copied does not
      // use it up.
      if (disposed || !model || !gesture || !plainCopy(payload)) return false;
      const { marker, event } = gesture;
      // From here the gesture is spent, also when the answer is false: after a timer the dispatch
      // is over and eventPhase is NONE, and a payload that just fits alone may be too long with
      // its wrapper.
      gesture = undefined;
      // An event that a script dispatches again is no longer trusted.
      const isLive = event.isTrusted && event.eventPhase !== Event.NONE;
      const copy = isLive ? plainCopy({ eventId, baseModelRevision: model.revision, payload }) : undefined;
      // The model can only have come through the port, so there is one here and nothing to queue.
      if (copy) sendEvent(copy, marker);
      return copy !== undefined;
    },
    onModel(listener) {
      if (typeof listener !== 'function') return () => undefined;
      listeners.add(listener);
      // The earlier drawing is passed along, so that "presented" waits for the older listeners as
      // well as the new one.
      if (model) draw([listener], model, rendering);
      return () => void listeners.delete(listener);
    },
    onRender(given) {
      if (renderer || typeof given !== 'function') return false;
      renderer = given;
      render();
      return true;
    },
  };

  return {
    api: Object.freeze(api),
    adopt(given) {
      if (port || !given) return;
      port = given;
      port.onmessage = ({ data }: MessageEvent<VisualHostMessage | null>) => receive(data);
      // Numbers are given on sending, so the queued payloads become 1, 2, 3 in the order they were
      // posted, ahead of later ones.
      for (const payload of early.splice(0)) sendEvent(payload);
    },
  };
}
