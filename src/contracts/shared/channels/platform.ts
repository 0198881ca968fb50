import { oneWay, request } from './channel.ts';
import { flag, optional, parsedLater, text } from './checks.ts';

export interface ToolStatus {
  readonly id: string;
  readonly name: string;
  readonly installed: boolean;
  /** Where the program was found, or empty. */
  readonly path: string;
  /** How to install it here; empty when it is installed, or when nothing here can. */
  readonly command: string;
  readonly docs: string;
}

export const toolChannels = {
  /** Null for an unknown tool. With `refresh` the host forgets what it found and looks again. */
  toolStatus: request<(id: string, refresh?: boolean) => ToolStatus | null>('tools:status', [
    text({ max: 256 }),
    optional(flag),
  ]),
};

/** What the person allowed to leave the machine. Anything else is dropped without a word. */
export const reportingChannels = {
  /** Judged by `sanitizeAnalyticsEvent`, whose table names every event and property. */
  analyticsTrack: oneWay<(name: string, props?: Readonly<Record<string, unknown>>) => void>(
    'analytics:track',
    [parsedLater(), parsedLater()],
    { binding: 'window' },
  ),
  /** Judged by `parseRendererTelemetryError`. */
  telemetryCapture: oneWay<(json: string) => void>('telemetry:capture', [parsedLater()], { binding: 'window' }),
};
