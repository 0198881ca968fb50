/** Puts the roots of leased packages into one call of a sidecar, at the slots that its manifest declares. */
import { isJsonRecord } from '#contracts/plugin-api/secrets/json-pointer.ts';
import { pluginSidecarPackageRootPackage } from '#contracts/plugin-api/sidecars/call-operations.ts';
import { admittedPluginSidecarCallById } from '#contracts/plugin-api/sidecars/declarations.ts';
import { parseJsonKeepingNumbers } from '#contracts/shared/json/kept-numbers.ts';
import { packageAuthorityBindings, type PackageRootBinding } from './package-authority.ts';
import { type LeasedPackage, PluginPackageLeases } from './package-leases.ts';

/**
 * The constructor accepts just the four listed code endings, while the field widens them to a
 * string that callers can compare. The message explains the refusal in words.
 */
export class SidecarPackageBindingError extends Error {
  override readonly name = 'SidecarPackageBindingError';
  readonly code: string;

  constructor(code: `sidecar_package_binding_${'undeclared' | 'invalid' | 'missing' | 'mismatch'}`, message: string) {
    super(message);
    this.code = code;
  }
}

interface SidecarCall {
  readonly method: string;
  readonly body?: unknown;
}

type Members = Readonly<Record<string, unknown>>;

/**
 * Null stands for anything that holds no envelope: another method than POST, a body that is not a
 * string, broken JSON, or JSON that is not an object. A malformed operation becomes null and a
 * malformed payload an empty object, while `envelope` keeps both as they came.
 */
export function envelopeOf(
  { method, body }: SidecarCall,
  parse: (text: string) => unknown = JSON.parse,
): { envelope: Members; operation: string | null; payload: Members } | null {
  let envelope: unknown;
  try {
    envelope = method === 'POST' && typeof body === 'string' ? parse(body) : null;
  } catch {
    return null;
  }
  if (!isJsonRecord(envelope)) return null;
  const { operation, payload } = envelope;
  return {
    envelope,
    operation: typeof operation === 'string' ? operation : null,
    payload: isJsonRecord(payload) ? payload : {},
  };
}

export function fillSidecarPackageRoots<Request extends SidecarCall>(input: {
  /** Field → the lease that the plugin gave for it. */
  readonly bindings?: Readonly<Record<string, { readonly lease: unknown }>> | undefined;
  readonly request: Request;
  readonly sidecarId?: string | null | undefined;
  readonly manifest: unknown;
  readonly resolve: (lease: unknown, authority: PackageRootBinding) => LeasedPackage;
}): Request {
  const { request, sidecarId, manifest } = input;
  const lane = new Map(Object.entries(input.bindings ?? {}));
  const parsed = envelopeOf(request);
  // An empty sidecar id or operation counts as absent, so such a call has no slots and passes only
  // when it carries no lease.
  const call =
    sidecarId && parsed?.operation ? admittedPluginSidecarCallById(manifest, sidecarId, parsed.operation) : undefined;
  const slots = (call?.bindingSlots ?? []).filter((slot) => slot.kind === 'package-root');
  if (!parsed || slots.length === 0) {
    // Without slots and without leases the very same request object goes back, its body not
    // rewritten.
    if (lane.size === 0) return request;
    throw new SidecarPackageBindingError(
      'sidecar_package_binding_undeclared',
      'this operation declares no package-root slot',
    );
  }
  // Compared before the first `resolve`, so one stray field refuses the call while no lease has
  // been resolved yet.
  if (lane.keys().some((field) => !slots.some(({ id }) => id === field))) {
    throw new SidecarPackageBindingError('sidecar_package_binding_undeclared', 'a lease names an undeclared field');
  }
  const roots = slots.map((slot) => {
    const { id } = slot;
    // The spread below would silently replace a value the plugin put there itself. Asking for an
    // own member keeps an inherited name such as "toString" from counting as one.
    if (Object.hasOwn(parsed.payload, id))
      throw new SidecarPackageBindingError('sidecar_package_binding_invalid', `the payload already contains ${id}`);
    const given = lane.get(id);
    if (!given) throw new SidecarPackageBindingError('sidecar_package_binding_missing', `no lease for ${id}`);
    const packageId = pluginSidecarPackageRootPackage(slot);
    if (!packageId)
      throw new SidecarPackageBindingError('sidecar_package_binding_mismatch', `no package is declared for ${id}`);
    // The same package may be bound at several places, so sidecar, operation and slot must all
    // match before the lease is resolved against that binding.
    const binding = packageAuthorityBindings(manifest, packageId, process.platform).find(
      (one) => one.sidecarId === sidecarId && one.operationId === parsed.operation && one.slotId === id,
    );
    if (!binding)
      throw new SidecarPackageBindingError(
        'sidecar_package_binding_mismatch',
        'the effective authority was not reviewed',
      );
    const leased = input.resolve(given.lease, binding);
    // A lease can resolve and still belong to another package, whose root must not land in this
    // slot.
    if (leased.packageId !== packageId) {
      throw new SidecarPackageBindingError(
        'sidecar_package_binding_mismatch',
        `that lease is not for the package ${id} accepts`,
      );
    }
    return [id, PluginPackageLeases.rootWith(leased.root, slot.subpath)];
  });
  // The plain parser takes any depth, so it judges the call; this one writes each number as the plugin did.
  const kept = envelopeOf(request, parseJsonKeepingNumbers);
  if (!kept) throw new SidecarPackageBindingError('sidecar_package_binding_invalid', 'the payload is nested too deep');
  // Roots join the plugin's own members: a payload {"depth":2} with a slot "tool" becomes
  // {"depth":2,"tool":"<root>"}. The other envelope members stay, and the request passed in is not
  // changed.
  const payload = { ...kept.payload, ...Object.fromEntries(roots) };
  return { ...request, body: JSON.stringify({ ...kept.envelope, payload }) };
}
