/** An attempt's copy of the project while its agent works there, with language servers that see nothing else. */
import { realpath } from 'node:fs/promises';
import { KnownTree } from '../../filesystem/watch/known-tree.ts';
import type { LanguageServerManager } from '../../language-services/manager.ts';
import type { DocumentLoan } from '../../language-services/document-loans.ts';
import { languageIdOf } from './reads/project-source.ts';
import type { AgentWorkspaceLeases, LeaseAuthority, LeaseOwner } from '../workspace/contract.ts';

type CopyLeases = Pick<AgentWorkspaceLeases, 'reattach' | 'runtimeDirectory' | 'ideAuthority'>;

/** The right to a copy. It ends with any change that is not the holder's own. */
export class CopyAuthority {
  readonly #take: () => Promise<LeaseAuthority>;
  #held: LeaseAuthority;

  constructor(held: LeaseAuthority, take: () => Promise<LeaseAuthority>) {
    this.#held = held;
    this.#take = take;
  }

  get held(): LeaseAuthority {
    return this.#held;
  }

  readonly isCurrent = (): boolean => this.#held.isCurrent();

  /** After a change of the holder's own. */
  readonly renew = async (): Promise<void> => {
    const next = await this.#take();
    const { taskId, attemptId, originRoot } = this.#held;
    if (next.taskId !== taskId || next.attemptId !== attemptId || next.originRoot !== originRoot) {
      throw new Error('ide_lease_unavailable');
    }
    this.#held = next;
  };
}

export interface OpenedCopy {
  readonly leaseId: string;
  readonly directory: string;
  readonly authority: CopyAuthority;
}

/** Null for an attempt without a private copy, or with one that is under review. */
export async function openAttemptCopy(
  leases: CopyLeases,
  owner: LeaseOwner,
  identity: { readonly taskId: string; readonly attemptId: string },
): Promise<OpenedCopy | null> {
  const lease = await leases.reattach(owner, identity);
  if (!lease.ok || lease.value.mode !== 'isolated' || lease.value.backend !== 'host') return null;
  const { leaseId } = lease.value;
  const answer = await leases.runtimeDirectory(owner, leaseId);
  if (!answer.ok) return null;
  const take = (): Promise<LeaseAuthority> => leases.ideAuthority(owner, leaseId);
  return { leaseId, directory: answer.value.directory, authority: new CopyAuthority(await take(), take) };
}

/** Language servers of one copy, started when first needed. */
export class CopyServers {
  readonly #create: () => Promise<LanguageServerManager>;
  readonly #directory: string;
  #manager: Promise<LanguageServerManager> | undefined;
  /** What the copy held when they were lent last. */
  #known: Promise<KnownTree | undefined> | undefined;

  constructor(directory: string, create: () => Promise<LanguageServerManager>) {
    this.#directory = directory;
    this.#create = create;
  }

  /** They know then what has become of the copy's files, whoever changed them. */
  async lend(): Promise<{ readonly loan: DocumentLoan; readonly serves: (filePath: string) => boolean }> {
    this.#manager ??= this.#create();
    const before = this.#known;
    this.#known = realpath(this.#directory)
      .then((directory) => KnownTree.of(directory))
      .catch(() => undefined);
    const manager = await this.#manager;
    await this.#known;
    const known = await before;
    if (known) manager.filesChanged(await known.changes().catch(() => []), true);
    await known?.dispose();
    return {
      loan: manager.lend(),
      serves: (filePath) => manager.serves({ filePath, languageId: languageIdOf(filePath) }),
    };
  }

  async dispose(): Promise<void> {
    const manager = await this.#manager?.catch(() => undefined);
    await manager?.disposeAll();
    await (await this.#known)?.dispose();
  }
}
