/**
 * The program that lets outside agents call the IDE's tools comes from a plugin package. This is what that package says
 * of it, and the only form in which the host takes it.
 */
import { freezeTree } from '#contracts/plugin-api/contracts/freeze-tree.ts';
import { isPluginId, isPluginLocalId } from '#contracts/plugin-api/contracts/identity.ts';
import { isPluginContractDigest } from '#contracts/plugin-api/services/requirement.ts';
import { hasOnlyDataMembers, isIdentifier } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import {
  having,
  oneOf,
  shape,
  text,
  textLike,
  wholeNumber,
  type Members,
  type Test,
  type Tested,
} from '#contracts/plugin-api/workers/argument-primitives/shapes.ts';
import { parseStrictJson } from '#contracts/shared/json/index.ts';
import { codedError, type CapturedHostDescriptor } from '../../services/contract.ts';
import { PRODUCT_HOST_SOURCE_PARSE_LIMITS } from '../../services/limits.ts';

/**
 * The schema is compared with what the plugin manager says of a captured descriptor. The format is
 * tested inside the parsed document itself, so both have to agree before a descriptor is taken.
 */
export const MACHINE_GATEWAY_SCHEMA = 'machine-gateway@1';
export const MACHINE_GATEWAY_FORMAT = 'vorn.machine-gateway@1';

/** The slowest that a gateway may be; one may ask for less. */
export const GATEWAY_TIMINGS = {
  readyTimeoutMs: 15_000,
  pingIntervalMs: 10_000,
  leaseMs: 30_000,
  renewMs: 10_000,
  followerPollMs: 1000,
  stopGraceMs: 3000,
  retryMs: 2000,
} as const;
/**
 * Ceilings in bytes and milliseconds. Requests use the numbers of the descriptor, which `upTo`
 * keeps within these, so raising a ceiling here changes nothing until a package asks for more.
 */
export const GATEWAY_BOUNDS = {
  toolsBytes: 1_048_576,
  resultBytes: 1_048_576,
  relayOpenMs: 10_000,
  postMs: 10_000,
  resultPostMs: 65_000,
  healthMs: 1500,
  pingMs: 5000,
  exitMs: 1000,
} as const;
const ENVIRONMENT = [
  'full',
  'read',
  'relay',
  'peer',
  'routing',
  'port',
  'instanceId',
  'incarnation',
  'version',
] as const;
const ROUTES = ['health', 'relay', 'tools', 'result', 'credentials', 'ping', 'exit'] as const;

/**
 * Gives one test to every name in a list. `Object.fromEntries` forgets which keys it was given, so
 * the casts bring the names back for the derived descriptor type.
 */
const named = <const Name extends string, T>(names: readonly Name[], test: Test<T>) =>
  shape(Object.fromEntries(names.map((name) => [name, test])) as Readonly<Record<Name, Test<T>>>) as Test<
    Readonly<Record<Name, T>>
  >;
/**
 * Turns each ceiling into a test for a whole number from 1: `healthMs: 1500` becomes
 * `wholeNumber(1, 1500)`. A package can therefore shorten a wait, but neither lengthen it past the
 * ceiling nor set it to zero.
 */
const upTo = <const Ceilings extends Readonly<Record<string, number>>>(ceilings: Ceilings) =>
  shape(
    Object.fromEntries(Object.entries(ceilings).map(([name, max]) => [name, wholeNumber(1, max)])) as Members,
  ) as Test<Readonly<Record<keyof Ceilings, number>>>;

const isFilled = text(1, 256);
/**
 * `exchange` puts a path straight behind the port in a URL, so it has to begin with a slash.
 * `/relay/open` fits; `/relay?x=1` doesn't, because a question mark is not among the characters.
 */
const isPath = textLike(/^\/[A-Za-z0-9._~/-]*$/, 256);
const isVariable = textLike(/^[A-Z][A-Z0-9_]*$/, 128);
/**
 * The `X-` at the start keeps a package from naming `authorization` or `accept`, which the relay
 * request sets itself.
 */
const isHeader = textLike(/^X-[A-Za-z0-9-]+$/, 128);
const isLaunchSlot = textLike(/^host:[a-z0-9:._-]+$/, 128);

const isDescriptor = shape({
  format: oneOf(MACHINE_GATEWAY_FORMAT),
  provider: shape({
    pluginId: isPluginId as Test<string>,
    descriptorId: isPluginLocalId as Test<string>,
  }),
  sidecarId: isIdentifier as Test<string>,
  profileId: isIdentifier as Test<string>,
  profilePins: named(['darwin', 'linux', 'win32'], isPluginContractDigest),
  protocolDigest: isPluginContractDigest,
  source: named(['sourceId', 'compatibility', 'slotId', 'consumerPluginId'], isFilled),
  launchSlots: named(['full', 'read', 'endpoint'], isLaunchSlot),
  endpointPath: isPath,
  urlEnv: isVariable,
  environment: named(ENVIRONMENT, isVariable),
  routingValue: isFilled,
  routes: named(ROUTES, isPath),
  headers: named(['relay', 'project'], isHeader),
  health: named(['protocol'], isIdentifier as Test<string>),
  timings: upTo(GATEWAY_TIMINGS),
  bounds: upTo(GATEWAY_BOUNDS),
});
/**
 * Derived from the test, so a member added to the shape appears in the type without a second edit.
 */
