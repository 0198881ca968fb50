import { createStackParser, createTransport, debug, Scope } from '@sentry/core';
import { nodeStackLineParser, ServerRuntimeClient } from '@sentry/core/server';
import { scrubReport } from '#contracts/shared/reporting/scrub-report.ts';
import type { ShellInfo } from '#contracts/shared/shell/index.ts';
import type { ErrorReporter } from './telemetry.ts';

const MAX_BREADCRUMBS = 50;
const TEST_EVENT_FLUSH_MS = 5_000;
/** An application that is ending waits no longer for a service. */
const LAST_FLUSH_MS = 2_000;
const REQUEST_TIMEOUT_MS = 30_000;

export interface ErrorClientOptions {
  /** Asked for each report: the engine is known only once the shell is ready. */
  readonly info: () => ShellInfo;
  readonly homeDirectory: string;
  readonly environment: NodeJS.ProcessEnv;
}

/**
 * Starts the error-reporting client, bare: its integrations would add the host's name, lines of source, local variables
 * and what was written to the console, and those hold the text of files.
 */
export function startTelemetry(
  isSending: () => boolean,
  endpoint: string,
  { info, homeDirectory, environment }: ErrorClientOptions,
): ErrorReporter {
  const scrubbed = <Item extends object>(item: Item): Item | null =>
    isSending() ? scrubReport(item, { homeDir: homeDirectory }) : null;
  const tags = () => ({ shell: info().version || 'unknown', engine: info().engine || 'unknown', arch: process.arch });
  const isDebugging = environment['VORN_TELEMETRY_DEBUG'] === '1';
  if (isDebugging) debug.enable();
  const client = new ServerRuntimeClient({
    dsn: endpoint,
    release: `vorn@${info().version}`,
    environment: info().packaged ? 'production' : 'development',
    debug: isDebugging,
    platform: 'node',
    integrations: [],
    traceLifecycle: 'static',
    sendClientReports: false,
    maxBreadcrumbs: MAX_BREADCRUMBS,
    stackParser: createStackParser(nodeStackLineParser()),
    beforeSend: (event) => scrubbed({ ...event, tags: { ...event.tags, ...tags() } }),
    beforeBreadcrumb: scrubbed,
    transport: (options) => createTransport(options, async ({ body }) => (isSending() ? post(options.url, body) : {})),
  });
  if (!client.getDsn()) throw new Error('VORN_TELEMETRY_DSN is no address of an error-reporting service');
  client.init();
  const scope = new Scope();
  scope.setClient(client);

  const flush = async (timeoutMs: number): Promise<boolean> => await client.flush(timeoutMs);
  if (environment['VORN_TELEMETRY_TEST_EVENT'] === '1') {
    scope.captureMessage('Vorn telemetry check', 'info');
    void flush(TEST_EVENT_FLUSH_MS);
  }
  return {
    // A thrown record could hold anything, and the client would send all of it.
    captureError: (error) =>
      void scope.captureException(error instanceof Error ? error : `A value of type ${typeof error} was thrown`),
    captureRendererError: (report) => void scope.captureEvent({ ...report }),
    flush: () => flush(LAST_FLUSH_MS),
  };
}

async function post(url: string, body: string | Uint8Array) {
  const signal = AbortSignal.timeout(REQUEST_TIMEOUT_MS);
  const response = await fetch(url, { method: 'POST', body: Buffer.from(body), signal });
  await response.body?.cancel();
  return {
    statusCode: response.status,
    headers: {
      'x-sentry-rate-limits': response.headers.get('x-sentry-rate-limits'),
      'retry-after': response.headers.get('retry-after'),
    },
  };
}
