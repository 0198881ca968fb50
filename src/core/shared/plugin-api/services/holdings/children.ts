/** A ref is never handed from one plugin to another as it is: its owner derives a child, which some scope then owns. */
import { isPluginOpaqueRef, type PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import { PLUGIN_SERVICE_DELEGATION_REFUSALS as REFUSALS } from '#contracts/plugin-api/services/delegation.ts';
import type { PluginServiceRefLifetime, PluginServiceRefMode } from '#contracts/plugin-api/services/ref-delegation.ts';
import { pluginMainServiceRefused } from '#contracts/plugin-api/services/service-error.ts';
import type { ServiceRefNode } from '#contracts/plugin-api/services/wire/schema.ts';
import type { ChildSlots, DelegatedRefKind } from './child-ledger.ts';
import { copyOfRef, isSameRef } from './handle-records.ts';

interface ChildName {
  readonly receiver: string;
  readonly kind: DelegatedRefKind;
  readonly ref: PluginRef;
}

export interface ServiceRefChild extends ChildName {
  readonly lifetime: PluginServiceRefLifetime;
  readonly releaseSlot: () => void;
}

/** The call or event under which children are derived. */
export interface DerivationTurn {
  readonly signal: AbortSignal;
  readonly deadlineAt: number;
  assertCurrent(): void;
}

export interface DeriveChildRequest extends ChildName {
  /** Who holds `ref`. */
  readonly source: string;
  readonly mode: PluginServiceRefMode;
  readonly lifetime: PluginServiceRefLifetime;
  readonly turn?: DerivationTurn;
  readonly resourceKinds?: readonly string[];
}

/** What the owner of the refs does. */
export interface ServiceRefChildPort {
  deriveChild(request: DeriveChildRequest): Promise<unknown>;
  closeChild(child: ChildName): Promise<unknown>;
  /** Its receiver has closed the child by itself. */
  forgetChild?(child: ChildName): void;
}

interface ChildOwner {
  add(child: ServiceRefChild): void;
}

/** For each child that a set holds, by its handle, what takes it out again. */
const held = new Map<string, { readonly ref: PluginRef; forget(): void }>();

/**
 * For the registry of a ref that its receiver has closed by itself. Without this, a consumer that closes each resource
 * after reading it would still run into its ceiling.
 */
export function forgetClosedServiceRefChild(ref: PluginRef): void {
  const child = held.get(ref.handle);
  if (child && isSameRef(child.ref, ref)) child.forget();
}

/** The children of one scope: a call, a subscription, a consumer. It must end in `close` or `adoptInto`. */
export class ServiceRefChildSet implements ChildOwner {
  readonly #port: Pick<ServiceRefChildPort, 'closeChild' | 'forgetChild'>;
  readonly #onError: (error: unknown) => void;
  readonly #children = new Set<ServiceRefChild>();
  #closed = false;

  constructor(
    port: Pick<ServiceRefChildPort, 'closeChild' | 'forgetChild'>,
    onError: (error: unknown) => void = () => undefined,
  ) {
    this.#port = port;
    this.#onError = onError;
  }

  get size(): number {
    return this.#children.size;
  }

  get isClosed(): boolean {
    return this.#closed;
  }

  /** A closed set closes the child at once. */
  add(child: ServiceRefChild): void {
    if (this.#closed) {
      void this.#closeOne(child);
      return;
    }
    const forget = (): void => {
      this.#take((each) => each === child);
      child.releaseSlot();
      const { receiver, kind, ref } = child;
      this.#port.forgetChild?.({ receiver, kind, ref });
    };
    this.#children.add(child);
    held.set(child.ref.handle, { ref: child.ref, forget });
  }

  /** Hands on all children, and closes this set. */
  adoptInto(owner: ChildOwner): void {
    this.#closed = true;
    for (const child of this.#take(() => true)) owner.add(child);
  }

  adoptWhere(select: (lifetime: PluginServiceRefLifetime) => boolean, owner: ChildOwner): void {
    if (owner !== this) for (const child of this.#take(({ lifetime }) => select(lifetime))) owner.add(child);
  }

  /** The last child first. Never fails. */
  async close(): Promise<void> {
    this.#closed = true;
    const children = this.#take(() => true).reverse();
    await Promise.all(children.map((child) => this.#closeOne(child)));
  }

  #take(select: (child: ServiceRefChild) => boolean): ServiceRefChild[] {
    const taken = [...this.#children].filter(select);
    for (const child of taken) {
      this.#children.delete(child);
      held.delete(child.ref.handle);
    }
    return taken;
  }

  async #closeOne({ receiver, kind, ref, releaseSlot }: ServiceRefChild): Promise<void> {
    releaseSlot();
    try {
      await this.#port.closeChild({ receiver, kind, ref });
    } catch (error) {
      this.#onError(error);
    }
  }
}

export interface ServiceRefDerivation {
  /** Each delegated ref of a value, with the node of its schema. */
  readonly sites: readonly (readonly [ServiceRefNode & { readonly kind: DelegatedRefKind }, PluginRef])[];
  readonly source: string;
  readonly receiver: string;
  readonly port: ServiceRefChildPort;
  readonly slots: ChildSlots;
  readonly into: ChildOwner;
  readonly turn?: DerivationTurn | undefined;
  readonly lifetimeOf?: ((node: ServiceRefNode) => PluginServiceRefLifetime | undefined) | undefined;
}

/** Answers the children in the order of their sites. After any failure none of them is left. */
export async function deriveServiceRefChildren(derivation: ServiceRefDerivation): Promise<PluginRef[]> {
  const { sites, source, receiver, port, slots, into, turn, lifetimeOf } = derivation;
  const staging = new ServiceRefChildSet(port);
  const derived: PluginRef[] = [];
  const checkTurn = (): void => {
    turn?.signal.throwIfAborted();
    turn?.assertCurrent();
  };
  try {
    for (const [node, original] of sites) {
      checkTurn();
      const { kind, delegation: mode, resourceKinds = [] } = node;
      const lifetime = lifetimeOf?.(node) ?? node.lifetime;
      const releaseSlot = slots.take(kind);
      const more = { ...(turn && { turn }), ...(kind === 'ResourceRef' && { resourceKinds: [...resourceKinds] }) };
      let child: unknown;
      try {
        child = await port.deriveChild({ source, receiver, ref: copyOfRef(original), kind, mode, lifetime, ...more });
      } finally {
        if (isPluginOpaqueRef(child)) staging.add({ receiver, kind, ref: copyOfRef(child), lifetime, releaseSlot });
        else releaseSlot();
      }
      if (!isPluginOpaqueRef(child) || isSameRef(child, original)) {
        throw pluginMainServiceRefused(REFUSALS.refNotDelegable, 'The ref owner forwarded instead of deriving');
      }
      checkTurn();
      derived.push(copyOfRef(child));
    }
  } catch (error) {
    await staging.close();
    throw error;
  }
  staging.adoptInto(into);
  return derived;
}
