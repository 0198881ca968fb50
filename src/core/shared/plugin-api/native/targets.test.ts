/*
 * Checks the path of a launch address from text to verdict. The first tables cover the parsers for
 * endpoints and URLs, the policies built on them, and the extractors that pull addresses out of
 * git and ssh command lines. The later tests run whole launches and sidecar calls through
 * admission, with a small profile and catalogue made for each case. In the parser and policy
 * tables a string as the expected result stands for a refusal reason, and an object for what was
 * read.
 */
import { expect, test } from 'vitest';
import { QUIET_AUTHORITY } from '#contracts/plugin-api/native/testing.ts';
import { hostileValues, withHostileMembers } from '#contracts/plugin-api/workers/testing/hostile-values.ts';
import { hostPortIssue, urlIssue } from './addresses.ts';
import { gitLaunchParameters, sshLaunchParameters } from './launch-parameters.ts';
import {
  admitNativeNetworkTargets,
  assertNativeProcessNetwork,
  assertNativeSidecarNetwork,
} from './target-admission.ts';
import { admitPluginNativeTarget } from './target-policies.ts';

test.each<[string, object | string]>([
  ['Example.COM:80', { host: 'example.com', kind: 'name', port: 80 }],
  ['[2001:DB8::1.2.3.4]', { host: '2001:db8::1.2.3.4', kind: 'ipv6', port: null }],
  ['[1.2.3.4::]', 'host_ipv6_invalid'],
  ['[1:2:3:4:5:6:7::8]', 'host_ipv6_invalid'],
  ['1::2:5432', 'host_ipv6_unbracketed'],
  ['[fe80::1%eth0]', 'host_zone_id'],
  ['host:', 'port_invalid'],
  ['host:080', 'port_invalid'],
  ['host.', 'host_trailing_dot'],
  ['a..b', 'host_label_invalid'],
  ['a.-b', 'host_label_invalid'],
  ['0x7f.1', 'host_ipv4_noncanonical'],
  ['127.0.0.01', 'host_ipv4_noncanonical'],
])('the endpoint %s', (text, read) => {
  // The port is optional here, yet `host:` still fails: a colon with nothing after it isn't the
  // same as no port.
  expect(hostPortIssue(text, { portOptional: true })).toEqual(typeof read === 'string' ? { reason: read } : read);
});

test.each([
  ['HTTPS://a', 'scheme_noncanonical'],
  ['a/b', 'url_invalid'],
  ['ftp://a', 'scheme_not_admitted'],
  ['https://a/#', 'url_query_or_fragment'],
  ['https://u:p@a', 'credential_in_url'],
  ['https://-u@a', 'user_invalid'],
])('the URL %s', (url, reason) => {
  // Users are allowed so that `-u` gets as far as the check of the user itself. A password is
  // refused all the same.
  expect(urlIssue(url, ['https'], { allowUser: true })).toEqual({ reason });
});

/**
 * The smallest configuration with one provider that states its address.
 */
const provider = (baseURL: string) => ({ provider: { one: { options: { baseURL } } } });
/**
 * Policy id, value and expected verdict. The table also feeds the test for hostile values below,
 * so a new row widens both.
 */
