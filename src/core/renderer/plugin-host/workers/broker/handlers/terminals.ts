/*
 * Opens, launches and controls terminals for a plugin. Plain opens spend an action slot and let go
 * of the result at once. Launches share one path: mint a ref, pay, prepare the options, start, and
 * close the ref if a step fails. A launch from a spec can be paid by its task instead of a slot.
 * Later calls to reveal, stop or release a terminal resolve the ref that the launch returned.
 */
import type { PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import type { PluginMethodArguments } from '#contracts/plugin-api/workers/methods/table.ts';
import { presentMembers } from '../../../api/facades/contract.ts';
import type { PluginTerminalOptions } from '../../bridges/terminal-launches.ts';
import { portOf, spendActionSlot, type BrokerCall, type BrokerHandlers } from '../contract.ts';
import { nativeOptionsForHost } from './processes.ts';

type LaunchSpec = PluginMethodArguments<'terminal.launchSpec'>[0];

/** For a task that the person let start, or admitted ahead of time, that pays. */
function payFor({ task, tool, operation }: LaunchSpec): (call: BrokerCall) => void {
  return (call) => {
    // Without a task the authorization isn't asked, and a task that is refused falls back to the
    // slot. A task with tool "claude" and operation "start" is asked about "claude/start".
    const isPaid = task && call.host.actions.authorizeTerminalLaunchLease(task, `${tool}/${operation}`);
    if (!isPaid) spend(call);
  };
}

const spend = ({ host, invocation }: BrokerCall): void => spendActionSlot(host, 'terminal-launch', invocation);
const held = ({ host }: BrokerCall, ref: PluginRef) => host.refs.resolve('TerminalRef', ref);

/** `prepare` runs once `pay` has not refused: a person's gesture stands behind every launch. */
export async function launch(
  call: BrokerCall,
  command: string,
  args: readonly string[],
  prepare: () => PluginTerminalOptions | Promise<PluginTerminalOptions>,
  pay = spend,
): Promise<object> {
  const bridge = portOf(call, 'terminalLaunches');
  const { refs } = call.host;
  // The ref exists before payment because the bridge starts the terminal under it. From here on,
  // each failure must go through the catch below, or the ref would stay in the registry.
  const { dto } = refs.mint('TerminalRef', (handle, revision) => ({
    dto: { handle, revision },
    payload: null,
    // Closing the ref releases the bridge's side too, so the two end together.
    onClose: () => bridge.release({ handle }),
  }));
  try {
    pay(call);
    const options = await prepare();
    // Preparing can take a while. A call that was aborted meanwhile must stop here, before a
    // terminal starts.
    call.effect?.signal.throwIfAborted();
    return { terminal: dto, snapshot: await bridge.start(dto, command, args, options) };
  } catch (error) {
    refs.close('TerminalRef', dto);
    throw error;
  }
}

/** Every terminal opens under the plugin's principal, so the host decides whether it may. */
export const terminals: BrokerHandlers = {
  'terminal.profiles': ({ host }) => host.internals.terminalProfiles(),
  'terminal.open'(call, [options]) {
    const open = portOf(call, 'openTerminal');
    const { profileId, profileGeneration } = options;
    const profile = call.host.internals.terminalProfiles().find(({ id }) => id === profileId);
    if (profileId !== undefined && !profile) throw new Error('terminal_profile_unknown: there is no such profile');
    // A generation given without a profile id is refused as well, since there is no profile to
    // compare it with.
    if (profileGeneration !== undefined && profile?.generation !== profileGeneration) {
      throw new Error('terminal_profile_changed: that profile runs another program by now');
    }
    // Payment follows the profile checks, so a refused profile costs no slot.
    spend(call);
    // The default profile is opened without an id, just as when none was named.
    const chosen = profile && !profile.isDefault && { profileId: profile.id };
    // The principal is spread in last, so no option can replace it.
    open({ ...presentMembers(options, ['historyMode']), ...chosen, principal: call.principal }).release();
  },
  'terminal.run'(call, [line, options]) {
    const open = portOf(call, 'openTerminal');
    spend(call);
    const place = presentMembers(options, ['cwd', 'remote', 'historyMode', 'envSecrets']);
    open({ ...(place as Parameters<typeof open>[0]), run: line, principal: call.principal }).release();
  },
  'terminal.launch': (call, [command, args, options]) => launch(call, command, args, () => options),
  'terminal.launchSpec'(call, [spec]) {
    const { tool, operation, params = {} } = spec;
    // These options are worked out before the launch begins, so a failure here leaves no ref to
    // close and spends no slot.
    const options = nativeOptionsForHost(call, presentMembers(spec, ['cwd', 'bindings', 'lease']));
    // Later spreads win: what the host prepared overrides the spec's members. The spec can turn
    // backgroundOnClose off, but a true in it has no effect; the prepared value stands.
    const prepare = async (): Promise<PluginTerminalOptions> => ({
      ...presentMembers(spec, ['remote', 'historyMode', 'title']),
      ...(await call.api.nativePrepareTerminal(tool, operation, params, options, call.principal)),
      ...(spec.backgroundOnClose === false && { backgroundOnClose: false }),
    });
    return launch(call, '', [], prepare, payFor(spec));
  },
  'terminal.launchPrepared': (call, [{ prepared, ...options }]) =>
    launch(call, '', [], () => ({ ...options, historyMode: 'off', runToken: prepared })),
  'terminal.reveal': (call, [ref]) => portOf(call, 'terminalLaunches').reveal(held(call, ref)),
  'terminal.stop': (call, [ref]) => portOf(call, 'terminalLaunches').stop(held(call, ref)),
  'terminal.release': (call, [ref]) => call.host.refs.close('TerminalRef', held(call, ref).handle),
};
