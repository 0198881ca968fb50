// Runs in the own world of a hidden page, or of a view with a session, before its first script; in its frames too.
import { createCrossing, NO_CUSTOM_VALUES } from '../crossing.ts';
import { awaitNode } from '../meeting.ts';
import { watchDeliveries } from '../port-closing.ts';
import { isIsolatedDocument, type IsolatedSetup } from '../setup.ts';

declare const setup: IsolatedSetup;

const { defineProperty, freeze } = Object;

// Neither a policy nor a proxy keeps these off the network.
for (const name of ['RTCPeerConnection', 'webkitRTCPeerConnection']) Reflect.deleteProperty(window, name);

function expose(name: unknown, value: unknown): void {
  defineProperty(window, name as string, { value: freeze(value), configurable: true });
}

if (isIsolatedDocument(setup)) {
  watchDeliveries(setup.meeting);
  awaitNode(setup.meeting, (node) => createCrossing(node, 'to-page', 'to-bridge', NO_CUSTOM_VALUES).setRoot(expose));
}
