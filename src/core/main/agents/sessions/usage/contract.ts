/** The figures that agent tools keep of themselves, in files of the person's home folder. They are only ever read. */

export interface ProviderSessionIdentity {
  readonly providerId: string;
  /** The tool's own id of the session. */
  readonly sessionId: string;
}

/** Milliseconds since the epoch, both included. */
export interface UsageWindow {
  readonly since: number;
  /** Null for no end. */
  readonly until: number | null;
}

export interface UsageSum {
  readonly inputTokens: number;
  readonly outputTokens: number;
  readonly cacheReadTokens: number;
  readonly cacheWriteTokens: number;
  readonly modelId: string | null;
  /** Requests that were counted. */
  readonly messages: number;
}

/** Null when the tool's records can't be read. */
export type NativeUsageReader = (identity: ProviderSessionIdentity, window: UsageWindow) => Promise<UsageSum | null>;
