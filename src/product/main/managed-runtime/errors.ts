import { ManagedRuntimeFailure } from '#core/main/plugin-host/services/calls/managed-runtime.ts';

/** A refusal of the runtime's host. Its code says all that a plugin may know. */
export class ManagedOpencodeError extends ManagedRuntimeFailure {
  override readonly name: string = 'ManagedOpencodeError';
}
