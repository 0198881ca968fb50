// Runs before the page's first script in the world that only the shell and the bridge script share.
import { BRIDGE_SIDE_GLOBAL } from '#contracts/shared/shell/index.ts';
import { createBridgeSide } from './bridge-side.ts';
import { createCrossing } from './crossing.ts';
import { guardKeys } from './keys.ts';
import { guardLeaving } from './leaving.ts';
import { LongTexts } from './long-texts.ts';
import type { MainWorld } from './main-world.page.ts';
import { bringNode } from './meeting.ts';
import { connect } from './host-connection.ts';
import { POPUP } from '../wire/notes.ts';
import { guardZoom } from './zoom.ts';
import { isOwnDocument, type PageSetup } from './setup.ts';

declare const setup: PageSetup;

if (isOwnDocument()) {
  const node = bringNode(setup.meeting);
  // The crossing needs its value hooks before there is a main world, and `LongTexts` needs that
  // main world, so this starts as null. Until it is set, `numberOf` answers null and `valueOf`
  // undefined, and `callRoot` runs in that state.
  let texts: LongTexts | null = null;
  const crossing = createCrossing(node, 'to-bridge', 'to-page', {
    numberOf: (value) => texts?.numberOf(value) ?? null,
    valueOf: (number) => texts?.known(number),
  });
  const mainWorld = crossing.callRoot() as MainWorld;
  texts = new LongTexts(mainWorld, node);
  const connection = connect(setup, texts);
  guardKeys(connection);
  guardZoom();
  guardLeaving(connection);
  mainWorld.onPopup((url) => connection.send(POPUP, [url]));
  // Comes last: the bridge side is made from the connection and the main world, and can be found
  // under this global only from here on.
  Object.assign(globalThis, { [BRIDGE_SIDE_GLOBAL]: createBridgeSide(setup, connection, mainWorld) });
}
