/**
 * Turns whatever was thrown into a short code: an error's own string `code` comes before its own
 * `message`, and text that breaks the pattern, such as `ENOSPC`, gives the fallback.
 */
const FAILURE_CODE = /^[a-z][a-z0-9_]{0,127}$/;

function ownText(error: Error, name: string): string | null {
  const value: unknown = Object.hasOwn(error, name) ? Reflect.get(error, name) : undefined;
  return typeof value === 'string' ? value : null;
}

/** The code by which a failure is known outside the host. */
export function agentSessionFailureCode(error: unknown, fallback = 'agent_session_operation_failed'): string {
  if (!(error instanceof Error)) return fallback;
  const code = ownText(error, 'code') ?? ownText(error, 'message');
  return code !== null && FAILURE_CODE.test(code) ? code : fallback;
}
