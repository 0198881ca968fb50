/** The road from a wish to debug to a presented session. */
import type {
  DebugLaunchConfiguration,
  DebugSessionEvent,
  DebugSessionState,
} from '#contracts/shared/debug/records.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { failureText } from '#core/shared/text/failure-text.ts';
import { configurationTaskLabel } from '../../configuration-tasks.ts';
import type { CompoundGroup } from '../compound-sessions.ts';
import type { DebugConfigurationLifecycle } from '../configuration-lifecycle.ts';
import type { DebugHost, DebugUiPorts, LaunchEntry } from '../contract.ts';
import type { DebugStartEventBuffer } from '../session-events.ts';
import type { DebugSessionSlots } from '../session-slots.ts';
import { resolveAttachConfiguration } from './attach.ts';
import {
  compoundOf,
  isLaunchConfiguration,
  resolveDebugLaunchConfiguration,
  workspaceRootForDebugConfiguration,
  type LaunchCompound,
} from './launch-configurations.ts';
import type { DebugStartAdmission, DebugStartClaim } from './start-admission.ts';

/** A session's place in a compound. */
interface Membership {
  readonly group: CompoundGroup;
  /**
   * The compound's own configuration, set only when the compound stops as a whole; `present`
   * stores it in the slot as `compound`.
   */
  readonly restartsAs: DebugLaunchConfiguration | undefined;
}

/**
 * `failed` carries a text to show, while `abandoned` means that the start was not admitted or is
 * no longer wanted, and is passed over in silence.
 */
export type DebugStartResult =
  | { readonly kind: 'started'; readonly state: DebugSessionState; readonly admissionId: string }
  | { readonly kind: 'failed'; readonly error: string }
  | { readonly kind: 'abandoned' };

const ABANDONED = { kind: 'abandoned' } as const;

/**
 * Asks for admission, starts the session at the host and then checks the claim again, since it may
 * have lapsed during either wait. It does not reject for a failed start but puts the error in the
 * result.
 */
export async function runDebugStart(
  host: Pick<DebugHost, 'debugStart'>,
  starts: DebugStartAdmission,
  claim: DebugStartClaim,
  { configuration, workspaceRoot }: LaunchEntry,
): Promise<DebugStartResult> {
  try {
    const admissionId = await starts.admit(claim, workspaceRoot);
    if (admissionId === undefined) return ABANDONED;
    // The task names are left out of what the host gets; the caller's entry still has them.
    const { preLaunchTask: _before, postDebugTask: _after, ...sent } = configuration;
    const answer = await host.debugStart(sent as DebugLaunchConfiguration, { cwd: workspaceRoot, admissionId });
    if (!starts.isCurrent(claim, workspaceRoot)) {
      // The host has started a session that nobody waits for any more. Without this stop it would
      // run on without a slot.
      if (answer.ok) await starts.stopLate(answer.state.sessionId);
      return ABANDONED;
    }
    return answer.ok ? { kind: 'started', state: answer.state, admissionId } : { kind: 'failed', error: answer.error };
  } catch (error) {
    // An error that comes after the start was given up is no longer of interest, so it is not
    // shown.
    return starts.isCurrent(claim, workspaceRoot) ? { kind: 'failed', error: failureText(error) } : ABANDONED;
  }
}

export interface DebugStartInput {
  readonly ui: DebugUiPorts;
  readonly slots: DebugSessionSlots;
  readonly starts: DebugStartAdmission;
  readonly lifecycle: DebugConfigurationLifecycle;
  readonly startEvents: DebugStartEventBuffer;
  readonly claim: DebugStartClaim;
  /** The session that stays in the views although another one starts. */
  readonly pinned: () => string | undefined;
  readonly sendBreakpoints: () => Promise<void>;
  readonly publishFailure: (error: string) => void;
  readonly remember: (entry: LaunchEntry) => void;
  readonly onEvent: (event: DebugSessionEvent) => void;
  readonly onStopped: (state: DebugSessionState, revision: number) => void;
}

