/*
 * Tells where the last updates of plugins stand, joining health windows with pending rollbacks by
 * `opId`. Candidate decisions still marked untold then add `returned` for plugins that no window
 * covers.
 */
import type { PluginUpdateStanding } from '#contracts/shared/channels/plugins/updates.ts';
import { newestOf, pluginIdsOf } from './candidate-decisions.ts';
import type { HealthSnapshot } from './contract.ts';
import type { HealthWindow } from './rules/health.ts';

const STATES: Partial<Record<HealthWindow['state'], PluginUpdateStanding['state']>> = {
  failed: 'failed',
  'active-degraded': 'stuck',
};

/** What the cards of plugins say of their last updates. */
export function pluginUpdateStandings(snapshot: HealthSnapshot): PluginUpdateStanding[] {
  const { health, rollbacks, candidateDecisions } = snapshot;
  const open = health.flatMap((window): PluginUpdateStanding[] => {
    const { opId, state, code, migrated, retained } = window;
    const isReturning = rollbacks.some((rollback) => rollback.opId === opId && rollback.state === 'pending');
    // A pending rollback outranks the window's own state, so a `failed` window shows as
    // `returning` and can't be returned a second time.
    const shown = isReturning ? 'returning' : (STATES[state] ?? 'watched');
    const isOpen = shown === 'watched' || shown === 'failed';
    // A return needs something retained to go back to, and is not offered after a migration.
    const canReturn = isOpen && retained.length > 0 && !migrated && code !== 'rollback_code_revoked';
    return pluginIdsOf(window).map((pluginId) => ({ pluginId, opId, state: shown, canReturn }));
  });
  // `newestOf` looks through told decisions too, so an older untold one stays silent once a newer
  // one exists.
  const closed = candidateDecisions
    .filter(({ isUntold }) => isUntold)
    .flatMap(({ opId, pluginIds }) =>
      pluginIds
        .filter((pluginId) => newestOf(candidateDecisions, pluginId)?.opId === opId)
        .map((pluginId): PluginUpdateStanding => ({ pluginId, opId, state: 'returned', canReturn: false })),
    )
    .filter(({ pluginId }) => !open.some((one) => one.pluginId === pluginId));
  return [...open, ...closed];
}
