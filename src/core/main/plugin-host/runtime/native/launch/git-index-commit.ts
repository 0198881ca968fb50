import { isDeepStrictEqual } from 'node:util';
import { pluginNativeOperation } from '#contracts/plugin-api/native/operations/materialisation.ts';
import { manifestProperty, manifestRows } from '#contracts/plugin-api/packages/manifest-reading.ts';
import { isPluginContractDigest } from '#contracts/plugin-api/services/requirement.ts';

const GIT = {
  command: 'git',
  argvPrefix: ['-c', 'core.quotepath=false', '-c', 'core.longpaths=true'],
  env: { GIT_TERMINAL_PROMPT: '0', GIT_ASKPASS: '', SSH_ASKPASS: '', GIT_OPTIONAL_LOCKS: '0' },
};
const INDEX_WRITE = {
  kind: 'exec',
  effect: 'write',
  cwd: 'bound-root',
  stdin: 'none',
  profile: 'process.exec.index',
  bindings: [],
};
const COMMITS = [
  { argv: [{ literal: 'commit' }, { literal: '-m' }, { param: 'message' }], params: [['message', 'text']] },
  { argv: [{ literal: 'commit' }, { literal: '--no-edit' }], params: [] },
];

function providesGit(manifest: unknown): boolean {
  return manifestRows(manifestProperty(manifestProperty(manifest, 'services'), 'provides')).some(
    ({ name, version, contractDigest, contracts }) =>
      name === 'vorn.vcs.git' &&
      version === 2 &&
      isPluginContractDigest(contractDigest) &&
      manifestRows(contracts).some(
        ({ consumerVersion, digest }) => consumerVersion === 2 && isPluginContractDigest(digest),
      ),
  );
}

/** Whether that operation is a provider of the git service committing the index, and nothing besides. */
export function isSignedGitIndexCommit(
  manifest: unknown,
  callerId: string,
  toolId: string,
  operationId: string,
): boolean {
  const declared = pluginNativeOperation(manifest, toolId, operationId);
  if (!declared || manifestProperty(manifest, 'id') !== callerId || !providesGit(manifest)) return false;
  const { command, argvPrefix, env } = declared.tool;
  const { kind = 'exec', effect, cwd, stdin, profile, bindings = [], argv, params = [] } = declared.operation;
  const line = { argv, params: params.map(({ name, type }) => [name, type]) };
  return (
    isDeepStrictEqual({ command, argvPrefix, env: { ...env } }, GIT) &&
    isDeepStrictEqual({ kind, effect, cwd, stdin, profile, bindings }, INDEX_WRITE) &&
    Object.keys(declared.operation.env ?? {}).length === 0 &&
    COMMITS.some((commit) => JSON.stringify(commit) === JSON.stringify(line))
  );
}
