/*
 * Each tick reads the container rows and the process metrics once, then takes the containers in
 * turn: sample the figures, let the probe ping, let the judge weigh the figures, publish what they
 * find and kill at the first fatal finding. What has to last between ticks sits in one Watched
 * entry per container id, which goes when its row is gone. The timer stops itself when there are
 * neither rows nor hooks, so whoever adds a container has to call start() again. Session
 * heartbeats and container ends are reported from outside and join the same list of recent
 * diagnostics.
 */
import type { ProcessMetrics } from '#contracts/shared/shell/index.ts';
import type { CancelTimer } from '#core/shared/lifecycle/clock.ts';
import { PLUGIN_LIVENESS_CODES, type PluginLivenessCode } from '#core/shared/plugin-api/lanes/liveness.ts';
import {
  PLUGIN_CONTAINER_RELEASED_REASON,
  type PluginContainerEnded,
  type PluginContainerIdentity,
  type PluginContainerRow,
} from '../supervisor/contract.ts';
import {
  PLUGIN_CONTAINER_WATCHDOG_CODES as CODES,
  type PluginContainerDiagnostic,
  type PluginContainerFinding,
  type PluginContainerReading,
  type PluginContainerWatchdogPorts,
  type PluginWatchdogSampleHook,
} from './contract.ts';
import { PluginContainerJudge } from './judge.ts';
import { MESSAGE_LIMIT, PLUGIN_CONTAINER_WATCHDOG_RECENT, SUSPEND_FACTOR } from './limits.ts';
import { PluginContainerProbe } from './probe.ts';

/**
 * What is kept of a container between ticks. Dropping the entry also drops its judge, its probe
 * and its warm-up, so a container that is seen again begins anew.
 */
interface Watched {
  /**
   * Warm-up counts from the first tick that saw a pid, not from the creation of the process.
   */
  readonly firstSeenAt: number;
  readonly probe: PluginContainerProbe;
  readonly judge: PluginContainerJudge;
  row: PluginContainerRow;
  /**
   * Tells a new process from the one sampled before, even under the same pid.
   */
  createdAt: number | null;
  /** The last sample, from which the next one's processor time counts. */
  baseline: { readonly cpuSeconds: number; readonly at: number } | null;
  /**
   * Null until two samples of the same process exist. After a sleep the old figure stays until the
   * next difference can be taken.
   */
  cpuPercent: number | null;
  memoryMiB: number | null;
  judged: boolean;
}

/** Samples and pings all containers on one timer, which runs only while there is something to watch. */
export class PluginContainerWatchdog {
  readonly #ports: PluginContainerWatchdogPorts;
  readonly #watched = new Map<string, Watched>();
  readonly #hooks = new Set<PluginWatchdogSampleHook>();
  #recent: readonly PluginContainerDiagnostic[] = [];
  #timer: CancelTimer | null = null;
  /**
   * Null before the first tick and after a stop, so that the pause isn't mistaken for a sleep of
   * the machine.
   */
  #lastTickAt: number | null = null;

  constructor(ports: PluginContainerWatchdogPorts) {
    this.#ports = ports;
  }

  start(): void {
    const { clock, profile } = this.#ports;
    // A second call keeps the running timer, so start() may be called whenever a container
    // appears.
    this.#timer ??= clock.every(profile.sampleIntervalMs, () => this.#tick(), { background: true, aligned: true });
  }

  stop(): void {
    this.#timer?.();
    this.#timer = null;
    this.#lastTickAt = null;
  }

  /** Runs the hook at every tick, also without any container, until the answered function is called. */
  onSample(hook: PluginWatchdogSampleHook): () => void {
    this.#hooks.add(hook);
    this.start();
    // Removal leaves the timer alone. The next tick stops it if there are no containers either.
    return () => void this.#hooks.delete(hook);
  }

  /** Whether the plugin's background work in this window should be held back. */
  isShedding(pluginId: string, windowId: number): boolean {
    // The judge's verdict is on the whole container, so plugins that share one are held back
    // together, each in the windows where it has a session there.
    const holds = ({ sessions }: PluginContainerRow): boolean =>
      sessions.some((session) => session.pluginId === pluginId && session.windowId === windowId);
    return this.#watched.values().some(({ judge, row }) => judge.shedding && holds(row));
  }

