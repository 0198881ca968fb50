/** The window's answers to the host, for the services and the subscriptions that the host runs for its plugins. */
import type { FailureInput } from '#core/shared/diagnostics/diagnostic-event.ts';
import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import type { Subscription } from '#core/shared/lifecycle/scoped-event-emitter.ts';
import { PluginServiceControlProjection, type PluginServiceControlProjectionPorts } from './control-projection.ts';

/**
 * Puts a fixed owner, operation and code around the error, which is kept unchanged in `error`.
 */
export function pluginServiceControlFailure(error: unknown): FailureInput {
  return {
    ownerId: 'renderer:plugin-host',
    operationId: 'services.control',
    code: 'plugin_service_control_failed',
    message: 'A request of the host for a plugin service failed',
    error,
  };
}

/** Answers each request of the host once. */
export function bindPluginHostServiceControl(
  api: Pick<HostApi, 'onPluginServiceControl' | 'pluginServiceControlAnswer' | 'pluginServiceDocumentClosed'>,
  ports: Omit<PluginServiceControlProjectionPorts, 'documentClosed'>,
): Subscription {
  const projection = new PluginServiceControlProjection({
    ...ports,
    // Documents that close without a request from the host are announced through this call, as no
    // answer could carry the news.
    documentClosed: (document) => api.pluginServiceDocumentClosed(document),
  });
  const unsubscribe = api.onPluginServiceControl((request) => {
    // A null answer, such as the one for a release, is not sent. A rejection from `handle` goes to
    // `reportFailure` and gives the host no answer.
    projection.handle(request).then(
      (answer) => answer && api.pluginServiceControlAnswer(answer),
      (error: unknown) => ports.reportFailure(error),
    );
  });
  return {
    dispose() {
      // Stops new requests first, so that none reaches a projection that is already disposed.
      unsubscribe();
      projection.dispose();
    },
  };
}
