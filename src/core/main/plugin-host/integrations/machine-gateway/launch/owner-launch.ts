/** Starts the gateway's program as a child of this application, with its tokens and nothing of the person's. */
import type { SidecarSupervision } from '../../../../language-services/plugins/contract.ts';
import { childEnd } from '../../../../platform/process/child-end.ts';
import type { Environment } from '../../../../platform/process/environment.ts';
import type { SpawnProcess, SupervisedChild } from '../../../../platform/process/supervised-child.ts';
import type { PluginManagerAuthority } from '../../../manager/manager-authority.ts';
import { applicationListenerRefusal } from '../../../runtime/listeners/election.ts';
import {
  launchRootDisposal,
  minimalEnvironment,
  privateLaunchRoot,
} from '../../../runtime/sidecars/launch/environment.ts';
import { spawnServiceProcess } from '../../../runtime/sidecars/launch/spawn.ts';
import { resolveMachineGatewayPort } from '../configuration.ts';
import { createGatewayToken } from '../credentials/token-record.ts';
import type { MachineGatewayBinding } from '../descriptor.ts';
import { STDERR_TAIL_CHARS } from '../limits.ts';

/** The gateway's script, as its package has it now. */
export interface GatewayPackageLaunch extends Pick<SidecarSupervision, 'recheck' | 'onUnexpectedExit'> {
  readonly scriptPath: string;
  readonly digest?: string;
}

export interface OwnerLaunchPorts {
  manifest(): unknown;
  readonly platform: NodeJS.Platform;
  readonly setting: (key: string) => unknown;
  /**
   * May be left out; the launch then goes straight on to read the secrets.
   */
  readonly credentialsReady?: () => Promise<boolean>;
  /** Of the machine. Null when there is none. */
  readonly launchSecret: (slot: string) => string | null;
  /**
   * Must belong to the same binding that is passed in; the launch checks that binding again once
   * this has settled.
   */
  readonly prepareLaunch: (binding: MachineGatewayBinding) => Promise<GatewayPackageLaunch>;
  readonly instanceId: string;
  readonly version: () => string;
  readonly spawn: SpawnProcess;
  readonly nativeSidecarLauncher?: () => string | null;
}

/** The gateway that this application runs, from its start to its proven end. */
export interface OwnedIncarnation {
  readonly binding: MachineGatewayBinding;
  readonly incarnation: number;
  readonly child: SupervisedChild;
  /** For this application's own requests. */
  readonly relayToken: string;
  /** For the other applications on this machine. */
  readonly peerToken: string;
  readonly port: number;
  readonly removeRoot: () => Promise<void>;
  readonly exited: Promise<unknown>;
  pingTimer: NodeJS.Timeout | null;
  renewTimer: NodeJS.Timeout | null;
  stopping: boolean;
  /** It has answered as this incarnation. */
  bound: boolean;
}

export interface OwnerLaunch {
  readonly owned: OwnedIncarnation;
  readonly launch: GatewayPackageLaunch;
  /** Null while it runs; -1 when it ended without a code. */
  readonly exitCode: () => number | null;
  readonly errors: () => string;
}

/**
 * Fetches the script's lease and its supervision for the sidecar that the descriptor names. The
 * binding is checked on both sides of the wait, because a package replaced meanwhile would pair an
 * old descriptor with a new script.
 */
export async function prepareMachineGatewaySidecarLaunch(
  packages: Pick<PluginManagerAuthority, 'prepareSidecarLaunch' | 'sidecarSupervision'>,
  binding: MachineGatewayBinding,
): Promise<GatewayPackageLaunch> {
  binding.assertCurrent();
  const { provider, sidecarId } = binding.asset;
  const lease = await packages.prepareSidecarLaunch(provider.pluginId, sidecarId);
  binding.assertCurrent();
  const { recheck, onUnexpectedExit } = packages.sidecarSupervision(lease);
  return {
    scriptPath: lease.scriptPath,
    digest: lease.digest,
    // Joins two conditions: the descriptor must still be current, and the lease must pass its own
    // check. Either one throws to stop the start.
    recheck() {
      binding.assertCurrent();
      recheck();
    },
    onUnexpectedExit,
  };
}

interface LaunchFacts {
  readonly platform: NodeJS.Platform;
  readonly binding: MachineGatewayBinding;
  readonly full: string;
  readonly read: string;
  readonly port: number;
  readonly incarnation: number;
  readonly instanceId: string;
  readonly version: string;
}

