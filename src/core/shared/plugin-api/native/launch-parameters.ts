/** Reads the network addresses out of a sidecar's payload or a command line, as the program itself will. */
import { ownRow } from '#contracts/plugin-api/contracts/own.ts';
import { isRecord, membersOf } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';

export interface NativeLaunchParameter {
  readonly id: string;
  readonly value: unknown;
}

type Payload = Readonly<Record<string, unknown>>;

const DEFAULT_S3_REGION = 'us-east-1';

/** A form leaves a field that nobody filled in as null or as the empty text. */
function isPresent(value: unknown): boolean {
  return value !== undefined && value !== null && value !== '';
}

/**
 * Wraps the members as the one parameter of a sidecar launch. Undefined members are dropped, so a
 * payload without `brokers` yields no `brokers` key, while null passes through; callers test with
 * isPresent where a blank must not count.
 */
function connection(members: Payload): NativeLaunchParameter[] {
  return [
    { id: 'connection', value: Object.fromEntries(Object.entries(members).filter(([, value]) => value !== undefined)) },
  ];
}

export function kafkaOpen(payload: Payload): NativeLaunchParameter[] {
  const { brokers, registry, saslMechanism, oauthMode, oidcTokenUrl, awsRegion } = membersOf(payload['config']);
  // `oauthMode` counts only under the oauthbearer mechanism. A mode of 'aws-msk-iam' left beside
  // another mechanism would otherwise add `awsRegion` to the connection.
  const mode = saslMechanism === 'oauthbearer' ? oauthMode : undefined;
  return connection({
    brokers,
    ...(isRecord(registry) && isPresent(registry['url']) && { schemaRegistryUrl: registry['url'] }),
    ...(mode === 'oidc-client' && { oidcTokenUrl }),
    ...(mode === 'aws-msk-iam' && { awsRegion }),
  });
}

export function s3Open(payload: Payload): NativeLaunchParameter[] {
  const { region, endpoint } = membersOf(payload['config']);
  // A region of blanks, or one that isn't a string, falls back to the default; any other is passed
  // on as it stands, untrimmed.
  return connection({
    region: typeof region === 'string' && region.trim() !== '' ? region : DEFAULT_S3_REGION,
    ...(isPresent(endpoint) && { endpoint }),
  });
}

export function databaseOpen({ engine, config, tunnelEndpoint }: Payload): NativeLaunchParameter[] {
  const { host, port, tunnelTargetHost, tunnelTargetPort, options } = membersOf(config);
  // Leading '?' and '&' are cut, so '?&srv=true' is read as 'srv=true' and sets `srv` below.
  // Options of another engine never do.
  const query = engine === 'mongodb' && typeof options === 'string' ? options.replace(/^[?&]+/, '') : '';
  return connection({
    engine,
    ...(isPresent(tunnelEndpoint) ? { tunnelEndpoint } : { host, port }),
    ...((isPresent(tunnelTargetHost) || isPresent(tunnelTargetPort)) && { tunnelTargetHost, tunnelTargetPort }),
    ...(new URLSearchParams(query).get('srv') === 'true' && { srv: true }),
  });
}

/**
 * Letters whose option takes a value. The search finds the first one in a cluster: in '-vp22' it
 * is the 'p' at index 2, so the value is '22'; after a bare '-p' the next argument is the value.
 */
const SSH_VALUE_OPTIONS = /[BbcDEeFIiJLlmOoPpQRSWw]/;

/** Null when the arguments can't be read. Like ssh itself, it reads options after the destination too. */
export function sshLaunchParameters(args: readonly string[]): NativeLaunchParameter[] | null {
  const jumps: string[] = [];
  let destination: string | undefined;
  let login: string | undefined;
  // The loop and the `next()` calls share this iterator, so a value taken by `next()` is not seen
  // again as an argument.
  const rest = args.values();
  for (const argument of rest) {
    if (argument === '--') {
      destination ??= rest.next().value;
      break;
    }
    if (argument === '-' || !argument.startsWith('-')) {
      // The second positional starts the remote command. Reading on would take the '-l' of `ssh
      // host ls -l` for a login.
      if (destination !== undefined) break;
      destination = argument;
      continue;
    }
    const at = argument.search(SSH_VALUE_OPTIONS);
    if (at < 0) continue;
    const value = argument.slice(at + 1) || rest.next().value;
    if (value === undefined) return null;
    if (argument[at] === 'l') login = value;
    if (argument[at] === 'J') jumps.push(value);
    // A line of its configuration, in which the keyword has any case and may stand in quotes.
    if (argument[at] === 'o')
      jumps.push(...(/^[\s=]*proxyjump[\s=]*(.*)$/is.exec(value.replaceAll('"', ''))?.slice(1) ?? []));
  }
  const parameters = jumps.map((proxyJump) => ({ id: 'ssh-proxy-jump', value: { proxyJump } }));
  if (destination === undefined) return parameters.length > 0 ? parameters : null;
  // With '-l deploy' the destination 'host' becomes 'deploy@host'; one that already names a user
  // keeps it.
  if (login !== undefined && !destination.includes('@')) destination = `${login}@${destination}`;
  return [{ id: 'ssh-destination', value: { destination } }, ...parameters];
}

