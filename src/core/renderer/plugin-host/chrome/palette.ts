/** The plugins' commands in the palette. A listing is made in slices, and dropped when its sources change. */
import { resolveLocalizedText, type LocalizedText } from '#contracts/shared/i18n/localized-text.ts';
import { currentLanguage } from '#contracts/shared/i18n/translation.ts';
import { CooperativeTask, runSteps } from '#core/shared/lifecycle/cooperative-task.ts';
import type { Steps } from '#core/shared/lifecycle/steps.ts';
import type { PalettePluginCommand } from '../../ui/palette/contract.ts';
import type { PluginEntry } from '../activation/contract.ts';

const STEPS_PER_SLICE = 128;

export interface PaletteRow extends PalettePluginCommand {
  readonly run: () => void;
}

/**
 * Rows together with a test of whether they still hold. The test reads live state at each call, so
 * it can turn false after the listing is done.
 */
export interface PaletteSnapshot {
  readonly commands: readonly PaletteRow[];
  current(): boolean;
}

type Run = (commandId: string) => void;

/**
 * The texts are resolved here and stored as plain strings, which is why a snapshot is bound to one
 * language. An empty title falls back to the command id, an empty name to the plugin id.
 */
function rowOf(id: string, title: LocalizedText | undefined, pluginId: string, name: LocalizedText | undefined) {
  const label = resolveLocalizedText(title ?? '') || id;
  return { id, label, pluginId, pluginName: resolveLocalizedText(name ?? '') || pluginId };
}

/** The commands that running plugins have registered. */
export function* runtimePaletteSteps(
  commands: ReadonlyMap<string, { readonly pluginId: string }>,
  titles: ReadonlyMap<string, LocalizedText>,
  names: ReadonlyMap<string, LocalizedText>,
  current: () => boolean,
  run: Run,
): Steps<PaletteSnapshot> {
  const language = currentLanguage();
  // Labels are resolved row by row, so a change of language between two steps would otherwise mix
  // both languages in one list.
  const isLive = (): boolean => current() && currentLanguage() === language;
  const rows: PaletteRow[] = [];
  for (const [id, { pluginId }] of commands) {
    // The sources can change while the generator is paused at a `yield`. A stale run ends with an
    // empty snapshot that is already outdated, not with half a list.
    if (!isLive()) return { commands: [], current: () => false };
    rows.push({ ...rowOf(id, titles.get(id), pluginId, names.get(pluginId)), run: () => run(id) });
    yield;
  }
  return { commands: rows, current: isLive };
}

/** The first declaration of an id wins. */
export function* declaredPaletteSteps(entries: readonly PluginEntry[], known: ReadonlySet<string>) {
  // A copy, since ids are added on the way and the caller's set has to stay as it was. With "a"
  // known and "a", "b", "b" declared, only the first "b" gives a row.
  const taken = new Set(known);
  const rows: ReturnType<typeof rowOf>[] = [];
  for (const { id: pluginId, manifest } of entries) {
    for (const { id, title } of manifest?.contributes?.commands ?? []) {
      if (!taken.has(id)) rows.push(rowOf(id, title, pluginId, manifest?.name));
      taken.add(id);
      yield;
    }
    // Also pauses after a plugin that declares no commands, so a long run of such plugins can be
    // interrupted too.
    yield;
  }
  return rows;
}

/** Adds what the waiting and the held plugins declare. */
export function* mergePaletteSteps(
  listed: PaletteSnapshot,
  ordered: readonly PluginEntry[],
  holds: ReadonlyMap<string, { readonly entry: PluginEntry }>,
  pending: (pluginId: string) => boolean,
  planCurrent: () => boolean,
  run: Run,
): Steps<PaletteSnapshot> {
  const language = currentLanguage();
  // Records which plugins are pending before the first pause; `current` later compares these
  // answers with fresh ones, so a plugin that started meanwhile makes the snapshot stale.
  const states = ordered.map((entry) => ({ entry, isPending: pending(entry.id) }));
  // Pending plugins come before held ones and so win an id that both declare. A plugin in both
  // groups adds nothing the second time.
  const candidates = [...states.filter(({ isPending }) => isPending), ...holds.values()].map(({ entry }) => entry);
  // The ids already listed count as known, so a registered command is kept over a declaration of
  // the same id.
  const declared = yield* declaredPaletteSteps(candidates, new Set(listed.commands.map(({ id }) => id)));
  return {
    commands: [...listed.commands, ...declared.map((row) => ({ ...row, run: () => run(row.id) }))],
    current: () =>
      planCurrent() &&
      listed.current() &&
      currentLanguage() === language &&
      states.every(({ entry, isPending }) => pending(entry.id) === isPending),
  };
}

export interface PluginPalettePorts {
  host(): { paletteCommandsSteps(): Steps<PaletteSnapshot> } | null;
  routes(): { syncPluginCommandRoutesSteps(rows: readonly PaletteRow[], current: () => boolean): Steps<boolean> };
  workspaceRevision(): unknown;
  readonly signal: AbortSignal;
  extra?(): readonly PaletteRow[];
}

/** Lists the commands, and mirrors them into the router. Fails with an "AbortError" when the listing went stale. */
export function createPluginPaletteProvider(ports: PluginPalettePorts) {
  return async (signal?: AbortSignal): Promise<readonly PaletteRow[]> => {
    // What the listing is built from, as it stands at the start. `isCurrent` compares each with
    // its present value.
    const [host, routes, revision, language] = [
      ports.host(),
      ports.routes(),
      ports.workspaceRevision(),
      currentLanguage(),
    ];
    // Unset until the host has listed its commands; from then on the snapshot's own test counts as
    // well.
    let snapshot: PaletteSnapshot | undefined;
    const isCurrent = (): boolean =>
      !signal?.aborted &&
      !ports.signal.aborted &&
      ports.host() === host &&
      ports.routes() === routes &&
      ports.workspaceRevision() === revision &&
      currentLanguage() === language &&
      (snapshot?.current() ?? true);
    function* listing(): Steps<readonly PaletteRow[] | undefined> {
      // Without a host the list consists of the `extra` rows alone.
      if (host) snapshot = yield* host.paletteCommandsSteps();
      const rows = [...(snapshot?.commands ?? []), ...(ports.extra?.() ?? [])];
      // Rows are handed out only once the router has taken them; a false result ends in the error
      // below.
      return (yield* routes.syncPluginCommandRoutesSteps(rows, isCurrent)) ? rows : undefined;
    }
    const rows = isCurrent() && (await runSteps(listing(), new CooperativeTask(STEPS_PER_SLICE), isCurrent));
    // An empty list is truthy and passes as a valid result; only a stale or refused listing gets
    // here.
    if (!rows) throw new DOMException('Command catalogue changed', 'AbortError');
    return rows;
  };
}
