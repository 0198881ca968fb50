/*
 * Defines how long a plugin service may be waited for, 120 seconds, and the error for a wait that
 * is cancelled before that.
 */
import type { PluginServiceOwner } from './contract.ts';

/** A plugin that needs longer to start has failed. */
export const SERVICE_WAIT_MS = 120_000;
export const PLUGIN_SERVICE_WAIT_CANCELLED = 'plugin_service_wait_cancelled';
export type CancelledWaitReason = 'owner-stopped' | 'registry-cleared';

/**
 * Carries the service and the reason as fields, so a caller can tell a stopped owner from a
 * cleared registry without reading the message. `owner` stays undefined when whoever cancels names
 * none.
 */
export class PluginServiceWaitCancelledError extends Error {
  override readonly name = 'PluginServiceWaitCancelledError';
  readonly code = PLUGIN_SERVICE_WAIT_CANCELLED;
  readonly serviceName: string;
  readonly reason: CancelledWaitReason;
  readonly owner: PluginServiceOwner | undefined;

  constructor(serviceName: string, reason: CancelledWaitReason, owner?: PluginServiceOwner) {
    super(`Wait for plugin service '${serviceName}' was cancelled (${reason})`);
    this.serviceName = serviceName;
    this.reason = reason;
    this.owner = owner;
  }
}
