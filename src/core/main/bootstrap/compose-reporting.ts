/*
 * Connects the windows' analytics and error report channels to two clients, which share the
 * consent read from disk when the feature is composed. Error reporting begins to initialise at
 * once, analytics when the host has started. A later change of settings can stop both, and
 * shutdown flushes the error reports.
 */
import { reportingChannels } from '#contracts/shared/channels/platform.ts';
import { BUILD_FACTS } from '../platform/build-facts.ts';
import { Analytics } from '../reporting/analytics.ts';
import { type ErrorReportingModule, MainTelemetry, telemetryFlagFromDisk } from '../reporting/telemetry.ts';
import type { HostFeature, HostServices } from './feature.ts';

export interface ReportingFeature extends HostFeature {
  readonly telemetry: MainTelemetry;
  /** Settles when it is known whether errors are sent, which every window is told at its start. */
  readonly decided: Promise<unknown>;
}

/** Error reports and usage events. Without the person's consent neither client is loaded. */
export function composeReporting(host: HostServices): ReportingFeature {
  const { shell, channels, environment, homeDirectory } = host;
  const consents = telemetryFlagFromDisk(host.userDataDirectory);
  const telemetry = new MainTelemetry(() => consents, environment);
  // The environment can replace the key in an automation run only. An unset or empty variable
  // falls through to the key of the build.
  const key = (host.automation && environment['VORN_E2E_ANALYTICS_KEY']) || BUILD_FACTS.analyticsKey;
  const analytics = new Analytics({ key, environment, version: shell.info.version });
  channels.on(reportingChannels.analyticsTrack, (_call, name, props) => analytics.trackAppEvent(name, props));
  channels.on(reportingChannels.telemetryCapture, (_call, json) => telemetry.captureWindowReport(json));

  const load = async (): Promise<ErrorReportingModule> => {
    const { startTelemetry } = await import('../reporting/error-client.ts');
    const options = { info: () => shell.info, homeDirectory, environment };
    // Binds the options here, so that the telemetry has to pass only its own two arguments.
    return { startTelemetry: (isSending, endpoint) => startTelemetry(isSending, endpoint, options) };
  };
  return {
    telemetry,
    decided: telemetry.initMainTelemetry(load),
    onStarted: () => analytics.initAnalytics(consents),
    // Acts on withdrawn consent only. Switching telemetry on returns at the first line and starts
    // neither client.
    onSettingsChanged() {
      if (host.settings.get().telemetry) return;
      telemetry.stop();
      analytics.stop();
    },
    shutdown: { lifecycle: () => telemetry.flush() },
  };
}
