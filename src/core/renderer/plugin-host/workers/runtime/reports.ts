/** Where a running plugin's failures and log lines go, and in which words. */
import { t } from '#contracts/shared/i18n/translation.ts';
import { pluginErrorText } from '#core/shared/plugin-api/workers/error-text.ts';
import type { PluginFailureReporter, PluginLogLevel, PluginWorkerReports } from './contract.ts';
import { JOURNAL_LOG_LENGTH } from './limits.ts';

export interface PluginLogLine {
  readonly level: PluginLogLevel;
  readonly pluginId: string;
  readonly text: string;
}

export interface PluginWorkerReportPorts {
  readonly internals: {
    notify(text: string, isError: boolean): void;
    reportEnvironment?(row: { id: string; severity: 'failed' | 'degraded'; title: string; detail: string }): void;
    reportPluginLog?(line: PluginLogLine): void;
  };
  readonly reportFailure: PluginFailureReporter;
}

/**
 * Binds the plugin's id once, so that callers pass only what happened. `reportEnvironment` and
 * `reportPluginLog` may be absent; their rows are then skipped and the other targets still get
 * theirs.
 */
export function createWorkerRuntimeReports(
  pluginId: string,
  { internals, reportFailure }: PluginWorkerReportPorts,
): PluginWorkerReports {
  return Object.freeze<PluginWorkerReports>({
    onCommandFailed(command, error) {
      // The notice, the journal and the log get this one translated text; `reportFailure` gets
      // fixed English words and the error as it came.
      const text = t('plugins.commandFailed', { id: command, error: pluginErrorText(error) });
      internals.notify(text, true);
      internals.reportEnvironment?.({
        id: `plugin:command-failed:${pluginId}:${command}`,
        severity: 'failed',
        title: t('journal.pluginCommandFailed'),
        detail: text,
      });
      internals.reportPluginLog?.({ level: 'error', pluginId, text });
      reportFailure(pluginId, 'plugin.command.invoke', 'plugin_command_failed', `Command ${command} failed`, error);
    },

    onBudgetRefused(reason) {
      // The figures stand in parentheses. Without them there is one row for each kind of refusal.
      const kind = reason.replace(/\(.*/s, '').trim();
      // From `too many calls (12 of 10)` the kind is `too many calls`, so the id stays the same
      // while the figures change. The detail keeps the full reason.
      internals.reportEnvironment?.({
        id: `plugin:budget:${pluginId}:${kind}`,
        severity: 'degraded',
        title: t('journal.pluginBudget'),
        detail: `${pluginId}: ${reason}`,
      });
      internals.reportPluginLog?.({ level: 'warn', pluginId, text: t('pluginLog.budgetRefused', { reason }) });
    },

    onLog(level, text) {
      // The level is also the name of the console method.
      console[level](`[plugin ${pluginId}]`, text);
      internals.reportPluginLog?.({ level, pluginId, text });
      // Only errors reach the journal. The id has no part of the text, so the error lines of a
      // plugin share one id. The detail is cut to the limit, while the log line above is whole.
      if (level !== 'error') return;
      internals.reportEnvironment?.({
        id: `plugin:log:${pluginId}`,
        severity: 'failed',
        title: t('journal.pluginLog'),
        detail: `${pluginId}: ${text.slice(0, JOURNAL_LOG_LENGTH)}`,
      });
    },
  });
}