export interface DebugStartPorts extends DebugStartInput {
  /** Gives a started session its slot, and what it said meanwhile. Answers whether it has one. */
  readonly present: (state: DebugSessionState, admissionId: string, entry: LaunchEntry, member?: Membership) => boolean;
}

/**
 * Adds `present` to the input and binds it to this one claim. The order inside it matters: the
 * lifecycle learns of the session first, then the slot is opened, and only then are the buffered
 * events delivered, because they need a slot to land in.
 */
export function composeDebugStart(input: DebugStartInput): DebugStartPorts {
  const { claim, lifecycle, slots, startEvents, ui } = input;
  const present: DebugStartPorts['present'] = (state, admissionId, { configuration, workspaceRoot }, member) => {
    const { sessionId } = state;
    const file = ui.activeFilePath();
    if (!lifecycle.present(sessionId, workspaceRoot, claim.workspaceRevision, file, configuration, member?.group))
      return false;
    const slot = slots.open(state);
    if (!slot) {
      // The lifecycle was already told of this session, so it has to hear that it is over when no
      // slot is to be had.
      void lifecycle.ended(sessionId);
      return false;
    }
    // Set before any event is delivered, so handlers find the slot complete.
    Object.assign(slot, { configuration, workspaceRoot, compound: member?.restartsAs });
    const pinned = input.pinned();
    // Comes after the open, so that the new slot does not stay selected while another session is
    // pinned.
    if (pinned !== undefined) slots.select(pinned);

    // Events can arrive before the host's answer does, and they wait in the buffer until now. A
    // buffered state event goes first and takes the place of the state in the answer; only without
    // one is a stop that the answer itself reports handled here. The remaining events follow.
    const stateEvent = startEvents.drainState(sessionId, admissionId);
    if (stateEvent) input.onEvent(stateEvent);
    else if (state.status === 'stopped') input.onStopped(state, slot.stateRevision);
    for (const event of startEvents.drain(sessionId, admissionId)) input.onEvent(event);
    ui.refreshEditors();
    ui.onConsoleChange();
    ui.onChange();
    return true;
  };
  return { ...input, present };
}

/** Without a configuration the launch files decide. Answers the first session that was presented; never rejects. */
export async function startDebugSession(
  ports: DebugStartPorts,
  configuration: DebugLaunchConfiguration | undefined,
  root: string | undefined,
): Promise<string | undefined> {
  const { claim, starts } = ports;
  try {
    const entry = await chooseEntry(ports.ui, configuration, root);
    if (!entry || !starts.isCurrent(claim, entry.workspaceRoot)) return undefined;
    // Remembered before the attach questions are answered, so the remembered entry still has its
    // placeholders.
    ports.remember(entry);
    const compound = compoundOf(entry.configuration);
    return await (compound ? startCompound(ports, entry, compound) : startOne(ports, entry));
  } catch (error) {
    // The only place where errors of the whole start are published. Those of a start that was
    // replaced or given up are dropped.
    if (starts.isCurrent(claim)) ports.publishFailure(failureText(error));
    return undefined;
  }
}

async function chooseEntry(
  ui: DebugUiPorts,
  configuration: DebugLaunchConfiguration | undefined,
  root: string | undefined,
): Promise<LaunchEntry | undefined> {
  const { platform } = ui.host;
  const folders = ui.workspaceFolders();
  if (folders.length === 0) throw new Error(t('debug.openFolderFirst'));
  if (!configuration) return resolveDebugLaunchConfiguration({ ...ui, platform });
  // A root that the caller gives wins; otherwise it is derived from the paths in the configuration
  // and the active file.
  const workspaceRoot =
    root ?? workspaceRootForDebugConfiguration(configuration, folders, ui.activeFilePath(), platform);
  if (workspaceRoot === undefined) throw new Error(t('debug.rootUnknown'));
  return { configuration, workspaceRoot };
}

