/**
 * Builds one plain object in the shape of a plugin manifest, in which the commit operation names
 * its tool by the id `git`.
 */
const digest = `sha256:${'1'.repeat(64)}`;

/** A provider of the git service that commits the index. */
export function gitProvider(change: object = {}) {
  const env = { GIT_TERMINAL_PROMPT: '0', GIT_ASKPASS: '', SSH_ASKPASS: '', GIT_OPTIONAL_LOCKS: '0' };
  // A key in `change` replaces the one here whole: a given `argv` drops both of these arguments,
  // while `{ stdin: 'interactive-text' }` alters only the input.
  const commit = {
    id: 'commit',
    tool: 'git',
    effect: 'write',
    cwd: 'bound-root',
    profile: 'process.exec.index',
    argv: [{ literal: 'commit' }, { literal: '--no-edit' }],
    stdin: 'none',
  };
  return {
    id: 'git',
    services: {
      provides: [
        { name: 'vorn.vcs.git', version: 2, contractDigest: digest, contracts: [{ consumerVersion: 2, digest }] },
      ],
    },
    nativeOperations: {
      tools: [
        { id: 'git', command: 'git', argvPrefix: ['-c', 'core.quotepath=false', '-c', 'core.longpaths=true'], env },
      ],
      operations: [{ ...commit, ...change }],
    },
  };
}