const POLICY_CASES: [string, unknown, object | string][] = [
  [
    'kafka-connection',
    { brokers: ['A:1', 'a:1', '[::1]:2'], oidcTokenUrl: 'http://localhost/t' },
    { brokers: ['a:1', '[::1]:2'], origins: [{ role: 'oidc-token', scheme: 'http', host: 'localhost', port: null }] },
  ],
  ['kafka-connection', { brokers: ['a'] }, 'broker_port_invalid'],
  ['kafka-connection', { brokers: ['a:1'], oidcTokenUrl: 'http://127.example.com' }, 'oidc_plaintext_remote'],
  ['kafka-connection', { brokers: ['a:1'], awsRegion: 'evil.com/' }, 'aws_region_invalid'],
  [
    's3-connection',
    { region: 'auto', endpoint: 'http://store:9000' },
    { kind: 'custom-endpoint', region: 'auto', scheme: 'http', host: 'store', port: 9000 },
  ],
  ['s3-connection', { region: 'auto', endpoint: null }, 'endpoint_value_missing'],
  [
    'database-connection',
    { engine: 'postgres', host: '/run/pg' },
    { engine: 'postgres', endpoint: { kind: 'local-socket' } },
  ],
  ['database-connection', { engine: 'mysql', host: '/run/pg' }, 'host_label_invalid'],
  [
    'database-connection',
    { engine: 'mysql', tunnelEndpoint: { host: 'localhost', port: 1 } },
    'tunnel_endpoint_not_loopback',
  ],
  ['database-connection', { engine: 'mysql', host: 'a', tunnelTargetHost: 'b' }, 'tunnel_target_port_invalid'],
  ['git-remote-url', 'git@Host:a/b', { kind: 'remote', scheme: 'ssh', host: 'host', port: null }],
  ['git-remote-url', 'C:\\repo', { kind: 'local' }],
  ['git-remote-url', 'ext::sh -c id', 'remote_helper'],
  ['git-remote-url', 'https://u:p@a/b', 'userinfo_forbidden'],
  ['git-remote-url', 'ssh://-oProxyCommand=id/a', 'host_label_invalid'],
  ['ssh-connection-entry', { destination: 'u@-oX' }, 'host_label_invalid'],
  ['ssh-connection-entry', { proxyJump: 'none' }, { role: 'jump', hops: [] }],
  ['ssh-connection-entry', { proxyJump: 'a,@b' }, 'user_invalid'],
  [
    'managed-opencode-http',
    { ...provider('https://a'), mcp: { own: { url: '{env:VORN_MCP_URL}' } } },
    { origins: [{ role: 'provider', scheme: 'https', host: 'a', port: null }] },
  ],
  ['managed-opencode-http', provider('{env:VORN_MCP_URL}'), 'provider_url_invalid'],
  ['managed-opencode-http', { ...provider('https://a'), mcp: { local: {} } }, 'mcp_value_missing'],
  ['managed-opencode-http', { provider: { one: {} } }, 'provider_missing'],
  ['constructor', {}, 'policy_unknown'],
];

test.each(POLICY_CASES)('%s judges %j', (policy, value, verdict) => {
  expect(admitPluginNativeTarget(policy, value)).toEqual(
    typeof verdict === 'string' ? { ok: false, reason: verdict } : { ok: true, projection: verdict },
  );
});

// Nothing is compared: the test passes if no call throws. It starts from the values of the policy
// table and swaps in hostile members, so that the changes also reach checks deep inside a policy.
test('no value makes a policy throw', () => {
  const hostile = hostileValues();
  for (const [policy, value] of POLICY_CASES)
    for (const changed of withHostileMembers(value, hostile, 4)) admitPluginNativeTarget(policy, changed);
});

// Lines are split at single spaces. The extractor has to step over option values, as with `-b main
// --depth 1`, and over remote names: `origin` isn't an address, while `a:b` is. `push` takes its
// address from `--repo` or from its arguments, even after `--`. `constructor` shows that a
// subcommand isn't looked up among inherited names.
test.each([
  ['-C dir clone -b main --depth 1 a:b into', ['a:b']],
  ['fetch origin', []],
  ['remote add -t main origin a:b', ['a:b']],
  ['remote set-url --push origin a:b c:d', ['a:b', 'c:d']],
  ['push --repo=origin a:b', ['a:b']],
  ['push --repo a:b -- c:d', ['a:b', 'c:d']],
  ['constructor a:b', []],
])('git %s', (line, urls) => {
  expect(gitLaunchParameters(line.split(' ')).map(({ value }) => value)).toEqual(urls);
});

// Options may follow the host, but the first plain word after it starts the remote command, so the
// `-J` in `host tar -J file` belongs to `tar`. After `--`, the words behind the host are a command
// at once. A user in the destination wins over `-l`. Undefined stands for a line that can't be
// read as a connection: `-J` without its value, or no host at all.
test.each([
  ['-vl ana -p 22 host', [{ destination: 'ana@host' }]],
  ['-l ana bob@host -J jump', [{ destination: 'bob@host' }, { proxyJump: 'jump' }]],
  ['-oProxyJump=a host -o "proxyjump"\tb', [{ destination: 'host' }, { proxyJump: 'a' }, { proxyJump: 'b' }]],
  ['host tar -J file', [{ destination: 'host' }]],
  ['-- host -J file', [{ destination: 'host' }]],
  ['host -J', undefined],
  ['-V', undefined],
])('ssh %s', (line, values) => {
  expect(sshLaunchParameters(line.split(' '))?.map(({ value }) => value)).toEqual(values);
});