  reading(containerId: string): PluginContainerReading | null {
    const watched = this.#watched.get(containerId);
    if (!watched) return null;
    const { probe, judge, row, judged, cpuPercent, memoryMiB } = watched;
    // Silence outranks the other states, whether this probe noticed it or a session in the row is
    // marked. Next comes shedding, and "ok" needs at least one judgement after warm-up.
    const isSilent = probe.unresponsive || row.sessions.some(({ unresponsive }) => unresponsive);
    const answering = judge.shedding ? 'shedding' : judged ? 'ok' : 'warming';
    const figures = { cpuPercent: rounded(cpuPercent), memoryMiB: rounded(memoryMiB), lagMs: rounded(probe.lagMs) };
    return { ...figures, state: isSilent ? 'unresponsive' : answering };
  }

  /** Oldest first. */
  recent(): readonly PluginContainerDiagnostic[] {
    return this.#recent;
  }

  /** What a session's heartbeat has found. */
  sessionLiveness(sessionId: string, code: PluginLivenessCode, deadlineAt: number | null): void {
    // The session is looked up in the current rows, not in the watched entries, so a container
    // that no tick has seen yet is found too. A session in no row publishes nothing.
    const row = this.#ports.containers().find(({ sessions }) => sessions.some((one) => one.sessionId === sessionId));
    const message =
      code === PLUGIN_LIVENESS_CODES.recovered
        ? 'The plugin Worker answered its original heartbeat and recovered'
        : `The plugin Worker liveness owner reported ${code}; bounded deadline ${deadlineAt}`;
    if (row) this.#publish(row, pluginsOf(row), { code, signal: 'lag', message });
  }

  containerEnded(ended: PluginContainerEnded): void {
    const { plugins, reason } = ended;
    // The entry goes at once, without waiting for the next tick. Of the reasons, only a release
    // and a lack of memory make a diagnostic; the word boundaries keep "no room" from matching.
    this.#watched.delete(ended.containerId);
    if (reason === PLUGIN_CONTAINER_RELEASED_REASON) {
      const message = `An idle plugin container was released because its capacity slot was needed: ${plugins.join(', ')}`;
      this.#publish(ended, plugins, { code: CODES.released, message });
    } else if (/\boom\b/i.test(reason)) {
      const message = `The plugin container ran out of memory and its failure domain ended: ${plugins.join(', ')}`;
      this.#publish(ended, plugins, { code: CODES.oom, message });
    }
  }

