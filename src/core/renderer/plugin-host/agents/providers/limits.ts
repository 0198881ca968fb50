/** UTF-8 bytes of "owner/local-id". */
export const AGENT_PROVIDER_MAX_CANONICAL_BYTES = 256;

export const AGENT_TASK_VIEW_LIMITS = Object.freeze({
  maxPerPlugin: 4,
  maxProviders: 16,
  /** Of the view that a provider wants opened. */
  maxParams: 32,
  maxParamTextLength: 1024,
});
export type AgentProviderLimits = Pick<typeof AGENT_TASK_VIEW_LIMITS, 'maxPerPlugin' | 'maxProviders'>;

/** For a running provider to take an automated run, or to hear that one was cancelled. */
export const AUTOMATION_DELIVERY_MS = 5000;

/** For a provider to say which view shows a task. */
export const TASK_VIEW_MS = 10_000;