/** Nothing of the host's environment is in it. */
export function prepareMachineGatewayLaunch(facts: LaunchFacts) {
  // The package chooses the names of the variables and the host supplies their values. Both tokens
  // are made here for this launch alone and returned beside the environment, since the host needs
  // them for its own requests and for its peers.
  const { platform, binding, full, read, port, incarnation, instanceId, version } = facts;
  binding.assertCurrent();
  const { environment: names, routingValue } = binding.asset;
  const root = privateLaunchRoot(platform, 'machine-gateway');
  const relayToken = createGatewayToken();
  const peerToken = createGatewayToken();
  // The gateway's own variables come after the minimal ones and win where a name is equal. Numbers
  // become text, as environment values are strings: port 4100 is passed as "4100".
  const environment: Environment = {
    ...minimalEnvironment(platform, root.home, root.temp, process.env),
    [names.full]: full,
    [names.read]: read,
    [names.relay]: relayToken,
    [names.peer]: peerToken,
    [names.routing]: routingValue,
    [names.port]: String(port),
    [names.instanceId]: instanceId,
    [names.incarnation]: String(incarnation),
    [names.version]: version,
  };
  return { cwd: root.cwd, dispose: launchRootDisposal(root), relayToken, peerToken, environment };
}

const credentialsMissing = (): Error =>
  applicationListenerRefusal('listener_descriptor_invalid', 'gateway credentials unavailable');

/** `beforeSpawn` runs when nothing but the start itself can fail any more. */
export async function launchMachineGatewayOwner(
  ports: OwnerLaunchPorts,
  binding: MachineGatewayBinding,
  incarnation: number,
  beforeSpawn: () => void,
): Promise<OwnerLaunch> {
  const { platform, instanceId, credentialsReady } = ports;
  binding.assertCurrent();
  if (credentialsReady) {
    const isReady = await credentialsReady();
    // The package may have changed during the wait, and that is reported before any missing
    // credentials.
    binding.assertCurrent();
    if (!isReady) throw credentialsMissing();
  }
  const { profileId, launchSlots, sidecarId } = binding.asset;
  const resolved = resolveMachineGatewayPort(ports.manifest(), platform, ports.setting, profileId);
  if (!resolved.ok) throw applicationListenerRefusal('listener_descriptor_invalid', resolved.code);
  // Both secrets are needed. A null or an empty one refuses the launch before a script is prepared
  // or a launch root made.
  const [full, read] = [ports.launchSecret(launchSlots.full), ports.launchSecret(launchSlots.read)];
  if (!full || !read) throw credentialsMissing();
  const launch = await ports.prepareLaunch(binding);
  // The last check before the launch root is made. A failure up to here leaves no root behind;
  // from the next step on, `dispose` has to run.
  binding.assertCurrent();

  const { port } = resolved;
  const facts = { platform, binding, full, read, port, incarnation, instanceId, version: ports.version() };
  const prepared = prepareMachineGatewayLaunch(facts);
  const { cwd, dispose, environment } = prepared;
  let child: SupervisedChild;
  // `beforeSpawn` stands inside the block, so that the launch root is removed when it throws, just
  // as when the spawn fails.
  try {
    beforeSpawn();
    child = await spawnServiceProcess({
      command: launch.scriptPath,
      args: [],
      launch: { runAsNode: true },
      prepared: { cwd, env: environment, dispose },
      declared: {
        sidecarId,
        framed: false,
        recheck: launch.recheck,
        onUnexpectedExit: launch.onUnexpectedExit,
        ...(launch.digest !== undefined && { launchDigest: launch.digest }),
      },
      spawn: ports.spawn,
      ...(ports.nativeSidecarLauncher && { nativeSidecarLauncher: ports.nativeSidecarLauncher }),
    });
  } catch (error) {
    // A failed removal is swallowed, because the caller has to see why the start failed.
    await dispose().catch(() => {});
    throw error;
  }

  let errors = '';
  let exitCode: number | null = null;
  // Keeps just the end of the output: 4000 characters held and 200 new ones leave the last 4096,
  // and the oldest 104 are dropped. `awaitGatewayReady` searches this text to tell a taken port
  // from other exits.
  child.stderr?.setEncoding('utf8').on('data', (text: string) => (errors = (errors + text).slice(-STDERR_TAIL_CHARS)));
  // Nobody reads the child's standard output. Left unread, its pipe could fill up and block the
  // child.
  child.stdout?.resume();
  // An end without a code, as after a signal, is kept as -1, because null already means that the
  // child still runs.
  const exited = childEnd(child).then(({ code }) => (exitCode = code ?? -1));
  // `bound` begins as false and is set once the child has answered its health request correctly.
  // Until then `stopMachineGatewayChild` sends no exit request and goes straight to ending the
  // process tree.
  const owned: OwnedIncarnation = {
    binding,
    incarnation,
    child,
    relayToken: prepared.relayToken,
    peerToken: prepared.peerToken,
    port,
    // Never rejects, so a folder that can't be removed doesn't break the stopping of a gateway.
    removeRoot: () => dispose().catch(() => {}),
    exited,
    pingTimer: null,
    renewTimer: null,
    stopping: false,
    bound: false,
  };
  // The code and the errors are handed out as functions because both go on changing after this
  // return.
  return { owned, launch, exitCode: () => exitCode, errors: () => errors };
}
