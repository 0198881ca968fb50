/** The calls of a sidecar that change nothing. Every other request counts as an effect outside the application. */
import { distinct, listOf, optional, shape, textLike, type Tested } from '../workers/argument-primitives/shapes.ts';
import { isSidecarOperationId } from './call-operations.ts';
import { parseJsonObject } from './json-object.ts';
import { PLUGIN_SIDECAR_LIMITS } from './limits.ts';

const isReadCall = shape({ path: textLike(/^\/(?!\/)[\w./-]*$/, 256), operation: isSidecarOperationId });
export type PluginSidecarReadCall = Tested<typeof isReadCall>;

const areReadCalls = optional(
  distinct(listOf(isReadCall, 0, PLUGIN_SIDECAR_LIMITS.readCalls), ({ path, operation }) => `${path} ${operation}`),
);

/** True for anything but nothing or a valid list. */
export function pluginSidecarReadCallsIssue(value: unknown): boolean {
  return !areReadCalls(value);
}

export function sidecarRequestEffect(
  readCalls: readonly PluginSidecarReadCall[] | undefined,
  requestPath: string,
  request: { readonly method: string; readonly body?: unknown },
): 'read' | 'external' {
  if (request.method !== 'POST' || !readCalls?.length) return 'external';
  const named = parseJsonObject(request.body)?.['operation'];
  return readCalls.some(({ path, operation }) => path === requestPath && operation === named) ? 'read' : 'external';
}
