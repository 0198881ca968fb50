import type { PersonGit } from './person-git.ts';

/** Both gits can be asked alike. */
export type GitRunner = Pick<PersonGit, 'run'>;

/** Why a reviewed change can't be committed or pushed. */
export class LeaseDeliveryError extends Error {
  readonly code: string;

  constructor(code: string, detail: string) {
    super(detail);
    this.code = code;
  }
}

export function refuseDelivery(code: string, detail: string): never {
  throw new LeaseDeliveryError(code, detail);
}

const FULL_NAME = /^(?:[0-9a-f]{40}|[0-9a-f]{64})$/;

export function isFullObjectName(value: unknown): value is string {
  return typeof value === 'string' && FULL_NAME.test(value);
}

export async function gitText(git: GitRunner, cwd: string, ...args: readonly string[]): Promise<string> {
  return Buffer.from(await git.run(args, { cwd }))
    .toString('utf8')
    .trim();
}

/** The commit that a ref names; null for one that doesn't exist. */
export async function resolveRef(git: GitRunner, cwd: string, ref: string): Promise<string | null> {
  return await gitText(git, cwd, 'rev-parse', '--verify', '--quiet', `${ref}^{commit}`).catch(() => null);
}
