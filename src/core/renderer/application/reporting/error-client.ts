import { createStackParser, forEachEnvelopeItem, Scope, type Transport } from '@sentry/core';
import { nodeStackLineParser, ServerRuntimeClient } from '@sentry/core/server';
import { scrubReport } from '#contracts/shared/reporting/scrub-report.ts';
import { rendererTelemetryErrorJson } from '#contracts/shared/reporting/window-report.ts';

/** The client makes no transport without an address. Nobody calls it. */
const NO_SERVICE = 'https://window@reports.invalid/1';

/** Hands the page's uncaught failures, scrubbed, to the host. It lasts as long as the page. */
export function startRendererTelemetry(homeDir: string, capture: (json: string) => void): void {
  const scrubbed = <Item extends object>(item: Item): Item => scrubReport(item, { homeDir });
  const toHost: Transport = {
    async send(envelope) {
      forEachEnvelopeItem(envelope, ([, item], type) => {
        const json = type === 'event' ? rendererTelemetryErrorJson(scrubbed(item as object)) : null;
        if (json !== null) capture(json);
      });
      return { statusCode: 200 };
    },
    flush: async () => true,
  };
  // The bare client, which watches neither console nor clicks. Page and host write their stacks alike.
  const client = new ServerRuntimeClient({
    dsn: NO_SERVICE,
    platform: 'javascript',
    integrations: [],
    traceLifecycle: 'static',
    sendClientReports: false,
    stackParser: createStackParser(nodeStackLineParser()),
    beforeSend: scrubbed,
    beforeBreadcrumb: scrubbed,
    transport: () => toHost,
  });
  client.init();
  const scope = new Scope();
  scope.setClient(client);
  // A thrown record could hold anything, and the client would send all of it.
  const report = (thrown: unknown): void =>
    void scope.captureException(thrown instanceof Error ? thrown : `A value of type ${typeof thrown} was thrown`);
  window.addEventListener('error', ({ error }) => {
    // The browser's own notices, such as that of a resize loop, come without one.
    if (error != null) report(error);
  });
  window.addEventListener('unhandledrejection', ({ reason }) => report(reason));
}
