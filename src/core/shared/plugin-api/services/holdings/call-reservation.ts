import { type RefCounts, reservePluginServiceResponse } from '#contracts/plugin-api/services/reservation.ts';
import { pluginMainServiceRefused } from '#contracts/plugin-api/services/service-error.ts';
import { childRoom, type ChildSlots, serviceRefChildLedger } from './child-ledger.ts';
import { PluginServiceHandles } from './handles.ts';

/** What the answers to all open calls of one process may weigh together. */
export const SERVICE_RESPONSE_BYTES_IN_FLIGHT = 128 * 1024 * 1024;

export interface ServiceCallReservationRequest {
  /** Each as a receiver of children. */
  readonly consumer: string;
  readonly provider: string;
  /** The key of the provider's binding. */
  readonly binding: string;
  readonly handles: PluginServiceHandles;
  /** The answer at its largest. */
  readonly responseBytes: number;
  readonly responseRefs: RefCounts;
  readonly handleRows: readonly { readonly kind: string }[];
  readonly requestChildren: RefCounts;
}

export interface ServiceCallReservation {
  readonly bytes: number;
  readonly handleSlots: number;
  readonly requestSlots: ChildSlots;
  readonly responseSlots: ChildSlots;
  consumeHandle(kind: string): void;
  /** However the call ends. What children and handles have taken stays theirs. */
  release(): void;
}

let bytesInFlight = 0;

/** Sets aside all that a call's answer may need, or nothing: so no provider works for an answer that can't be held. */
export function reserveServiceCall(request: ServiceCallReservationRequest): ServiceCallReservation {
  const { consumer, provider, binding, handles } = request;
  const all = PluginServiceHandles;
  const granted = reservePluginServiceResponse({
    worstCase: { bytes: request.responseBytes, refs: request.responseRefs },
    available: { bytes: SERVICE_RESPONSE_BYTES_IN_FLIGHT - bytesInFlight, refs: childRoom(consumer) },
    handles: {
      held: {
        pair: handles.countFor(binding) + handles.reservedFor(binding),
        provider: all.providerCount(binding) + all.reservedFor(binding),
        application: all.applicationCount + all.applicationReservations,
      },
    },
  });
  if (granted.refusal !== null) {
    throw pluginMainServiceRefused(granted.refusal, "the answer cannot be held within this consumer's room");
  }

  const taken: (() => void)[] = [];
  const release = (): void => {
    for (const giveBack of taken.splice(0).reverse()) giveBack();
  };
  const reserveChildren = (receiver: string, counts: RefCounts): ChildSlots => {
    const slots = serviceRefChildLedger.reserve(receiver, counts);
    taken.push(() => slots.release());
    return slots;
  };
  try {
    const factory = handles.reserveFactory(binding, granted.handles, request.handleRows);
    taken.push(factory);
    const requestSlots = reserveChildren(provider, request.requestChildren);
    const responseSlots = reserveChildren(consumer, granted.refs);
    const { bytes, handles: handleSlots } = granted;
    bytesInFlight += bytes;
    taken.push(() => (bytesInFlight -= bytes));
    return { bytes, handleSlots, requestSlots, responseSlots, consumeHandle: (kind) => factory.consume(kind), release };
  } catch (error) {
    release();
    throw error;
  }
}
