import { readBridgeArguments } from '#contracts/shared/channels/bridge-arguments.ts';
import type { HostFacts } from '#contracts/shared/channels/host-api.ts';
import { familiesOf } from '#contracts/shared/channels/rows.ts';
import type { BridgeSide } from '#contracts/shared/shell/index.ts';
import { createMembers } from './members.ts';
import { createSharedSubscriber } from './subscriber.ts';

/** The page's claim function: its first call answers the host API object, every later one null. */
const CLAIM = '__vornClaim';
/** The same object, lying open for the driver of an automated run. */
const AUTOMATION_API = 'vorn';

/** Further members from outside the channel table: data properties with new names only. */
function checkExtension(api: object, extension: object): void {
  for (const key of Reflect.ownKeys(extension)) {
    if (typeof key === 'symbol' || Object.hasOwn(api, key)) throw new Error('preload_extension_conflict');
    if (!('value' in Object.getOwnPropertyDescriptor(extension, key)!)) throw new Error('preload_extension_invalid');
  }
}

/**
 * Builds the host API object of one document and leaves it for the page to claim once. Runs before
 * the page's scripts; when it throws, the page finds no host.
 */
export function startBridge(side: BridgeSide, extension: object = {}): void {
  const subscribe = createSharedSubscriber(side);
  const facts: HostFacts = {
    ...readBridgeArguments(side.arguments),
    pathForFile: (file) => side.pathOf(file),
  };
  const members = familiesOf(facts.automation).flatMap((family) =>
    Object.entries(createMembers(side, subscribe, family)),
  );
  const api: object = { ...Object.fromEntries(members), ...facts };
  checkExtension(api, extension);

  const exposed = { ...api, ...extension };
  let claimed = false;
  side.expose(CLAIM, () => {
    if (claimed) return null;
    claimed = true;
    return exposed;
  });
  if (facts.automation) side.expose(AUTOMATION_API, exposed);
}
