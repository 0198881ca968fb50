// Runs before the first script of every frame in a view, in the world that only the shell and the bridge script share.
import {
  type Arrival,
  VIEW_BINDING,
  VIEW_KEYS_GLOBAL,
  VIEW_PORTS_GLOBAL,
  type ViewNote,
} from '../../wire/view-notes.ts';
import { offerBridgeSide } from '../isolated/bridge-side.ts';
import { carryPorts } from '../ports.ts';
import { isIsolatedDocument, type IsolatedSetup, isOutermost } from '../setup.ts';
import { KeyGate } from './key-gate.ts';
import { guardInput } from './view-guards.ts';

declare const setup: IsolatedSetup;

interface History extends EventTarget {
  readonly activation: { readonly navigationType: Arrival } | null;
}

/** No tab shows more of a title. */
const TITLE_LENGTH = 1_024;

const { navigation } = window as unknown as { navigation: History };
const tellsOfItself = isOutermost(setup) && /^https?:$/.test(location.protocol);

function tell(...note: ViewNote): void {
  // Notes cross as JSON text. Where the binding doesn't exist, the note is dropped without an
  // error.
  (globalThis as unknown as Record<string, (json: string) => void>)[VIEW_BINDING]?.(JSON.stringify(note));
}

/**
 * Made once, outside `listen`, so that held keys and focus state outlast a renewal of the
 * listeners.
 */
const gate = new KeyGate(tell);
Object.assign(globalThis, { [VIEW_KEYS_GLOBAL]: (leftAt: number | null) => gate.settle(leftAt) });

function listen(): void {
  guardInput((input) => tell('key', input));
  gate.listen();
  window.addEventListener('focus', (event) => event.isTrusted && tell('focus', true));
  window.addEventListener('blur', (event) => event.isTrusted && tell('focus', false));
  if (tellsOfItself) window.addEventListener('load', (event) => event.isTrusted && tell('loaded'));
}

/** `document.open` removes every listener, but no observer. */
function listenForGood(): void {
  let isListening = false;
  const renew = (): void => {
    isListening = false;
    // A probe: events are dispatched synchronously, so a listener left from an earlier round sets
    // `isListening` before the next line. Then all listeners are still there, and adding them
    // again would report everything twice. On the first call nobody answers, and they are added.
    window.dispatchEvent(new Event(setup.meeting + VIEW_BINDING));
    if (isListening) return;
    window.addEventListener(setup.meeting + VIEW_BINDING, () => (isListening = true));
    listen();
  };
  renew();
  // `document.open` also removes the document's children, and that change is what calls `renew`.
  new MutationObserver(renew).observe(document, { childList: true });
}

function followHistory(): void {
  tell('entry', location.href, navigation.activation?.navigationType ?? 'push');
  navigation.addEventListener('currententrychange', (event) => {
    const { navigationType } = event as Event & { navigationType: Arrival | null };
    // The type is null when only the state of the current entry was updated, which is no arrival.
    if (event.isTrusted && navigationType) tell('entry', location.href, navigationType);
  });
}

function followTitle(): void {
  let told = '';
  const look = (): void => {
    // `told` keeps the whole title while the note is cut: of 1,500 characters 1,024 are sent, and
    // the comparison still uses all 1,500.
    if (document.title !== told) tell('title', (told = document.title).slice(0, TITLE_LENGTH));
  };
  document.addEventListener('DOMContentLoaded', () => {
    look();
    const changes = { childList: true, characterData: true, subtree: true };
    new MutationObserver(look).observe(document.head ?? document, changes);
  });
}

listenForGood();
if (tellsOfItself) {
  followHistory();
  followTitle();
  // The host judges every request for a document, but these addresses ask for none.
  navigation.addEventListener('navigate', (event) => {
    const { destination } = event as Event & { destination: { url: string } };
    if (!/^https?:/.test(destination.url)) event.preventDefault();
  });
}
// `location.origin` is a string, so a view whose `setup.origin` is null never gets ports or a
// bridge.
if (isIsolatedDocument(setup)) {
  // A note is JSON, which has no form for bytes, so frames travel as Base64 both ways.
  const ports = carryPorts(setup.meeting, (frame) => tell('ports', frame.toBase64()));
  Object.assign(globalThis, { [VIEW_PORTS_GLOBAL]: (frame: string) => ports.accept(Uint8Array.fromBase64(frame)) });
  offerBridgeSide(setup, ports);
}