async function runPreLaunchTask(
  { claim, lifecycle, starts, ui }: DebugStartPorts,
  { configuration, workspaceRoot }: LaunchEntry,
): Promise<boolean> {
  const { preLaunchTask } = configuration;
  // Null and undefined both mean that there is no task. A value that yields no label is refused
  // here, before the lifecycle runs anything.
  if (preLaunchTask != null && configurationTaskLabel(preLaunchTask) === null)
    throw new Error(t('debug.preLaunchTaskInvalid', { name: configuration.name }));
  const current = (): boolean => starts.isCurrent(claim, workspaceRoot);
  return await lifecycle.before(workspaceRoot, configuration, ui.activeFilePath(), current);
}

/**
 * One session from toolchain to slot. Undefined means that it was given up at some step, and a
 * real failure is thrown for `startDebugSession` to publish. The claim is checked again after the
 * waits, as a newer start may have taken over.
 */
async function startOne(ports: DebugStartPorts, given: LaunchEntry, member?: Membership): Promise<string | undefined> {
  const { claim, starts, ui } = ports;
  const { workspaceRoot } = given;
  if (ui.chooseToolchain && !(await ui.chooseToolchain(given))) return undefined;
  if (!starts.isCurrent(claim, workspaceRoot)) return undefined;
  // The task comes first: it may start the very process that is attached to.
  if (!(await runPreLaunchTask(ports, given))) return undefined;
  const configuration = await resolveAttachConfiguration(given.configuration, {
    processes: () => ui.host.debugProcesses(),
    current: () => starts.isCurrent(claim, workspaceRoot),
    pick: ui.pickConfiguration,
    port: ui.promptAttachPort,
  });
  if (!configuration) return undefined;
  // From here on the answered configuration is used, so the slot holds the process or port that
  // was really chosen.
  const entry = { configuration, workspaceRoot };
  // Sent before the session starts, so the host has the breakpoints by the time the program runs.
  await ports.sendBreakpoints();
  const result = await runDebugStart(ui.host, starts, claim, entry);
  if (result.kind === 'failed') throw new Error(result.error);
  if (result.kind === 'abandoned') return undefined;
  if (ports.present(result.state, result.admissionId, entry, member)) return result.state.sessionId;
  // The session runs at the host but was refused a place here, so it is stopped rather than left
  // without a view.
  await starts.stopLate(result.state.sessionId);
  return undefined;
}

/** All members or none: when one fails or is given up, those before it are stopped. */
async function startCompound(
  ports: DebugStartPorts,
  entry: LaunchEntry,
  { members, stopAll }: LaunchCompound,
): Promise<string | undefined> {
  const { compounds } = ports.lifecycle;
  // All members are checked before the task runs, so an invalid last member does not leave the
  // earlier ones half started.
  if (!members.every(isLaunchConfiguration))
    throw new Error(t('debug.compoundMemberInvalid', { name: entry.configuration.name }));
  if (!(await runPreLaunchTask(ports, entry))) return undefined;
  const member = { group: compounds.begin(stopAll), restartsAs: stopAll ? entry.configuration : undefined };
  const started: string[] = [];
  try {
    for (const configuration of members) {
      // Members start one after the other, and the group is asked before each, since it may have
      // been ended while the one before was starting.
      const sessionId =
        compounds.canStart(member.group) && (await startOne(ports, { ...entry, configuration }, member));
      if (!sessionId) return undefined;
      started.push(sessionId);
    }
    return started[0];
  } finally {
    // Runs after a return and after a throw alike. With three members of which the second fails,
    // `started` has one entry, 1 is not 3, and the group names the sessions to stop. When all have
    // started, the list is empty and nothing is stopped.
    const toStop = started.length === members.length ? [] : compounds.fail(member.group);
    compounds.seal(member.group);
    // Awaited, so the caller learns of the failure only after the stops have settled.
    await Promise.all(toStop.map((sessionId) => ports.starts.stopLate(sessionId)));
  }
}
