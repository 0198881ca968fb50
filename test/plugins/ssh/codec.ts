/** Decides for the host where a tunnel leads, and how `ssh` is called for it. */
import { checkUtilityRequest, failureReply, successReply } from '#contracts/plugin-api/utility/program.ts';

// What the host sends is its own affair.
// oxlint-disable-next-line typescript/no-explicit-any
type Loose = any;

const LOOPBACK = '127.0.0.1';

function resolve({ class: tunnelClass, items, params, connection }: Loose): object {
  const wanted = connection ? connection.sshTunnelConnectionId : params.sourceId;
  const profile = items.find(({ id }: Loose) => id === wanted);
  if (!profile) return { error: 'tunnel_target_unavailable' };
  const isRemote = tunnelClass === 'remote-forward';
  const forward = profile.forwards.find(({ kind }: Loose) => kind === (isRemote ? 'remote' : 'local'));
  const server = `${profile.user}@${profile.host}`;
  const far = connection ? `${connection.host}:${connection.port}` : `${forward.remoteHost}:${forward.remotePort}`;
  const near = `${forward.localHost}:${forward.localPort}`;
  const here = isRemote ? null : LOOPBACK;
  return {
    route: { class: tunnelClass, bindScope: 'loopback', family: 'ipv4', localPort: null },
    selection: {
      address: here,
      probeAddress: here,
      ownedAddress: here,
      shownAddress: here,
      portSelection: isRemote ? 'remote' : 'host',
      readiness: isRemote ? 'output' : 'socket',
    },
    description: {
      title: 'dialogs.tunnelConfirmTitle',
      message: isRemote ? 'dialogs.tunnelRemoteMessage' : 'dialogs.tunnelLocalMessage',
      detail: isRemote ? ['dialogs.tunnelKeyDetail'] : ['dialogs.tunnelLoopbackDetail', 'dialogs.tunnelKeyDetail'],
      vars: { server, remote: far, local: near },
    },
    variables: { server },
    binding: { server, port: String(profile.port), far, near },
    identity: { slotId: 'keys', recordId: profile.identity, format: 'native-private-key' },
  };
}

function plan({ class: tunnelClass, selection, binding }: Loose): unknown[] {
  const options = {
    BatchMode: 'yes',
    IdentitiesOnly: 'yes',
    ExitOnForwardFailure: 'yes',
    StrictHostKeyChecking: 'accept-new',
    // It lies in the package's data directory, where the program runs.
    UserKnownHostsFile: 'known_hosts',
  };
  const forward =
    tunnelClass === 'remote-forward'
      ? ['-v', '-R', `${binding.far}:${binding.near}`]
      : ['-L', `${selection.address}:${selection.listenPort}:${binding.far}`];
  return [
    '-N',
    '-F',
    '/dev/null',
    '-p',
    binding.port,
    '-i',
    { resource: 'identity' },
    ...Object.entries(options).flatMap(([name, value]) => ['-o', `${name}=${value}`]),
    ...forward,
    '--',
    binding.server,
  ];
}

const tasks: Readonly<Record<string, (input: Loose) => unknown>> = {
  'tunnel.resolve': resolve,
  'tunnel.argv': plan,
  'tunnel.readiness': ({ output }) => ({ ready: output.includes('remote forward success'), port: null }),
};

process.on('message', (request) => {
  try {
    const { operation, bytes } = checkUtilityRequest(request, Object.keys(tasks));
    const answer = tasks[operation]!(JSON.parse(new TextDecoder().decode(bytes)));
    process.send?.(successReply(request, { facts: {}, bytes: new TextEncoder().encode(JSON.stringify(answer)) }));
  } catch (error) {
    process.send?.(failureReply(request, error));
  }
});
