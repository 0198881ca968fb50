/*
 * Turns the outcome of one automation run into a diagnostics event, or into a line of JSON on the
 * console when there is nothing to record with. The two differ in detail: the console line carries
 * the whole entry, while the event names only the automation, the outcome and the reason.
 */
import type { DiagnosticsService } from '../../../diagnostics/diagnostics-service.ts';
import { DIAGNOSTIC_EVENT_VERSION } from '#core/shared/diagnostics/limits.ts';
import type { ConfigAutomationRunOutcome } from './consent.ts';

export const CONFIG_AUTOMATION_OWNER = 'main:plugins:config-automation';
export const CONFIG_AUTOMATION_OPERATION = 'plugin.config.automation.run';

export interface ConfigAutomationAuditEntry {
  readonly installationId: string;
  readonly automationId: string;
  readonly sourceGeneration: string;
  /** Of the leader that commits it. */
  readonly fencingEpoch: number;
  readonly outcome: ConfigAutomationRunOutcome;
  readonly reason?: string;
}

/**
 * Indexed by outcome below, so a new outcome needs a level here to compile.
 */
const LEVELS = { applied: 'info', unchanged: 'info', partial: 'warn', failed: 'error' } as const;

/** Answers whether it was recorded. Without diagnostics the console has it. */
export function recordConfigAutomationAudit(
  entry: ConfigAutomationAuditEntry,
  diagnostics?: Partial<Pick<DiagnosticsService, 'record'>> | null,
): boolean {
  const { automationId, outcome, reason } = entry;
  if (!diagnostics?.record) {
    console.log(JSON.stringify({ kind: 'plugin.config-automation', ...entry }));
    return true;
  }
  // A failed run "a" with the reason "timeout" reads "Config automation a: failed (timeout)".
  return diagnostics.record({
    version: DIAGNOSTIC_EVENT_VERSION,
    level: LEVELS[outcome],
    kind: 'plugin.config-automation',
    code: `config_automation_${outcome}`,
    ownerId: CONFIG_AUTOMATION_OWNER,
    operationId: CONFIG_AUTOMATION_OPERATION,
    message: `Config automation ${automationId}: ${outcome}${reason === undefined ? '' : ` (${reason})`}`,
  }).ok;
}
