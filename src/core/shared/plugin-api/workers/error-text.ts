import { PLUGIN_WORKER_LIMITS } from '#contracts/plugin-api/workers/limits.ts';

/** Whatever was thrown, as a text that fits the `error` of any message. Never throws, whatever the value does. */
export function pluginErrorText(error: unknown): string {
  let text = '';
  try {
    text = String(error instanceof Error ? error.message : error);
  } catch {
    // Foreign code may throw a value that refuses to be read.
  }
  return text.slice(0, PLUGIN_WORKER_LIMITS.errorLength).toWellFormed() || 'Unknown error';
}
