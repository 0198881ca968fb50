/** How the host brings plugins to rest in every window before it changes them, and what the windows answer. */
import { PLUGIN_ACTIVATION_GRAPH_LIMITS } from '../activation/limits.ts';
import { isPluginId } from '../contracts/identity.ts';
import { isRecord } from '../workers/argument-primitives/primitives.ts';
import { oneOf, shape, text, type Tested, wholeNumber } from '../workers/argument-primitives/shapes.ts';
import type { PluginDocumentReplacement } from './document-replacement.ts';

/** A window reports each plugin once. */
export const RELEASE_REPORT_ENTRIES = PLUGIN_ACTIVATION_GRAPH_LIMITS.manifests;
export const MAX_QUIESCE_OPERATION_ID = 128;

export const PLUGIN_QUIESCE_PHASES = Object.freeze(['presence', 'draining', 'released'] as const);
export type PluginQuiescePhase = (typeof PLUGIN_QUIESCE_PHASES)[number];

export interface PluginQuiesceNotice {
  readonly opId: string;
  readonly phase: PluginQuiescePhase;
  /** The order in which to stop while draining, and in which to resume at the release. */
  readonly order: readonly string[];
  /** Of a release: the change was made. Windows acknowledge no other release. */
  readonly committed?: boolean;
  /** Of an update's drain: the packages to come. A window settles the unsaved texts that they can't open first. */
  readonly replacements?: readonly PluginDocumentReplacement[];
}

const isPresence = shape({ dialogs: wholeNumber(0, 1), drafts: wholeNumber(0, 64) });
const isResumption = oneOf('ready', 'failed');
const isOperationId = text(1, MAX_QUIESCE_OPERATION_ID);

export type PluginPresence = Tested<typeof isPresence>;

/** By plugin id: its presence, or after a release how it resumed. */
export type PluginWindowReport = Readonly<Record<string, PluginPresence | Tested<typeof isResumption>>>;

export interface PluginQuiesceReport {
  /** False when a window stayed silent. */
  readonly complete: boolean;
  readonly windows: readonly PluginWindowReport[];
}

export function isPluginQuiesceAck(args: readonly unknown[]): boolean {
  const [opId, phase, report] = args;
  if (args.length !== 3 || !isOperationId(opId) || !oneOf(...PLUGIN_QUIESCE_PHASES)(phase)) return false;
  if (!isRecord(report)) return false;
  const isStatus: (status: unknown) => boolean = phase === 'released' ? isResumption : isPresence;
  const rows = Object.entries(report);
  return rows.length <= RELEASE_REPORT_ENTRIES && rows.every(([id, status]) => isPluginId(id) && isStatus(status));
}
