import {
  isPluginQuiesceAck,
  type PluginPresence,
  type PluginQuiesceNotice,
  type PluginQuiescePhase,
  type PluginQuiesceReport,
  type PluginWindowReport,
} from '#contracts/plugin-api/updates/quiesce.ts';
import { sendEvent } from '#contracts/shared/channels/host.ts';
import { pluginManagerChannels } from '#contracts/shared/channels/plugins/plugins.ts';
import type { Page } from '#contracts/shared/shell/index.ts';

/** A drain deactivates plugins and flushes the session; a release activates them again. */
export const QUIESCE_TIMEOUTS_MS: Readonly<Record<PluginQuiescePhase, number>> = Object.freeze({
  presence: 5_000,
  draining: 20_000,
  released: 60_000,
});

/** Before a package is replaced, a person may be asked about each unsaved text. */
const REPLACEMENT_TIMEOUT_MS = 10 * 60_000;

interface Round {
  readonly notice: PluginQuiesceNotice;
  readonly awaited: Set<Page>;
  readonly reports: PluginWindowReport[];
  readonly finish: () => void;
}

/**
 * Sends the phases of a quiesce to every window, and collects the answers of those that can run plugins. A window that
 * goes counts as drained; one that stays silent makes the report incomplete.
 */
export class PluginQuiesceBroadcaster {
  readonly #pages: () => readonly Page[];
  /** The pages that have asked for runtimes, with what they last said of dialogs and drafts. */
  readonly #owners = new Map<Page, Map<string, PluginPresence>>();
  readonly #rounds = new Set<Round>();

  constructor(pages: () => readonly Page[]) {
    this.#pages = pages;
  }

  /** The page may run plugins from now on, until `release`. */
  enlist(page: Page): void {
    if (!this.#owners.has(page)) this.#owners.set(page, new Map());
  }

  /** One life of the page has ended. */
  release(page: Page): void {
    this.#owners.delete(page);
    for (const round of this.#rounds) this.#cross(round, page);
  }

  hasRuntimeOwners(): boolean {
    return this.#owners.size > 0;
  }

  /** Over all windows, as they last reported it. */
  presenceFor(pluginId: string): PluginPresence {
    const reported = [...this.#owners.values()].flatMap((presence) => presence.get(pluginId) ?? []);
    const sum = (member: keyof PluginPresence): number => reported.reduce((total, one) => total + one[member], 0);
    return { dialogs: sum('dialogs'), drafts: sum('drafts') };
  }

  changed(generation: number): void {
    for (const page of this.#pages()) sendEvent(page, pluginManagerChannels.onPluginsChanged, { generation });
  }

  quiesce(notice: PluginQuiesceNotice): Promise<PluginQuiesceReport> {
    const { promise, resolve } = Promise.withResolvers<PluginQuiesceReport>();
    const isAcknowledged = notice.phase !== 'released' || notice.committed === true;
    const awaited = new Set(isAcknowledged ? this.#owners.keys() : []);
    const finish = (): void => {
      clearTimeout(timer);
      this.#rounds.delete(round);
      resolve({ complete: awaited.size === 0, windows: round.reports });
    };
    const round: Round = { notice, awaited, reports: [], finish };
    const mayAsk = notice.phase === 'draining' && Boolean(notice.replacements?.length);
    const timer = setTimeout(finish, mayAsk ? REPLACEMENT_TIMEOUT_MS : QUIESCE_TIMEOUTS_MS[notice.phase]).unref();
    this.#rounds.add(round);
    for (const page of this.#pages()) sendEvent(page, pluginManagerChannels.onPluginsQuiesce, notice);
    if (awaited.size === 0) finish();
    return promise;
  }

  /** One that comes late, twice or unasked is dropped. */
  acknowledge(page: Page, opId: string, phase: PluginQuiescePhase, report: PluginWindowReport): void {
    if (!isPluginQuiesceAck([opId, phase, report])) throw new Error('plugin_quiesce_ack_invalid');
    for (const round of this.#rounds) {
      const { notice, awaited, reports } = round;
      if (notice.opId !== opId || notice.phase !== phase || !awaited.has(page)) continue;
      const presence = this.#owners.get(page);
      for (const pluginId of notice.order) presence?.delete(pluginId);
      for (const [id, status] of Object.entries(report)) if (typeof status !== 'string') presence?.set(id, status);
      reports.push(report);
      this.#cross(round, page);
    }
  }

  /** The page will not drain: the report is incomplete, without waiting for the others. */
  refuse(page: Page, opId: string): void {
    for (const { notice, awaited, finish } of this.#rounds) {
      if (notice.opId === opId && notice.phase === 'draining' && awaited.has(page)) finish();
    }
  }

  #cross(round: Round, page: Page): void {
    if (round.awaited.delete(page) && round.awaited.size === 0) round.finish();
  }
}
