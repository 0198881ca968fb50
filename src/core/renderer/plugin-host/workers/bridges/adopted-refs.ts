import type { PluginRef, PluginRefKind } from '#contracts/plugin-api/contracts/refs.ts';
import { endQuietly } from '../../api/facades/contract.ts';
import type { PluginRefRegistry } from '../../api/ref-registry.ts';

/**
 * Has the host make something, and records it under the host's own ref: it counts against the plugin, keeps an idle
 * worker from being released, and is closed with the generation.
 */
export async function adoptHostRef(
  registry: PluginRefRegistry,
  kind: PluginRefKind,
  signal: AbortSignal | undefined,
  make: () => Promise<PluginRef>,
  close: (ref: PluginRef) => unknown,
): Promise<PluginRef> {
  const reservation = registry.reserve(kind);
  try {
    const ref = await make();
    if (registry.has(kind, ref.handle)) return ref;
    const onClose = (): Promise<void> => endQuietly(() => close(ref));
    try {
      signal?.throwIfAborted();
      reservation.publish(() => ({ dto: { ...ref }, adopted: ref, payload: null, onClose }));
    } catch (error) {
      await onClose();
      throw error;
    }
    return ref;
  } finally {
    reservation.cancel();
  }
}
