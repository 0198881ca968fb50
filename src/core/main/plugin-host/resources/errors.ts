import type { PLUGIN_SERVICE_REF_REFUSALS } from '#contracts/plugin-api/services/ref-delegation.ts';
import { PLUGIN_FILE_FAILURES } from '#contracts/plugin-api/resources/records.ts';
import { errorCode } from '../../filesystem/file-errors.ts';

/** How the registries of this folder say no. Neither code nor message holds a path: a plugin may learn both. */
export abstract class PluginHolderRefusal<Code extends string = string> extends Error {
  readonly code: Code;

  constructor(code: Code, message: string, options?: ErrorOptions) {
    super(message, options);
    this.code = code;
  }
}

export class PluginResourceError extends PluginHolderRefusal {
  override readonly name = 'PluginResourceError';
}

export class PluginRootError extends PluginHolderRefusal<`root_${string}`> {
  override readonly name = 'PluginRootError';
}

export class PluginTextStreamError extends PluginHolderRefusal<`text_stream_${string}`> {
  override readonly name = 'PluginTextStreamError';
}

export class PluginTextStreamRoomError extends PluginHolderRefusal<`text_stream_${string}_quota`> {
  override readonly name = 'PluginTextStreamRoomError';
}

export class PluginTargetError extends PluginHolderRefusal<`target_${string}` | `picked_file_${string}`> {
  override readonly name = 'PluginTargetError';
}

export class PluginTransferBufferError extends PluginHolderRefusal<'transfer_buffer_exhausted'> {
  override readonly name = 'PluginTransferBufferError';
}

export class PluginServiceRefError extends PluginHolderRefusal<
  (typeof PLUGIN_SERVICE_REF_REFUSALS)[keyof typeof PLUGIN_SERVICE_REF_REFUSALS]
> {
  override readonly name = 'PluginServiceRefError';
}

/** One refusal for a missing, stale or foreign ref, so that no plugin learns of another's. */
export function unknownResource(message: string): PluginResourceError {
  return new PluginResourceError('resource_unknown', message);
}

export function unreadableResource(cause: unknown): PluginResourceError {
  return new PluginResourceError('resource_unreadable', 'that snapshot could not be read', { cause });
}

/** The code by which a plugin may learn of a failure of its files, resources or streams; null for any other. */
export function pluginResourceFailureCode(error: unknown): string | null {
  if (error instanceof PluginHolderRefusal) return (error as PluginHolderRefusal).code;
  const code = errorCode(error);
  if (code === 'ERR_FS_EISDIR') return 'EISDIR';
  return code !== undefined && PLUGIN_FILE_FAILURES.has(code) ? code : null;
}
