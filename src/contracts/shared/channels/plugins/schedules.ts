import { isPluginScheduleReportWire, type PluginScheduleReport } from '../../../plugin-api/schedules/runs.ts';
import type { PluginScheduleDelivery } from '../../../plugin-api/schedules/deliveries.ts';
import { event, request } from '../channel.ts';
import { finiteNumber, proved, recordOf, text } from '../checks.ts';

const name = text({ min: 1, max: 256 });
const SEEDS = { maxKeys: 64, maxKeyLength: 256 };

/** Plugins' background tasks: the host keeps their times, and one window runs each. */
export const pluginScheduleChannels = {
  /** The window's plugins can run tasks. To be said again before the host forgets it. */
  scheduleCandidacy: request<() => void>('plugin-schedules:candidacy', []),
  scheduleReport: request<(report: PluginScheduleReport) => void>('plugin-schedules:report', [
    proved(isPluginScheduleReportWire, 'the report of a run'),
  ]),
  /** Minutes by task. Honoured for the product's own plugins, and only where nobody has decided yet. */
  scheduleAdoptPregrants: request<(pluginId: string, seeds: Record<string, number>) => void>(
    'plugin-schedules:adopt-pregrants',
    [name, recordOf(finiteNumber({ min: 0 }), SEEDS)],
  ),
  onScheduleRun: event<PluginScheduleDelivery>('plugin-schedules:run'),
};
