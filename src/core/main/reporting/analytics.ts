import { scrubText } from '#contracts/shared/boundary/index.ts';
import { isPlainRecord } from '#contracts/shared/channels/checks.ts';

/** Every usage event, with the properties that it may carry. */
const ALLOWED_EVENTS: ReadonlyMap<unknown, readonly string[]> = new Map([
  ['app_started', []],
  ['terminal_diagnosis', ['adapterId', 'hintKey', 'hasProposal']],
  ['terminal_link_opened', ['parserId', 'kind']],
]);

/** The service takes no longer name. */
const MAX_PROPERTY_NAME_LENGTH = 40;
/** Values are names out of the application's own tables. A path or a sentence is none. */
const VOCABULARY_WORD = /^[\w.:-]{1,64}$/;

type Properties = Record<string, boolean | number | string>;

export interface AnalyticsEvent {
  readonly name: string;
  readonly props?: Properties;
}

export interface AnalyticsClient {
  initialize(key: string, options?: { readonly host: string }): Promise<void>;
  trackEvent(name: string, props?: Properties): Promise<void>;
}

/** Null for an event that is not to be sent. */
export function sanitizeAnalyticsEvent(name: string, props?: unknown): AnalyticsEvent | null {
  const allowed = ALLOWED_EVENTS.get(name);
  if (!allowed) return null;
  const kept = Object.entries(isPlainRecord(props) ? props : {}).filter(
    ([key, value]) => key.length <= MAX_PROPERTY_NAME_LENGTH && allowed.includes(key) && isSendable(value),
  );
  return kept.length === 0 ? { name } : { name, props: Object.fromEntries(kept) as Properties };
}

function isSendable(value: unknown): boolean {
  if (typeof value === 'string') return VOCABULARY_WORD.test(value) && scrubText(value, {}) === value;
  return typeof value === 'boolean' || Number.isFinite(value);
}

export interface AnalyticsOptions {
  /** The application's key at the service; empty in a build without one. */
  readonly key: string;
  readonly environment: NodeJS.ProcessEnv;
  readonly version: string;
}

/** Usage events. Once off, it stays off for this run. */
export class Analytics {
  readonly #options: AnalyticsOptions;
  #initialized = false;
  #sending = false;
  #client: AnalyticsClient | undefined;

  constructor(options: AnalyticsOptions) {
    this.#options = options;
  }

  /** Never rejects. */
  async initAnalytics(enabled: boolean, load = () => loadClient(this.#options.version)): Promise<void> {
    if (this.#initialized) return;
    this.#initialized = true;
    const { key, environment } = this.#options;
    this.#sending = enabled && key !== '';
    if (!this.#sending) return;
    const host = environment['VORN_APTABASE_HOST']?.trim();
    try {
      const client = await load();
      await client.initialize(key, host ? { host } : undefined);
      this.#client = client;
      this.trackAppEvent('app_started');
    } catch (error) {
      this.#sending = false;
      console.error('[analytics] initialization failed:', error);
    }
  }

  /** The one way to send a usage event. */
  trackAppEvent(name: string, props?: unknown): void {
    const client = this.#client;
    const event = this.#sending && sanitizeAnalyticsEvent(name, props);
    if (!event || !client) return;
    Promise.try(() => client.trackEvent(event.name, event.props)).catch((error: unknown) =>
      console.error('[analytics] an event was not sent:', error),
    );
  }

  stop(): void {
    this.#initialized = true;
    this.#sending = false;
  }
}

async function loadClient(appVersion: string): Promise<AnalyticsClient> {
  const { init, trackEvent } = await import('@aptabase/web');
  return { initialize: async (key, options) => init(key, { ...options, appVersion }), trackEvent };
}
