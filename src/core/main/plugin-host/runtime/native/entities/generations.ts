/** A digest of the configuration that defines a context or a project now; null when there is none to be read. */
import { hash } from 'node:crypto';
import { readFileSync, statSync, type Stats } from 'node:fs';
import { homedir } from 'node:os';
import { delimiter, join } from 'node:path';
import { parse } from 'yaml';
import { pluginNativeComposeFiles } from '#contracts/plugin-api/native/entities.ts';
import { manifestRows } from '#contracts/plugin-api/packages/manifest-reading.ts';
import { isRecord, membersOf } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import type { Environment } from '../../../../platform/process/environment.ts';
import { MAX_ENTITY_SOURCE_BYTES, MAX_KUBECONFIG_ALIASES } from '../limits.ts';

const digest = (data: string | Buffer): string => hash('sha256', data);
const textOf = (value: unknown): string => (typeof value === 'string' ? value : '');
/**
 * `||` is used so that an empty variable falls through to the next one. The run's environment
 * comes before the host's own home folder.
 */
const homeOf = (env: Environment): string => env['HOME'] || env['USERPROFILE'] || homedir();

function orNull<Value>(read: () => Value): Value | null {
  try {
    return read();
  } catch {
    return null;
  }
}

/**
 * `statSync` follows links, so a link to a file is accepted. Folders, devices and pipes give null,
 * which matters because reading a pipe could block.
 */
function regularFile(path: string): Stats | null {
  const status = orNull(() => statSync(path));
  return status?.isFile() ? status : null;
}

/**
 * A missing file counts as infinitely large, so one comparison covers both absent and oversized
 * sources. A file of exactly the limit is still read.
 */
function readSource(path: string): Buffer | null {
  return (regularFile(path)?.size ?? Infinity) <= MAX_ENTITY_SOURCE_BYTES ? orNull(() => readFileSync(path)) : null;
}

export function dockerContextGeneration(name: string, env: Environment): string | null {
  if (name === '') return null;
  // Docker keeps no metadata file for "default". What it points to depends on DOCKER_HOST, so that
  // goes into the digest instead.
  if (name === 'default') return digest(`default\0${env['DOCKER_HOST'] ?? ''}`);
  const folder = env['DOCKER_CONFIG'] || join(homeOf(env), '.docker');
  // Docker names the folder of a context after the SHA-256 of the context's name, so `digest` here
  // builds a path and not a generation.
  const metadata = readSource(join(folder, 'contexts', 'meta', digest(name), 'meta.json'));
  return metadata && digest(metadata);
}

/** A token that was renewed changes nothing; another server, or another kind of credential, does. */
export function kubernetesContextGeneration(name: string, env: Environment): string | null {
  if (name === '') return null;
  // KUBECONFIG may list several files, parted by the platform's path delimiter. Empty parts are
  // dropped: on Linux "/a::/b" gives two files.
  const files = (env['KUBECONFIG'] || join(homeOf(env), '.kube', 'config')).split(delimiter).filter(Boolean);
  const options = { maxAliasCount: MAX_KUBECONFIG_ALIASES, logLevel: 'error' } as const;
  // A file that can't be read is parsed as empty text, and one with broken YAML gives null, so one
  // bad file doesn't hide the others. The order of the files is kept.
  const documents = files.map((file) => orNull((): unknown => parse(readSource(file)?.toString() ?? '', options)));
  const find = (kind: 'context' | 'cluster' | 'user', wanted: string): Record<string, unknown> | null => {
    // The list is named by the plural and the body by the singular: "contexts" holds rows with a
    // `name` and a `context`. The first row with the wanted name wins across the files.
    const rows = documents.flatMap((document) => manifestRows(membersOf(document)[`${kind}s`]));
    const found = rows.find((row) => row['name'] === wanted)?.[kind];
    return isRecord(found) ? found : null;
  };
  const context = find('context', name);
  if (!context) return null;
  const names = {
    name,
    cluster: textOf(context['cluster']),
    user: textOf(context['user']),
    namespace: textOf(context['namespace']),
  };
  // A cluster or user that isn't found stays null inside the digest. Removing one therefore
  // changes the generation, though the context itself still resolves.
  const [cluster, user] = [find('cluster', names.cluster), find('user', names.user)];
  const authorityData = textOf(cluster?.['certificate-authority-data']);
  const clusterFacts = cluster && {
    server: textOf(cluster['server']),
    proxy: textOf(cluster['proxy-url']),
    ca: textOf(cluster['certificate-authority']),
    caData: authorityData && digest(authorityData),
    tlsServerName: textOf(cluster['tls-server-name']),
    insecure: cluster['insecure-skip-tls-verify'] === true,
  };
  // Only the names of the credential fields go in, never their values, sorted so that their order
  // in the file doesn't matter. Replacing `token` with `client-certificate` changes the digest; a
  // new value under `token` doesn't.
  const userFacts = user && {
    credential: Object.keys(user).toSorted(),
    exec: textOf(membersOf(user['exec'])['command']),
    authProvider: textOf(membersOf(user['auth-provider'])['name']),
  };
  // The result depends on the order of keys in these object literals, so reordering them makes
  // each stored Kubernetes generation stale.
  return digest(JSON.stringify({ ...names, clusterFacts, userFacts }));
}

export function composeProjectGeneration(hidden: Readonly<Record<string, string>>): string | null {
  const { name, context = '' } = hidden;
  const files = pluginNativeComposeFiles(hidden)?.map((file) => {
    const status = regularFile(file);
    // Size and modification time stand for the contents, so saving a file again without a change
    // still gives a new generation.
    return status && `${file}\0${status.size}\0${status.mtimeMs}`;
  });
  // One missing file makes the whole result null, as does a missing or empty name. The order of
  // the files counts, since they are joined as given.
  return name && files?.every(Boolean) ? digest([name, context, ...files].join('\u0001')) : null;
}
