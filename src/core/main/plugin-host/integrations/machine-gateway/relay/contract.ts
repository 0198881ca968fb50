import type { ClientRequest } from 'node:http';
import type { MachineGatewayBinding } from '../descriptor.ts';

/** Which gateway a relay leads to: this application's own, or that of another one on this machine. */
export interface RelayTarget {
  readonly kind: 'owner' | 'peer';
  readonly port: number;
  readonly token: string;
  /** The gateway's incarnation. */
  readonly generation: number;
  readonly binding: MachineGatewayBinding;
}

/** A stream by which the gateway sends the calls for one project, or for no project. */
export interface RelaySession {
  readonly key: string;
  readonly project: string | null;
  readonly relayId: string;
  readonly target: RelayTarget;
  request: ClientRequest | null;
  open: boolean;
  closed: boolean;
  reconnect: NodeJS.Timeout | null;
  /** Which window has each call. */
  readonly calls: Map<string, string>;
  /** Tools reach the gateway in the order in which they were told. */
  publishing: Promise<unknown>;
}

export function isSameTarget(one: RelayTarget | null, other: RelayTarget | null): boolean {
  if (!one || !other) return one === other;
  return (['kind', 'port', 'token', 'generation'] as const).every((member) => one[member] === other[member]);
}