  #tick(): void {
    const now = this.#ports.clock.now();
    const interval = this.#ports.profile.sampleIntervalMs;
    // On the first tick the gap is 0, so it can't count as a sleep.
    const gapMs = now - (this.#lastTickAt ?? now);
    const slept = gapMs > interval * SUSPEND_FACTOR;
    // Set before the read, which may fail. Otherwise a few failed reads in a row would look like
    // one long sleep.
    this.#lastTickAt = now;
    const read = attempt(() => ({ rows: this.#ports.containers(), metrics: this.#ports.metrics() }));
    // A failed read skips the whole tick. Taking it for an empty list would drop the entries and
    // stop the timer.
    if (!read) return;
    const { rows, metrics } = read;
    // Deleting the current key while iterating over a Map is allowed and skips none of the others.
    for (const id of this.#watched.keys()) if (!rows.some((row) => row.containerId === id)) this.#watched.delete(id);
    if (rows.length === 0 && this.#hooks.size === 0) return this.stop();
    // The third argument is how late the tick came: a gap of 1300 ms at an interval of 1000 gives
    // 300. On the first tick the difference is negative and becomes 0.
    for (const hook of this.#hooks) attempt(() => hook(metrics, now, Math.max(0, gapMs - interval), slept));
    if (rows.length > 0) attempt(() => this.#ports.sampled?.());
    const byPid = new Map(metrics.map((figures) => [figures.pid, figures]));
    // A row without a pid waits, and its warm-up with it. One whose pid is missing from the
    // metrics is still pinged, but not judged.
    for (const row of rows) if (row.pid !== null) this.#watch(this.#stateOf(row, now), byPid.get(row.pid), now, slept);
  }

  #stateOf(row: PluginContainerRow, now: number): Watched {
    const { profile } = this.#ports;
    const watched = this.#watched.get(row.containerId) ?? {
      probe: new PluginContainerProbe(row.containerId, this.#ports),
      judge: new PluginContainerJudge(profile, profile.domains[row.domain]),
      firstSeenAt: now,
      row,
      createdAt: null,
      baseline: null,
      cpuPercent: null,
      memoryMiB: null,
      judged: false,
    };
    // Sessions and their holds change from tick to tick, so the row is replaced. The judge keeps
    // the limits of the domain in which the container was first seen.
    watched.row = row;
    this.#watched.set(row.containerId, watched);
    return watched;
  }

  #watch(watched: Watched, figures: ProcessMetrics | undefined, now: number, slept: boolean): void {
    const { row, probe, judge } = watched;
    // Has to come before the sample. With the baseline gone, this sample only sets a new one, and
    // no processor share is worked out across the sleep.
    if (slept) forgetWindows(watched);
    if (figures) sample(watched, figures, now);
    const isWarm = now - watched.firstSeenAt >= this.#ports.profile.warmUpMs;
    // The probe runs at each tick, also during warm-up, after a sleep or without figures; the
    // judge below runs in none of these cases.
    const verdicts = probe.tick(now, isWarm);
    if (figures && isWarm && !slept) {
      const { cpuPercent, memoryMiB } = watched;
      // A missing deadline counts as 0 and a passed one is below now, so neither excuses a busy
      // processor. A session that holds a "call" does.
      const isAsked =
        (probe.operationDeadline() ?? 0) > now || row.sessions.some(({ holds }) => holds.includes('call'));
      const verdict = judge.judge({ cpuPercent, memoryMiB, lagMs: probe.lagMs }, isAsked, now);
      if (verdict) verdicts.push(verdict);
      watched.judged = true;
    }
    // The probe's verdicts come before the judge's. The first fatal one ends the loop, and those
    // after it are not published. The fatal flag is taken off here so that it stays out of the
    // diagnostic.
    for (const { fatal, ...finding } of verdicts) {
      this.#publish(row, pluginsOf(row), finding);
      if (!fatal) continue;
      // Published before the kill, so the cause is on record first. The entry goes before the kill
      // too, so that nothing the kill sets off still finds it.
      this.#watched.delete(row.containerId);
      return this.#ports.kill(row.containerId, `the watchdog ended it: ${finding.message}`);
    }
  }

  #publish(container: PluginContainerIdentity, plugins: readonly string[], finding: PluginContainerFinding): void {
    const { containerId, domain, windowId, pid } = container;
    const message = finding.message.slice(0, MESSAGE_LIMIT);
    // The shortened message stands after the spread finding, or the full one would overwrite it.
    const diagnostic = {
      at: this.#ports.clock.now(),
      containerId,
      domain,
      windowId,
      pid,
      plugins,
      ...finding,
      message,
    };
    // Each diagnostic makes a new array, so a list that recent() handed out earlier doesn't change
    // under its reader. The oldest fall off the front. Recording comes before publishing, which
    // may fail.
    this.#recent = [...this.#recent, diagnostic].slice(-PLUGIN_CONTAINER_WATCHDOG_RECENT);
    attempt(() => this.#ports.publish(diagnostic));
  }
}

function sample(watched: Watched, { createdAt, cpuSeconds, workingSetKiB }: ProcessMetrics, now: number): void {
  // A new process counts its processor time from its own start, so the difference to the old one's
  // would mean nothing.
  if (watched.createdAt !== null && watched.createdAt !== createdAt) {
    forgetWindows(watched);
    watched.cpuPercent = null;
  }
  const { baseline } = watched;
  if (baseline && now > baseline.at && Number.isFinite(cpuSeconds)) {
    // Processor seconds per second of clock time: from 10.0 to 10.5 within 2000 ms is 25 percent.
    // Four seconds within the same time are 200, so the figure can pass 100.
    watched.cpuPercent = Math.max(0, (100 * (cpuSeconds - baseline.cpuSeconds)) / ((now - baseline.at) / 1000));
  }
  watched.createdAt = createdAt;
  // Without a usable counter the next sample has nothing to count from and only sets a baseline
  // again.
  watched.baseline = Number.isFinite(cpuSeconds) ? { cpuSeconds, at: now } : null;
  watched.memoryMiB = Number.isFinite(workingSetKiB) ? workingSetKiB / 1024 : null;
}

/**
 * Clears what builds up over time but leaves the last processor and memory figures, so a reading
 * still has something to show.
 */
function forgetWindows(watched: Watched): void {
  watched.judge.forget();
  watched.probe.reset();
  watched.baseline = null;
}

function pluginsOf({ sessions }: PluginContainerRow): string[] {
  // A plugin with two sessions in the container is listed twice.
  return sessions.map(({ pluginId }) => pluginId);
}

function rounded(figure: number | null): number | null {
  // To one decimal: 12.34 becomes 123.4, then 123, then 12.3.
  return figure === null ? null : Math.round(figure * 10) / 10;
}

/** What the watchdog calls must not keep it from its next container or its next tick. */
function attempt<Answer>(step: () => Answer): Answer | undefined {
  try {
    // Only what is thrown during the call is caught. The step isn't awaited, so a promise would be
    // handed back as it is.
    return step();
  } catch {
    return undefined;
  }
}