export type MachineGatewayDescriptor = Tested<typeof isDescriptor>;
/** What the product's composition pins of its gateway has the same form. */
export type MachineGatewayIdentity = MachineGatewayDescriptor;

/**
 * Walks down through the objects, and one member at any depth that isn't plain data fails the
 * whole tree. Primitives and null end the walk as true.
 */
function isPlainTree(value: unknown): boolean {
  if (typeof value !== 'object' || value === null) return true;
  return Array.isArray(value) || (hasOnlyDataMembers(value) && Object.values(value).every(isPlainTree));
}

/**
 * Rules that span several members, which the shape can't express. The nine environment names and
 * `urlEnv` must make ten different ones: if `full` and `read` shared a variable, the later
 * assignment at launch would overwrite the earlier secret. The three launch slots must differ as
 * well, and the consumer of the source must be the plugin that provides the gateway.
 */
const isMachineGatewayDescriptor = having(isDescriptor, (descriptor) => {
  const variables = Object.values(descriptor.environment);
  return (
    isPlainTree(descriptor) &&
    new Set([...variables, descriptor.urlEnv]).size === variables.length + 1 &&
    new Set(Object.values(descriptor.launchSlots)).size === 3 &&
    descriptor.source.consumerPluginId === descriptor.provider.pluginId
  );
});

/**
 * Freezes a clone, so the caller's document stays changeable and later changes to it can't reach
 * the descriptor.
 */
export function compileMachineGatewayDescriptor(document: unknown): MachineGatewayDescriptor {
  if (!isMachineGatewayDescriptor(document)) throw codedError('machine_gateway_descriptor_invalid');
  return freezeTree(structuredClone(document));
}

/** A descriptor for as long as its package stays the same. Check it before every use and after every wait. */
export interface MachineGatewayBinding {
  readonly asset: MachineGatewayDescriptor;
  /** Throws once the package has another descriptor. */
  assertCurrent(): void;
}

/** The plugin manager, as far as the gateway's descriptor is captured from it. */
export interface MachineGatewayPackages {
  readonly composition: { readonly gateway?: MachineGatewayIdentity | undefined };
  captureHostDescriptor(pluginId: string, descriptorId: string): CapturedHostDescriptor | null | undefined;
}

/**
 * Makes a new error for each throw, so that its stack shows where it was raised.
 */
export const gatewayUnavailable = (): Error => codedError('machine_gateway_descriptor_unavailable');

/**
 * Only these eight values are compared with the composition; a descriptor with other routes,
 * timings or bounds still matches. The platforms are picked by name, so the order of keys in
 * `profilePins` makes no difference.
 */
function pinnedFacts({ provider, sidecarId, profileId, protocolDigest, profilePins }: MachineGatewayIdentity): string {
  const { darwin, linux, win32 } = profilePins;
  return [provider.pluginId, provider.descriptorId, sidecarId, profileId, protocolDigest, darwin, linux, win32].join();
}

export function captureMachineGatewayDescriptor(packages: MachineGatewayPackages): MachineGatewayBinding {
  const identity = packages.composition.gateway;
  // Without a pinned gateway nothing is captured, and `source` stays undefined. That, a null
  // capture and a foreign schema all end in the same refusal.
  const source = identity && packages.captureHostDescriptor(identity.provider.pluginId, identity.provider.descriptorId);
  if (!source || source.descriptor.schema !== MACHINE_GATEWAY_SCHEMA) throw gatewayUnavailable();
  // Asked before the bytes are read and once more after they are compiled and compared, so a
  // binding isn't handed out for a package that changed in between.
  source.assertCurrent();
  const asset = compileMachineGatewayDescriptor(parseStrictJson(source.bytes, PRODUCT_HOST_SOURCE_PARSE_LIMITS));
  if (pinnedFacts(asset) !== pinnedFacts(identity)) throw codedError('machine_gateway_descriptor_identity_changed');
  source.assertCurrent();
  return Object.freeze({ asset, assertCurrent: () => source.assertCurrent() });
}

/** Answers the same binding for as long as it stands: to capture one reads and proves the descriptor several times. */
export function holdMachineGatewayDescriptor(packages: MachineGatewayPackages): () => MachineGatewayBinding {
  let held: MachineGatewayBinding | null = null;
  return () => {
    try {
      // With nothing held this passes at once. A throw means that the package has moved on, so the
      // old binding is dropped and the error goes no further.
      held?.assertCurrent();
    } catch {
      held = null;
    }
    // The assignment happens only after a capture has succeeded. When it throws, `held` stays null
    // and the next call tries again.
    return (held ??= captureMachineGatewayDescriptor(packages));
  };
}
