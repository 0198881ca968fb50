/*
 * Publishes one text through the same journal, staging and commit steps that a change of several
 * targets uses. The journal record is begun first, because its revision goes into the recovery
 * record and staged paths are noted against it. Then comes the probe, then the staged file, then
 * the commit of a single stage. Every way out after the start passes through either `drop` or
 * `commit`, and the result is reduced to a few outcomes.
 */
import { ConfigPublication } from './publication.ts';
import type { ConfigApplyContext, ConfigApplyManyPorts, ConfigStage } from './contract.ts';
import type { PluginConfigRecoveryImage } from './images.ts';
import type { PluginConfigMutationJournal } from './journal/mutation-journal.ts';
import { mintPluginRefHandle } from '#contracts/plugin-api/contracts/refs.ts';
import type { PluginConfigRecoveryStore } from '../recovery/recovery-store.ts';
import { STAGED_FILE_PORTS, stageText } from './staging/stage-file.ts';

export type TextPublicationPorts = Pick<ConfigApplyManyPorts, 'publish' | 'rollback' | 'tidy'> & {
  readonly cleanup: NonNullable<ConfigApplyManyPorts['cleanup']>;
  /** Whether a file can be exchanged beside this one. */
  readonly probe: (targetPath: string, announce: (directory: string) => void) => Promise<boolean>;
};

export interface PublishedText {
  readonly context: ConfigApplyContext;
  readonly localId: string;
  readonly targetPath: string;
  /** The file as it was when the text was made from it. */
  readonly before: PluginConfigRecoveryImage;
  /** Null for a file that is to go. */
  readonly text: string | null;
  readonly secret: boolean;
  /** What the journal keeps the digest of. */
  readonly requests: unknown;
}

export type TextPublicationAnswer =
  | { readonly outcome: 'applied'; readonly stage: ConfigStage }
  | { readonly outcome: 'stale' | 'unavailable' | 'recovery-required' };

/** Puts one text in a file's place as a plugin's change of several is: journaled, in one step, and never half. */
export function createTextPublication(
  journal: PluginConfigMutationJournal,
  recovery: Pick<PluginConfigRecoveryStore, 'put' | 'remove'>,
  ports: TextPublicationPorts,
): (change: PublishedText) => Promise<TextPublicationAnswer> {
  const publication = new ConfigPublication(journal, recovery, ports);
  return async ({ context, localId, targetPath, before, text, secret, requests }) => {
    const { installationId, packageDigest, catalogueDigest } = context;
    // Minted at each call and not derived from the change, so saving the same text twice makes two
    // separate mutations.
    const idempotencyKey = mintPluginRefHandle();
    const subject = { installationId, packageDigest, catalogueDigest, idempotencyKey, targetIds: [localId], requests };
    const start = journal.begin(subject);
    // Nothing has been staged and there is no record to drop yet, so a plain return is enough.
    if (start.outcome !== 'started') return { outcome: 'unavailable' };
    const { record } = start;
    // Given to the probe as well as to the staging, so the paths that either of them announces are
    // tied to this record.
    const noteStaged = (stagedPath: string): void => journal.noteStaged(record, stagedPath);
    const question = {
      context,
      manifest: null,
      request: { localId, operationId: 'save', params: {}, bindings: {} },
      mutationRevision: record.mutationRevision,
      noteStaged,
    };
    const preview = { localId, label: localId, change: 'update', secret } as const;
    // The text is staged only after the probe has said yes. A refused probe and a failed staging
    // meet in the same branch below.
    const staged = (await ports.probe(targetPath, noteStaged))
      ? await stageText(question, targetPath, text, preview, before, STAGED_FILE_PORTS)
      : null;
    if (!staged?.ok) {
      // The journal already holds a started record, which would otherwise stay open. The list is
      // empty because no stage was obtained.
      await publication.drop({ record, stages: [] });
      return { outcome: 'unavailable' };
    }
    const { stage } = staged;
    const result = await publication.commit({ context, record, stages: [stage] });
    // An answer with `ok` carries no target rows, so it has to be sorted out before `targets` is
    // read.
    if ('ok' in result) return { outcome: 'unavailable' };
    // One stage was committed, so the first row is the one that counts. A missing row falls
    // through to unavailable.
    const [row] = result.targets;
    if (row?.state === 'applied') return { outcome: 'applied', stage };
    if (row?.state === 'recovery-required') return { outcome: 'recovery-required' };
    // Staleness is told apart from other failures, so that a caller can report that the file has
    // changed.
    return { outcome: row?.state === 'failed' && row.errorCode === 'stale' ? 'stale' : 'unavailable' };
  };
}