const GIT_GLOBAL_VALUE_OPTIONS = [
  '-C',
  '-c',
  '--git-dir',
  '--work-tree',
  '--namespace',
  '--config-env',
  '--attr-source',
  '--super-prefix',
];
const GIT_TRANSFER_OPTIONS = [
  '--depth',
  '--shallow-since',
  '--shallow-exclude',
  '--upload-pack',
  '--server-option',
  '--filter',
  '-o',
];
const GIT_FETCH_OPTIONS = [...GIT_TRANSFER_OPTIONS, '--deepen', '--refmap', '--negotiation-tip'];

/** The subcommands that take a repository, each with its options whose value is the next argument. */
const GIT_SUBCOMMAND_VALUE_OPTIONS: Readonly<Record<string, readonly string[]>> = {
  clone: [
    ...GIT_TRANSFER_OPTIONS,
    '--origin',
    '-b',
    '--branch',
    '--revision',
    '-u',
    '-c',
    '--config',
    '-j',
    '--jobs',
    '--template',
    '--reference',
    '--reference-if-able',
    '--separate-git-dir',
    '--bundle-uri',
    '--ref-format',
  ],
  fetch: [...GIT_FETCH_OPTIONS, '-j', '--jobs', '--submodule-prefix', '--recurse-submodules-default'],
  pull: [...GIT_FETCH_OPTIONS, '-s', '--strategy', '-X', '--strategy-option', '--cleanup'],
  push: ['--repo', '--receive-pack', '--exec', '-o', '--push-option', '--recurse-submodules'],
  'ls-remote': ['--upload-pack', '--exec', '--sort', '-o', '--server-option'],
};
const GIT_REMOTE_VALUE_OPTIONS = ['-t', '--track', '-m', '--master'];

/**
 * Collects the arguments that are neither options nor their values. Only an exact match in
 * `valueOptions` skips the next argument, so '--depth 1 origin' and '--depth=1 origin' both give
 * ['origin']; an option absent from the table lets its value pass for a positional. After '--'
 * everything is positional.
 */
function positionalsOf(args: readonly string[], valueOptions: readonly string[]): string[] {
  const positionals: string[] = [];
  const rest = args.values();
  for (const argument of rest) {
    if (argument === '--') return [...positionals, ...rest];
    if (argument === '-' || !argument.startsWith('-')) positionals.push(argument);
    else if (valueOptions.includes(argument)) rest.next();
  }
  return positionals;
}

/** As against the name of a configured remote. */
function gitArgumentIsAddress(argument: string): boolean {
  return /[:/\\]|^[-.~]/.test(argument);
}

function gitAddresses(subcommand: string, args: readonly string[]): string[] {
  if (subcommand === 'remote') {
    // For `remote add -t main origin URL` the positionals are 'add', 'origin' and the URL, and the
    // name is passed over. With set-url a new and an old URL may follow, hence 2.
    const [action, , ...urls] = positionalsOf(args, GIT_REMOTE_VALUE_OPTIONS);
    return urls.slice(0, ownRow({ add: 1, 'set-url': 2 }, action) ?? 0);
  }
  const valueOptions = ownRow(GIT_SUBCOMMAND_VALUE_OPTIONS, subcommand);
  if (!valueOptions) return [];
  const repository = positionalsOf(args, valueOptions).slice(0, 1);
  // The source of a clone can't be the name of a configured remote, so it is kept without the
  // filter below.
  if (subcommand === 'clone') return repository;
  const named = args.flatMap((argument, index) =>
    args[index - 1] === '--repo' ? [argument] : (/^--repo=(.*)$/s.exec(argument)?.slice(1) ?? []),
  );
  // Where both are given git takes the positional, so neither may hide the other.
  return [...named, ...repository].filter(gitArgumentIsAddress);
}

/**
 * Steps over the global options and their values to the subcommand: ['-C', '/w', 'fetch',
 * 'origin'] reaches gitAddresses as 'fetch' with ['origin'], which is no address. The result is
 * then empty, not null.
 */
export function gitLaunchParameters(args: readonly string[]): NativeLaunchParameter[] {
  const rest = args.values();
  for (const argument of rest) {
    if (!argument.startsWith('-'))
      return gitAddresses(argument, [...rest]).map((value) => ({ id: 'remote-url', value }));
    if (GIT_GLOBAL_VALUE_OPTIONS.includes(argument)) rest.next();
  }
  return [];
}

/**
 * Catalogue rows name an extractor by these keys, so renaming one invalidates the rows that carry
 * it.
 */
export const SIDECAR_EXTRACTORS = Object.freeze({
  'kafka-open': kafkaOpen,
  's3-open': s3Open,
  'database-open': databaseOpen,
});
export const PROCESS_EXTRACTORS = Object.freeze({ 'git-argv': gitLaunchParameters, 'ssh-argv': sshLaunchParameters });