/**
 * A resolution that holds, with one declared target joining the parameter to the policy. `copies`
 * repeats that target, which is how the ambiguous case is made.
 */
function resolved(parameterId: string, policy: string, copies = 1) {
  const target = {
    id: 'remote',
    mode: 'validated-parameter',
    parameterIds: [parameterId],
    targetPolicyIds: [policy],
  } as const;
  return {
    ok: true,
    authority: {
      ...QUIET_AUTHORITY,
      network: { mode: 'declared', targets: Array.from({ length: copies }, () => target) },
    },
  } as const;
}

test('a parameter needs exactly one declared target', () => {
  // The parameter stays the same throughout, so each difference in the result comes from the
  // profile.
  const admit = (profile: Parameters<typeof admitNativeNetworkTargets>[0]) =>
    admitNativeNetworkTargets(profile, [{ id: 'remote-url', value: '../repo' }]);
  expect(admit(resolved('remote-url', 'git-remote-url').authority)).toEqual({
    ok: true,
    admitted: [{ parameterId: 'remote-url', targetId: 'remote', projection: { kind: 'local' } }],
  });
  const profiles = [
    undefined,
    QUIET_AUTHORITY,
    resolved('other', 'git-remote-url').authority,
    resolved('remote-url', 'git-remote-url', 2).authority,
  ];
  // Reasons are matched to profiles by position, so both lists must keep one order.
  expect(profiles.map(admit)).toMatchObject(
    ['profile_absent', 'network_none', 'parameter_undeclared', 'parameter_ambiguous'].map((reason) => ({
      ok: false,
      reason,
    })),
  );
});

test('a listed package launches only its own executable, and no URL with a password', () => {
  const catalogue = [{ packageId: 'git', executable: 'git', extractor: 'git-argv' }] as const;
  // Returns a function, because `toThrow` has to make the call itself.
  const launch =
    (packageId: string, command: string, url: string, platform = 'linux') =>
    () =>
      assertNativeProcessNetwork(
        packageId,
        resolved('remote-url', 'git-remote-url'),
        command,
        ['clone', url],
        platform,
        catalogue,
      );
  // On `win32` the backslash path, the upper case and the `.EXE` ending must still lead to the
  // executable `git`.
  expect(launch('git', 'C:\\Git\\GIT.EXE', '/srv/repo', 'win32')).not.toThrow();
  // The package has no row in the catalogue, so its arguments aren't judged, not even a remote
  // helper address.
  expect(launch('other', 'sh', 'ext::id')).not.toThrow();
  // The pattern is anchored at both ends, which proves that the password isn't in the message.
  expect(launch('git', '/usr/bin/git', 'ssh://u:secret@a/b')).toThrow(
    /^native_target_refused: remote-url: credential_in_url$/,
  );
  expect(launch('git', 'sh', '/srv/repo')).toThrow('native_target_refused: executable: unreadable_launch');
});

// Follows the order of the sidecar check: a call without listed parameters passes first, then an
// undeclared profile, and only then does a failed resolution refuse.
test("a sidecar's listed call is judged, and refused under a profile that does not hold", () => {
  const catalogue = [
    { packageId: 'databases', sidecarId: 'bridge', operation: 'open', extractor: 'database-open' },
  ] as const;
  const call = (resolution: Parameters<typeof assertNativeSidecarNetwork>[2], operation: string, host: string) => () =>
    assertNativeSidecarNetwork(
      'databases',
      'bridge',
      resolution,
      JSON.stringify({ operation, payload: { engine: 'mongodb', config: { host, options: '?srv=true' } } }),
      catalogue,
    );
  // `broken` was declared but failed to resolve, unlike the `native_profile_undeclared` resolution
  // in the last case.
  const [holding, broken] = [
    resolved('connection', 'database-connection'),
    { ok: false, code: 'native_profile_digest_mismatch' },
  ];
  expect(call(holding, 'open', 'db')).not.toThrow();
  expect(call(holding, 'open', 'a,b')).toThrow('connection: host_multiple');
  expect(call(broken, 'open', 'db')).toThrow('connection: profile_refused');
  // `query` isn't in the catalogue, so nothing is extracted and neither the bad host nor the
  // broken profile matters.
  expect(call(broken, 'query', 'a,b')).not.toThrow();
  expect(call({ ok: false, code: 'native_profile_undeclared' }, 'open', 'a,b')).not.toThrow();
});
