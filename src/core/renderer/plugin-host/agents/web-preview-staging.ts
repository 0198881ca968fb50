/*
 * Prepares a captured web preview for one plugin and puts it through the ingress as a row. The
 * ingress picks the consumer and calls back into `prepare`, which seals the capture for that
 * plugin's principal and, if sealing yields a resource, publishes a ref for it. Until the ref is
 * published, `prepare` owns the resource and closes it on failure; afterwards, closing the ref
 * closes it.
 */
import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import type { PluginPrincipal } from '#contracts/shared/channels/principal.ts';
import type { SealedWebPreviewContent, WebPreviewContext } from '#contracts/shared/web-preview.ts';
import type { PluginRefRegistry } from '../api/ref-registry.ts';

type SealedResource = NonNullable<SealedWebPreviewContent['resource']>;

/** The one plugin of the window that takes context for an agent. */
interface Consumer {
  readonly pluginId: string;
  readonly refs: Pick<PluginRefRegistry, 'reserve' | 'close' | 'disposed'>;
}

interface Prepared {
  readonly content: SealedWebPreviewContent;
  /** For when the consumer does not take it. */
  dispose(): void;
}

export interface WebPreviewStaging<Result> {
  readonly ingress: {
    filePrepared(rowId: 'web-preview', prepare: (consumer: Consumer) => Promise<Prepared>): Promise<Result>;
  };
  readonly context: Pick<WebPreviewContext, 'id' | 'previewId' | 'kind'>;
  readonly api: Pick<HostApi['webPreview'], 'sealCapture'>;
  principal(pluginId: string): PluginPrincipal | null | undefined;
  closeResource(resource: SealedResource, principal: PluginPrincipal): Promise<unknown>;
}

/** Files a reviewed capture with the agent's plugin. After a failure it holds neither a ref nor a resource. */
export function stageWebPreviewContext<Result>(options: WebPreviewStaging<Result>): Promise<Result> {
  return options.ingress.filePrepared('web-preview', (consumer) => prepare(options, consumer));
}

async function prepare(options: WebPreviewStaging<unknown>, { pluginId, refs }: Consumer): Promise<Prepared> {
  const { context, api } = options;
  const principal = options.principal(pluginId);
  if (!principal) throw new Error('web_preview_consumer_unavailable');
  // What can't be closed now ends with the plugin.
  const close = (resource: SealedResource) => options.closeResource(resource, principal).catch(() => {});
  // Reserved before sealing, so a refusal here throws while there is no resource to clean up.
  const reservation = context.kind === 'screenshot' ? refs.reserve('ResourceRef') : undefined;
  let unpublished: SealedResource | undefined;
  try {
    const content = await api.sealCapture(principal, context.previewId, context.id);
    // Recorded before the checks below, so that a throw in any of them still closes the resource.
    const resource = (unpublished = content.resource);
    // The plugin may have stopped or been replaced during the await. Principals are compared by
    // identity, so an equal but new object also counts as a change.
    if (options.principal(pluginId) !== principal || refs.disposed) throw new Error('web_preview_consumer_changed');
    if (!resource) return { content, dispose() {} };
    if (!reservation) throw new Error('web_preview_capture_kind_changed');
    const payload = { source: 'web-preview' };
    reservation.publish(() => ({ adopted: resource, dto: { ...resource }, payload, onClose: () => close(resource) }));
    // Ownership has passed to the ref's `onClose`; without this reset, `finally` would close a
    // resource just handed over.
    unpublished = undefined;
    return {
      content,
      dispose() {
        if (!refs.disposed) refs.close('ResourceRef', resource);
      },
    };
  } finally {
    reservation?.cancel();
    // `close` swallows a rejection, so the error that led here still reaches the caller.
    if (unpublished) await close(unpublished);
  }
}
